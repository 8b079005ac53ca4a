// The ways to sign in, one file each. Only this folder includes it.
#pragma once

#include "core/sign_in/sign_in.h"

namespace corvid {

/// Each returns when the account is stored. An error's text is for the page; of kind cancelled, nobody
/// answered or follows any more.
using SignInFlow = Result<> (*)(const SignInContext& context, const TellSignInEvent& tell,
                                const CancelToken& cancel);

/// The browser ends at a code, which the person brings back.
Result<> sign_in_with_code(const SignInContext& context, const TellSignInEvent& tell,
                           const CancelToken& cancel);
/// The person types a code of ours into the provider's page, on any device.
Result<> sign_in_with_device(const SignInContext& context, const TellSignInEvent& tell,
                             const CancelToken& cancel);
/// The engine's package knows the way.
Result<> sign_in_with_helper(const SignInContext& context, const std::string& provider,
                             const TellSignInEvent& tell, const CancelToken& cancel);

}  // namespace corvid
