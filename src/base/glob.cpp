/*
 * Translates a glob into a regular expression and matches whole texts with RE2. Translator walks
 * the pattern once from left to right: at_ marks the next byte to read, and expression_ grows with
 * each piece understood. Open braces wait in groups_ until they are closed, and any left at the
 * end are an error. A Translator serves for one translation, as translate moves the expression
 * out.
 */
#include "base/glob.h"

#include <re2/re2.h>

#include "base/text.h"

namespace corvid {
namespace {

/// Writes a glob as a regular expression.
class Translator {
 public:
  Translator(std::string_view pattern, GlobStyle style)
      : pattern_(pattern), ignore_file_(style == GlobStyle::ignore_file) {}

  Result<std::string> translate() {
    while (!rest().empty()) TRY(translate_next());
    if (!groups_.empty()) return fail(ErrorKind::invalid, "unclosed alternatives; missing '}}'");
    return std::move(expression_);
  }

 private:
  std::string_view rest() const { return pattern_.substr(at_); }
  bool skip(std::string_view text) {
    if (!rest().starts_with(text)) return false;
    at_ += text.size();
    return true;
  }
  std::string_view next_char() {
    const std::string_view character = first_chars(rest(), 1);
    at_ += character.size();
    return character;
  }
  static std::string quote(std::string_view character) { return re2::RE2::QuoteMeta(character); }

  Result<> translate_next() {
    const bool begins_name = this->begins_name();
    if (begins_name && skip("**/")) {
      expression_ += "(?:.*/)?";
      while (skip("**/")) {
      }
    } else if (begins_name && rest() == "**") {
      at_ = pattern_.size();
      expression_ += ignore_file_ ? ".+" : ".*";
    } else if (skip("*")) {
      while (skip("*")) {
      }
      expression_ += ignore_file_ ? "[^/]*" : ".*";
    } else if (skip("?")) {
      expression_ += ignore_file_ ? "[^/]" : ".";
    } else if (skip("[")) {
      TRY(translate_class());
    } else if (ignore_file_) {
      if (skip("\\") && rest().empty()) return fail(ErrorKind::invalid, "nothing follows the last '\\'");
      expression_ += quote(next_char());
    } else {
      TRY(translate_alternatives());
    }
    return {};
  }

  // The alternatives of a group stand where the group does.
  bool begins_name() const {
    if (at_ == 0 || pattern_[at_ - 1] == '/') return true;
    return !groups_.empty() && groups_.back().alternative == at_ && groups_.back().begins_name;
  }

  Result<> translate_alternatives() {
    // This must be asked before skip moves at_ past the brace.
    const bool begins_name = this->begins_name();
    if (skip("{")) {
      groups_.push_back({.begins_name = begins_name, .alternative = at_});
      expression_ += "(?:";
    } else if (!groups_.empty() && skip(",")) {
      // Only inside a group does a comma separate; elsewhere it is quoted like other characters.
      groups_.back().alternative = at_;
      expression_ += '|';
    } else if (skip("}")) {
      if (groups_.empty()) return fail(ErrorKind::invalid, "unopened alternatives; missing '{{'");
      groups_.pop_back();
      expression_ += ')';
    } else {
      expression_ += quote(next_char());
    }
    return {};
  }

  Result<> translate_class() {
    const bool negated = skip("!") || skip("^");
    expression_ += negated ? "[^" : "[";
    // Without this "[^x]" would match "/" and reach beyond one name.
    if (negated && ignore_file_) expression_ += '/';
    // The first round doesn't look for the end, so a leading "]" is a member: "[]-]" holds "]" and
    // "-".
    for (bool first = true; first || !skip("]"); first = false) {
      if (rest().empty()) return fail(ErrorKind::invalid, "unclosed character class; missing ']'");
      // "[:digit:]"; the library knows the same names.
      if (const size_t end = rest().find(":]"); rest().starts_with("[:") && end != std::string_view::npos) {
        const std::string_view name = rest().substr(0, end + 2);
        // A name that RE2 doesn't know is no error; its "[" then becomes an ordinary member.
        if (re2::RE2("[" + std::string(name) + "]", re2::RE2::Quiet).ok()) {
          expression_ += name;
          at_ += name.size();
          continue;
        }
      }
      if (ignore_file_) skip("\\");
      const std::string_view low = next_char();
      expression_ += quote(low);
      // A "-" just before the closing "]" is a member of its own, not the start of a range.
      if (!rest().starts_with('-') || rest().starts_with("-]") || rest().size() < 2) continue;
      skip("-");
      if (ignore_file_) skip("\\");
      const std::string_view high = next_char();
      // UTF-8 sorts by bytes as it does by code points, so comparing the texts also works beyond
      // ASCII.
      if (high < low) return fail(ErrorKind::invalid, "invalid range; '{}' > '{}'", low, high);
      expression_ += '-' + quote(high);
    }
    expression_ += ']';
    return {};
  }

  struct Group {
    bool begins_name;    // it stands at the start of a name
    size_t alternative;  // where its present one begins
  };

  const std::string_view pattern_;
  const bool ignore_file_;
  size_t at_ = 0;
  std::vector<Group> groups_;  // those still open
  // With this flag "." matches newlines too, so "a\nb*" covers "a\nb\nc".
  std::string expression_ = "(?s)";
};

}  // namespace

Result<Glob> Glob::compile(std::string_view pattern, GlobStyle style) {
  if (!is_utf8(pattern)) return fail(ErrorKind::invalid, "invalid UTF-8");
  const std::string expression = TRY(Translator(pattern, style).translate());
  re2::RE2::Options options;
  options.set_log_errors(false);
  auto compiled = std::make_shared<const re2::RE2>(expression, options);
  if (!compiled->ok()) return fail(ErrorKind::invalid, "{}", compiled->error());
  return Glob(std::move(compiled));
}

bool Glob::matches(std::string_view text) const {
  // FullMatch ties the expression to both ends, which is why the translation adds no anchors.
  return re2::RE2::FullMatch({text.data(), text.size()}, *expression_);
}

}  // namespace corvid
