// The errors of the public interface.
#include "mirvane/mirvane.h"

#include <gtest/gtest.h>

namespace talvo::nn {
namespace {

// Checks the names of error codes, the two states of Result and the message of Exception. Asking a
// Result for the side it doesn't hold has to throw.
TEST(ErrorCode, NamesEveryCodeAndNoOther) {
  EXPECT_EQ(to_string(ErrorCode::MODEL_KEY_NOT_FOUND), "MODEL_KEY_NOT_FOUND");
  for (int unused : {-1, 3, 10}) EXPECT_EQ(to_string(static_cast<ErrorCode>(unused)), "UNKNOWN_ERROR");
}

TEST(Result, HoldsAValueOrACodeAndNeverBoth) {
  const Result<std::string> text("a");
  EXPECT_TRUE(text.ok());
  EXPECT_EQ(text.value(), "a");
  EXPECT_THROW(text.error(), std::bad_variant_access);
  EXPECT_THROW(Result<void>().error(), std::bad_variant_access);

  const Result<std::string> failed(ErrorCode::INVALID_METADATA);
  EXPECT_FALSE(failed.ok());
  EXPECT_EQ(failed.error(), ErrorCode::INVALID_METADATA);
  EXPECT_THROW(failed.value(), std::bad_variant_access);
}

TEST(Result, GivesAwayTheValueOfATemporary) {
  const std::string text(100, 'a');
  std::string read;
  // Before C++23 the temporary Result is gone when the loop body runs, so value() has to hand over
  // the string itself, not a reference into it. With 100 letters the text is too long for a
  // string's usual inner buffer and lies on the heap.
  for (const char letter : Result<std::string>(text).value()) read += letter;
  EXPECT_EQ(read, text);
}

TEST(Exception, IsARuntimeErrorNamedAfterItsCode) {
  try {
    throw Exception(ErrorCode::MODEL_KEY_NOT_FOUND);
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "MODEL_KEY_NOT_FOUND");
  }
}

}  // namespace
}  // namespace talvo::nn
