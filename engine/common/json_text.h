// For JSON that is written as text, with fmt:
//
//   fmt::format(R"({{"name":{}}})", Quoted(name));
//
// Whole documents of the JSON library would end the process if memory ran out while they are destroyed.
#pragma once

#include <string>

namespace talvo {

// The text as a JSON string. Names of users, programs and devices may hold anything: bytes that are no UTF-8
// are replaced.
std::string Quoted(const std::string& text);

}  // namespace talvo
