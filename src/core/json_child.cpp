#include "core/json_child.h"

#include "base/text.h"

namespace corvid {
namespace {

constexpr size_t longest_error_line = 64 << 10;

// A number and the text of its digits are different ids.
std::string id_text(const Json& message) {
  return write_json(member_or_null(message, "id"));
}

}  // namespace

JsonChild::JsonChild(JsonChildOptions options)
    : options_(std::move(options)),
      output_(
          options_.longest_line, [this](std::string_view line) { take_line(line); },
          [this] { take_long_line(); }, [this](std::string_view piece) { long_line_.add(piece); }),
      errors_(longest_error_line, [this](std::string_view line) { options_.on_error_line(line); }, [] {}) {}

JsonChild::~JsonChild() = default;

Result<std::unique_ptr<JsonChild>> JsonChild::start(const ProcessCommand& command, JsonChildOptions options) {
  std::unique_ptr<JsonChild> child(new JsonChild(std::move(options)));
  JsonChild& self = *child;
  ChildOptions child_options{.on_output = [&self](std::string_view bytes) { self.output_.add(bytes); },
                             .on_output_end = [&self] { self.fall_silent(); },
                             .on_round = self.options_.on_round,
                             .takes_input = true,
                             .input_room = self.options_.input_room,
                             .grace = self.options_.grace};
  if (self.options_.on_error_line)
    child_options.on_errors = [&self](std::string_view bytes) { self.errors_.add(bytes); };
  self.child_ = TRY(ChildProcess::start(command, std::move(child_options)));
  TRY(self.task_.start("read from child", [&self] { self.read_to_end(); }));
  return child;
}

void JsonChild::read_to_end() {
  if (options_.on_start) options_.on_start();
  const Result<int> exit_code = child_->wait(task_.token());
  errors_.finish();
  if (options_.on_end) options_.on_end(exit_code);
}

void JsonChild::fall_silent() {
  // Before anyone hears of it, so that nobody asks again here.
  silent_ = true;
  output_.finish();
  replies_.close(options_.gone);
}

Result<uint64_t> JsonChild::write(const Json& message) {
  if (over()) return std::unexpected(options_.gone);
  auto written = child_->write(write_json(message) + "\n");
  if (!written) stop();
  return written;
}

Result<> JsonChild::send(const Json& message) {
  TRY(write(message));
  return {};
}

Result<Json> JsonChild::request(const Json& message, std::chrono::nanoseconds limit,
                                const CancelToken& cancel, Replies::Read read) {
  const std::string id = id_text(message);
  const auto reply = replies_.await(id, std::move(read));
  if (!reply) return std::unexpected(options_.gone);
  const auto written = write(message);
  if (!written && replies_.withdraw(id, *reply)) return std::unexpected(written.error());
  if (auto answer = replies_.wait(id, *reply, limit, cancel)) return *std::move(answer);
  if (cancel.cancelled()) return fail_cancelled();
  if (written && child_->taken_input() < *written) stop();
  return fail(ErrorKind::timed_out, "no answer in time");
}

// What the child says.

std::optional<std::string> JsonChild::answered_id(const Json& message) const {
  if (!find_member(message, "id") || find_member(message, "method") || !options_.is_reply(message))
    return std::nullopt;
  return id_text(message);
}

void JsonChild::take_line(std::string_view line) {
  auto message = parse_json(line, {.max_depth = options_.max_depth});
  if (!message) {
    if (!options_.skips_bad_text && !is_utf8(line))
      replies_.fail_all({"stream did not contain valid UTF-8", ErrorKind::invalid});
    return;
  }
  const auto id = answered_id(*message);
  if (id && replies_.answer(*id, *message)) return;
  if (options_.on_message) options_.on_message(*std::move(message), line.size());
}

void JsonChild::take_long_line() {
  const Error too_long{fmt::format("the answer has more than {} bytes", options_.longest_line),
                       ErrorKind::too_large};
  if (const auto id = answered_id(long_line_.take())) replies_.fail(*id, too_long);
  if (options_.on_long_line) options_.on_long_line();
}

}  // namespace corvid
