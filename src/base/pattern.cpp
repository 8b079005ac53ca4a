/*
 * Compiles an expression with PCRE2 options that bring it close to JavaScript, and reports a bad
 * one as an error with its offset. Copies of a Pattern share the compiled code, while each match
 * makes its own working data.
 */
#include "base/pattern.h"

// Has to stand before the include, which picks the names for 8-bit text by it.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

namespace corvid {
namespace {

constexpr uint32_t javascript = PCRE2_UTF | PCRE2_ALT_BSUX | PCRE2_DOLLAR_ENDONLY | PCRE2_ALLOW_EMPTY_CLASS |
                                PCRE2_MATCH_UNSET_BACKREF | PCRE2_NEVER_BACKSLASH_C;
// Some 50 ms on a slow machine.
constexpr uint32_t attempts = 1'000'000;

}  // namespace

Result<Pattern> Pattern::compile(std::string_view expression, WordChars word_chars) {
  int error = 0;
  size_t offset = 0;
  std::shared_ptr<const pcre2_code> code(
      pcre2_compile(reinterpret_cast<PCRE2_SPTR>(expression.data()), expression.size(),
                    javascript | (word_chars == WordChars::ascii ? 0 : PCRE2_UCP), &error, &offset, nullptr),
      [](const pcre2_code* code) { pcre2_code_free(const_cast<pcre2_code*>(code)); });
  if (code) return Pattern(std::move(code));
  unsigned char message[256] = {};
  pcre2_get_error_message(error, message, sizeof message);
  return fail(ErrorKind::invalid, "{} at offset {} of the pattern {}", reinterpret_cast<const char*>(message),
              offset, expression);
}

bool Pattern::matches(std::string_view text) const {
  const std::unique_ptr<pcre2_match_data, void (*)(pcre2_match_data*)> data(
      pcre2_match_data_create(1, nullptr), pcre2_match_data_free);
  const std::unique_ptr<pcre2_match_context, void (*)(pcre2_match_context*)> context(
      pcre2_match_context_create(nullptr), pcre2_match_context_free);
  pcre2_set_match_limit(context.get(), attempts);
  // With room for one pair of offsets, a match that also set groups returns 0, so 0 counts as a
  // match. Negative results, such as no match, invalid UTF-8 or the limit reached, give false.
  return pcre2_match(code_.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), 0, 0, data.get(),
                     context.get()) >= 0;
}

}  // namespace corvid
