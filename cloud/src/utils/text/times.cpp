// Reads and writes RFC 3339 texts and looks up time zones.
#include "utils/text/times.h"

#include <date/tz.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <new>
#include <stdexcept>
#include <utility>

namespace talvo_sdk::times {
namespace {

using std::chrono::sys_days;
using std::chrono::sys_seconds;
using std::chrono::year;

constexpr sys_seconds kFirst = sys_days(year(0) / 1 / 1);
constexpr sys_seconds kEnd = sys_days(year(10000) / 1 / 1);

// Reads a text from left to right. What doesn't fit makes the whole reading fail, so that callers ask once.
class Reader {
 public:
  explicit Reader(std::string_view text) : rest_(text) {}

  int number(std::size_t digits, int least, int most) {
    int value = 0;
    for (std::size_t i = 0; i < digits; ++i) value = value * 10 + digit();
    failed_ |= value < least || value > most;
    return value;
  }

  // Takes the next character, which must be one of `expected`.
  char one_of(std::string_view expected) {
    const char c = rest_.empty() ? '\0' : rest_.front();
    failed_ |= rest_.empty() || expected.find(c) == std::string_view::npos;
    rest_.remove_prefix(rest_.empty() ? 0 : 1);
    return c;
  }

  bool next_is(std::string_view expected) const {
    return !rest_.empty() && expected.find(rest_.front()) != std::string_view::npos;
  }

  int digit() {
    const char c = one_of(kDigits);
    return failed_ ? 0 : c - '0';
  }
  bool next_is_digit() const { return next_is(kDigits); }
  bool succeeded() const { return !failed_ && rest_.empty(); }

