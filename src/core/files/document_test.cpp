/*
 * Feeds small hand-made archives to the DOCX preview and compares the page it gives, for good text
 * as well as for broken or excessive input. A helper writes the archive into a temporary folder,
 * renders it and cuts away what surrounds the body, or answers the error message instead, so one
 * kind of comparison serves both outcomes.
 */
#include "core/files/document.h"

#include <gmock/gmock.h>

#include "core/files/document_fixture.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::HasSubstr;

// The page's body, or why there is none.
std::string preview(const std::string& xml, const char* entry_name = "word/document.xml") {
  const TemporaryFolder folder;
  const std::string path = folder / "a\"b.docx";
  write_docx(path, xml, entry_name);
  const auto page = render_docx_preview(path);
  if (!page) return page.error().message;
  // The file's name has a quote in it, which must come back escaped in the heading. The body is
  // what lies between that heading and the closing tags.
  constexpr std::string_view start = "<h1>a&quot;b.docx</h1>", end = "</body></html>";
  const size_t body = page->find(start) + start.size();
  return page->substr(body, page->size() - end.size() - body);
}

TEST(DocumentPreview, ShowsParagraphs) {
  EXPECT_EQ(
      preview("<w:d xmlns:w='w'><w:p><w:r><w:t>x</w:t><w:tab/><w:t>R&amp;D &#60;</w:t><w:br/><w:b>no</w:b>"
              "<w:t>z<![CDATA[no]]></w:t></w:r></w:p><w:p/></w:d>"),
      "<p>x\tR&amp;D &lt;<br>z</p><p></p>");
  // A text box stands there a second time, for old programs.
  EXPECT_EQ(preview("<d><p><mc><Choice><t>box</t></Choice><Fallback><x><p><t>box</t></p></x></Fallback></mc>"
                    "<t> and more</t></p></d>"),
            "<p>box and more</p>");
}

TEST(DocumentPreview, IsNoTrap) {
  EXPECT_EQ(
      preview(
          "<!DOCTYPE d [<!ENTITY a 'boom'><!ENTITY f SYSTEM '/etc/passwd'>]><d><p><t>x&a;&f;</t></p></d>"),
      "<p>x</p>");
  EXPECT_EQ(preview("<d><t>" + std::string(65 << 20, 'x') + "</t></d>"),
            "DOCX too large for preview (>10MB)");
  // These are just 300,000 bytes, but nested 100,000 deep, and they are turned away with the
  // message for too much text.
  std::string deep;
  for (int i = 0; i < 100'000; ++i) deep += "<d>";
  EXPECT_EQ(preview(deep), "DOCX too large for preview (>10MB)");
  EXPECT_EQ(preview("<d/>", "xl/workbook.xml"), "DOCX has no word/document.xml");
  EXPECT_THAT(preview("<d>"), HasSubstr("invalid DOCX XML: "));
  const TemporaryFolder folder;
  write_file(folder / "a.docx", "no archive").value();
  EXPECT_THAT(render_docx_preview(folder / "a.docx").error().message, HasSubstr("invalid DOCX: "));
}

}  // namespace
}  // namespace corvid
