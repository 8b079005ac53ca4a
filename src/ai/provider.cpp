#include "ai/provider.h"

namespace corvid {

StreamOptions merge_stream_options(const StreamSettings& settings, StreamOptions options) {
  const auto replace = [](auto& option, const auto& setting) {
    if (setting) option = *setting;
  };
  replace(options.request_timeout, settings.request_timeout);
  replace(options.stream_idle_timeout, settings.stream_idle_timeout);
  replace(options.max_retries, settings.max_retries);
  replace(options.max_retry_delay, settings.max_retry_delay);
  replace(options.cache_retention, settings.cache_retention);
  replace(options.thinking_budgets, settings.thinking_budgets);
  for (const auto& [name, value] : settings.headers) options.headers.set(name, value);
  for (const auto& [key, value] : settings.metadata) options.metadata[key] = value;
  return options;
}

}  // namespace corvid
