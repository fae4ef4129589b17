// In three parts: measuring, deciding, and the steps that the volume takes.
#include "audio/gain/talvo_agc_processor.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numeric>
#include <utility>

#include "audio/gain/levels.h"
#include "common/log.h"
#include "rate_limiter/rate_limiter.h"
#include "samples/audio_utils.h"

namespace talvo {
namespace {

// Gathers captured blocks into windows, measures each window and changes the volume at most once
// for it. ProcessAudio feeds the ring; when it yields a window, Measure packs levels, volume and
// limits into a Reading, and Decide picks the step from that alone. Its checks run in order of
// urgency: a volume below the floor, silence, clipping, and only then how loudly somebody speaks.
// Between windows only the history of levels and the cooldown are carried on.
constexpr int kWindowMs = 60;
// The mean spans ten windows, so the RMS level follows a change of loudness with a delay.
constexpr std::size_t kWindowsInMean = 10;
constexpr float kLimiterThreshold = 0.95F;
constexpr float kLimiterRatio = 10;

constexpr float kSpeechDbfs = -55;      // below it nobody speaks
constexpr float kLoudEnoughDbfs = -25;  // from here on normal speech is left alone
constexpr float kHeadroomDb = 3;        // the volume doesn't rise this close to the clipping limit

constexpr float kLowestVolume = 0.25F;
constexpr float kHighestVolume = 0.85F;
// The steps are fractions of the full volume, not of the present one: 0.02 takes 0.6 to 0.58.
constexpr float kClippingStep = 0.02F;
constexpr float kShoutingStep = 0.01F;
constexpr float kLoudStep = 0.005F;
constexpr float kQuietStep = 0.007F;
constexpr float kNormalStep = 0.0035F;
constexpr int kCooldownBlocks = 10;

constexpr std::string_view kIncreaseBlocked =
    "VOLUME INCREASE BLOCKED - Too close to {:.2f}dB limit! Peak:{:.2f}dBFS RMS:{:.2f}dBFS ({})";

// A line that could come with every window. All processors of the process count together.
class RareLine {
 public:
  RareLine(LogLevel level, int interval_ms) : level_(level), limiter_(interval_ms) {}

  template <typename... Args>
  void Write(fmt::format_string<Args...> format, Args&&... args) {
    std::unique_lock lock(mutex_);
    // The mutex guards only the limiter. A negative result means that the line is held back, and
    // then nothing is formatted; otherwise it is the number of lines dropped before this one.
    // Writing happens after the unlock, so other threads don't wait for the log.
    const int skipped = limiter_.Check();
    lock.unlock();
    if (skipped < 0) return;
    Log().log(level_, "ProcessAudio: {}{}", fmt::format(format, std::forward<Args>(args)...),
              skipped > 0 ? fmt::format(" (skipped {} similar logs)", skipped) : "");
  }

