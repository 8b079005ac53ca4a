/*
 * Sends small HTTP requests to a provider, to list its models or to try one of them. ask() is the
 * common way out: it sets the headers, sends, and hides the credentials in what comes back. A list
 * is looked for at up to two addresses, and further pages are asked of the one that gave it. A
 * trial goes through up to three forms of the plain question and may end with one that offers a
 * tool, built on the form that was sent last.
 */
#include "core/models/provider_requests.h"

#include <algorithm>

#include "ai/providers/anthropic/request.h"
#include "ai/providers/openai/completions_request.h"
#include "ai/providers/openai/responses_request.h"
#include "base/text.h"
#include "base/version.h"
#include "http/client.h"
#include "http/wire.h"

namespace corvid {

constexpr Field connection_test_fields[]{
    field<&ConnectionTest::ok>("ok"),
    field<&ConnectionTest::latency_ms>("latencyMs"),
    field<&ConnectionTest::status>("status"),
    field<&ConnectionTest::response_text>("responseText"),
    field<&ConnectionTest::refuses_tools>("refusesTools", Presence::skip_if_empty),
};
constexpr FieldList ConnectionTest::fields = connection_test_fields;

namespace {

// What came back, with credentials already hidden. `url` is the address that was asked, which the
// search for a list needs to continue with the right one of two places.
struct Answer {
  int status;
  std::string text;
  std::string url;

