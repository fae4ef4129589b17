// Speaks the language of the models in keypad.py, the tones of a telephone's keypad:
//
//   const std::vector<float> turn = test::KeypadTurn("0428#");  // 140 ms for each key, and a pause
#pragma once

#include <cmath>
#include <cstddef>
#include <numbers>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace talvo::test {

// Mono, at 16 kHz, with the silence after which a turn is over. Throws for a key that no telephone has.
inline std::vector<float> KeypadTurn(std::string_view keys) {
  constexpr std::size_t kRate = 16000;
  constexpr std::string_view kKeys = "123456789*0#";  // row by row
  constexpr double kRows[] = {697, 770, 852, 941};    // Hz
  constexpr double kColumns[] = {1209, 1336, 1477};

  std::vector<float> sound;
  for (const char key : keys) {
    const std::size_t place = kKeys.find(key);
    if (place == std::string_view::npos) throw std::invalid_argument(std::string("No such key: ") + key);
    for (std::size_t i = 0; i < kRate * 8 / 100; ++i) {
      const double angle = 2 * std::numbers::pi * static_cast<double>(i) / kRate;
      const double tones = std::sin(kRows[place / 3] * angle) + std::sin(kColumns[place % 3] * angle);
      sound.push_back(static_cast<float>(0.3 * tones));
    }
    sound.insert(sound.end(), kRate * 6 / 100, 0.0F);  // keeps a repeated key apart
  }
  sound.insert(sound.end(), kRate * 3 / 2, 0.0F);
  return sound;
}

}  // namespace talvo::test
