// The JSON texts inside model files.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include <nlohmann/json_fwd.hpp>

namespace talvo::nn {

// A document in memory takes many times the room of its text.
constexpr std::size_t kLongestJson = 16 << 20;

// Parses one document; a NUL character ends it. Throws when the text is not JSON, and before anything is
// built when it is nested so deeply, or is so long, that no honest model file holds it.
nlohmann::json ParseJson(std::string_view text);

// Reads a member of an object; a missing one leaves the field as it is. A value of another type throws the
// JSON library's error, and true and false are no numbers.
void ReadMember(const nlohmann::json& object, const char* name, std::string& field);
void ReadMember(const nlohmann::json& object, const char* name, int& field);
void ReadMember(const nlohmann::json& object, const char* name, float& field);

}  // namespace talvo::nn
