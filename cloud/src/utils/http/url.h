// Addresses of servers and proxies.
#pragma once

#include <string>
#include <string_view>

#include "utils/expected.h"

namespace talvo_sdk::http {

struct Url {
  std::string text;    // in the form that goes to the server: blanks are escaped, "." and ".." resolved
  std::string scheme;  // lower case
  std::string host;    // likewise
  std::string origin;  // "https://example.com:8443": lower case, the port only when it isn't the scheme's own

  // Takes any address with a scheme and a host. The error says what is wrong.
  static Expected<Url, std::string> parse(const std::string& text);
};

// Whether this host is the machine itself. Takes hosts as Url has them.
bool is_loopback(std::string_view host);

// A proxy's address in full. Without a scheme it is one for HTTP.
Expected<std::string, std::string> parse_proxy(const std::string& text);

// The address as the log may show it: without its query, where signed links carry their secret, and without a
// user's name and password. Takes any text.
std::string without_secrets(std::string_view url);

}  // namespace talvo_sdk::http
