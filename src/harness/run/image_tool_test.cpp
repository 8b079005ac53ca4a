/*
 * Runs a fake tool and a user message through fitters that succeed, fail or are cancelled, and
 * compares the content or the error that comes out.
 */
#include "harness/run/image_tool.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

class Camera final : public AgentTool {
 public:
  const Tool& definition() const override { return definition_; }
  Result<AgentToolResult, AgentLoopError> execute(const std::string&, const Json&, const CancelToken&,
                                                  const ToolUpdateSink&) const override {
    // One text and one image, so that the tests also see that text passes unchanged.
    return AgentToolResult{.content = {TextContent{.text = "here"}, ImageContent{.data = "large"}}};
  }

 private:
  const Tool definition_{.name = "camera"};
};

// Ignores the token on purpose of the cancelled case below: it succeeds there too, so the error
// can only come from the check that the wrapper makes afterwards.
Result<std::vector<Content>> shrink(std::vector<Content> content, const CancelToken&) {
  for (Content& block : content)
    if (auto* image = std::get_if<ImageContent>(&block)) image->data = "small";
  return content;
}

TEST(ImageTool, FitsImagesWhereverTheyComeFrom) {
  const std::vector<Content> fitted{TextContent{.text = "here"}, ImageContent{.data = "small"}};
  const auto run = [](const ImageFitter& fit, const CancelToken& cancel) {
    return fit_images_of_tool(std::make_shared<Camera>(), fit)->execute("1", {}, cancel, {});
  };
  EXPECT_EQ(run(shrink, CancelToken::none())->content, fitted);
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_EQ(run(shrink, cancelled).error().message, "Image processing cancelled");
  // The fitter's own error must appear behind the prefix that names the step.
  const ImageFitter broken = [](std::vector<Content>, const CancelToken&) { return fail("no memory"); };
  EXPECT_EQ(run(broken, CancelToken::none()).error().message, "Image processing failed: no memory");

  const std::vector<Content> sent{TextContent{.text = "here"}, ImageContent{.data = "large"}};
  const auto message = fit_images_of_message(std::make_shared<const AgentMessage>(UserMessage{sent, 7}),
                                             shrink, CancelToken::none())
                           .value();
  // Comparing whole messages also covers the timestamp, 7, which has to survive the rebuilding.
  EXPECT_EQ(std::get<UserMessage>(*message), (UserMessage{fitted, 7}));
}

}  // namespace
}  // namespace corvid
