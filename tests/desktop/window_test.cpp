// The window program on a real desktop: what its parts decide is tested beside them.
#include <gmock/gmock.h>

#include <set>

#include "base/guarded.h"
#include "base/json.h"
#include "base/text.h"
#include "desktop/window_program.h"
#include "http/client.h"
#include "http/server.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid::test {
namespace {

using namespace std::chrono_literals;

// Base64 text; the drag test decodes it before writing, so `dot.png` holds the bytes and not these
// letters.
constexpr const char* dot =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

// A failed request and a failed read both give an empty string. Callers that poll for a phrase
// therefore just see that it isn't there yet, and ask again.
std::string get(const WindowProgram& program, const std::string& path) {
  auto answer =
      http::send({.url = fmt::format("http://127.0.0.1:{}{}", program.port(), path)}, CancelToken::none());
  return answer ? answer->read_all(SIZE_MAX).value_or("") : "";
}

// Knows the window by its size alone: when it is minimized, the active window is another one or
// none. The size has to match the one the program opens with.
bool in_front() {
  return x11("xdotool getactivewindow getwindowgeometry").contains("1280x840");
}

TEST(DesktopWindow, ComesToTheFrontAndBackFromACrashAndEndsWithItsServer) {
  WindowProgram program;
  const auto console_lives = [&] { return get(program, "/api/desktop/alive").contains(R"("alive":true)"); };
  ASSERT_TRUE(comes_true(console_lives));
  ASSERT_TRUE(comes_true(in_front));

  x11("xdotool getactivewindow windowminimize");
  // Without this wait the check after the second start could still see the window from before and
  // pass at once.
  ASSERT_TRUE(comes_true([&] { return !in_front(); }));
  EXPECT_EQ(program.start_again(), 0);
  EXPECT_TRUE(comes_true(in_front));

  program.kill_server();
  ASSERT_TRUE(comes_true(console_lives));  // it can only be the next one that says so
  ASSERT_TRUE(comes_true(in_front));
  x11("wmctrl -c Corvid");
  // No signal is sent, so the 0 has to come from closing the window. After a SIGTERM that killed
  // it, the code would be 128 + 15 = 143.
  EXPECT_EQ(program.end(0), 0);
}

TEST(DesktopWindow, SaysWhatIsWrongAndTriesAgain) {
  const WindowProgram program(
      {.server = "echo Out of luck; exit 3", .environment = {{"LANG", "zh_TW.UTF-8"}}});
  expect_to_read("exit code: 3");
  // `cat` keeps the script running after its message, so this failure is told by the printed line
  // and not by an exit code.
  program.write_server("echo corvid: bind-failed kind=address-in-use addr=127.0.0.1:$port; cat");
  expect_to_read("Out of luck");
  expect_to_read("連接埠已被佔用");
  // The script is replaced before the button is pressed. The other way round, the new try could
  // still run the old one.
  program.write_server("echo corvid: bind-failed kind=permission-denied addr=127.0.0.1:$port; cat");
  press("重試");
  expect_to_read("沒有權限使用該連接埠");
}

TEST(DesktopWindow, TakesWhatPeopleTypeAndDrag) {
  // Declared before the program and so removed after it: the terminal and the file list work in
  // this folder until the end.
  const TemporaryFolder project;
  write_file(project / "notes.txt", "").value();
  create_folders(project / "inner").value();
  write_file(project / "dot.png", base64_decode(dot).value()).value();
  const Json header{
      {"type", "session"}, {"id", "a"}, {"timestamp", "2025-03-04T10:20:30.456Z"}, {"cwd", project.path()}};
  const WindowProgram program({.files = {{".nimbo/agent/sessions/a/a.jsonl", write_json(header) + R"(
{"type":"message","id":"1","parentId":null,"message":{"role":"user","content":"First words"}}
)"}}});
  ASSERT_TRUE(comes_true(in_front));
  click("First words");

  click("Terminal");
  // `xdotool` types into whatever has the keyboard, so keys sent before the focus arrives would go
  // elsewhere. The file appears in the project only if the terminal started in the session's
  // `cwd`.
  EXPECT_TRUE(comes_true([] { return is_focused("Terminal input"); }));
  x11("xdotool type 'touch typed\n'");
  EXPECT_TRUE(comes_true([&] { return exists(project / "typed"); }));

  click("Files");
  // The drag is part of the condition because a single one may be let go too early. It is repeated
  // until the file has moved.
  EXPECT_TRUE(comes_true([&] {
    drag("notes.txt", "inner");
    return exists(project / "inner/notes.txt");
  }));

  // Has to stay alive during the drags, as the window goes away with this result.
  const auto manager = open_file_manager(project / "dot.png");
  EXPECT_TRUE(comes_true([&] {
    drag(file_manager, "inner");
    return exists(project / "inner/dot.png");
  }));
}

// Each window tells its size, downloads a file of the same name and one that is refused, and the first also
// tells what it still knows. The second time it hangs then.
constexpr const char* page = R"html(<!doctype html>
<a href="/refused" download>Refused</a>
<a href="/file" download>File</a>
<script>
  const say = (text) => fetch("/say?" + text);
  const [refused, file] = document.links;
  refused.click();
  setTimeout(() => file.click(), 200);  // the library forgets the first of two at once
  if (location.pathname === "/small") {
    onresize = () => innerWidth === 500 && say("small");
    onresize();
  } else {
    const known = document.cookie;
    const wishes = ["color-scheme: dark", "reduced-motion: reduce"];
    say(wishes.filter((wish) => matchMedia(`(prefers-${wish})`).matches).length + "wishes");
    say("knows:" + known + localStorage.known + navigator.language).then(() => { while (known); });
    document.cookie = "kept=1; max-age=1000";
    localStorage.known = "too";
    document.onvisibilitychange = () => open("/small", "", "width=500,height=300");
  }
</script>)html";

TEST(DesktopWindow, GivesPagesWhatBrowsersGiveThem) {
  const std::string nowhere = "http://127.0.0.1:1";
  // The script only claims to listen. The port stays free for the test's own server below, which
  // answers in its place.
  WindowProgram program(
      {.server = "echo corvid: listening addr=127.0.0.1:$port; cat",
       .environment = {{"http_proxy", nowhere},
                       {"all_proxy", nowhere},
                       {"LANG", "zh_TW.UTF-8"},
                       {"GSETTINGS_BACKEND", "keyfile"}},
       .files = {{".config/glib-2.0/settings/keyfile",
                  "[org/gnome/desktop/interface]\ncolor-scheme='prefer-dark'\n"},
                 {".config/gtk-3.0/settings.ini", "[Settings]\ngtk-enable-animations=0\n"}}});
  Guarded<std::set<std::string>> said;  // in any order, as each request comes on a connection of its own
  const auto server = http::Server::start(
      {.port = program.port(), .handle = [&](http::Request& request) {
         if (request.path == "/say") said.with([&](auto& all) { all.insert(request.query); });
         const bool is_file = request.path == "/file";
         return http::Response{
             .status = request.path == "/refused" ? 404 : 200,
             .headers = {{"Content-Type", is_file ? "text/plain" : "text/html"}},
             .body = request.path == "/api/health" ? R"({"name":"corvid","assets":{"files":1}})" : page};
       }});
  ASSERT_TRUE(server);
  // What was said is kept over the restart, so a text expected later must differ from the earlier
  // ones.
  const auto hear = [&](const std::string& text) {
    return comes_true([&] { return said.with([&](const auto& all) { return all.contains(text); }); });
  };
  // At first there is no cookie and nothing stored: "" + undefined + "zh-TW". After the restart it
  // is "kept=1" + "too" + "zh-TW".
  EXPECT_TRUE(hear("knows:undefinedzh-TW"));
  EXPECT_TRUE(hear("2wishes"));
  EXPECT_TRUE(hear("small"));
  const std::string downloads = program.home() + "/Downloads/";
  EXPECT_TRUE(comes_true([&] {
    // Both windows download `file`, and the second one gets a number instead of overwriting the
    // first. A count of two shows that the refused download left nothing behind.
    return read_file(downloads + "file") == std::string(page) &&
           read_file(downloads + "file (2)") == std::string(page) && list_folder(downloads)->size() == 2;
  }));
  EXPECT_EQ(program.end(), 0);
  program.start();
  EXPECT_TRUE(hear("knows:kept=1toozh-TW"));
}

}  // namespace
}  // namespace corvid::test
