// The C library knows the machine's zone and locale; nothing here changes them.
#include "common/time.h"

#include <fmt/chrono.h>
#include <langinfo.h>
#include <locale.h>

#include <iomanip>
#include <sstream>

namespace talvo {
namespace {

// Reads the system's clock and texts, and writes both as ISO 8601. A text goes through Read(); the
// constructors then hand the fields to mktime(), which takes them as local time, while iso8601()
// only rewrites them and shifts no zone.
constexpr const char* kFormat = "%Y-%m-%dT%H:%M:%S";

// Fields that the text doesn't reach stay 0. `complete` tells whether it had all of them.
std::tm Read(const std::string& text, const std::string& format, bool& complete) {
  std::tm fields{};
  std::istringstream stream(text);
  complete = static_cast<bool>(stream >> std::get_time(&fields, format.c_str()));
  return fields;
}

}  // namespace

Time::Time(TimeType type) : seconds_(std::time(nullptr)) {
  if (type == TimeType::Local) return;
  std::tm fields{};
  gmtime_r(&seconds_, &fields);
  // Takes UTC fields for local ones. Where clocks are two hours ahead all year, 12:00 UTC becomes
  // the moment they show 12:00, which is 10:00 UTC.
  seconds_ = std::mktime(&fields);
}

Time::Time(const std::string& text) {
  bool ignored;
  std::tm fields = Read(text, kFormat, ignored);
  seconds_ = std::mktime(&fields);
}

std::string Time::FormatUtc(SystemTime time) {
  // Rounds down, not towards 0, so the rest is 0 to 999 before 1970 too: at -1 ms the second is -1
  // and the rest 999.
  const auto second = std::chrono::floor<std::chrono::seconds>(time);
  const auto rest = std::chrono::floor<std::chrono::milliseconds>(time - second);
  return fmt::format("{:%FT%T}.{:03}Z", second, rest.count());
}

std::string Time::utc_now() {
  return FormatUtc(std::chrono::system_clock::now());
}

std::string Time::iso8601(const std::string& text, const std::string& format) {
  bool complete;
  const std::tm fields = Read(text, format, complete);
  return complete ? fmt::format("{:%FT%TZ}", fields) : text;
}

std::string Time::system_time_format() {
  locale_t locale = newlocale(LC_ALL_MASK, "", nullptr);
  if (!locale) locale = newlocale(LC_ALL_MASK, "C", nullptr);
  std::string format = std::string(nl_langinfo_l(D_FMT, locale)) + " " + nl_langinfo_l(T_FMT, locale);
  // Only now, as the two format strings belong to the locale and had to be copied first.
  freelocale(locale);
  return format;
}

std::int64_t Time::now_seconds() {
  return std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now())
      .time_since_epoch()
      .count();
}

Time::SystemTime Time::from_seconds(std::int64_t seconds) {
  return SystemTime(std::chrono::seconds(seconds));
}

std::int64_t Time::age_seconds(std::int64_t since) {
  return now_seconds() - since;
}

}  // namespace talvo
