// Reads a window, and tells how long it stays closed.
#include "utils/download/time_window.h"

#include <fmt/chrono.h>

#include <charconv>

#include "utils/json/json.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;

std::optional<unsigned> number_below(unsigned limit, std::string_view digits) {
  unsigned number = 0;
  const char* const last = digits.data() + digits.size();
  const auto [end, error] = std::from_chars(digits.data(), last, number);
  if (error != std::errc() || end != last || digits.size() > 2 || number >= limit) return {};
  return number;
}

std::optional<std::chrono::minutes> parse_time(std::string_view text) {
  const std::size_t colon = text.find(':');
  if (colon == std::string_view::npos) return {};
  const auto hour = number_below(24, text.substr(0, colon));
  const auto minute = number_below(60, text.substr(colon + 1));
  if (!hour || !minute) return {};
  return std::chrono::hours(*hour) + std::chrono::minutes(*minute);
}

}  // namespace

std::optional<DownloadTimeWindow> DownloadTimeWindow::from_strings(std::string_view start,
                                                                   std::string_view end,
                                                                   std::string timezone) {
  const auto from = parse_time(start);
  const auto until = parse_time(end);
  if (!from || !until || from == until) return {};
  return DownloadTimeWindow{*from, *until, std::move(timezone)};
}

std::chrono::seconds DownloadTimeWindow::duration_until_start(std::chrono::seconds time_of_day) const {
  const bool has_started = time_of_day >= start;
  const bool has_ended = time_of_day >= end;
  if (start < end ? has_started && !has_ended : has_started || !has_ended) return 0s;
  return start - time_of_day + (has_started ? 24h : 0h);
}

void write_debug(json::DebugText& out, const DownloadTimeWindow& window) {
  out.text += fmt::format("DownloadTimeWindow {{ start: {:%T}, end: {:%T}, timezone: {} }}", window.start,
                          window.end, json::debug(window.timezone));
}

}  // namespace talvo_sdk::download
