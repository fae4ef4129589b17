/*
 * Checks how a configuration is merged from defaults, settings and paths, and which of its fields
 * make two of them differ.
 */
#include "pipeline/records/qsi_runtime_config.h"

#include <gtest/gtest.h>

namespace talvo {
namespace {

TEST(QsiRuntimeConfigTest, TakesWhatIsGivenAndKeepsTheRest) {
  const QsiRuntimeConfig outbound("logs", QsiConfiguration{.outbound_model_parameters = "near"});
  EXPECT_EQ(outbound.vad_capture, "near");
  EXPECT_EQ(outbound.vad_render, "st_vad");
  // An empty string is a value too and replaces the default, unlike a missing one.
  const QsiRuntimeConfig inbound("logs", QsiConfiguration{.inbound_model_parameters = ""});
  EXPECT_EQ(inbound.vad_capture, "vi_n_vad");
  EXPECT_EQ(inbound.vad_render, "");

  // The second call gives only the middle path, so "s" and "e" survive from the first and "p"
  // becomes "q". With the directory at the end that reads "sqelogs".
  const auto paths = outbound.WithModelPaths("s", "p", "e").WithModelPaths(std::nullopt, "q", std::nullopt);
  EXPECT_EQ(paths.stt_model_path + paths.pii_model_path + paths.eoc_model_path + paths.logs_dir, "sqelogs");
}

TEST(QsiRuntimeConfigTest, DiffersInAllButTheLog) {
  using Config = QsiRuntimeConfig;
  EXPECT_TRUE(Config().Equals(Config("elsewhere", std::nullopt)));
  EXPECT_FALSE(Config().Equals([] {
    Config config;
    ++config.eoc_end_delay_ms;
    return config;
  }()));
  // Changes one string at a time in a fresh configuration, so a field that Equals() leaves out
  // fails by itself. A new string that should count belongs in this list.
  for (const auto field : {&Config::stt_model_path, &Config::pii_model_path, &Config::eoc_model_path,
                           &Config::vad_render, &Config::vad_capture, &Config::stt_key, &Config::pnc_key,
                           &Config::itn_key, &Config::pii_key, &Config::eoc_key}) {
    Config other;
    other.*field += 'x';
    EXPECT_FALSE(Config().Equals(other)) << other.*field;
  }
}

}  // namespace
}  // namespace talvo
