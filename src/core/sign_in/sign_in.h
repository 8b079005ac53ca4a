// Signing in to model providers with an account in place of a key. What comes of it stands in auth.json,
// where requests for models find it.
//
// What the page is told, and what it may answer, holds no token, and neither does a log.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/json.h"
#include "core/settings/paths.h"
#include "core/sign_in/questions.h"

namespace corvid {

/// What runs the sign-ins that the engine brings: node, and the folder of the engine's package.
struct SignInHelper {
  std::string node;
  std::string package;
};

struct SignInContext {
  const AgentPaths& paths;
  SignInQuestions& questions;
  std::optional<SignInHelper> helper;    // nothing when there is no engine
  std::function<void()> on_new_account;  // called before the page hears of it
};

/// Tells the page an event: "auth", "device_code", "progress", "prompt_request", "select_request", and at
/// last "success", "error" or "cancelled". False when nobody follows any more.
using TellSignInEvent = std::function<bool(const Json& event)>;

/// Runs a sign-in to its end, which comes at once when the token fires, or soon after nobody follows it.
using SignIn = std::function<void(const TellSignInEvent& tell, const CancelToken& cancel)>;

struct SignInRefusal {
  int status;  // of HTTP
  std::string message;
};

/// What is missing for a provider's sign-in: the variable for a client id, or "nimbo", the engine. Empty when
/// it can begin.
std::string_view missing_for_sign_in(std::string_view provider, bool has_helper);

/// The sign-in of a provider. What the context refers to must outlive it.
Result<SignIn, SignInRefusal> prepare_sign_in(const SignInContext& context, const std::string& provider);

}  // namespace corvid
