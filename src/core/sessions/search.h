// Finds words in what was said in stored sessions, and in their titles.
#pragma once

#include "core/sessions/said_text.h"

namespace corvid {

struct SessionSearchHit {
  SessionInfo session;
  std::optional<std::string> entry_id;
  uint64_t block_index = 0;
  bool title_match = false;
  // The words with what stands around them, without the blanks at their edges.
  std::string before;
  std::string match;
  std::string after;
  // Where there were none, as in the middle of a word.
  bool touches_before = false;
  bool touches_after = false;
  static const FieldList fields;
};

struct SessionSearchResponse {
  std::vector<SessionSearchHit> results;  // one for each session, the newest first
  bool truncated = false;                 // not everything was searched
  static const FieldList fields;
};

/// Sessions that hold all words of the query; words in double quotes belong together. Looks for three
/// seconds at most, in the 500 newest sessions, and for 30 hits.
Result<SessionSearchResponse> search_sessions(std::vector<SessionInfo> sessions, std::string_view query,
                                              SaidTextCache& cache, const CancelToken& cancel);

}  // namespace corvid
