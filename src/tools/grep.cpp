// The tool that searches the contents of files.
#include "base/glob.h"
#include "base/text.h"
#include "os/path.h"
#include "tools/builtin_tool.h"
#include "tools/file_search.h"
#include "tools/list_answer.h"
#include "tools/path.h"
#include "tools/tree_walk.h"

namespace corvid {
namespace {

struct Query {
  LineSearch lines;
  std::optional<Glob> glob;
  bool glob_has_folders = false;  // else it is for names alone

  bool wants(const std::string& path) const {
    return !glob || glob->matches(to_utf8(glob_has_folders ? path : file_name(path)));
  }
};

Result<Query, AgentLoopError> read_query(const GrepInput& input) {
  auto finder = TextFinder::for_lines(input.pattern, {.literal = input.literal.value_or(false),
                                                      .ignore_case = input.ignore_case.value_or(false)});
  if (!finder) return invalid_arguments("grep pattern invalid: " + finder.error().message);
  // A limit of 0 is raised to 1: with 0, GrepAnswer would take no match and report that there are
  // none.
  Query query{.lines = {.finder = *std::move(finder),
                        .context = input.context.value_or(0),
                        .limit = std::max(input.limit.value_or(100), 1u)}};
  if (!input.glob || input.glob->empty()) return query;
  const std::string_view pattern = drop_dot_folder(*input.glob);
  auto glob = Glob::compile(pattern);
  if (!glob) return invalid_arguments("grep glob invalid: " + glob.error().message);
  query.glob = *std::move(glob);
  query.glob_has_folders = pattern.contains('/');
  return query;
}

// Joins the matches of files, in the order they are added, up to one limit for all of them. count_
// never exceeds limit_, so matches_left() can't wrap around.
class GrepAnswer {
 public:
  explicit GrepAnswer(uint64_t limit) : limit_(limit) {}

  uint64_t matches_left() const { return limit_ - count_; }

  /// False when the limit is reached and something is left behind it that could match.
  bool add(const FileMatches& matches, bool last_file) {
    // With a limit of 100 and 98 taken, a file with 5 matches gives 2, and totals_at[1] tells how
    // far its text is used. That list covers only the first `kept_apart` matches, so a file with
    // more of them has to be held to matches_left() while it is searched.
    const uint64_t taken = std::min(matches.count, matches_left());
    if (taken == 0) return true;
    lines_.add(matches.text, taken < matches.count ? matches.totals_at[taken - 1] : matches.totals);
    count_ += taken;
    // Exactly `limit` matches with nothing behind them are a whole answer and get no notice.
    // Further lines or a further file are enough for one, whether or not they match.
    limit_reached_ = count_ == limit_ && (taken < matches.count || matches.more_lines || !last_file);
    return !limit_reached_;
  }

  AgentToolResult result() const {
    if (lines_.empty()) return text_result("No matches found");
    if (!limit_reached_) return lines_.result("", {});
    return lines_.result(
        fmt::format("{} matches limit reached. Use limit={} for more, or refine pattern", limit_, limit_ * 2),
        {.match_limit_reached = static_cast<uint32_t>(limit_)});
  }

 private:
  const uint64_t limit_;
  uint64_t count_ = 0;
  bool limit_reached_ = false;
  ListAnswer lines_;
};

// Searches a folder tree in batches of files. The thread that calls run() walks the tree and adds
// the results to answer_; search() does the work on one batch.
class TreeSearch {
 public:
  TreeSearch(const FolderTree& tree, const Query& query, const CancelToken& cancel)
      : tree_(tree),
        query_(query),
        answer_(query.lines.limit),
        walk_(
            tree, NameOrder::bytes,
            [&](const std::string& path, FileKind kind) {
              return kind == FileKind::file && query.wants(path);
            },
            cancel),
        batches_(
            {.name = "grep", .ahead = most_ahead},
            [this](const Batch& batch, const CancelToken& token) { return search(batch, token); }, cancel) {}

  AgentToolResult run() {
    add_batches();
    while (const auto found = batches_.next()) {
      for (const FoundInFile& file : *found)
        if (!answer_.add(file.matches, file.last)) return answer_.result();
      // A search that ends early has started few batches; each result doubles how many may be
      // ahead, from 16 to 32 and on to 1,024.
      ahead_ = std::min(ahead_ * 2, most_ahead);
      add_batches();
    }
    return answer_.result();
  }

 private:
  static constexpr size_t most_ahead = 1'024;
  static constexpr size_t batch_size = 64;  // few enough to leave something for other threads

  /// Files that one thread searches.
  using Batch = std::vector<WalkedFolder::Found>;
  struct FoundInFile {
    FileMatches matches;
    bool last;  // of all files
  };

