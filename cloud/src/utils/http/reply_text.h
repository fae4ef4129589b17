// The bytes of a reply as text.
#pragma once

#include <string>
#include <string_view>

namespace talvo_sdk::http {

// UTF-8 from the character set that the Content-Type names. One that is unknown counts as UTF-8, and what
// doesn't decode becomes U+FFFD.
std::string reply_text(std::string_view body, std::string_view content_type);

}  // namespace talvo_sdk::http
