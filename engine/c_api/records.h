// What the SDK's records look like in C; see block.h. Nested records are told in records.cpp.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "c_api/block.h"
#include "c_api/talvo_c.h"
#include "talvo/account.h"
#include "talvo/audio_events.h"
#include "talvo/processor.h"

namespace talvo::c_api {

talvo_sdk_result ToC(const SdkResult& result, Block& block);
talvo_feedback_event_data ToC(const FeedbackEventData& feedback, Block& block);
talvo_activation_event_data ToC(const ActivationEventData& login, Block& block);
talvo_heartbeat_event_data ToC(const HeartbeatEventData& heartbeat, Block& block);

talvo_audio_device ToC(const AudioDevice& device, Block& block);
talvo_device_in_use_data ToC(const DeviceInUseData& use, Block& block);
talvo_call_track_event_data ToC(const CallTrackEventData& call, Block& block);
talvo_voice_personalisation_result ToC(const VoicePersonalisationResult& result, Block& block);
talvo_model_ready_status ToC(const ModelReadyStatus& model, Block& block);
talvo_model_load_event_data ToC(const ModelLoadEventData& load, Block& block);

talvo_pipeline_state_event_data ToC(const PipelineStateEventData& change, Block& block);
talvo_transcript_event_data ToC(const TranscriptEventData& transcript, Block& block);
talvo_language_route_event_data ToC(const LanguageRouteEventData& event, Block& block);
talvo_speech_latency_event_data ToC(const SpeechLatencyEventData& event, Block& block);
talvo_synthesis_state_event_data ToC(const SynthesisStateEventData& state, Block& block);

talvo_text_frame ToC(const TextFrame& frame, Block& block);

// A list that is a result is a record of its own in C.
UniqueRecord<talvo_audio_device_list> MakeRecord(const std::vector<AudioDevice>& devices);
UniqueRecord<talvo_model_version_list> MakeRecord(const std::map<ModelType, std::string>& versions);

}  // namespace talvo::c_api
