#include "core/files/kinds.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(FileKinds, KnowLanguages) {
  const struct {
    std::string_view path, text, language;
  } cases[] = {
      {"/a/Dockerfile", "", "dockerfile"},
      {"containerfile.prod", "", "dockerfile"},
      {"x.Dockerfile", "", "text"},
      {".ENV.production", "", "bash"},
      {".envrc", "", "text"},
      {"CMakeLists.txt", "", "cmake"},
      {"notes.TXT", "", "text"},
      {"Makefile.am", "", "text"},
      {"main.H", "", "c"},
      {"archive.tar.gz", "", "text"},
      {"ends.", "", "text"},
      {".c", "", "text"},
      {"run", "#!/usr/bin/env python3\n", "python"},
      {"run", "#!/bin/sh", "bash"},
      {"run", "#!/usr/bin/env sh", "bash"},
      {"run", "#!/usr/bin/tclsh\n", "text"},
      {"script.py", "#!/usr/bin/env node", "python"},
      {"data", "  <?xml version", "xml"},
      {"data", "  <?XML version", "text"},
      {"data", "\n<!DOCTYPE HTML>", "html"},
      {"data", "[1, 2]\n\n", "json"},
      {"data", "{} x", "text"},
  };
  for (const auto& [path, text, language] : cases)
    EXPECT_EQ(detect_language(path, text), language) << path << text;
}

TEST(FileKinds, KnowTypes) {
  EXPECT_EQ(mime_type_for_path("photo.JPG"), "image/jpeg");
  EXPECT_EQ(mime_type_for_path("song.opus"), "audio/ogg");
  EXPECT_EQ(mime_type_for_path("png"), std::nullopt);
  EXPECT_EQ(content_type_for_path("notes.txt"), "application/octet-stream");
}

}  // namespace
}  // namespace corvid
