// A call in which somebody types a menu choice, a card number and a PIN, again and again in real time, and a
// processor transcribes and redacts them:
//
//   KeypadCall call(*sdk);
//   ...
//   call.HangUp();  // brings the turns that are held for their context
//   std::cout << call.Right() << " of " << call.Typed();
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <thread>
#include <vector>

#include "models/keypad.h"
#include "talvo/sdk.h"

namespace talvo::soak {

class KeypadCall {
 public:
  explicit KeypadCall(ITalvoSdk& sdk)
      : processor_(sdk.CreateAudioProcessor(
            {.audio_attributes = {.sampling_rate = 16000, .model_name = "stt"},
             .asr_attributes = ASRAttributes{true, [this](TextFrame&& frame) { Read(frame); }}})) {
    if (!processor_) throw std::runtime_error("no processor that transcribes");
    thread_ = std::jthread([this](const std::stop_token& stop) { Type(stop); });
  }

  // After the turn that has begun.
  void HangUp() {
    thread_ = {};
    processor_.reset();
  }

  std::size_t Typed() const { return typed_; }
  std::size_t Right() const { return right_; }
  // Also those that come in another's place.
  std::size_t Wrong() const { return wrong_; }

 private:
  struct Turn {
    std::string_view keys;
    std::string_view redacted;
  };
  static constexpr Turn kTurns[] = {{"2", "2"}, {"4111111111111111#", "[CARD]#"}, {"0428#", "[NUMBER]#"}};

  static const Turn& TurnAt(std::size_t index) { return kTurns[index % std::size(kTurns)]; }

  void Type(const std::stop_token& stop) {
    constexpr std::size_t kFrame = 160;
    for (auto due = std::chrono::steady_clock::now(); !stop.stop_requested(); ++typed_) {
      const std::vector<float> sound = test::KeypadTurn(TurnAt(typed_).keys);
      for (std::size_t done = 0; done + kFrame <= sound.size(); done += kFrame) {
        std::this_thread::sleep_until(due += std::chrono::milliseconds(10));
        processor_->ProcessFrame({&sound[done], kFrame});
      }
    }
  }

  void Read(const TextFrame& frame) {
    for (const TranscriptSegment& segment : frame.transcript_data_.complete) {
      const Turn& turn = TurnAt(right_ + wrong_);
      ++(segment.text == turn.keys && segment.redacted_text == turn.redacted ? right_ : wrong_);
    }
  }

  std::atomic<std::size_t> typed_ = 0;
  std::atomic<std::size_t> right_ = 0;
  std::atomic<std::size_t> wrong_ = 0;
  std::unique_ptr<IAudioProcessor> processor_;
  std::jthread thread_;
};

}  // namespace talvo::soak
