// The library's log beside its host's.
#include <filesystem>
#include <fstream>
#include <memory>
#include <regex>
#include <sstream>
#include <thread>

#include <gmock/gmock.h>
#include <spdlog/spdlog.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"
#include "support/temporary_directory.h"

namespace talvo::nn {
namespace {

using test::TestModel;

void LoadAModel() {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  EXPECT_TRUE(voice->LoadUnifiedModel(TestModel("one.hdf5"), "").ok());
}

std::string LocalDate() {
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  localtime_r(&now, &parts);
  std::ostringstream text;
  text << std::put_time(&parts, "%Y-%m-%d");
  return text.str();
}

TEST(Log, GoesToTheFirstDirectoryWhileOthersLog) {
  const support::TemporaryDirectory first, second;
  const std::jthread busy([](const std::stop_token& stop) {
    while (!stop.stop_requested()) LoadAModel();
  });
  const std::string date = LocalDate();
  SetLogsDir(first.path() / "new" / "logs");
  SetLogsDir(second.path());
  for (int i = 0; i < 2; ++i) LoadAModel();  // the first one's lines may be among those skipped below
  EXPECT_TRUE(std::filesystem::is_empty(second.path()));
  std::ifstream file(first.path() / "new" / "logs" / ("talvo_engine_" + date + ".log"));
  std::string line;
  std::getline(file, line);
  std::getline(file, line);  // the first may have been begun before the file was there
  EXPECT_TRUE(std::regex_match(
      line, std::regex(R"(\[\d{4}-\d\d-\d\dT \d\d:\d\d:\d\d\.\d{3}Z\] \[inference\] \[info\] .+)")))
      << line;
  std::stringstream rest;
  rest << file.rdbuf();
  EXPECT_THAT(rest.str(), testing::HasSubstr("loading model from " + TestModel("one.hdf5")));
}

TEST(Log, LeavesTheHostsLoggerAlone) {
  const std::shared_ptr<spdlog::logger> own = spdlog::default_logger();
  EXPECT_EQ(own->name(), "");
  LoadAModel();
  EXPECT_STREQ(Mirvane_GetLoggerName(), "inference");
  EXPECT_EQ(spdlog::default_logger(), own);
  spdlog::shutdown();
  LoadAModel();
  spdlog::set_default_logger(own);
}

}  // namespace
}  // namespace talvo::nn
