#include "core/sign_in/sign_in.h"

#include "core/models/account_services.h"
#include "core/models/providers.h"
#include "core/sign_in/flows.h"

namespace corvid {
namespace {

struct OwnFlow {
  std::string_view provider;
  SignInFlow flow;
  Service service;
};
constexpr OwnFlow own_flows[] = {{"anthropic", sign_in_with_code, Service::anthropic_login},
                                 {"github-copilot", sign_in_with_device, Service::github}};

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

std::string_view missing_for_sign_in(std::string_view provider, bool has_helper) {
  const auto* own = std::ranges::find(own_flows, provider, &OwnFlow::provider);
  if (own == std::end(own_flows)) return has_helper ? "" : "nimbo";
  return client_id(own->service).empty() ? client_id_variable(own->service) : "";
}

Result<SignIn, SignInRefusal> prepare_sign_in(const SignInContext& context, const std::string& provider) {
  for (const auto& [name, flow, service] : own_flows)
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
