// What was said in stored sessions, as the search reads it. It is kept in memory, so that files that
// haven't changed aren't read for every search.
#pragma once

#include <map>
#include <memory>
#include <set>

#include "base/guarded.h"
#include "base/json_scratch.h"
#include "core/sessions/info.h"
#include "os/line_reader.h"

namespace corvid {

/// All that the user and the agent said in a session, one after the other.
struct SaidText {
  struct Block {
    size_t end;      // in the text
    uint64_t index;  // in its message's content
    std::string entry_id;
  };
  std::string text;  // a line feed stands between the blocks of a message, a NUL between messages
  std::vector<Block> blocks;
  bool complete = true;
};

/// Reads one session after another, in memory that is used again.
class SaidTextReader {
 public:
  static constexpr size_t file_limit = 16 << 20;  // what stands behind it isn't read

  /// Valid until the next call. Incomplete when `over` has ended it, and where lines are too long.
  Result<const SaidText*> read(const std::string& path, const std::function<bool()>& over);

 private:
  LineReader lines_{OpenFile()};
  static constexpr std::string_view keys_[] = {"type", "id", "message", "role", "content", "text"};
  JsonScratch scratch_{max_line_depth, keys_};
  SaidText said_;
};

/// Any thread may call.
class SaidTextCache {
 public:
  explicit SaidTextCache(uint64_t size_limit = 32 << 20) : size_limit_(size_limit) {}

  /// Forgets all other files.
  void keep_only(const std::vector<SessionInfo>& sessions);
  /// Null when the file isn't known as it is now.
  std::shared_ptr<const SaidText> find(const std::string& path, const FileInfo& file);
  /// Keeps what it gets for the second time: a first search needn't pay for copies that no other may
  /// want. Makes room by forgetting what is older than the session, or keeps nothing.
  void store(const SessionInfo& session, const FileInfo& file, const SaidText& said);

 private:
  struct File {
    std::string modified;  // as the list says it
    uint64_t size;
    int64_t modified_ms;
    uint64_t weight = 0;
    std::shared_ptr<const SaidText> said = nullptr;

    bool is_as(const FileInfo& file) const { return size == file.size && modified_ms == file.modified_ms; }
  };
  struct Files {
    std::map<std::string, File> by_path;
    std::set<std::pair<std::string, std::string>> by_age;  // when, and which
    uint64_t weight = 0;

    void add(const std::string& path, File file);
    void forget(const std::string& path);
    /// Leaves the others at most that weight. False when that takes more than the older ones.
    bool shrink_to(uint64_t limit, const std::string& modified);
  };
  const uint64_t size_limit_;
  Guarded<Files> files_;
};

}  // namespace corvid
