#include "core/sign_in/questions.h"

namespace corvid {

SignInQuestions::Question::Question(SignInQuestions& questions, std::string token)
    : questions_(questions), token_(std::move(token)) {}

SignInQuestions::Question::~Question() {
  questions_.waiting_.with([&](auto& waiting) { waiting.erase(token_); });
}

std::unique_ptr<SignInQuestions::Question> SignInQuestions::ask(std::string token, Take take) {
  waiting_.with([&](auto& waiting) { waiting[token] = std::make_shared<const Take>(std::move(take)); });
  return std::make_unique<Question>(*this, std::move(token));
}

SignInQuestions::Outcome SignInQuestions::answer(const std::string& token, const std::string& text) {
  bool known = false;
  const auto take = waiting_.with([&](auto& waiting) -> std::shared_ptr<const Take> {
    const auto question = waiting.find(token);
    known = question != waiting.end();
    return known ? std::exchange(question->second, nullptr) : nullptr;
  });
  if (!known) return Outcome::unknown;
  if (!take) return Outcome::answered_before;
  return (*take)(text) ? Outcome::taken : Outcome::too_late;
}

}  // namespace corvid
