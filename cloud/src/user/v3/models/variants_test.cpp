// Which models a group's features and settings ask for.
#include "user/v3/models/variants.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The values inside are defaults, since model_variants asks only whether a feature is present. The
// order here does not set the order of the models.
const GroupFeatures kAllProducts{.accent_translation = AccentTranslation(),
                                 .noise_cancellation = NoiseCancellation(),
                                 .speech_enhancement = SpeechEnhancement(),
                                 .speech_intelligence = SpeechIntelligence()};

// Makes one text of each model, so that a single ElementsAre checks order, number and fields
// together. The accents are appended without a separator, which is why the tests' accents begin
// with a space.
std::vector<std::string> described(const GroupFeatures& features, const GroupSettings& settings) {
  std::vector<std::string> texts;
  for (const auto& model : model_variants(features, settings)) {
    // Checked here because the limit is the same for every model and would only lengthen the
    // texts.
    EXPECT_EQ(model.model_retentions_limit, settings.models_retention_limit);
    texts.push_back(fmt::format("{} {} '{}' {}{}{}", json::debug(model.model_type),
                                model.is_outbound ? "out" : "in", model.model_version,
                                model.is_download_required ? "local" : "remote",
                                model.source_accent.value_or(""), model.target_accent.value_or("")));
  }
  return texts;
}

TEST(ModelVariants, AreThoseOfTheProductsThatTheGroupHasAndHasConfigured) {
  GroupSettings settings{.models_retention_limit = 3};
  // The features alone give no models as long as no product is configured.
  EXPECT_THAT(described(kAllProducts, settings), IsEmpty());

  settings.at_configuration = {.model_version = "a1",
                               .source_accent = " IND",
                               .target_accent = " US",
                               .inbound_target_accent = " UK",
                               .inbound_model_version = "a2"};
  // The endpoint is not empty, so both directions are left to the server.
  settings.se_configuration = {.inbound_model_version = "s1",
                               .outbound_model_version = "s2",
                               .remote_inferencing_config = RemoteInferencingConfig{"sip:server"}};
  // Two edge cases in one: the empty version still gives a model, and a remote configuration
  // without an endpoint leaves it local. The unset inbound version gives none.
  settings.nc_configuration = {.outbound_model_version = "",
                               .remote_inferencing_config = RemoteInferencingConfig()};
  // The PII version is unset, so EOC follows directly on STT.
  settings.qsi_configuration = {.stt_model_version = "t", .eoc_model_version = "e"};
  EXPECT_THAT(described(kAllProducts, settings),
              ElementsAre("AccentTranslation out 'a1' local IND US", "AccentTranslation in 'a2' local IND UK",
                          "SpeechEnhancement in 's1' remote", "SpeechEnhancement out 's2' remote",
                          "NoiseCancellation out '' local", "STT out 't' local", "EOC out 'e' local"));

  // An empty outbound version removes that model but not the inbound one. The other configurations
  // are still set, yet their features are missing from this call, so they add nothing.
  settings.at_configuration->model_version = "";
  EXPECT_THAT(described({.accent_translation = AccentTranslation()}, settings),
              ElementsAre("AccentTranslation in 'a2' local IND UK"));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
