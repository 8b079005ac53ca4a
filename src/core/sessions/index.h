// The records of all stored sessions. A file is only read when it is new or has changed.
//
// They are kept in `corvid-session-index.json` in the sessions directory, so that a start needn't read
// every conversation. That file is a mere cache: without it, the list is made anew.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "core/sessions/info.h"
#include "core/settings/paths.h"

namespace corvid {

enum class Detail : uint8_t {
  quick,  // a known session keeps its record; of a new one only the header is read
  full,   // every record is as its file is now
};

/// The files of all sessions. Without a sessions directory there are none; one that can't be read is an
/// error.
Result<std::vector<std::string>> list_session_files(const std::string& sessions_dir);

/// Any thread may call.
class SessionIndex {
 public:
  /// The file is read with the first listing.
  explicit SessionIndex(const AgentPaths& paths) : paths_(paths) {}

  /// All sessions, newest first, without the fields of their projects. Fails when the sessions directory
  /// is there but can't be read: the records stay then.
  Result<std::vector<SessionInfo>> refresh(Detail detail);

  /// For a session whose file was deleted. A refresh that saw the file before doesn't bring it back.
  void remove(const std::string& path);

  /// Rises whenever the list has changed.
  uint64_t version() const { return version_; }

 private:
  struct Record {
    uint64_t size = 0;
    uint64_t modified_ms = 0;
    SessionInfo info;
    SessionSummary summary;  // not stored
    static const Field rows[];
    static const FieldList fields;
  };
  /// By the files' paths. Null marks what was removed, until a later refresh finds it gone.
  using Records = std::map<std::string, std::shared_ptr<const Record>>;
  struct File;  // the stored form
  struct State {
    std::shared_ptr<const Records> records = std::make_shared<const Records>();  // shared by who reads them
    bool dirty = false;
  };

  void load();
  /// What differs from the records that are known: new ones, and null for files that are gone.
  Result<Records> find_changes(const Records& known, Detail detail) const;
  static std::shared_ptr<const Record> read_session(const std::string& path, const Record* old,
                                                    Detail detail);
  /// Of two records of one file.
  static bool says_more_than(const Record& one, const Record& other);
  /// Returns the records as they are then.
  std::shared_ptr<const Records> take_in(const Records& changes, const Records& known);
  void save();

  const AgentPaths& paths_;
  std::once_flag loaded_;
  Guarded<State> state_;
  std::atomic<uint64_t> version_ = 0;
  std::mutex saving_;  // held while the file is written
  std::optional<std::chrono::steady_clock::time_point> saved_;
};

}  // namespace corvid
