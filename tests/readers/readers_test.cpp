#include "readers/readers.h"

#include <gtest/gtest.h>

namespace corvid::test {
namespace {

// `./dev fuzz` looks for new ones.
TEST(Readers, SurviveWhatOnceHurtThem) {
  for (const Reader& reader : all_readers()) {
    SCOPED_TRACE(reader.name);
    const auto inputs = kept_inputs(reader);
    EXPECT_FALSE(inputs.empty());
    for (const std::string& input : inputs) EXPECT_NO_THROW(reader.read(input)) << input.substr(0, 200);
  }
}

}  // namespace
}  // namespace corvid::test