  // Fills up the batches until there are ahead_ of them. A folder is taken whole, so a big one may
  // exceed that: 200 files give three batches of 64 and leave 8 in gathered_, which wait for files
  // of the next folder or for the end of the walk. run() calls this again after that end, so
  // walk_.next() has to go on giving nothing.
  void add_batches() {
    while (batches_.size() < ahead_) {
      auto folder = walk_.next();
      if (folder)
        for (WalkedFolder::Found& file : folder->found) {
          // Until here `last` meant the last of its folder; from now on it means the last of the
          // whole tree.
          file.last = file.last && folder->last;
          gathered_.push_back(std::move(file));
          if (gathered_.size() == batch_size) batches_.add(std::exchange(gathered_, {}));
        }
      else if (!gathered_.empty())
        batches_.add(std::exchange(gathered_, {}));
      if (!folder) return;
    }
  }

  std::vector<FoundInFile> search(const Batch& batch, const CancelToken& cancel) {
    std::vector<FoundInFile> found;
    uint64_t count = 0;
    size_t text_size = 0;
    // What earlier batches found is known only when it is this one's turn, so the wait comes
    // before answer_ is read. With 20 left there and 8 found here, 12 remain; min() makes it 0
    // when this batch has more than are left.
    const MatchesLeft matches_left = [&] {
      batches_.await_turn(batch);
      return answer_.matches_left() - std::min(answer_.matches_left(), count);
    };
    for (const auto& [path, kind, last] : batch) {
      // A batch that reaches the limit alone fills the answer. The files behind are skipped, and
      // as none of those added is marked `last`, the notice about the limit still appears.
      if (count >= query_.lines.limit || cancel.cancelled()) break;
      const auto file = tree_.open_file(path);
      // In a tree, a file that can't be opened or searched is passed over, so that it doesn't end
      // the search of the others.
      if (!file) continue;
      auto matches = search_file(query_.lines, *file, to_utf8(path), matches_left, cancel);
      if (!matches || matches->count == 0) continue;
      count += matches->count;
      // Batches wait for each other, so they hold no text that would be cut off the answer.
      if (text_size >= ListAnswer::enough) matches->text = std::string();
      // A dropped text adds nothing here, but its count and totals stay, so GrepAnswer still
      // counts its matches.
      text_size += matches->text.size();
      found.push_back({*std::move(matches), last});
    }
    return found;
  }

  const FolderTree& tree_;
  const Query& query_;
  GrepAnswer answer_;
  TreeWalk walk_;
  Batch gathered_;     // not yet enough
  size_t ahead_ = 16;  // so many batches: a common word may fill the answer at once
  // Declared last, so destroyed first: run() may return with batches still under way, and their
  // function uses the members above.
  OrderedWork<Batch, std::vector<FoundInFile>> batches_;
};

// Unlike in a tree, a file that can't be opened or searched fails the call. A glob is held against
// the file's name alone, even if it has folders.
AgentToolOutcome search_one_file(const HarnessEnv& env, const std::string& path, const Query& query,
                                 const CancelToken& cancel) {
  GrepAnswer answer(query.lines.limit);
  const OpenFile file = TRY(env.open_file(path, cancel));
  const std::string name = file_name(path);
  if (!query.wants(name)) return answer.result();
  // No file comes before this one, so there is nothing to wait for and the whole limit is left.
  const MatchesLeft all = [&] { return query.lines.limit; };
  answer.add(TRY(at_path(search_file(query.lines, file, to_utf8(name), all, cancel), path)), true);
  return answer.result();
}

// What a path leads to; `link` when that can't be told.
FsResult<FileKind> kind_of_target(const HarnessEnv& env, const std::string& path, const CancelToken& cancel) {
  const FileKind kind = TRY(env.stat_path(path, cancel)).kind;
  if (kind != FileKind::link) return kind;
  // A link whose target can't be told stays a `link`, which run_grep refuses as neither a file nor
  // a directory.
  const auto target = env.canonicalize_path(path, cancel);
  const auto info = target ? env.stat_path(*target, cancel) : std::unexpected(target.error());
  return info ? info->kind : kind;
}

AgentToolOutcome run_grep(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink&) {
  const GrepInput input = TRY(decode_tool_input<GrepInput>("grep", arguments));
  const Query query = TRY(read_query(input));
  const HarnessEnv& env = *context.env;
  const std::string path = TRY(resolve_tool_path(env, input.path.value_or("."), cancel));
  switch (TRY(kind_of_target(env, path, cancel))) {
    case FileKind::file:
      return search_one_file(env, path, query, cancel);
    case FileKind::folder: {
      const FolderTree tree = TRY(env.open_tree(path, cancel));
      AgentToolResult result = TreeSearch(tree, query, cancel).run();
      if (cancel.cancelled()) return fail_aborted(path);
      return with_silent_places(std::move(result), tree);
    }
    default:
      return tool_failure("Path is neither a file nor a directory: " + to_utf8(path));
  }
}

}  // namespace

const BuiltinTool grep_tool{
    .name = "grep",
    .description =
        "Search file contents for a pattern. Returns matching lines with file paths and line numbers. "
        "Skips `.git/` directories. Output is truncated to 100 matches or 50KB (whichever is hit first). "
        "Long lines are truncated to 500 chars.",
    .parameters = tool_input_schema<GrepInput>,
    .reach = ToolReach::Kind::looks_at_files,
    .summary = "Search file contents for patterns (respects .gitignore)",
    .run = run_grep,
};

}  // namespace corvid
