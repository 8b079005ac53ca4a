// Word documents for tests.
#pragma once

#include <minizip/zip.h>

#include <string>
#include <string_view>

namespace corvid {

/// An archive with one file in it.
inline void write_docx(const std::string& path, std::string_view xml,
                       const char* entry_name = "word/document.xml") {
  const zipFile zip = zipOpen64(path.c_str(), APPEND_STATUS_CREATE);
  zipOpenNewFileInZip64(zip, entry_name, nullptr, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED,
                        Z_DEFAULT_COMPRESSION, 0);
  zipWriteInFileInZip(zip, xml.data(), static_cast<unsigned>(xml.size()));
  zipCloseFileInZip(zip);
  zipClose(zip, nullptr);
}

}  // namespace corvid
