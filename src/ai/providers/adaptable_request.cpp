#include "ai/providers/adaptable_request.h"

#include <algorithm>
#include <map>

#include "ai/providers/history.h"
#include "ai/providers/output_room.h"
#include "base/guarded.h"
#include "base/text.h"

namespace corvid {

struct Wish {
  std::string_view api;  // of the services that may have it; empty: all
  bool (*told_by)(const SendError& refusal);
  /// `newest_reply`: when the last reply was made that the service had seen by then.
  void (*grant)(Inquiry& inquiry, int64_t newest_reply);
  bool by_model;  // holds for all that the model is asked, not for one conversation
};

namespace {

// Whether the service has read the request, and speaks of one of these.
bool names(const SendError& refusal, std::initializer_list<std::string_view> things) {
  if (refusal.status != 400 && refusal.status != 422) return false;
  const std::string message = to_lower_ascii(refusal.message);
  return std::ranges::any_of(things, [&](std::string_view thing) { return message.contains(thing); });
}

template <class Compat>
void set_switch(Inquiry& inquiry, std::optional<bool> Compat::* which, bool value) {
  Compat switches = compat_of<Compat>(inquiry.model);
  switches.*which = value;
  inquiry.model.compat = switches;
}

// Some insist on seeing the thoughts behind their calls again, and strict gateways refuse them.
bool speaks_of_thoughts(const SendError& refusal) {
  return names(refusal, {"reasoning_content"});
}
void change_thoughts(Inquiry& inquiry, int64_t) {
  const auto& compat = compat_of<OpenaiCompletionsCompat>(inquiry.model);
  const bool sent = compat.requires_reasoning_content.value_or(false);
  set_switch(inquiry, &OpenaiCompletionsCompat::requires_reasoning_content, !sent);
}

bool wants_adaptive_thinking(const SendError& refusal) {
  return names(refusal, {"thinking.type.adaptive"});
}
void think_adaptively(Inquiry& inquiry, int64_t) {
  set_switch(inquiry, &AnthropicMessagesCompat::force_adaptive_thinking, true);
}

// Strict gateways know only what was there when they were made.
bool refuses_eager_input(const SendError& refusal) {
  return names(refusal, {"eager_input_streaming"});
}
void leave_out_eager_input(Inquiry& inquiry, int64_t) {
  set_switch(inquiry, &AnthropicMessagesCompat::supports_eager_tool_input_streaming, false);
}

bool refuses_moved_thoughts(const SendError& refusal) {
  return names(refusal, {"bound to a different conversation"});
}
void leave_out_moved_thoughts(Inquiry& inquiry, int64_t) {
  inquiry.options.leave_out_moved_thoughts = true;
}

// A service knows its thoughts again only by the key, or the account, that they were made for.
bool refuses_thoughts(const SendError& refusal) {
  return names(refusal, {"encrypted content", "encrypted_content", "redacted_thinking"}) ||
         (names(refusal, {"signature"}) && names(refusal, {"thinking"}));
}
void disown_replies(Inquiry& inquiry, int64_t newest_reply) {
  for (SharedMessage& message : inquiry.context.messages) {
    const auto* reply = std::get_if<AssistantMessage>(&*message);
    if (!reply || reply->timestamp > newest_reply || !is_own_reply(*reply, inquiry.model)) continue;
    AssistantMessage foreign = *reply;
    foreign.provider.clear();
    message = std::make_shared<const AgentMessage>(std::move(foreign));
  }
}

// A server may hold less than is publicly known of its model. It adds to the prompt what we'd let the model
// write.
bool refuses_output_limit(const SendError& refusal) {
  return names(refusal, {"context length", "max_tokens", "max_completion_tokens", "max_output_tokens"});
}
void leave_out_output_limit(Inquiry& inquiry, int64_t) {
  inquiry.options.max_tokens = 0;
}
// One protocol insists on a limit. Where the prompt takes more than that, only a shorter prompt helps.
void lower_output_limit(Inquiry& inquiry, int64_t) {
  uint64_t& limit = inquiry.model.max_tokens;
  if (estimate_prompt_tokens(inquiry.context) >= limit) return;
  limit = std::min<uint64_t>(limit, 4096);
  inquiry.options.max_tokens = std::min(limit, inquiry.options.max_tokens.value_or(limit));
}

// Or the limit was all that a full window seemed to leave: logs, for instance, take more tokens than we
// think.
void expect_less_room(Inquiry& inquiry, int64_t) {
  inquiry.options.has_less_room = true;
}

// Whoever entered a model may not have said that it reads pictures, so those of people are sent. Services
// refuse them in many ways, some as if they themselves had failed. But a prompt that is too long would also
// pass without them, and the model never get one again.
bool may_refuse_pictures(const SendError& refusal) {
  if (refuses_output_limit(refusal)) return false;
  if (refusal.status >= 500) return to_lower_ascii(refusal.message).contains("image");
  return refusal.status >= 400 && !refusal.passing && refusal.status != 401 && refusal.status != 402;
}
void leave_out_pictures(Inquiry& inquiry, int64_t) {
  for (SharedMessage& message : inquiry.context.messages) {
    const auto* user = std::get_if<UserMessage>(&*message);
    const auto* content = user ? std::get_if<std::vector<Content>>(&user->content) : nullptr;
    std::vector<Content> replaced;
    if (!content || &readable_content(inquiry.model, *content, omitted_image, replaced) == content) continue;
    message = std::make_shared<const AgentMessage>(UserMessage{std::move(replaced), user->timestamp});
  }
}

// The first that fits is granted, so what may mean anything comes last.
constexpr Wish wishes[] = {
    {model_api::openai_completions, speaks_of_thoughts, change_thoughts, /*by_model=*/true},
    {model_api::anthropic_messages, wants_adaptive_thinking, think_adaptively, /*by_model=*/true},
    {model_api::anthropic_messages, refuses_eager_input, leave_out_eager_input, /*by_model=*/true},
    {model_api::anthropic_messages, refuses_moved_thoughts, leave_out_moved_thoughts, /*by_model=*/false},
    {"", refuses_thoughts, disown_replies, /*by_model=*/false},
    {model_api::openai_completions, refuses_output_limit, leave_out_output_limit, /*by_model=*/false},
    {model_api::openai_responses, refuses_output_limit, leave_out_output_limit, /*by_model=*/false},
    {model_api::anthropic_messages, refuses_output_limit, expect_less_room, /*by_model=*/false},
    {model_api::anthropic_messages, refuses_output_limit, lower_output_limit, /*by_model=*/false},
    {model_api::openai_completions, may_refuse_pictures, leave_out_pictures, /*by_model=*/true},
};

// The wishes that were granted, for whom, and when the newest reply was made by then.
using Place = std::tuple<const Wish*, std::string, std::string, std::string>;
Guarded<std::map<Place, int64_t>>& known_wishes() {
  static Guarded<std::map<Place, int64_t>> known;
  return known;
}

Place place_of(const Wish& wish, const Inquiry& inquiry) {
  return {&wish, inquiry.model.base_url, inquiry.model.id,
          wish.by_model ? "" : inquiry.options.cache_key.value_or("")};
}

bool may_have(const Inquiry& inquiry, const Wish& wish) {
  return wish.api.empty() || wish.api == inquiry.model.api;
}

int64_t newest_reply(const ProviderContext& context) {
  int64_t newest = 0;
  for (const SharedMessage& message : context.messages)
    if (const auto* reply = std::get_if<AssistantMessage>(&*message))
      newest = std::max(newest, reply->timestamp);
  return newest;
}

Inquiry grant_known_wishes(Inquiry inquiry) {
  for (const Wish& wish : wishes) {
    if (!may_have(inquiry, wish)) continue;
    const auto told = known_wishes().with([&](const auto& known) {
      const auto found = known.find(place_of(wish, inquiry));
      return found == known.end() ? std::nullopt : std::optional(found->second);
    });
    if (told) wish.grant(inquiry, *told);
  }
  return inquiry;
}

}  // namespace

AdaptableRequest::AdaptableRequest(Inquiry inquiry, Write write, SendOptions options)
    : inquiry_(grant_known_wishes(std::move(inquiry))),
      write_(std::move(write)),
      options_(std::move(options)),
      written_(write_(inquiry_)) {}

Result<http::ClientResponse, SendError> AdaptableRequest::send(const CancelToken& cancel) {
  auto response = send_with_retry(*written_, options_, cancel);
  while (!response && grant_wish(response.error())) response = send_with_retry(*written_, options_, cancel);
  return response;
}

std::optional<Result<http::ClientResponse, SendError>> AdaptableRequest::send_again(
    std::string_view refusal, const CancelToken& cancel) {
  // Without a status it may be busy as well, which tells nothing of what it takes.
  if (!grant_wish({{std::string(refusal)}, 400, {}, /*passing=*/true})) return std::nullopt;
  return send(cancel);
}

// False when the refusal tells none, or none that would change anything.
bool AdaptableRequest::grant_wish(const SendError& refusal) {
  for (const Wish& wish : wishes) {
    const bool granted = std::ranges::find(granted_, &wish) != granted_.end();
    if (granted || !may_have(inquiry_, wish) || !wish.told_by(refusal)) continue;
    Inquiry changed = inquiry_;
    wish.grant(changed, newest_reply(changed.context));
    auto request = write_(changed);
    if (!request || *request->body == *written_->body) continue;
    inquiry_ = std::move(changed);
    written_ = std::move(request);
    granted_.push_back(&wish);
    return true;
  }
  return false;
}

void AdaptableRequest::remember_wishes() const {
  constexpr size_t most = 1000;  // what is forgotten costs one refusal
  for (const Wish* wish : granted_)
    known_wishes().with([&](auto& known) {
      if (known.size() >= most) known.clear();
      known[place_of(*wish, inquiry_)] = newest_reply(inquiry_.context);
    });
}

}  // namespace corvid
