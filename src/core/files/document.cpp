/*
 * Turns a DOCX file into a simple HTML page for a preview. The file is opened once and its size
 * checked, then unpack_text takes the main XML out of the archive, and Page turns that into
 * paragraphs while expat walks through it. Limits on the file, the unpacked text, the depth of
 * tags and the resulting HTML keep a small file from using up memory. Each failure ends the work
 * with a message for the reader.
 */
#include "core/files/document.h"

#include <expat.h>
#include <minizip/unzip.h>

#include <memory>

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr uint64_t largest_file = 10 << 20;
constexpr size_t largest_text = 64 << 20;  // a small archive can hold a flood
constexpr int deepest_level = 1000;        // the parser keeps every open tag
constexpr int by_each_letter = 1;          // names that differ in case are others
constexpr unsigned is_encrypted = 1;
constexpr std::string_view too_large = "DOCX too large for preview (>10MB)";

std::string escape_html(std::string text) {
  // The ampersand has to come first: later, it would turn the "&lt;" made from "<" into
  // "&amp;lt;".
  for (const auto& [from, to] : {std::pair{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}})
    text = replace_all(std::move(text), from, to);
  return text;
}

Result<std::string> unpack_text(const OpenFile& file) {
  // Leads to the very file that was opened and measured, even if another has taken its name since.
  // The descriptor must stay open until the archive is closed.
  const std::string path = fmt::format("/proc/self/fd/{}", file.descriptor.get());
  const std::unique_ptr<void, decltype(&unzClose)> archive(unzOpen64(path.c_str()), unzClose);
  if (!archive) return fail("invalid DOCX: damaged archive");
  unz_file_info64 about{};
  // An encrypted entry gets the same answer as a missing one.
  if (unzLocateFile(archive.get(), "word/document.xml", by_each_letter) != UNZ_OK ||
      unzGetCurrentFileInfo64(archive.get(), &about, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK ||
      (about.flag & is_encrypted) != 0)
    return fail("DOCX has no word/document.xml");
  if (unzOpenCurrentFile(archive.get()) != UNZ_OK) return fail("invalid DOCX: damaged archive");

  std::string text;
  std::vector<char> piece(64 << 10);
  int size;
  while ((size = unzReadCurrentFile(archive.get(), piece.data(), static_cast<unsigned>(piece.size()))) > 0) {
    // Counts the bytes that really come out, whatever size the archive states, and does so before
    // they are appended.
    if (text.size() + static_cast<size_t>(size) > largest_text) return fail("{}", too_large);
    text.append(piece.data(), static_cast<size_t>(size));
  }
  // A negative size is a failure in the middle. Closing the entry compares the checksum, so damage
  // that still unpacked is noticed here.
  if (size < 0 || unzCloseCurrentFile(archive.get()) != UNZ_OK) return fail("invalid DOCX: damaged archive");
  if (!is_utf8(text)) return fail("stream did not contain valid UTF-8");
  return text;
}

// Makes paragraphs of what the XML tells.
class Page {
 public:
  // Good for one document per Page: the body is moved out at the end, and levels and flags aren't
  // reset.
  Result<std::string> convert(std::string_view xml) {
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate("UTF-8"),
                                                                              XML_ParserFree);
    parser_ = parser.get();
    XML_SetUserData(parser.get(), this);
    XML_SetElementHandler(parser.get(), begin_tag, end_tag);
    XML_SetCharacterDataHandler(parser.get(), add_text);
    XML_SetCdataSectionHandler(
        parser.get(), [](void* page) { static_cast<Page*>(page)->in_cdata_ = true; },
        [](void* page) { static_cast<Page*>(page)->in_cdata_ = false; });
    // With it, entities that the document defines itself stay as they are.
    XML_SetDefaultHandler(parser.get(), [](void*, const char*, int) {});
    // The size fits an int, as unpack_text stops at 64 MiB.
    const auto status = XML_Parse(parser.get(), xml.data(), static_cast<int>(xml.size()), 1);
    // Asked before the status: a parser that begin_tag has stopped reports an error too, and the
    // reader should hear of the size instead.
    if (is_too_much()) return fail("{}", too_large);
    if (status != XML_STATUS_OK)
      return fail("invalid DOCX XML: {}", XML_ErrorString(XML_GetErrorCode(parser.get())));
    if (in_paragraph_) body_ += "</p>";
    return std::move(body_);
  }

 private:
  // "w:p" gives "p". Without a colon, find gives npos, and adding 1 wraps to 0, so the whole name
  // remains.
  static std::string_view local_name(std::string_view name) { return name.substr(name.find(':') + 1); }

  bool is_too_much() const { return level_ > deepest_level || body_.size() > largest_text; }

  static void begin_tag(void* data, const char* tag, const char** /*attributes*/) {
    Page& page = *static_cast<Page*>(data);
    ++page.level_;
    if (page.is_too_much()) {
      XML_StopParser(page.parser_, XML_FALSE);
      return;
    }
    const std::string_view name = local_name(tag);
    // Keeps the level of the outermost one. If it opens at level 5, all deeper tags are passed
    // over, a nested Fallback among them, until the tag of level 5 ends.
    if (name == "Fallback" && page.fallback_ == 0) page.fallback_ = page.level_;
    if (page.fallback_ != 0) return;
    if (name == "p") {
      page.body_ += page.in_paragraph_ ? "</p><p>" : "<p>";
      page.in_paragraph_ = true;
    }
    if (name == "t") page.in_text_ = true;
    if (name == "br") page.body_ += "<br>";
    if (name == "tab") page.body_ += '\t';
  }
  static void end_tag(void* data, const char* tag) {
    Page& page = *static_cast<Page*>(data);
    // Expat may still report an end after it was told to stop. The level must not sink then, or
    // convert would no longer see that it was too deep.
    if (page.is_too_much()) return;
    // Takes the level of the tag that ends, before counting down, to match what begin_tag stored.
    const int level = page.level_--;
    if (page.fallback_ != 0) {
      if (level == page.fallback_) page.fallback_ = 0;
      return;
    }
    const std::string_view name = local_name(tag);
    if (name == "p") {
      page.body_ += "</p>";
      page.in_paragraph_ = false;
    }
    if (name == "t") page.in_text_ = false;
  }
  static void add_text(void* data, const char* text, int size) {
    Page& page = *static_cast<Page*>(data);
    if (!page.in_text_ || page.in_cdata_ || page.fallback_ != 0) return;
    // All of the document may come at once, and grow sixfold.
    for (std::string_view rest(text, size); !rest.empty() && !page.is_too_much();) {
      // The limit is checked between pieces, so the body can pass it by at most six times 64 KiB.
      // A character cut in two is whole again once both pieces are appended, as escaping touches
      // only ASCII.
      const std::string_view piece = rest.substr(0, 64 << 10);
      page.body_ += escape_html(std::string(piece));
      rest.remove_prefix(piece.size());
    }
  }

  // Borrowed from convert, which owns the parser, so that begin_tag can stop it.
  XML_Parser parser_ = nullptr;
  std::string body_;
  int level_ = 0;
  int fallback_ = 0;  // the level of a tag that repeats something for old programs; 0: we are in none
  bool in_paragraph_ = false;
  bool in_text_ = false;
  bool in_cdata_ = false;
};

}  // namespace

Result<std::string> render_docx_preview(const std::string& path) {
  const OpenFile file = TRY(open_file(path));
  if (file.size > largest_file) return fail("{}", too_large);
  const std::string xml = TRY(unpack_text(file));
  const std::string body = TRY(Page().convert(xml));
  const std::string name = file_name(path);
  // A file name may hold any bytes, but the page declares UTF-8, so a name that isn't gives way to
  // a fixed title.
  const std::string title = escape_html(is_utf8(name) ? name : "document.docx");
  // Doubled braces stand for single ones in the style sheet, as fmt would take single ones for
  // placeholders.
  return fmt::format(
      R"(<!doctype html><html><head><meta charset="utf-8"><title>{0}</title><style>)"
      "body{{font-family:system-ui,sans-serif;max-width:860px;margin:2rem auto;padding:0 1.25rem;"
      "line-height:1.6;color:#1a1a1a}}p{{margin:0 0 .75rem}}h1{{font-size:1.1rem;color:#555}}"
      "</style></head><body><h1>{0}</h1>{1}</body></html>",
      title, body);
}

}  // namespace corvid
