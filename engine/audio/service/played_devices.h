// A platform with sound devices, which a test plays:
//
//   PlayedDevices platform;
//   AudioService audio(dispatcher, platform.Setup(), ...);
//   platform.Report({.is_mic = true, .state = AudioDeviceState::Active, .process_id = 7});
//   platform.Speak(samples);  // into the microphone "mic-1", once somebody records from it
//
// It outlives the service.
#pragma once

#include <fmt/format.h>

#include <chrono>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "audio/service/audio_service.h"
#include "support/received.h"

namespace talvo::test {

// Stands in for the platform on both sides of the service. Setup hands out two factories: one
// makes a Manager, which copies the devices and notes what is asked of it, the other a Source,
// which enters itself in source_ while its stream runs. Report goes to the service through the
// observer, Speak and Fail through the current source. The service must have created its manager
// before Report is called, as the observer is null until then.
class PlayedDevices {
 public:
  // Nobody waits in it, but for a pause, which never comes.
  AudioServiceSetup Setup() {
    using std::chrono::milliseconds;
    return {.device_manager =
                [this](IDeviceChangeObserver& heard_by) {
                  // Set before the manager is made, whose constructor dereferences it.
                  observer = &heard_by;
                  return std::make_shared<Manager>(*this);
                },
            .audio_element = [this](AudioElementType) { return std::make_unique<Source>(*this); },
            .session_delays = {milliseconds(0), std::chrono::hours(1), milliseconds(0)}};
  }

  void Report(const AudioSessionDetails& session) const { observer->AudioSessionChanged(session, 0); }

  // These two are false when nobody records.
  bool Speak(std::span<const float> block) {
    // Held during the callback, so StopStream on another thread waits until the block has been
    // delivered. A callback must not start or stop a stream itself: the mutex is not recursive,
    // and the thread would wait for itself.
    const std::lock_guard lock(mutex_);
    if (source_) source_->stream.callback(block, {});
    return source_;
  }
  bool Fail(AudioStreamError error) {
    const std::lock_guard lock(mutex_);
    if (source_) source_->stream_error_callback_(AudioElementType::RtAudioSource, error, "played");
    return source_;
  }

  // What the manager finds when it looks.
  std::vector<AudioDeviceInfo> devices = {
      {.id = "mic-1", .name = "Headset Microphone", .type = AudioDeviceType::Mic, .is_default = true},
      {.id = "spk-1", .name = "Headset Earphones", .type = AudioDeviceType::Spk}};
  IDeviceChangeObserver* observer = nullptr;
  support::Received<std::string> requests;  // that the manager has got

 private:
  struct Manager final : NoOpDeviceManager {
    explicit Manager(PlayedDevices& played) : NoOpDeviceManager(*played.observer), played(played) {}

    bool Initialize() override {
      RefreshAudioDevices();
      return true;
    }
    void RefreshAudioDevices() override {
      // This mutex is the manager's own, inherited with devices_; that of PlayedDevices could be
      // reached only through played.
      const std::lock_guard lock(mutex_);
      devices_ = played.devices;
    }
    bool InitializeVirtualDevice(DeviceType type) override {
      Note("up", GetEnumName(type));
      return true;
    }
    void DeinitializeVirtualDevice(DeviceType type) override { Note("down", GetEnumName(type)); }
    void SetTalvoDeviceAsDefault(bool make_default, DeviceType type) override {
      Note(make_default ? "default" : "no default", GetEnumName(type));
    }
    void UnsubscribeSession(int process_id) override { Note("unsubscribe", process_id); }
    void SetVolumeControlMode(bool microphone, bool speaker) override {
      Note("volume", fmt::format("{} {}", microphone, speaker));
    }
    void OnMicMuteAllowedChanged(bool allowed) override { Note("mute Microphone", allowed); }
    void OnSpeakerMuteAllowedChanged(bool allowed) override { Note("mute Speaker", allowed); }

    // Joins the request and its value with a space: process 7 gives "unsubscribe 7", and a bool is
    // written out, as in "mute Speaker true".
    template <typename Value>
    void Note(const char* request, const Value& value) {
      played.requests.Add(fmt::format("{} {}", request, value));
    }

    PlayedDevices& played;
  };

  struct Source final : IAudioElement {
    explicit Source(PlayedDevices& played) : IAudioElement(AudioElementType::RtAudioSource), played(played) {}

    AudioStreamError StartStream(StreamParams params) override {
      // A refused stream leaves source_ as it was. For "mic-2" nobody is entered, so Speak goes on
      // returning false.
      if (params.device_id != "mic-1" || params.sample_rate != 16000) return AudioStreamError::DeviceNotFound;
      const std::lock_guard lock(played.mutex_);
      stream = std::move(params);
      played.source_ = this;
      return AudioStreamError::NoError;
    }
    AudioStreamError StopStream() override {
      const std::lock_guard lock(played.mutex_);
      // Clears the pointer whichever source it names, so an earlier source has to stop before the
      // next one starts. The destructor does not do this; a started source must be stopped before
      // it is destroyed.
      played.source_ = nullptr;
      return AudioStreamError::NoError;
    }
    int GetChannelCount() const override { return 1; }

    PlayedDevices& played;
    StreamParams stream;
  };

  std::mutex mutex_;  // guards the pointer, and is held while the source calls back
  Source* source_ = nullptr;
};

}  // namespace talvo::test
