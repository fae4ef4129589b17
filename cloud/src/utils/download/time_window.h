// The hours of each day in which downloads may begin.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::download {

// Times of day are counted from midnight. With a start later than the end the window spans midnight.
struct DownloadTimeWindow {
  // Takes times such as "22:00". None when one of them is anything else, or both are the same.
  static std::optional<DownloadTimeWindow> from_strings(std::string_view start, std::string_view end,
                                                        std::string timezone);

  // Zero from the start on and until just before the end.
  std::chrono::seconds duration_until_start(std::chrono::seconds time_of_day) const;

  std::chrono::minutes start;
  std::chrono::minutes end;
  std::string timezone;  // "Europe/Berlin"; nobody has checked it
};

void write_debug(json::DebugText& out, const DownloadTimeWindow& window);

}  // namespace talvo_sdk::download
