// A single question to a model, outside of any session.
#pragma once

#include "ai/provider.h"
#include "core/settings/paths.h"

namespace corvid {

struct OneShotQuestion {
  std::string system_prompt;
  std::string text;
  uint64_t max_tokens;  // of the answer; thinking has its own
};

struct OneShotAnswer {
  std::string text;
  Usage usage;
};

/// Asks with the key that the model's provider has now. Firing the token closes the connection at once.
Result<OneShotAnswer> ask_model(const AgentPaths& paths, Model model, const OneShotQuestion& question,
                                const CancelToken& cancel);

}  // namespace corvid
