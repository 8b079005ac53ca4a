// The questions that sign-ins ask people, such as for a code, and who waits for the answers.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "base/guarded.h"

namespace corvid {

/// Each question has one answer at most, and goes with the sign-in that asked it. Any thread may call.
class SignInQuestions {
 public:
  /// Gets the answer. False when the sign-in has ended meanwhile.
  using Take = std::function<bool(const std::string& answer)>;

  /// A question, for as long as this lives. It must not outlive its SignInQuestions.
  class Question {
   public:
    Question(SignInQuestions& questions, std::string token);
    ~Question();
    Question(const Question&) = delete;
    /// Whoever answers names it by this.
    const std::string& token() const { return token_; }

   private:
    SignInQuestions& questions_;
    const std::string token_;
  };
  /// The token must be unlike all others.
  std::unique_ptr<Question> ask(std::string token, Take take);

  enum class Outcome : uint8_t { taken, unknown, answered_before, too_late };
  Outcome answer(const std::string& token, const std::string& text);

 private:
  Guarded<std::map<std::string, std::shared_ptr<const Take>>> waiting_;  // null once answered
};

}  // namespace corvid
