// How much of the logs goes into an archive.
#include "user/service/log_zipper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <random>

#include "support/files.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::user::log_zipper {
namespace {

namespace fs = std::filesystem;

// It can't be packed any smaller, so it stands in the archive as it is.
std::string noise(std::size_t size) {
  std::mt19937 random;
  std::string noise(size, '\0');
  std::ranges::generate(noise, [&] { return static_cast<char>(random()); });
  return noise;
}

TEST(LogZipper, PacksTheNewestLogOrItsEndWhenTwoAreTooMuch) {
  const std::string log = noise(9'000'000);
  for (const std::size_t size : {3'000'000, 9'000'000}) {
    const support::TemporaryDirectory logs, output;
    support::write_file(logs.path() / "old.log", log);
    fs::last_write_time(logs.path() / "old.log", fs::file_time_type::clock::now() - std::chrono::hours(24));
    support::write_file(logs.path() / "new.log", std::string_view(log).substr(log.size() - size));

    const auto archive = prepare_feedback_zip({}, logs.path(), output.path(), {}, {});
    ASSERT_TRUE(archive);
    const std::string packed = support::content_of(*archive);
    EXPECT_GT(packed.size(), std::min<std::size_t>(size, 4'500'000));
    EXPECT_LE(packed.size(), 5'000'000);
    EXPECT_NE(packed.find("new.log"), std::string::npos);
    EXPECT_EQ(packed.find("old.log"), std::string::npos);
    EXPECT_NE(packed.find(log.substr(log.size() - 100)), std::string::npos);
  }
}

}  // namespace
}  // namespace talvo_sdk::user::log_zipper
