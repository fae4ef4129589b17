// The built-in addresses and the file that replaces them.
#include "services/services.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fstream>
#include <string_view>

#include "utils/http/url.h"
#include "utils/json/json.h"

namespace talvo_sdk::services {
namespace {

// In the order of the enumeration.
constexpr std::array<std::string_view, 7> kServices = {"account",   "identity", "events", "transcripts",
                                                       "dashboard", "legacy",   "config"};

// Far more than seven addresses need. What is longer is some other file, or has no end.
constexpr std::size_t kLargestFile = 65'536;

// Written back, an origin gains the path "/" and nothing else. So no other part can hide in the text, but for
// a user's name, which ends in "@".
bool is_safe_origin(const std::string& text) {
  const auto url = http::Url::parse(text);
  if (!url || url->text != text + "/" || text.find('@') != std::string::npos) return false;
  return url->scheme == "https" || (url->scheme == "http" && http::is_loopback(url->host));
}

Expected<std::string, std::string> read_file(const char* path) {
  std::ifstream file(path, std::ios::binary);
  std::string text(kLargestFile, '\0');
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  if (!file.is_open() || file.bad()) return Unexpected<std::string>("can't be read");
  text.resize(static_cast<std::size_t>(file.gcount()));
  return text;
}

Expected<std::map<Service, std::string>, std::string> parse(std::string_view text) {
  const auto members = json::read<json::Members<std::string>>(text);
  if (!members) return Unexpected<std::string>(members.error().text);

  std::map<Service, std::string> origins;
  for (const auto& [key, origin] : *members) {
    const auto name = std::ranges::find(kServices, key);
    if (name == kServices.end()) return Unexpected<std::string>(fmt::format("unknown service `{}`", key));
    if (!is_safe_origin(origin)) {
      return Unexpected<std::string>(
          fmt::format("`{}` must be an origin such as https://host:8443 (http for loopback alone)", key));
    }
    if (!origins.emplace(static_cast<Service>(name - kServices.begin()), origin).second) {
      return Unexpected<std::string>(fmt::format("`{}` stands there twice", key));
    }
  }
  return origins;
}

}  // namespace

ServiceTable::ServiceTable()
    : legacy_api_key(TALVO_LEGACY_API_KEY), instrumentation_key(TALVO_INSTRUMENTATION_KEY) {}

Expected<ServiceTable, std::string> ServiceTable::load() {
  ServiceTable table;
  const char* path = std::getenv("TALVO_SERVICES");
  if (path == nullptr || *path == '\0') return table;
  auto origins = read_file(path).and_then(parse);
  if (!origins) return Unexpected<std::string>(fmt::format("TALVO_SERVICES: {}: {}", path, origins.error()));
  table.replaced = std::move(*origins);
  return table;
}

std::string ServiceTable::address(Service service, Environment environment) const {
  if (const auto origin = replaced.find(service); origin != replaced.end()) return origin->second;
  return fmt::format("https://{}-{}.talvo.invalid", kServices[static_cast<std::size_t>(service)],
                     json::enum_name(static_cast<int>(environment), json_names(environment)).text);
}

}  // namespace talvo_sdk::services
