// Display texts of enumerations. One line gives an enumeration, whose values count from 0, its texts and the
// one that stands for every other number:
//
//   template <>
//   inline constexpr EnumNames kEnumNames<Light>{{"Red", "Green"}, "Unknown"};
//
//   GetEnumName(Light::Green);                   // "Green"
//   ParseEnumName("Green", Light::Unknown);      // Light::Green
#pragma once

#include <cstddef>
#include <string_view>

namespace talvo {

template <std::size_t N>
struct EnumNames {
  std::string_view names[N];
  std::string_view other;

  template <typename Enum>
  constexpr std::string_view Of(Enum value) const {
    const auto index = static_cast<std::size_t>(value);  // a negative number becomes a large one
    return index < N ? names[index] : other;
  }
};

template <std::size_t N>
EnumNames(const std::string_view (&)[N], std::string_view) -> EnumNames<N>;

template <typename Enum>
inline constexpr std::nullptr_t kEnumNames = nullptr;  // an enumeration without texts doesn't compile below

// The text lives as long as the process.
template <typename Enum>
constexpr std::string_view GetEnumName(Enum value) {
  return kEnumNames<Enum>.Of(value);
}

// The first value with exactly this text, or `other`.
template <typename Enum>
constexpr Enum ParseEnumName(std::string_view text, Enum other) {
  int value = 0;
  for (const std::string_view name : kEnumNames<Enum>.names) {
    if (name == text) return static_cast<Enum>(value);
    ++value;
  }
  return other;
}

}  // namespace talvo
