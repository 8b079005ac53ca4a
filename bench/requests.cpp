// How many requests a second the server answers, beside nginx with the same bytes.
#include <filesystem>

#include "bench/measurement.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/socket.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::bench {
namespace {

using namespace std::chrono_literals;

// A format string, so doubled braces become single ones: {0} is the folder, {1} and {2} are the
// addresses. All paths for temporary files lie in that folder, so nginx needs no rights elsewhere.
// Without the daemon it stays the process that was started here, and the huge keepalive_requests
// keeps it from closing connections under load.
constexpr std::string_view nginx_settings = R"(
daemon off;
worker_processes auto;
pid {0}/pid;
events {{}}
http {{
  access_log off;
  sendfile on;
  client_body_temp_path {0}/body;
  proxy_temp_path {0}/proxy;
  fastcgi_temp_path {0}/fastcgi;
  uwsgi_temp_path {0}/uwsgi;
  scgi_temp_path {0}/scgi;
  keepalive_requests 1000000000;
  server {{
    listen {1};
    listen {2} http2;
    root {0};
  }}
}}
)";

/// nginx on a free port, and on one for HTTP/2, serving one file.
class Nginx {
 public:
  explicit Nginx(const std::string& content) {
    write_file(folder_ / "file", content).value();
    write_file(folder_ / "settings", fmt::format(nginx_settings, folder_.path(), address_, http2_address_))
        .value();
    const ProcessCommand command{
        .program = "nginx",
        .arguments = {"-p", folder_.path(), "-e", folder_ / "errors", "-c", folder_ / "settings"}};
    // Starting the process doesn't mean that it listens already, so requests go out every 10 ms
    // until one is answered. Only then can a measurement begin.
    process_ = ChildProcess::start(command, {}).value();
    while (!http::send({.url = url()}, CancelToken::none())) std::this_thread::sleep_for(10ms);
  }
  std::string url() const { return "http://" + address_ + "/file"; }
  std::string http2_url() const { return "http://" + http2_address_ + "/file"; }
  std::string file() const { return folder_ / "file"; }

 private:
  const TemporaryFolder folder_;
  // Port 0 lets the system choose a free one. The socket is a temporary, closed once its address
  // has been read, so that nginx can bind the port itself. Both addresses are set before the
  // constructor's body writes them into the settings.
  const std::string address_ = local_address(listen_on("127.0.0.1", 0).value()).text;
  const std::string http2_address_ = local_address(listen_on("127.0.0.1", 0).value()).text;
  // Optional, because it can start only after the files are written. As the last member it's
  // destroyed first, while the folder still exists.
  std::optional<ChildProcess> process_;
};

double requests_a_second(const std::string& url) {
  // Four threads keep 64 connections busy for three seconds. Both servers get the same header.
  const std::string report = output_of("wrk", {"-t4", "-c64", "-d3s", "-H", "Accept-Encoding: gzip", url});
  constexpr std::string_view label = "Requests/sec:";
  // stod skips the blanks after the label and stops after the number.
  return std::stod(report.substr(report.find(label) + label.size()));
}

/// The same file from both.
Figures compare(const test::Program& program, const std::string& path) {
  // The body is asked for with the same encoding that wrk accepts later, and nginx serves it as a
  // plain file, without compressing anything itself.
  const Nginx nginx(program.ask({.url = path, .headers = {{"accept-encoding", "gzip"}}}).body);
  return {.ours = requests_a_second(program.url(path)), .peer = requests_a_second(nginx.url())};
}

Figures measure_health() {
  // The temporary program lives until compare() has returned, so it's there for the whole
  // measurement.
  return compare(test::Program(), "/api/health");
}

const Registration health({
    .name = "health",
    .work = "requests for /api/health",
    .unit = "a second",
    .peer = "nginx",
    .aim = {Aim::Kind::at_least_times_peer, 0.8},
    .measure = measure_health,
});

double http2_requests_a_second(const std::string& url) {
  // 20 connections with up to 100 streams each keep as many as 2,000 requests open at once.
  const std::string report = output_of("h2load", {"-t4", "-c20", "-m100", "-D3", url});
  const size_t end = report.find(" req/s");
  // Goes back from the unit to the blank before the number: in "3.00s, 5120.50 req/s" it finds
  // 5120.50.
  return std::stod(report.substr(report.rfind(' ', end - 1), end));
}

Figures measure_http2() {
  const test::Program program;
  const Nginx nginx(program.get("/api/health").body);
  return {.ours = http2_requests_a_second(program.url("/api/health")),
          .peer = http2_requests_a_second(nginx.http2_url())};
}

const Registration http2({
    .name = "http2",
    .work = "requests for /api/health by HTTP/2",
    .unit = "a second",
    .peer = "nginx",
    .aim = {Aim::Kind::at_least_times_peer, 0.8},
    .measure = measure_http2,
});

Figures measure_console() {
  const test::Program program;
  const std::string page = program.get("/").body;
  // The script's name is read from the page, so it needn't be known here. The first path under
  // /assets/ is taken, up to its closing quote: src="/assets/a.js" gives /assets/a.js.
  const size_t script = page.find("/assets/");
  if (script == page.npos) throw std::runtime_error("the console isn't built");
  return compare(program, page.substr(script, page.find('"', script) - script));
}

const Registration console({
    .name = "console",
    .work = "requests for the console's script",
    .unit = "a second",
    .peer = "nginx",
    .aim = {Aim::Kind::at_least_times_peer, 0.5},
    .measure = measure_console,
});

double megabytes_a_second(const std::string& url) {
  // curl reports the average in bytes a second, so 125,000,000 becomes 125. The content itself is
  // thrown away.
  return std::stod(output_of("curl", {"-s", "-o", "/dev/null", "-w", "%{speed_download}", url})) / 1e6;
}

Figures measure_download() {
  constexpr uint64_t size = 1 << 30;
  // nginx starts with an empty file, which keeps the first request that its constructor waits for
  // small. The file grows to 1 GiB only afterwards; where the file system allows holes, this takes
  // hardly any space on the disk.
  const Nginx nginx("");
  std::filesystem::resize_file(nginx.file(), size);
  const test::Program program;
  // The program is pointed at nginx's own folder, so both send the very same file.
  program.post("/api/cwd/validate", {{"cwd", parent_path(nginx.file())}});
  const std::string url = program.url("/api/files" + nginx.file() + "?type=download");
  // More is better here, unlike with times, so the aim is a least share of the peer's figure.
  return medians(5, [&] { return megabytes_a_second(url); }, [&] { return megabytes_a_second(nginx.url()); });
}

const Registration download({
    .name = "download",
    .work = "a download of 1 GB",
    .unit = "MB a second",
    .peer = "nginx",
    .aim = {Aim::Kind::at_least_times_peer, 0.8},
    .measure = measure_download,
});

}  // namespace
}  // namespace corvid::bench
