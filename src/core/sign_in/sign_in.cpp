#include "core/sign_in/sign_in.h"

#include "core/models/providers.h"
#include "core/sign_in/flows.h"

namespace corvid {
namespace {

SignIn run_flow(const SignInContext& context,
                std::function<Result<>(const TellSignInEvent& tell, const CancelToken& cancel)> flow) {
  return [context, flow = std::move(flow)](const TellSignInEvent& tell, const CancelToken& cancel) {
    const Result<> done = flow(tell, cancel);
    if (done) {
      context.on_new_account();
      tell({{"type", "success"}});
    } else if (done.error().kind == ErrorKind::cancelled) {
      if (!cancel.cancelled()) tell({{"type", "cancelled"}});
    } else {
      tell({{"type", "error"}, {"message", done.error().message}});
    }
  };
}

}  // namespace

Result<SignIn, SignInRefusal> prepare_sign_in(const SignInContext& context, const std::string& provider) {
  constexpr std::pair<std::string_view, SignInFlow> own[] = {{"anthropic", sign_in_with_code},
                                                             {"github-copilot", sign_in_with_device}};
  for (const auto& [name, flow] : own)
    if (provider == name)
      return run_flow(context, [context, flow](const auto& tell, const auto& cancel) {
        return flow(context, tell, cancel);
      });
  const ProviderInfo* info = find_provider_info(provider);
  if (!info || info->sign_in_label.empty())
    return std::unexpected(
        SignInRefusal{501, fmt::format("OAuth login for {} is not implemented yet", provider)});
  if (!context.helper)
    return std::unexpected(
        SignInRefusal{501, fmt::format("OAuth login for {} requires the bundled nimbo runtime", provider)});
  return run_flow(context, [context, provider](const auto& tell, const auto& cancel) {
    return sign_in_with_helper(context, provider, tell, cancel);
  });
}

}  // namespace corvid