 private:
  const LogLevel level_;
  std::mutex mutex_;
  platform::RateLimiter limiter_;
};

}  // namespace

std::unique_ptr<IAGCProcessor> CreateAGCProcessor(const std::string& device_name, int sample_rate,
                                                  int channels) {
  return std::make_unique<TalvoAGCProcessor>(device_name, sample_rate, channels,
                                             CreateVolumeController(device_name));
}

// The ring takes its size from window_, which must therefore stay declared before it. The
// controller must not be null, as its volume is read right here.
TalvoAGCProcessor::TalvoAGCProcessor(std::string device_name, int sample_rate, int channels,
                                     std::unique_ptr<VolumeController> volume_controller)
    : IAGCProcessor(std::move(device_name), sample_rate, channels, std::move(volume_controller)),
      window_(AudioUtils::SamplesIn(kWindowMs, sample_rate_)),
      input_ring_(2 * window_.size()) {
  Log().info("TalvoAGCProcessor Current volume: {:.1f}%", volume_controller_->getVolume() * 100);
}

void TalvoAGCProcessor::ProcessAudio(std::span<const float> samples) {
  // Counts blocks, not windows, and does so before the decision, so a cooldown that ends with this
  // block already permits a rise.
  if (cooldown_frames_ > 0) --cooldown_frames_;
  input_ring_.Write(samples);
  if (input_ring_.Read(window_)) Decide(Measure());
}

// ---- Measuring -------------------------------------------------------------------------------------------

TalvoAGCProcessor::Reading TalvoAGCProcessor::Measure() {
  // This changes the copy in window_, not the caller's samples. The threshold of 0.95 is about
  // -0.45 dBFS, above every clipping limit, so limiting can't hide a level that has to be acted
  // on.
  SoftLimiter(window_, kLimiterThreshold, kLimiterRatio);
  rms_history_.push_back(calculateRMSdBFS(window_));
  if (rms_history_.size() > kWindowsInMean) rms_history_.pop_front();
  // The history has just received a value, so the divisor is at least one. Until ten windows have
  // passed, the mean covers those there are.
  const float rms =
      std::reduce(rms_history_.begin(), rms_history_.end()) / static_cast<float>(rms_history_.size());
  // The peak comes from this window alone. A sudden loud sound thus counts at once, while the mean
  // still lags behind.
  const float peak = calculatePeakdBFS(window_);
  // Systems keep the volume in steps of their own, and give back not quite what was set.
  const float volume = std::round(volume_controller_->getVolume() * 10000) / 10000;
  Log().trace("ProcessAudio: RMS={:.2f}dBFS, Peak={:.2f}dBFS, Vol={:.2f}%", rms, peak, volume * 100);
  // The limits follow the volume just read, so they can change with a step. Sound at -8.9 dBFS is
  // left alone at a volume of 0.5, where the limit is -5, but turned down at 0.49, where it is -9.
  const float baseline = detectHeadsetdBSensitivity(volume);
  return {rms, peak, volume, getClippingLimitForHeadset(baseline), getHeadsetdBProfile(baseline)};
}

float TalvoAGCProcessor::getClippingLimitForHeadset(float baseline) const {
  const float limit = calculateDynamicClippingLimit(baseline);
  Log().trace(
      "getClippingLimitForHeadset: HEADSET SENSITIVITY DETECTED: {:.1f}dB baseline -> Using {:.1f}dB "
      "clipping limit ({})",
      baseline, limit, static_cast<int>(headset_type_));
  return limit;
}

bool TalvoAGCProcessor::isSpeakerActive(const Reading& now) {
  return now.Above(kSpeechDbfs);
}

TalvoAGCProcessor::Intensity TalvoAGCProcessor::analyzeSpeakerIntensity(const Reading& now) {
  if (now.Above(now.profile.shouting_dbfs)) return Intensity::Shouting;
  if (now.Above(now.profile.loud_dbfs)) return Intensity::Loud;
  // Decide has already dismissed windows in which neither level is above -55, so Quiet means that
  // the peak is above it while the mean is below, for example a peak of -44 with a mean of -64.
  return now.rms < kSpeechDbfs ? Intensity::Quiet : Intensity::Normal;
}

// ---- Deciding --------------------------------------------------------------------------------------------

void TalvoAGCProcessor::Decide(const Reading& now) {
  // Comes before the check for speech, so the volume is raised even in silence. The rest of the
  // decision waits for the next window, which is measured anew.
  if (now.volume < kLowestVolume) {
    volume_controller_->setVolume(kLowestVolume);
    Log().info(
        "ProcessAudio: AUTO-BOOST: Volume was {:.2f}% -> Boosted to {:.2f}% (RMS={:.2f}dBFS, "
        "Peak={:.2f}dBFS)",
        now.volume * 100, kLowestVolume * 100, now.rms, now.peak);
    return;
  }
  if (!isSpeakerActive(now)) {
    Log().trace("ProcessAudio: NO SPEAKER {:.2f}dBFS -> No adjustment", now.rms);
    return;
  }
  const Intensity intensity = analyzeSpeakerIntensity(now);
  // Clipping settles the window: after this step nothing else may move the volume on the strength
  // of the same reading.
  if (PreventClipping(now, intensity)) return;

  if (intensity == Intensity::Shouting && now.volume > kLowestVolume) {
    const float percent = TurnDown(now, kShoutingStep);
    Log().warn("ProcessAudio: SHOUTING DETECTED {:.2f}dBFS ({}) -> Reduce down {:.2f}% to {:.2f}%", now.rms,
               now.profile.description, kShoutingStep * 100, percent);
  } else if (intensity == Intensity::Loud) {
    CalmLoudSpeech(now);
  } else if (intensity == Intensity::Quiet && now.volume < kHighestVolume) {
    BoostQuietSpeech(now);
  } else if (intensity == Intensity::Normal && now.rms < kLoudEnoughDbfs && now.volume < kHighestVolume) {
    FineTuneNormalSpeech(now);
  } else {
    Log().trace("ProcessAudio: OPTIMAL LEVEL {:.2f}dBFS (volume: {:.2f}%)", now.rms, now.volume * 100);
  }
}

// False when there is no danger.
bool TalvoAGCProcessor::PreventClipping(const Reading& now, Intensity intensity) {
  static RareLine limit_line(LogLevel::Warn, 2000);
  static RareLine emergency_line(LogLevel::Warn, 2000);
  // Either level suffices, and reaching the limit exactly counts. At a volume of 0.5 a level of
  // -5.1 passes, while -4.9 takes the volume to 0.48.
  const bool at_limit = std::max(now.peak, now.rms) >= now.clipping_limit;
  if (!at_limit && !now.Above(now.profile.emergency_dbfs)) return false;
  const float percent = TurnDown(now, kClippingStep);
  if (at_limit) {
    limit_line.Write(
        "ABSOLUTE CLIPPING LIMIT HIT! Peak:{:.2f}dBFS RMS:{:.2f}dBFS > {:.2f}dBFS ({}) -> AGGRESSIVE down "
        "{:.2f}% to {:.2f}%",
        now.peak, now.rms, now.clipping_limit, now.profile.description, kClippingStep * 100, percent);
  } else {
    emergency_line.Write(
        "EMERGENCY CLIPPING! {:.2f}dBFS > {:.2f}dBFS ({} {}) -> Emergency down {:.2f}% to {:.2f}%", now.rms,
        now.profile.emergency_dbfs, static_cast<int>(intensity), now.profile.description, kClippingStep * 100,
        percent);
  }
  return true;
}

void TalvoAGCProcessor::CalmLoudSpeech(const Reading& now) {
  if (headset_type_ <= HeadsetType::LastSensitive && now.volume > kLowestVolume) {
    const float percent = TurnDown(now, kLoudStep);
    Log().warn("ProcessAudio: PRE-SHOUTING WARNING {:.2f}dBFS ({}) -> Gentle down {:.2f}% to {:.2f}%",
               now.rms, now.profile.description, kLoudStep * 100, percent);
  } else {
    Log().debug("ProcessAudio: LOUD SPEECH {:.2f}dBFS ({}) -> No reduction (normal loud speech)", now.rms,
                now.profile.description);
  }
}

void TalvoAGCProcessor::BoostQuietSpeech(const Reading& now) {
  static RareLine blocked_line(LogLevel::Debug, 10000);
  // Keeps a rise from pushing the sound into the limit, only to be taken back. With a limit of -5
  // the volume stays put from just above -8, so a peak of -6.9 blocks the rise even when the mean
  // is low.
  if (now.Above(now.clipping_limit - kHeadroomDb)) {
    blocked_line.Write(kIncreaseBlocked, now.clipping_limit, now.peak, now.rms, now.profile.description);
  } else if (cooldown_frames_ > 0) {
    Log().debug("ProcessAudio: VOLUME INCREASE COOLDOWN {} frames remaining ({})", cooldown_frames_,
                now.profile.description);
  } else {
    const float percent = TurnUp(now, kQuietStep);
    Log().debug("ProcessAudio: BOOST QUIET SPEECH {:.2f}dBFS ({}) -> Gentle up {:.2f}% to {:.2f}%", now.rms,
                now.profile.description, kQuietStep * 100, percent);
  }
}

void TalvoAGCProcessor::FineTuneNormalSpeech(const Reading& now) {
  // Separate from the line of the same name in BoostQuietSpeech, so each counts its own skipped
  // messages.
  static RareLine blocked_line(LogLevel::Warn, 10000);
  static RareLine step_line(LogLevel::Debug, 10000);
  if (now.Above(now.clipping_limit - kHeadroomDb)) {
    blocked_line.Write(kIncreaseBlocked, now.clipping_limit, now.peak, now.rms, now.profile.description);
  } else if (cooldown_frames_ == 0) {
    const float percent = TurnUp(now, kNormalStep);
    step_line.Write("FINE-TUNE NORMAL {:.2f}dBFS ({}) -> Small up {:.2f}% to {:.2f}%", now.rms,
                    now.profile.description, kNormalStep * 100, percent);
  }
}

// ---- Steps -----------------------------------------------------------------------------------------------

float TalvoAGCProcessor::TurnDown(const Reading& now, float step) {
  // Works from the volume in the reading, without asking the controller again. Decide has returned
  // for volumes below the floor, so this can't turn into a rise; from 0.26 a step of 0.02 ends at
  // 0.25.
  const float volume = std::max(now.volume - step, kLowestVolume);
  volume_controller_->setVolume(volume);
  return volume * 100;
}

float TalvoAGCProcessor::TurnUp(const Reading& now, float step) {
  // Callers make sure that the volume is below the ceiling. For one that a user has set to 0.9,
  // the minimum would otherwise turn it down.
  const float volume = std::min(now.volume + step, kHighestVolume);
  volume_controller_->setVolume(volume);
  // Only rises start the wait, and only rises observe it. With six blocks to a window, a rise in
  // block 6 leaves 4 at block 12 and none at block 16, so the next can come with block 18.
  cooldown_frames_ = kCooldownBlocks;
  return volume * 100;
}

}  // namespace talvo