  bool ok() const { return status >= 200 && status < 300; }
  /// Some servers refuse with a status of success, or have a page for every address.
  bool is_refusal() const {
    // An "error" member that is null doesn't count, as some answers carry it beside their result.
    // Text that isn't JSON passes unless it starts like a page of HTML.
    return !ok() || trim(text).starts_with('<') ||
           !member_or_null(parse_json(text).value_or(nullptr), "error").is_null();
  }
};

std::string without_slashes(std::string_view url) {
  // For a text of slashes alone the search returns npos, and adding 1 wraps to 0, which gives an
  // empty string.
  return std::string(url.substr(0, url.find_last_not_of('/') + 1));
}

http::Headers credential_headers(const ProviderConnection& connection) {
  http::Headers headers{{"Accept", "application/json"}, {"User-Agent", fmt::format("corvid/{}", version)}};
  // Without a key the two general headers are all that is sent, and anthropic-version stays out as
  // well.
  if (!connection.key) return headers;
  if (connection.api == model_api::anthropic_messages) headers.add("anthropic-version", "2023-06-01");
  if (connection.api == model_api::anthropic_messages && connection.key_is_token)
    if (const auto flag = anthropic::token_flag(connection.base_url); !flag.empty())
      headers.add("anthropic-beta", std::string(flag));
  // The Anthropic protocol takes a key in x-api-key but an account's token as a bearer, so the
  // token falls through to the last branch.
  if (connection.api == model_api::anthropic_messages && !connection.key_is_token) {
    headers.add("x-api-key", *connection.key);
  } else if (connection.api == "google-generative-ai") {
    headers.add("x-goog-api-key", *connection.key);
  } else {
    headers.add("Authorization", "Bearer " + *connection.key);
  }
  return headers;
}

// Replaces whatever headers the request had. An answer with any status is a success here, so
// callers have to check it; failure means that nothing came back. A body that can't be read counts
// as empty.
Result<Answer> ask(http::ClientRequest request, const ProviderConnection& connection,
                   const CancelToken& cancel) {
  constexpr size_t limit = 32 << 20;
  request.headers = credential_headers(connection);
  if (request.body) request.headers.add("Content-Type", "application/json");
  // Copies, since the request is moved into send() while the headers are needed afterwards to find
  // the credentials in the body.
  const http::Headers headers = request.headers;
  const std::string url = request.url;
  http::ClientResponse response = TRY(http::send(std::move(request), cancel));
  const auto body = response.read_all(limit);
  return Answer{response.status(), http::hide_credentials(to_utf8(body.value_or("")), headers), url};
}

// A list may be the answer itself or stand under one of four names, and may be an object keyed by
// model as well as an array. Empty ones don't count.
bool lists_models(const Json& answer) {
  const auto has_items = [](const Json& value) {
    return (value.is_array() && !value.get_array().empty()) ||
           (value.is_object() && !value.get_object().empty());
  };
  if (answer.is_array()) return has_items(answer);
  return std::ranges::any_of(std::array{"data", "models", "results", "items"}, [&](const char* key) {
    const Json* list = find_member(answer, key);
    return list && has_items(*list);
  });
}

/// Where a list is looked for first: where the usual protocol has it, or right below the address. When
/// nothing is there, the other place follows.
enum class ListingPlace { below_v1, below_address };

struct ListingAddresses {
  std::string first, second;
};
ListingAddresses listing_addresses(std::string_view base_url, ListingPlace place) {
  const std::string base = without_slashes(base_url);
  const std::string right_below = base + "/models", below_v1 = base + "/v1/models";
  for (const std::string_view end : {"/v1", "/chat/completions"})
    if (base.ends_with(end)) return {right_below, base.substr(0, base.size() - end.size()) + "/models"};
  if (place == ListingPlace::below_v1) return {below_v1, right_below};
  return {right_below, below_v1};
}

/// A short question, in the form that one address takes.
struct Question {
  std::string url;
  Json body;
};

constexpr std::string_view question_text = "Reply with OK only.";

Json chat_question(std::string_view model) {
  return {{"model", model},
          {"max_tokens", 16},
          {"messages", JsonArray{Json{{"role", "user"}, {"content", question_text}}}}};
}

// Assumes an address without a version. For others it may miss, which test_model() makes up for
// with session_question().
Question usual_question(const ProviderConnection& connection, std::string_view model) {
  const bool anthropic = connection.api == model_api::anthropic_messages;
  return {without_slashes(connection.base_url) + (anthropic ? "/v1/messages" : "/v1/chat/completions"),
          chat_question(model)};
}

// As a session would ask.
Question session_question(const ProviderConnection& connection, std::string_view model) {
  // The same question as before, so its address is equal and test_model() doesn't ask it twice.
  if (connection.api == model_api::anthropic_messages) return usual_question(connection, model);
  if (connection.api == model_api::openai_responses)
    return {openai::responses_url(connection.base_url),
            {{"model", model}, {"max_output_tokens", 16}, {"input", question_text}}};
  return {openai::completions_url(connection.base_url), chat_question(model)};
}

// The same with a tool, which a model without tools refuses.
Question with_tool(Question question) {
  // Three forms, told apart by the end of the address: messages wants `input_schema`, responses a
  // flat tool with a type, and chat completions the tool nested under "function".
  const Json takes_nothing{{"type", "object"}, {"properties", JsonObject()}};
  JsonObject tool{{"name", "get_time"}, {"description", "Tells the time"}};
  if (question.url.ends_with("/messages")) {
    tool["input_schema"] = takes_nothing;
  } else {
    tool["parameters"] = takes_nothing;
    if (question.url.ends_with("/responses"))
      tool["type"] = "function";
    else
      tool = {{"type", "function"}, {"function", tool}};
  }
  question.body.as_object()["tools"] = JsonArray{tool};
  return question;
}

// At most 30 seconds for one request. The two addresses of a listing together make up the minute
// that fetch_model_listing() may take.
Result<Answer> get(std::string url, const ProviderConnection& connection, const CancelToken& cancel) {
  return ask({.url = std::move(url),
              .connect_timeout = std::chrono::seconds(10),
              .request_timeout = std::chrono::seconds(20),
              .total_timeout = std::chrono::seconds(30)},
             connection, cancel);
}

Result<Json> read_listing(const Answer& answer) {
  if (!answer.ok())
    return fail("Upstream returned HTTP {} {}: {}", answer.status, http::status_reason(answer.status),
                first_bytes(answer.text, 500));
  auto listing = parse_json(answer.text);
  if (!listing) return fail("Upstream model list was not valid JSON");
  return *std::move(listing);
}

Result<ModelListing> find_listing(const ProviderConnection& connection, ListingPlace place,
                                  const CancelToken& cancel) {
  const ListingAddresses addresses = listing_addresses(connection.base_url, place);
  Answer answer = TRY(get(addresses.first, connection, cancel));
  // Only a 404 leads to the other place; a 401, say, would be about the key and is reported at
  // once. If the other place fails too, the first answer stays and its error is the one shown.
  if (answer.status == 404)
    if (auto other = get(addresses.second, connection, cancel); other && other->ok())
      answer = *std::move(other);
  Json listing = TRY(read_listing(answer));
  return ModelListing{std::move(listing), std::move(answer.url)};
}

/// Asks for the page after this one; empty when it is the last.
std::string next_page_query(const Json& page) {
  // Two ways of paging are known: a token for the next page, or a flag together with the last id.
  // With the flag but no id there is nothing to go on from, and the listing ends.
  if (const auto token = string_member(page, "nextPageToken"); token && !token->empty())
    return "?pageToken=" + percent_encode(*token);
  const Json* more = find_member(page, "has_more");
  const auto last = string_member(page, "last_id");
  return more && *more == Json(true) && last ? "?after_id=" + percent_encode(*last) : "";
}

}  // namespace

Result<ModelListing> fetch_model_listing(const ProviderConnection& connection, const CancelToken& cancel) {
  ModelListing listing = TRY(find_listing(connection, ListingPlace::below_v1, cancel));
  // Looks at the raw answer, which is handed on unparsed, so an empty list fails here and not at
  // the caller.
  if (!lists_models(listing.answer)) return fail("No models found in the upstream response");
  return listing;
}

Result<std::vector<DiscoveredModel>> fetch_provider_models(const ProviderConnection& connection,
                                                           const CancelToken& cancel) {
  constexpr int most_pages = 50;  // for services that never come to an end
  ModelListing listing = TRY(find_listing(connection, ListingPlace::below_address, cancel));
  std::vector<DiscoveredModel> models = parse_model_listing(connection.api, listing.answer);
  if (models.empty()) return fail("{} listed no models", listing.endpoint);
  // Counts from 1 because the first page is already read, so there are at most 49 further
  // requests.
  for (int page = 1; page < most_pages; ++page) {
    const std::string query = next_page_query(listing.answer);
    if (query.empty()) break;
    // A page that fails makes the whole call fail. Models of earlier pages are dropped, so nobody
    // takes part of a list for all of it.
    const Answer answer = TRY(get(listing.endpoint + query, connection, cancel));
    listing.answer = TRY(read_listing(answer));
    for (DiscoveredModel& model : parse_model_listing(connection.api, listing.answer))
      models.push_back(std::move(model));
  }
  return models;
}

Result<ConnectionTest> test_model(const ProviderConnection& connection, const ModelTrial& trial,
                                  const CancelToken& cancel) {
  using Clock = std::chrono::steady_clock;
  auto start = Clock::now();
  const auto put = [&](const Question& question) {
    // The forms of the plain question share 20 seconds: if the first took 12, the next has 8. It
    // is computed at each call from `start`, and rounded up so that a fraction of a millisecond
    // doesn't become 0.
    const auto left = std::chrono::seconds(20) - (Clock::now() - start);
    return ask({.method = "POST",
                .url = question.url,
                .body = std::make_shared<const std::string>(write_json(question.body)),
                .total_timeout = std::chrono::ceil<std::chrono::milliseconds>(left)},
               connection, cancel);
  };
  Question question = usual_question(connection, trial.model);
  Answer answer = TRY(put(question));
  // Asked again only if the address differs, as the same question would be refused the same way.
  if (Question again = session_question(connection, trial.model);
      answer.is_refusal() && again.url != question.url) {
    question = std::move(again);
    answer = TRY(put(question));
  }
  // Newer models know the limit by another name, or think longer than it allows. One protocol insists on it.
  if (answer.is_refusal() && answer.text.contains("max_tokens") &&
      connection.api != model_api::anthropic_messages && question.body.as_object().erase("max_tokens") > 0)
    answer = TRY(put(question));
  // Spans all forms that were tried, but not the question with the tool.
  const auto latency = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - start);
  // Kept now, because `answer` is overwritten by the one to the tool.
  const bool answers = !answer.is_refusal();
  if (answers && trial.with_tool) {
    // Starts the clock anew, which gives the question with the tool its own 20 seconds.
    start = Clock::now();
    answer = TRY(put(with_tool(std::move(question))));
  }
  // Status and text are those of the last answer. Tools count as refused only if the plain
  // question was answered before; without a tool both conditions look at the same answer and
  // exclude each other.
  return ConnectionTest{!answer.is_refusal(), latency.count(), answer.status,
                        std::string(first_chars(answer.text, 300)), answers && answer.is_refusal()};
}

}  // namespace corvid
