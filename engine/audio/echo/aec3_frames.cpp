// The only file that includes WebRTC's headers. It has compile options of its own, see CMakeLists.txt.
#include "audio/echo/aec3_frames.h"

#include <api/audio/echo_canceller3_factory.h>
#include <modules/audio_processing/audio_buffer.h>
#include <rtc_base/logging.h>

#include <cstdint>
#include <mutex>
#include <vector>

#include "samples/audio_utils.h"

namespace talvo {
namespace {

using Config = webrtc::EchoCanceller3Config;

// The rate of the lowest band, which is the only one that the linear filter works on.
constexpr int kBandRate = 16000;

void DetectAgentInSubbands(Config::Suppressor& suppressor, float threshold) {
  suppressor.use_subband_nearend_detection = true;
  suppressor.subband_nearend_detection.subband1 = {1, 5};
  suppressor.subband_nearend_detection.subband2 = {6, 12};
  suppressor.subband_nearend_detection.nearend_threshold = threshold;
  suppressor.subband_nearend_detection.snr_threshold = 1;
}

// The levels differ in how soon they take a sound for the agent's voice, and spare it.
void SetLevel(Config::Suppressor& suppressor, AecLevel level) {
  auto& dominant = suppressor.dominant_nearend_detection;
  switch (level) {
    case AecLevel::Aggressive:
      suppressor.use_subband_nearend_detection = false;
      break;
    case AecLevel::Balanced:
      dominant.enr_threshold = 1;
      dominant.snr_threshold = 10;
      dominant.hold_duration = 100;
      dominant.trigger_threshold = 4;
      DetectAgentInSubbands(suppressor, 1);
      break;
    case AecLevel::Conversational:
      dominant.enr_threshold = 2;
      dominant.enr_exit_threshold = 15;
      dominant.snr_threshold = 5;
      dominant.hold_duration = 150;
      dominant.trigger_threshold = 2;
      DetectAgentInSubbands(suppressor, 1.5F);
      suppressor.nearend_tuning = {{1.5F, 2.0F, 0.3F}, {0.2F, 0.4F, 0.3F}, 2.0F, 0.25F};
      break;
  }
}

std::unique_ptr<webrtc::EchoControl> MakeEchoControl(int sample_rate, AecLevel level) {
  // The library would write to standard error, which is the host's.
  static std::once_flag silenced;
  std::call_once(silenced, [] { rtc::LogMessage::LogToDebug(rtc::LS_NONE); });

  Config config;
  config.delay.default_delay = 120;  // blocks of 4 ms
  config.delay.num_filters = 14;
  config.filter.conservative_initial_phase = true;
  config.filter.export_linear_aec_output = true;
  config.ep_strength.echo_can_saturate = false;
  config.ep_strength.bounded_erl = true;
  SetLevel(config.suppressor, level);
  return webrtc::EchoCanceller3Factory(config).Create(sample_rate, 1, 1);
}

}  // namespace

struct Aec3Frames::Library {
  Library(int rate, AecLevel level)
      : has_bands(rate > kBandRate),
        stream(rate, 1),
        control(MakeEchoControl(rate, level)),
        render(rate, 1, rate, 1, rate, 1),
        capture(rate, 1, rate, 1, rate, 1),
        linear(kBandRate, 1, kBandRate, 1, rate, 1),
        pcm(FrameSize(rate)) {}

  void Fill(webrtc::AudioBuffer& buffer, std::span<const float> frame) {
    AudioUtils::FloatToPcm(frame, pcm);
    buffer.CopyFrom(pcm.data(), stream);
  }

  void Read(webrtc::AudioBuffer& buffer, std::span<float> frame) {
    buffer.CopyTo(stream, pcm.data());
    AudioUtils::PcmToFloat(pcm, frame);
  }

  const bool has_bands;  // a buffer of one band crashes when it is split
  const webrtc::StreamConfig stream;
  const std::unique_ptr<webrtc::EchoControl> control;
  webrtc::AudioBuffer render, capture, linear;
  std::vector<std::int16_t> pcm;
};

Aec3Frames::Aec3Frames(int sample_rate, AecLevel level)
    : library_(std::make_unique<Library>(sample_rate, level)) {}

Aec3Frames::~Aec3Frames() = default;

void Aec3Frames::ProcessRenderFrame(std::span<const float> frame) {
  Library& aec = *library_;
  aec.Fill(aec.render, frame);
  if (aec.has_bands) aec.render.SplitIntoFrequencyBands();
  aec.control->AnalyzeRender(&aec.render);
}

void Aec3Frames::ProcessCaptureFrame(std::span<const float> in, std::span<float> out,
                                     std::span<float> linear_out) {
  Library& aec = *library_;
  aec.Fill(aec.capture, in);
  aec.control->AnalyzeCapture(&aec.capture);
  if (aec.has_bands) aec.capture.SplitIntoFrequencyBands();
  // Without the linear buffer the library ends the process, whether anybody reads that buffer or not.
  aec.control->ProcessCapture(&aec.capture, &aec.linear, /*level_change=*/false);
  if (aec.has_bands) aec.capture.MergeFrequencyBands();
  aec.Read(aec.capture, out);
  if (!linear_out.empty()) aec.Read(aec.linear, linear_out);
}

}  // namespace talvo
