/*
 * Tells from a file's name, and if need be from its text, which language it is in, and from its
 * extension which media type it has. Everything rests on constant tables that are searched from
 * top to bottom, so the first fitting row wins. Names are put in lower case before they are looked
 * up, so those in the tables must be in lower case too.
 */
#include "core/files/kinds.h"

#include <algorithm>
#include <span>

#include "base/json.h"
#include "base/text.h"
#include "os/path.h"

namespace corvid {
namespace {

// What is looked up, with its names separated by blanks.
struct Row {
  std::string_view result;
  std::string_view names;
};

// These go before the extensions, so CMakeLists.txt is cmake and not text, and Cargo.lock is toml.
constexpr Row languages_by_name[] = {
    {"dockerfile", "dockerfile containerfile"},
    {"bash",
     ".env .zshrc .bashrc .profile .bash_profile .gitignore .npmignore .dockerignore .eslintignore "
     ".prettierignore"},
    {"vim", ".vimrc .gvimrc"},
    {"ini", ".npmrc .yarnrc .gitmodules .editorconfig .gitattributes"},
    {"ruby", "gemfile podfile rakefile brewfile fastfile guardfile vagrantfile"},
    {"makefile", "makefile gnumakefile justfile taskfile"},
    {"json", ".babelrc .eslintrc .prettierrc .stylelintrc"},
    {"toml", "cargo.lock"},
    {"cmake", "cmakelists.txt"},
};

struct Prefix {
  std::string_view language;
  std::string_view prefix;
};
// For names with anything behind them: .env.local is bash by this table, while its extension would
// be "local".
constexpr Prefix languages_by_prefix[] = {
    {"dockerfile", "dockerfile."}, {"dockerfile", "containerfile."}, {"bash", ".env."}};

// Extensions stand here without their dot. One that is missing makes the file "text", which lets
// its contents be looked at.
constexpr Row languages_by_extension[] = {
    {"c", "c h"},
    {"r", "r"},
    {"typescript", "ts mts cts"},
    {"tsx", "tsx"},
    {"javascript", "js mjs cjs"},
    {"jsx", "jsx"},
    {"python", "py"},
    {"ruby", "rb"},
    {"perl", "pl"},
    {"go", "go"},
    {"rust", "rs"},
    {"kotlin", "kt kts"},
    {"cpp", "cc cpp cxx hpp hxx"},
    {"csharp", "cs"},
    {"objectivec", "mm"},
    {"elixir", "ex exs"},
    {"haskell", "hs"},
    {"ocaml", "ml"},
    {"markdown", "md mdx"},
    {"bash", "sh zsh env bash fish gitignore"},
    {"hcl", "tf hcl tfvars"},
    {"php", "php"},
    {"lua", "lua"},
    {"zig", "zig"},
    {"clojure", "clj"},
    {"nix", "nix"},
    {"html", "htm html"},
    {"markup", "vue astro svelte"},
    {"handlebars", "hbs mustache handlebars"},
    {"css", "css"},
    {"scss", "scss"},
    {"less", "less"},
    {"yaml", "yml yaml"},
    {"ini", "ini cfg properties"},
    {"xml", "xml plist"},
    {"latex", "tex"},
    {"powershell", "ps1 psm1"},
    {"batch", "bat cmd"},
    {"sql", "sql"},
    {"graphql", "gql graphql"},
    {"pdf", "pdf"},
    {"java", "java"},
    {"dart", "dart"},
    {"json", "json jsonl jsonc json5"},
    {"toml", "toml"},
    {"diff", "diff patch"},
    {"http", "http"},
    {"word", "docx"},
    {"swift", "swift"},
    {"scala", "scala"},
    {"protobuf", "proto"},
    {"groovy", "groovy gradle"},
};

// Kept apart from the languages, as the two don't cover the same files: svg has a media type but
// no language here, so the contents decide that.
constexpr Row types_by_extension[] = {
    {"image/png", "png"},
    {"image/jpeg", "jpg jpeg"},
    {"image/gif", "gif"},
    {"image/svg+xml", "svg"},
    {"image/bmp", "bmp"},
    {"image/x-icon", "ico"},
    {"image/webp", "webp"},
    {"image/avif", "avif"},
    {"audio/mpeg", "mp3"},
    {"audio/wav", "wav"},
    {"audio/ogg", "ogg oga opus"},
    {"audio/mp4", "m4a"},
    {"audio/aac", "aac"},
    {"audio/flac", "flac"},
    {"audio/webm", "weba"},
    {"video/mp4", "mp4 m4v"},
    {"video/quicktime", "mov"},
    {"video/ogg", "ogv"},
    {"video/webm", "webm"},
    {"application/pdf", "pdf"},
    {"application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"},
};

// Programs that a script's first line may name. The first that occurs there counts.
constexpr Prefix languages_by_interpreter[] = {
    {"python", "python"},  {"javascript", "node"}, {"javascript", "deno"},
    {"javascript", "bun"}, {"ruby", "ruby"},       {"perl", "perl"},
    {"php", "php"},        {"powershell", "pwsh"}, {"powershell", "powershell"},
    {"lua", "lua"},        {"r", "rscript"},       {"bash", "bash"},
    {"bash", "zsh"},       {"bash", "fish"},       {"bash", "/sh"},
    {"bash", " sh"},
};

// Whether the name stands there as a whole word.
bool lists(std::string_view names, std::string_view name) {
  // A hit inside a longer name doesn't end the search, as a whole word may come later. "m" isn't
  // in "mm": at 0 a letter follows, and at 1 one goes before.
  for (size_t at = names.find(name); at != names.npos; at = names.find(name, at + 1)) {
    const size_t end = at + name.size();
    if ((at == 0 || names[at - 1] == ' ') && (end == names.size() || names[end] == ' ')) return true;
  }
  return false;
}

std::optional<std::string_view> look_up(std::span<const Row> rows, std::string_view name) {
  // A blank separates the names in a row, so the extension of "a.c h" would otherwise fit the row
  // "c h" as a whole.
  if (name.empty() || name.contains(' ')) return std::nullopt;
  const auto* row = std::ranges::find_if(rows.data(), rows.data() + rows.size(),
                                         [&](const Row& row) { return lists(row.names, name); });
  return row == rows.data() + rows.size() ? std::nullopt : std::optional(row->result);
}

// A part of the line is enough, so "#!/usr/bin/env python3" gives python. For sh the table wants a
// slash or a blank in front, as in /bin/sh or env sh, so that other names ending in it aren't
// taken for it.
std::optional<std::string_view> language_of_script(std::string_view text) {
  std::string_view line = trim(text.substr(0, text.find('\n')));
  if (!skip_prefix(line, "#!")) return std::nullopt;
  const std::string command = to_lower_ascii(line);
  for (const auto& [language, program] : languages_by_interpreter)
    if (command.find(program) != command.npos) return language;
  return std::nullopt;
}

}  // namespace

std::string file_extension(std::string_view path) {
  const std::string name = file_name(path);
  const size_t dot = name.rfind('.');
  // A dot in front belongs to the name, so .env has no extension; of a.tar.gz only "gz" counts. A
  // name that isn't UTF-8 has none either.
  if (dot == name.npos || dot == 0 || name == ".." || !is_utf8(name)) return {};
  return to_lower_ascii(name.substr(dot + 1));
}

// Prefix, whole name, extension: the first that fits decides, so dockerfile.py is dockerfile. The
// answer points to constant text and stays valid when the path is gone.
std::string_view language_for_path(std::string_view path) {
  const std::string name = to_lower_ascii(file_name(path));
  for (const auto& [language, prefix] : languages_by_prefix)
    if (name.starts_with(prefix)) return language;
  if (const auto language = look_up(languages_by_name, name)) return *language;
  return look_up(languages_by_extension, file_extension(path)).value_or("text");
}

std::string_view detect_language(std::string_view path, std::string_view text) {
  const std::string_view by_path = language_for_path(path);
  // No table gives "text", so here it means that the path told nothing. A language known from the
  // path is never overruled by the contents.
  if (by_path != "text") return by_path;
  if (const auto language = language_of_script(text)) return *language;
  const std::string_view body = trim(text);
  if (body.starts_with("<?xml")) return "xml";
  // 14 is the length of "<!doctype html", so a plain comparison is enough for it, and a long text
  // isn't put in lower case as a whole.
  const std::string start = to_lower_ascii(body.substr(0, 14));
  if (start == "<!doctype html" || start.starts_with("<html")) return "html";
  // The first character spares other texts the parser. One that begins with [section] gets that
  // far, but doesn't parse and stays "text".
  if ((body.starts_with('{') || body.starts_with('[')) && parse_json(body)) return "json";
  return "text";
}

std::optional<std::string_view> mime_type_for_path(std::string_view path) {
  return look_up(types_by_extension, file_extension(path));
}

// For callers that need a type in any case: an unknown extension, or none, gives the general one
// for bytes.
std::string_view content_type_for_path(std::string_view path) {
  return mime_type_for_path(path).value_or("application/octet-stream");
}

}  // namespace corvid