 private:
  static constexpr std::string_view kDigits = "0123456789";
  std::string_view rest_;
  bool failed_ = false;
};

std::int32_t read_fraction(Reader& reader) {
  if (!reader.next_is(".")) return 0;
  reader.one_of(".");
  std::int32_t nanoseconds = 0;
  std::int32_t unit = 100'000'000;
  do {
    nanoseconds += reader.digit() * unit;
    unit /= 10;
  } while (reader.next_is_digit());
  return nanoseconds;
}

std::chrono::minutes read_offset(Reader& reader) {
  const char sign = reader.one_of("Zz+-");
  if (sign != '+' && sign != '-') return std::chrono::minutes(0);
  const std::chrono::hours hours(reader.number(2, 0, 23));
  reader.one_of(":");
  const std::chrono::minutes offset = hours + std::chrono::minutes(reader.number(2, 0, 59));
  return sign == '-' ? -offset : offset;
}

std::string fraction_text(std::int32_t nanoseconds, Fraction fraction) {
  if (fraction == Fraction::None || (fraction == Fraction::Shortest && nanoseconds == 0)) return "";
  if (fraction == Fraction::Milliseconds || nanoseconds % 1'000'000 == 0) {
    return fmt::format(".{:03}", nanoseconds / 1'000'000);
  }
  if (nanoseconds % 1'000 == 0) return fmt::format(".{:06}", nanoseconds / 1'000);
  return fmt::format(".{:09}", nanoseconds);
}

std::string offset_text(std::chrono::minutes offset, bool numeric_zero) {
  if (offset.count() == 0 && !numeric_zero) return "Z";
  const auto minutes = std::chrono::abs(offset).count();
  return fmt::format("{}{:02}:{:02}", offset.count() < 0 ? '-' : '+', minutes / 60, minutes % 60);
}

// The library lists the system's zones once, at its first use, and takes a folder that it can't open for an
// empty one. So it isn't used while the process has no file descriptor to spare.
bool can_open_files() {
  const int root = open("/", O_PATH | O_CLOEXEC);
  if (root >= 0) close(root);
  return root >= 0;
}

// When a process exits, the library destroys its zones before a host's global SDK stamps its last events. So
// each zone that has been asked for is copied, and never destroyed, and the library isn't used any more.
std::mutex zones_mutex;
bool library_has_ended = false;  // under the mutex

void note_end_of_library() {
  const std::lock_guard lock(zones_mutex);
  library_has_ended = true;
}

// A zone's offsets, each by the moment from which it holds. None for a name that is no zone's.
using Offsets = std::map<sys_seconds, std::chrono::minutes>;

// With the mutex held.
Offsets read_offsets(std::string_view name) {
  // The system's folder of zones also holds a link to the machine's own setting, which is no zone's name.
  if (name == "localtime" || library_has_ended || !can_open_files()) return {};
  try {
    date::get_tzdb_list();  // has its own handler registered first, which so runs last
    [[maybe_unused]] static const int registered = std::atexit(note_end_of_library);
    // Searches the names found in that folder; `name` itself never reaches the file system.
    const date::time_zone* const zone = date::locate_zone(name);
    Offsets offsets;
    for (sys_seconds from = kFirst; from < kEnd;) {
      const date::sys_info info = zone->get_info(from);
      // Before standard time, offsets had seconds, which no text can show.
      offsets[from] = std::chrono::round<std::chrono::minutes>(info.offset);
      from = info.end > from ? info.end : kEnd;
    }
    return offsets;
  } catch (const std::runtime_error&) {  // unknown, or the system has no zone data
    return {};
  }
}

// Null after a failure, which isn't remembered: the process may only have been short of file descriptors.
const Offsets* offsets_of(std::string_view name) {
  static auto& zones = *new std::map<std::string, Offsets, std::less<>>;
  const std::lock_guard lock(zones_mutex);
  if (const auto known = zones.find(name); known != zones.end()) return &known->second;
  Offsets offsets = read_offsets(name);
  return offsets.empty() ? nullptr : &zones.emplace(name, std::move(offsets)).first->second;
}

}  // namespace

Instant Instant::from(std::chrono::system_clock::time_point time) {
  const auto second = std::chrono::floor<std::chrono::seconds>(time);
  const std::chrono::nanoseconds rest = time - second;
  return {second.time_since_epoch().count(), static_cast<std::int32_t>(rest.count())};
}

Expected<Instant, std::string> parse(std::string_view text) {
  Reader reader(text);
  const int years = reader.number(4, 0, 9999);
  reader.one_of("-");
  const int month = reader.number(2, 1, 12);
  reader.one_of("-");
  const int day = reader.number(2, 1, 31);
  reader.one_of("Tt ");
  const std::chrono::hours hours(reader.number(2, 0, 23));
  reader.one_of(":");
  const std::chrono::minutes minutes(reader.number(2, 0, 59));
  reader.one_of(":");
  const std::chrono::seconds seconds(reader.number(2, 0, 60));
  const std::int32_t nanoseconds = read_fraction(reader);
  const std::chrono::minutes offset = read_offset(reader);

  const auto date = year(years) / month / day;
  if (!reader.succeeded() || !date.ok()) return Unexpected<std::string>("not an RFC 3339 date and time");
  const sys_seconds second = sys_days(date) + hours + minutes + seconds - offset;
  return Instant{second.time_since_epoch().count(), nanoseconds};
}

std::string to_text(Instant instant, const Form& form) {
  const sys_seconds utc{std::chrono::seconds(instant.seconds)};
  const sys_seconds local =
      std::clamp(utc, kFirst - form.offset, kEnd - form.offset - std::chrono::seconds(1)) + form.offset;
  const auto day = std::chrono::floor<std::chrono::days>(local);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss time(local - day);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}{}", int(date.year()), unsigned(date.month()),
                     unsigned(date.day()), time.hours().count(), time.minutes().count(),
                     time.seconds().count(), fraction_text(instant.nanoseconds, form.fraction),
                     offset_text(form.offset, form.numeric_zero));
}

Expected<std::chrono::minutes, std::string> utc_offset(std::string_view zone, Instant instant) {
  try {
    if (const Offsets* const offsets = offsets_of(zone)) {
      const sys_seconds second{std::chrono::seconds(instant.seconds)};
      return std::prev(offsets->upper_bound(std::max(second, kFirst)))->second;
    }
  } catch (const std::bad_alloc&) {  // the next call tries again
  }
  return Unexpected<std::string>("failed to parse timezone");
}

}  // namespace talvo_sdk::times
