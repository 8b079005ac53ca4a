// The services that packages and skills come from. Companies have their own: environment variables name them.
#pragma once

#include <chrono>
#include <string>

#include "base/cancel.h"
#include "base/json.h"
#include "http/message.h"

namespace corvid {

// Addresses without a slash at the end.

/// Where "owner/repository" lies: GITHUB_SERVER_URL.
std::string git_host_address();
/// What answers questions about repositories there: GITHUB_API_URL.
std::string git_host_api_address();
/// Finds skills, and has a page for each: SKILLS_API_URL.
std::string skills_service_address();

/// The JSON that one of them answers; null when it is none. Errors are those of the connection, or say
/// "HTTP 404 Not Found".
Result<Json> ask_service(const std::string& url, http::Headers headers, std::chrono::seconds timeout,
                         const CancelToken& cancel);

}  // namespace corvid
