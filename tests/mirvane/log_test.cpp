// The library's log beside its host's.
#include <filesystem>
#include <fstream>
#include <memory>
#include <regex>
#include <set>
#include <sstream>
#include <thread>

#include <gmock/gmock.h>
#include <spdlog/spdlog.h>
#include <sys/stat.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"
#include "support/inherited.h"
#include "support/temporary_directory.h"

namespace talvo::nn {
namespace {

using test::TestModel;

void LoadAModel() {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  EXPECT_TRUE(voice->LoadUnifiedModel(TestModel("one.hdf5"), "").ok());
}

std::string LocalDate(int days_ahead = 0) {
  const std::time_t time = std::time(nullptr) + days_ahead * 24 * 60 * 60;
  std::tm parts{};
  localtime_r(&time, &parts);
  std::ostringstream text;
  text << std::put_time(&parts, "%Y-%m-%d");
  return text.str();
}

TEST(Log, WaitsForNoReaderOfAPipeInItsPlace) {
  const support::TemporaryDirectory directory;
  ASSERT_EQ(mkfifo((directory.path() / ("talvo_engine_" + LocalDate() + ".log")).c_str(), 0600), 0);
  EXPECT_EXIT((SetLogsDir(directory.path()), LoadAModel(), std::exit(0)), testing::ExitedWithCode(0),
              "No such device");
}

TEST(Log, KeepsTheNewestFiveFilesAndTouchesNoOther) {
  using Names = std::set<std::string>;
  const std::string today = LocalDate(), tomorrow = LocalDate(1);
  const struct {
    Names days, kept;
  } cases[] = {
      {{"2020-01-31", "2020-02-01", "2020-03-01", "2021-01-01", "2021-01-03", "2021-02-01"},
       {"2020-03-01", "2021-01-01", "2021-01-03", "2021-02-01", today}},
      {{"2020-01-31", tomorrow, "2999-01-01", "2999-01-02", "2999-01-03", "2999-01-04", "2999-01-05"},
       {"2020-01-31", today, tomorrow, "2999-01-04", "2999-01-05"}},
  };
  const Names others = {"talvo_engine.log", "talvo_engine_2019-01-01.log.1", "talvo_engine_2019-01-01.1.log",
                        "my_talvo_engine_2019-01-01.log", "talvo_engine_of_anna.log"};
  const std::string subdirectory = "talvo_engine_2019-01-02.log", link = "talvo_engine_2019-01-03.log";
  for (const auto& [days, kept] : cases) {
    const support::TemporaryDirectory directory;
    std::filesystem::create_directory(directory.path() / subdirectory);
    std::filesystem::create_symlink("talvo_engine.log", directory.path() / link);
    for (const std::string& name : others) std::ofstream(directory.path() / name) << "x";
    for (const std::string& day : days)
      std::ofstream(directory.path() / ("talvo_engine_" + day + ".log")) << "x";
    EXPECT_EXIT((SetLogsDir(directory.path()), std::exit(0)), testing::ExitedWithCode(0), "");

    Names left, expected = others;
    for (const auto& entry : std::filesystem::directory_iterator(directory.path()))
      left.insert(entry.path().filename());
    expected.insert({subdirectory, link});
    for (const std::string& day : kept) expected.insert("talvo_engine_" + day + ".log");
    EXPECT_EQ(left, expected);
  }
}

TEST(Log, GoesToTheFirstDirectoryWhileOthersLog) {
  const support::TemporaryDirectory first, second;
  const std::filesystem::path file = first.path() / "new" / ("talvo_engine_" + LocalDate() + ".log");
  const mode_t mask = umask(002);
  {
    const std::jthread busy([](const std::stop_token& stop) {
      while (!stop.stop_requested()) LoadAModel();
    });
    SetLogsDir(file.parent_path());
    SetLogsDir(second.path());
  }
  umask(mask);
  LoadAModel();
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms{0660});
  EXPECT_FALSE(support::IsInherited(file));
  EXPECT_TRUE(std::filesystem::is_empty(second.path()));
  const std::regex form(R"(\[\d{4}-\d\d-\d\dT \d\d:\d\d:\d\d\.\d{3}Z\] \[inference\] \[info\] (.+))");
  std::ifstream lines(file);
  std::set<std::string> messages;
  for (std::string line; std::getline(lines, line);) {
    std::smatch parts;
    EXPECT_TRUE(std::regex_match(line, parts, form)) << line;
    messages.insert(parts[1]);
  }
  EXPECT_THAT(messages, testing::Contains("loading model from " + TestModel("one.hdf5")));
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
