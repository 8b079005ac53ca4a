// A build tool: packs the files of a folder into the block that embedded_files.h describes.
//
//   pack_files BLOCK DEPENDENCIES FOLDER INSTEAD
//
// INSTEAD is packed while there is no FOLDER. DEPENDENCIES tells the build what was read.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>

#include "base/text.h"
#include "http/compress.h"
#include "server/embedded_files.h"

namespace fs = std::filesystem;
using namespace corvid::server;

namespace {

std::string read(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  std::string content(std::istreambuf_iterator<char>(file), {});
  if (!file) throw std::runtime_error("can't read " + path.string());
  return content;
}

void write(const fs::path& path, std::string_view content) {
  std::ofstream file(path, std::ios::binary);
  if (!file.write(content.data(), content.size()).flush())
    throw std::runtime_error("can't write " + path.string());
}

struct Block {
  std::string texts;
  uint32_t start;  // of the texts, behind the rows

  PackedText add(std::string_view text) {
    const PackedText packed{static_cast<uint32_t>(start + texts.size()), static_cast<uint32_t>(text.size())};
    texts += text;
    return packed;
  }
};

/// A path as the build reads it in the list of what was read.
std::string listed(const fs::path& path) {
  return " " + corvid::replace_all(path.string(), " ", "\\ ");
}

/// Fonts and pictures are compressed already.
std::string gzip_if_worthwhile(const std::string& content) {
  std::string gzipped = corvid::http::gzip(content);
  return gzipped.size() < content.size() * 9 / 10 ? gzipped : "";
}

}  // namespace

int main(int, char** arguments) try {
  const fs::path output = arguments[1], dependencies = arguments[2];
  fs::path folder = arguments[3];
  // A folder's time changes with its entries, so that the build notices new files.
  std::string read_paths = listed(folder.parent_path());
  if (!fs::exists(folder / "index.html")) folder = arguments[4];
  read_paths += listed(folder);

  std::map<std::string, std::string> files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    read_paths += listed(entry.path());
    if (entry.is_regular_file()) files[entry.path().lexically_relative(folder)] = read(entry.path());
  }

  const auto count = static_cast<uint32_t>(files.size());
  Block block{.start = static_cast<uint32_t>(sizeof count + count * sizeof(PackedFile))};
  std::vector<PackedFile> rows;
  rows.reserve(count);
  for (const auto& [path, content] : files)
    rows.push_back({block.add(path), block.add(content), block.add(gzip_if_worthwhile(content))});

  std::string packed(reinterpret_cast<const char*>(&count), sizeof count);
  packed.append(reinterpret_cast<const char*>(rows.data()), rows.size() * sizeof(PackedFile));
  write(output, packed + block.texts);
  write(dependencies, listed(output).substr(1) + ":" + read_paths + "\n");
} catch (const std::exception& error) {
  std::cerr << "pack_files: " << error.what() << '\n';
  return 1;
}
