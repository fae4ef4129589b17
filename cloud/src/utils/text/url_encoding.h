// Outside texts inside URLs and forms. Whatever an id holds, it stays one path segment or one value.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace talvo_sdk::text {

// One segment of a URL's path: letters, digits and "-._~" stay, every other byte becomes "%XX". "." and ".."
// have no such form, since servers and clients resolve them even when they are escaped: no result, and the
// caller sends nothing.
std::optional<std::string> encode_path_segment(std::string_view text);

// One name or value of a form or query: letters, digits and "*-._" stay, a blank becomes "+".
std::string encode_form_text(std::string_view text);

// A whole form, "name=value&name=value", in the order given.
std::string encode_form(const std::vector<std::pair<std::string, std::string>>& fields);

}  // namespace talvo_sdk::text
