// Times and versions as members of JSON records.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "utils/json/json.h"
#include "utils/text/times.h"
#include "utils/text/version.h"

namespace talvo_sdk {
namespace {

using testing::AllOf;
using testing::HasSubstr;

struct Release {
  times::Instant date;
  std::optional<text::Version> needs;

  // This one list of members serves reading, writing and the debug text.
  void fields(json::Fields& f) {
    f.required("releaseDate", date);
    f.optional("minAppVersion", needs);
  }
};

TEST(Records, HoldTimesAndVersions) {
  const auto release =
      json::read<Release>(R"({"releaseDate":"2025-03-04T10:00:00+02:00","minAppVersion":"1.2.3-b"})");
  ASSERT_TRUE(release) << release.error().text;
  // The offset isn't kept: 10:00 at +02:00 comes back as 08:00 in UTC.
  EXPECT_EQ(json::write(*release), R"({"releaseDate":"2025-03-04T08:00:00Z","minAppVersion":"1.2.3-b"})");
  EXPECT_THAT(json::debug(*release), AllOf(HasSubstr("2025-03-04T08:00:00Z"), HasSubstr("1.2.3-b")));

  // The number is the very moment used above, but only a text is accepted. A bad version fails the
  // whole record although the member is optional: it may be absent, not wrong.
  for (const char* refused : {R"({"releaseDate":"2025-03-04"})", R"({"releaseDate":1741075200})",
                              R"({"releaseDate":"2025-03-04T08:00:00Z","minAppVersion":"v1.2.3"})"}) {
    EXPECT_FALSE(json::read<Release>(refused)) << refused;
  }
}

}  // namespace
}  // namespace talvo_sdk
