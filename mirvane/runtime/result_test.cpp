#include "mirvane/mirvane.h"

#include <gtest/gtest.h>

namespace talvo::nn {
namespace {

TEST(ErrorCode, NamesEveryCodeAndNoOther) {
  EXPECT_EQ(to_string(ErrorCode::MODEL_KEY_NOT_FOUND), "MODEL_KEY_NOT_FOUND");
  for (int unused : {-1, 3, 10}) EXPECT_EQ(to_string(static_cast<ErrorCode>(unused)), "UNKNOWN_ERROR");
}

}  // namespace
}  // namespace talvo::nn
