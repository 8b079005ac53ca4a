/*
 * Passes images through a fitter before they reach a conversation, from either of two sides. Tools
 * are wrapped so that their results are fitted after each successful execution, while user
 * messages are fitted directly. Content without images skips the fitter, and an empty fitter turns
 * the whole step off.
 */
#include "harness/run/image_tool.h"

namespace corvid {
namespace {

Result<std::vector<Content>> fit_images(std::vector<Content> content, const ImageFitter& fit,
                                        const CancelToken& cancel) {
  auto fitted = fit(std::move(content), cancel);
  if (!fitted) return fail("Image processing failed: {}", fitted.error().message);
  return fitted;
}

class ImageTool final : public AgentTool {
 public:
  ImageTool(SharedTool tool, ImageFitter fit) : tool_(std::move(tool)), fit_(std::move(fit)) {}

  // These questions go to the wrapped tool, since the defaults of AgentTool would otherwise answer
  // for it.
  const Tool& definition() const override { return tool_->definition(); }
  bool may_run_concurrently() const override { return tool_->may_run_concurrently(); }
  ToolReach reach(const Json& arguments) const override { return tool_->reach(arguments); }
  Result<Json, AgentLoopError> prepare_arguments(Json arguments) const override {
    return tool_->prepare_arguments(std::move(arguments));
  }

  Result<AgentToolResult, AgentLoopError> execute(const std::string& call_id, const Json& arguments,
                                                  const CancelToken& cancel,
                                                  const ToolUpdateSink& on_update) const override {
    // An error of the tool itself is returned as it is, before any fitting.
    auto result = TRY(tool_->execute(call_id, arguments, cancel, on_update));
    if (!has_images(result.content)) return result;
    auto content = fit_images(std::move(result.content), fit_, cancel);
    if (!content) return std::unexpected(AgentLoopError{.message = std::move(content).error().message});
    // A fitter may ignore the token and succeed all the same; its result is then dropped. A fitter
    // that fails is reported as failed, even after a cancellation.
    if (cancel.cancelled()) return std::unexpected(AgentLoopError{.message = "Image processing cancelled"});
    result.content = *std::move(content);
    return result;
  }

 private:
  const SharedTool tool_;
  const ImageFitter fit_;
};

}  // namespace

SharedTool fit_images_of_tool(SharedTool tool, const ImageFitter& fit) {
  return fit ? std::make_shared<ImageTool>(std::move(tool), fit) : tool;
}

Result<SharedMessage> fit_images_of_message(SharedMessage message, const ImageFitter& fit,
                                            const CancelToken& cancel) {
  const auto* user = std::get_if<UserMessage>(message.get());
  const auto* content = user ? std::get_if<std::vector<Content>>(&user->content) : nullptr;
  // Nothing to fit: the caller gets the same shared message back, not a copy.
  if (!fit || !content || !has_images(*content)) return message;
  auto fitted = TRY(fit_images(*content, fit, cancel));
  // The shared message is const, so a new one is built, with the old timestamp.
  return std::make_shared<const AgentMessage>(
      UserMessage{.content = std::move(fitted), .timestamp = user->timestamp});
}

}  // namespace corvid
