// The stored form of an agent's record, and what the host is told of it.
#include "user/v2/records/user_info.h"

#include <gtest/gtest.h>

#include "utils/json/json.h"

namespace talvo_sdk::user::v2 {
namespace {

using types::enums::ModelType;

// All three tests start from this text. It is laid out exactly as the client writes the record,
// with the same key order and with null for an optional that holds nothing, because the first test
// compares it whole.
const std::string kStored =
    R"({"LoginId":"42-7","WorkspaceKey":"42","ModelType":"AT","IsFallbackNcSynthesisEnabled":true,"AgentInfo":{)"
    R"("appConfig":{"autoConfiguration":true,"isSynthesisToggleAbilityEnabled":false,)"
    R"("isIncomingSynthAbilityEnabledV2":true,"requestedSynthState":false,"requestedIncomingSynthState":null,)"
    R"("showIncompatibilityMessages":false,"isVolumeOptimizationEnabled":false,"isVolumeChangeEnabled":true,)"
    R"("isVoicePersonalisationEnabled":true,"isMicMuteAllowed":null,"isSpeakerMuteAllowed":true,)"
    R"("autoUpdate":{"appUpdateAvailable":false,"modelUpdateAvailable":true,"isATModelReady":true},)"
    R"("widgetConfiguration":{"isWidgetEnabled":true,"isWidgetCloseable":false},)"
    R"("autoEnableTalvoOnLaunch":true,"isVoiceSelectionDisabled":false},)"
    R"("agentPreferences":{"agentPreferenceId":1,"agentVoice":1,"isAutoLoginEnabled":true,)"
    R"("isFeedbackSubmissionEnabled":true,"isSynthesisEnabled":false,"isIncomingSynthesisEnabled":true,)"
    R"("speakerEnrollment":{"enabledAt":"today","speakerEmbedding":"","speakerEmbeddingModelVersion":""}},)"
    R"("agentId":5,"isDisabled":false,"teamId":3,"workspaceId":9,"agentName":"Otto",)"
    R"("createdAtUtc":"2024-01-02T01:04:05.500Z","lastSeenUtc":null,"loginId":"42-7","isPasswordTemporary":false},)"
    R"("SelectedModels":[]})";

TEST(UserV2Info, IsWrittenAsItWasRead) {
  // Reading and writing share one list of fields, so a key misspelt there would still survive a
  // round trip from an object. Starting from fixed text catches that, and also a changed order or
  // a dropped null.
  EXPECT_EQ(json::write(json::read<UserV2Info>(kStored).value()), kStored);
}

TEST(UserV2Info, TellsTheHostWhoTheAgentIsAndWhatTheWorkspaceAllows) {
  const auto login = json::read<UserV2Info>(kStored).value().to_activation_data();
  EXPECT_TRUE(login.success);
  // The host's user id is the LoginId and the group's name is the WorkspaceKey. The agent's name
  // goes undivided into the first name.
  EXPECT_EQ(std::tie(login.user.id, login.user.first_name, login.group.name),
            std::tuple("42-7", "Otto", "42"));
  EXPECT_EQ(std::tie(login.agent_id, login.team_id, login.workspace_id), std::tuple(5, 3, 9));
  EXPECT_EQ(login.supported_model_types, std::vector{ModelType::AccentTranslation});

  const auto& settings = login.settings;
  // The optional must hold false here. An empty one would compare unequal, so a request for "off"
  // stays distinct from no request, which is the null of the next line.
  EXPECT_EQ(settings.outbound_requested_synthesis_state, false);
  EXPECT_EQ(settings.inbound_requested_synthesis_state, std::nullopt);
  EXPECT_TRUE(settings.enable_talvo_speaker_by_default && settings.is_incoming_nc_synthesis_ability_enabled);
  EXPECT_TRUE(settings.speaker_volume_configuration.is_speaker_volume_adjustment_enabled);
  // The record has null for the microphone and true for the speaker, yet both come out false. The
  // speaker's permission does not take effect by itself.
  EXPECT_FALSE(settings.is_mic_mute_allowed || settings.is_speaker_mute_allowed);
}

TEST(UserV2Info, GivesTheServicesOneSwitchToTheAgentsProduct) {
  UserV2Info user = json::read<UserV2Info>(kStored).value();
  // The lambda refers to the user, so each call computes the preferences afresh from the changes
  // made since the last one.
  const auto switches = [&] {
    return std::pair(user.to_preferences().is_at_synthesis_enabled,
                     user.to_preferences().is_nc_synthesis_enabled);
  };
  // The product is accent translation and its switch is off, so the fallback turns noise
  // cancellation on.
  EXPECT_EQ(switches(), std::pair(false, true));
  user.agent_info.agent_preferences.is_synthesis_enabled = true;
  user.is_fallback_nc_synthesis_enabled = false;
  EXPECT_EQ(switches(), std::pair(true, false));
  user.model_type = ModelType::NoiseCancellation;
  // The same is_synthesis_enabled now drives noise cancellation, because the product has changed.
  // The fallback is still false and plays no part.
  EXPECT_EQ(switches(), std::pair(false, true));
  EXPECT_FALSE(user.to_preferences().is_speaker_voice_personalized);  // the enrolment holds no embedding
}

}  // namespace
}  // namespace talvo_sdk::user::v2
