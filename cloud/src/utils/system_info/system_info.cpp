// Reads the kernel's and the system's files.
#include "utils/system_info/system_info.h"

#include <fmt/format.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <functional>
#include <optional>
#include <set>
#include <utility>

#include "utils/json/json.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::system_info {
namespace {

namespace fs = std::filesystem;

// Calls `take` for each line "key=value" or "key : value", with the blanks around both removed.
void read_pairs(const fs::path& path, char separator,
                const std::function<void(const std::string& key, const std::string& value)>& take) {
  // A file that can't be opened fails at the first getline, so `take` is never called and the
  // caller's defaults stay.
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // Only the first separator splits, so a value may contain more of them: "model name : Chip: 9"
    // gives the value "Chip: 9". Lines without one, such as the blank lines between processors,
    // are skipped.
    const std::size_t end = line.find(separator);
    if (end != std::string::npos) take(text::trim(line.substr(0, end)), text::trim(line.substr(end + 1)));
  }
}

// Strips the double quotes at both ends, however many, and leaves inner ones and single quotes
// alone. For "Desk 7" in quotes, `first` is 1 and the last other character is at 6, so 6 + 1 - 1 =
// 6 characters remain.
std::string without_quotes(const std::string& text) {
  const std::size_t first = text.find_first_not_of('"');
  // Empty text or nothing but quotes. Without this, substr would be called with npos and throw.
  if (first == std::string::npos) return "";
  return text.substr(first, text.find_last_not_of('"') + 1 - first);
}

// One word for each architecture, whatever the kernel calls it.
std::string architecture_of(std::string_view machine) {
  constexpr std::array<std::string_view, 20> kNames = {
      "armv5",       "armv6",   "armv7",   "arm64",  "i386",     "i586",    "i686",
      "x86_64",      "mips",    "mipsel",  "mips64", "mips64el", "powerpc", "powerpc64",
      "powerpc64le", "riscv32", "riscv64", "s390x",  "sparc",    "sparc64"};
  constexpr std::pair<std::string_view, std::string_view> kOtherNames[] = {
      {"arm", "armv6"},    {"aarch64", "arm64"},   {"aarch64_be", "arm64"}, {"armv8b", "arm64"},
      {"armv8l", "arm64"}, {"i686-AT386", "i686"}, {"amd64", "x86_64"},     {"i86pc", "x86_64"},
      {"ppc", "powerpc"},  {"ppcle", "powerpc"},   {"ppc64", "powerpc64"},  {"ppc64le", "powerpc64"}};
  // Names are compared whole and with their case, and one that is in this table is returned
  // unchanged before the aliases are tried.
  if (std::ranges::count(kNames, machine) > 0) return std::string(machine);
  for (const auto& [other, name] : kOtherNames) {
    if (other == machine) return std::string(name);
  }
  // A name in neither table is reported behind the prefix instead of being dropped. An empty one
  // gives just the prefix.
  return fmt::format("Unknown: {}", text::to_valid_utf8(machine));
}

std::optional<std::string> host_name() {
  std::array<char, 256> name{};
  // The call is offered one byte less than the array has. The last byte thus stays zero and ends
  // the string even when a long name is cut off without a terminator.
  if (gethostname(name.data(), name.size() - 1) != 0) return std::nullopt;
  return name.data();
}

// Relies on the order of lines in cpuinfo: a "processor" line opens the block of each logical
// core, so the count so far tells which block the later lines belong to.
CpuInfo gather_cpu(const fs::path& root) {
  CpuInfo info;
  std::set<std::pair<std::string, std::string>> cores;
  std::string package;
  read_pairs(root / "proc/cpuinfo", ':', [&](const std::string& key, const std::string& value) {
    if (key == "processor") ++info.logical_cores;
    // Vendor and model come from the first block only; what later processors say is ignored.
    if (key == "vendor_id" && info.logical_cores == 1) info.vendor = value;
    if (key == "model name" && info.logical_cores == 1) info.model = value;
    if (key == "physical id") package = value;
    // Core numbers start again in each package, so a core is known by the pair of both, and the
    // set drops the threads that share one. The pairs (0,0), (0,0) and (1,0) make 2 physical cores
    // out of 3 logical ones. This needs "physical id" to stand before "core id" in a block.
    if (key == "core id") cores.emplace(package, value);
  });
  info.physical_cores = cores.size();
  return info;
}

MemoryInfo gather_memory(const fs::path& root) {
  MemoryInfo info;
  read_pairs(root / "proc/meminfo", ':', [&](const std::string& key, const std::string& value) {
    // The conversion stops at the first character that is no digit, so the " kB" after the number
    // does no harm. A value without digits gives 0.
    if (key == "MemTotal") info.kibibytes = std::strtoull(value.c_str(), nullptr, 10);
  });
  // The kernel's kB are units of 1024 bytes: 16777216 of them are 17179869184 bytes. Without a
  // MemTotal line both numbers stay 0.
  info.bytes = info.kibibytes * 1024;
  return info;
}

