/*
 * Lays the settings over the options of one request: a value that is set wins, an absent one
 * leaves the request's own.
 */
#include "ai/provider.h"

namespace corvid {

StreamOptions merge_stream_options(const StreamSettings& settings, StreamOptions options) {
  options.request_timeout = settings.request_timeout.value_or(options.request_timeout);
  options.stream_idle_timeout = settings.stream_idle_timeout.value_or(options.stream_idle_timeout);
  if (settings.max_retries) options.max_retries = settings.max_retries;
  options.max_retry_delay = settings.max_retry_delay.value_or(options.max_retry_delay);
  options.cache_retention = settings.cache_retention.value_or(options.cache_retention);
  // Budgets are replaced as a whole, while headers and metadata are merged name by name, keeping
  // those the settings don't mention.
  if (settings.thinking_budgets) options.thinking_budgets = *settings.thinking_budgets;
  for (const auto& [name, value] : settings.headers) options.headers.set(name, value);
  for (const auto& [key, value] : settings.metadata) options.metadata[key] = value;
  return options;
}

}  // namespace corvid
