// Word documents for tests.
#pragma once

#include <archive.h>
#include <archive_entry.h>

#include <string>
#include <string_view>

namespace corvid {

/// An archive with one file in it.
inline void write_docx(const std::string& path, std::string_view xml,
                       const char* entry_name = "word/document.xml") {
  archive* zip = archive_write_new();
  archive_write_set_format_zip(zip);
  archive_write_open_filename(zip, path.c_str());
  archive_entry* entry = archive_entry_new();
  archive_entry_set_pathname(entry, entry_name);
  archive_entry_set_size(entry, static_cast<int64_t>(xml.size()));
  archive_entry_set_filetype(entry, AE_IFREG);
  archive_write_header(zip, entry);
  archive_write_data(zip, xml.data(), xml.size());
  archive_entry_free(entry);
  archive_write_free(zip);
}

}  // namespace corvid
