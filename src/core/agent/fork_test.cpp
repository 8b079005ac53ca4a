/*
 * Forks a stored session of three entries at the middle one, then checks the new session and that
 * the source file kept its content.
 */
#include "core/agent/fork.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "core/sessions/view.h"
#include "harness/session/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(Fork, HasOneBranchAndLeavesTheSourceAlone) {
  const TemporaryFolder folder;
  const std::string lines = R"({"type":"message","id":"a","message":{"role":"user","content":"one"}}
{"type":"message","id":"b","parentId":"a","message":{"role":"assistant","content":"two"}}
{"type":"message","id":"c","parentId":"b","message":{"role":"user","content":"three"}}
)";
  const std::string source = create_session_file(folder.path(), {.cwd = "/w", .lines = lines}).value();
  const std::string before = read_file(source).value();
  // Entry "b" has "a" as its parent and "c" as its child, so the branch that ends there is "a b".
  const auto fork = SessionView::read(fork_session_at_entry(folder.path(), source, "b").value()).value();
  EXPECT_EQ(read_file(source).value(), before);
  EXPECT_EQ(join(fork.context_page({}).value().entry_ids, " "), "a b");
  EXPECT_EQ(fork.summary().header.parent_session, source);
  // The source has no name, so the fallback comes first; the random part behind it can't be
  // compared.
  EXPECT_TRUE(fork.summary().name.value_or("").starts_with("Session · "));
}

}  // namespace
}  // namespace corvid