MachineInfo gather_machine(const fs::path& root) {
  MachineInfo info;
  read_pairs(root / "etc/machine-info", '=', [&](const std::string& key, const std::string& value) {
    if (key == "PRETTY_HOSTNAME") info.name = without_quotes(value);
  });
  // Covers a missing file, a missing key and an empty value alike. This name comes from the
  // running system, whatever the root is, and is empty if even that call fails.
  if (info.name.empty()) info.name = host_name().value_or("");
  const auto read_line = [&](const char* name, std::string& value) {
    std::ifstream file(root / "sys/class/dmi/id" / name);
    // A missing or empty file makes getline fail, which leaves the default "unknown" in place.
    if (std::string line; std::getline(file, line)) value = text::trim(line);
  };
  read_line("sys_vendor", info.manufacturer);
  read_line("product_name", info.model);
  return info;
}

}  // namespace

// Keys are compared whole, so "NAME_" doesn't count as "NAME", and a key that is missing leaves
// its default. Only the file is looked up below the root; the architecture is that of the running
// kernel.
OperatingSystemInfo OperatingSystemInfo::gather(const fs::path& root) {
  OperatingSystemInfo info;
  read_pairs(root / "etc/os-release", '=', [&](const std::string& key, const std::string& value) {
    if (key == "NAME") info.name = without_quotes(value);
    if (key == "PRETTY_NAME") info.version = without_quotes(value);
    if (key == "ID") info.manufacturer = without_quotes(value);
  });
  // Zeroed first, so that a failing uname leaves an empty machine name rather than random bytes.
  utsname kernel{};
  uname(&kernel);
  info.architecture = architecture_of(kernel.machine);
  return info;
}

UserInfo UserInfo::gather() {
  UserInfo info;
  // If the host name can't be had, the field keeps its own default, "NA".
  info.domain_name = host_name().value_or(info.domain_name);
  passwd account{};
  passwd* found = nullptr;
  std::array<char, 16'384> buffer;
  // Looks up the effective user. `found` stays null both on an error and when there is no such
  // account, so the result code needn't be looked at. The strings of `account` lie in `buffer`,
  // which must live until the name is copied.
  getpwuid_r(geteuid(), &account, buffer.data(), buffer.size(), &found);
  const std::string name = found ? found->pw_name : "";
  // A name that would have to be altered to be valid UTF-8 is not used at all; the default name
  // stays.
  if (!name.empty() && text::to_valid_utf8(name) == name) info.user_name = name;
  return info;
}

SystemInfo SystemInfo::gather(std::string_view app_version, const fs::path& root) {
  // "2.0.1" leads to the generation "V2CP". A text that doesn't parse becomes the default version,
  // whose major number 0 gives "V0CP".
  const text::Version version = text::Version::parse(app_version).value_or(text::Version());
  return {.operating_system = OperatingSystemInfo::gather(root),
          .cpu = gather_cpu(root),
          .memory = gather_memory(root),
          .machine = gather_machine(root),
          .user = UserInfo::gather(),
          .app_version = version,
          .app_generation = fmt::format("V{}CP", version.major)};
}

// The argument only picks the overload for this enum, and its value is not used. The table is
// static because the caller gets a view of it, which must outlast the call.
json::EnumNames json_names(ProfileType) {
  static constexpr json::EnumName kNames[] = {{ProfileType::AAD, "AAD"},
                                              {ProfileType::AD, "AD"},
                                              {ProfileType::LocalOrWorkgroup, "LocalOrWorkgroup"},
                                              {ProfileType::Ldap, "Ldap"},
                                              {ProfileType::Unknown, "Unknown"}};
  return kNames;
}

// Each call ties a key of the JSON object to a member, here and in the other `fields` below. The
// keys are written in the order of the calls, so moving a line changes the output.
void OperatingSystemInfo::fields(json::Fields& f) {
  f.required("Name", name);
  f.required("Version", version);
  f.required("Architecture", architecture);
  f.required("Manufacturer", manufacturer);
}

void CpuInfo::fields(json::Fields& f) {
  f.required("Vendor", vendor);
  f.required("Model", model);
  f.required("PhysicalCores", physical_cores);
  f.required("LogicalCores", logical_cores);
}

void MemoryInfo::fields(json::Fields& f) {
  f.required("MemoryBytes", bytes);
  // Despite the key, the unit is 1024 bytes, as in `gather_memory`.
  f.required("MemoryKiloBytes", kibibytes);
}

void MachineInfo::fields(json::Fields& f) {
  f.required("Name", name);
  f.required("Manufacturer", manufacturer);
  f.required("Model", model);
}

void UserInfo::fields(json::Fields& f) {
  f.required("DomainName", domain_name);
  f.required("Username", user_name);
  f.required("ProfileType", profile_type);
}

void SystemInfo::fields(json::Fields& f) {
  f.required("OperatingSystem", operating_system);
  f.required("Cpu", cpu);
  f.required("Memory", memory);
  f.required("Machine", machine);
  f.required("User", user);
  f.required("AppVersion", app_version);
  f.required("AppGeneration", app_generation);
}

}  // namespace talvo_sdk::system_info
