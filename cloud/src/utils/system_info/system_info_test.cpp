// A host made of files.
#include "utils/system_info/system_info.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "support/temporary_directory.h"
#include "utils/json/json.h"

namespace talvo_sdk::system_info {
namespace {

// Builds a small file tree in a temporary directory, gathers from it as if it were the root, and
// compares the complete JSON; a second test gathers from an empty directory to see the fallbacks.
// Architecture, user and host name come from the running system rather than from the tree. The
// first test therefore expects an x86_64 host and replaces the user before it compares.
TEST(SystemInfo, DescribesTheHostFromItsFiles) {
  const support::TemporaryDirectory root;
  const auto write = [&](const char* path, const char* text) {
    std::filesystem::create_directories((root.path() / path).parent_path());
    std::ofstream(root.path() / path) << text;
  };
  // Tries the edge cases of a line: a carriage return at its end is trimmed, single quotes are
  // kept, and NAME_ must not be taken for NAME.
  write("etc/os-release", "NAME=\"Debian GNU/Linux\"\r\nPRETTY_NAME='single'\nNAME_=x\nID=debian\n");
  write("etc/machine-info", "PRETTY_HOSTNAME=\"Desk 7\"\n");
  write("sys/class/dmi/id/sys_vendor", "Maker Inc. \n");
  write("proc/meminfo", "MemTotal:       16777216 kB\nMemFree: 1 kB\n");
  // Three logical cores: the first two share core 0 of package 0, the third is core 0 of package
  // 1, which makes two physical cores. The second block's other vendor and model must not win.
  write(
      "proc/cpuinfo",
      "processor\t: 0\nvendor_id\t: GenuineChip\nmodel name\t: Chip: 9\nphysical id\t: 0\ncore id\t\t: 0\n\n"
      "processor\t: 1\nvendor_id\t: Other\nmodel name\t: Other\nphysical id\t: 0\ncore id\t\t: 0\n\n"
      "processor\t: 2\nphysical id\t: 1\ncore id\t\t: 0\n");

  SystemInfo info = SystemInfo::gather("2.0.1", root.path());
  EXPECT_EQ(info.operating_system.architecture, "x86_64");
  // The profile type isn't given here, so it keeps its default, LocalOrWorkgroup.
  info.user = {"host", "me"};
  EXPECT_EQ(json::write(info),
            R"({"OperatingSystem":{"Name":"Debian GNU/Linux","Version":"'single'","Architecture":"x86_64",)"
            R"("Manufacturer":"debian"},"Cpu":{"Vendor":"GenuineChip","Model":"Chip: 9","PhysicalCores":2,)"
            R"("LogicalCores":3},"Memory":{"MemoryBytes":17179869184,"MemoryKiloBytes":16777216},)"
            R"("Machine":{"Name":"Desk 7","Manufacturer":"Maker Inc.","Model":"unknown"},)"
            R"("User":{"DomainName":"host","Username":"me","ProfileType":"LocalOrWorkgroup"},)"
            R"("AppVersion":"2.0.1","AppGeneration":"V2CP"})");
}

TEST(SystemInfo, FallsBackWithoutFiles) {
  const support::TemporaryDirectory root;
  const SystemInfo info = SystemInfo::gather("two", root.path());
  EXPECT_EQ(json::write(info.cpu),
            R"({"Vendor":"unknown","Model":"unknown","PhysicalCores":0,"LogicalCores":0})");
  EXPECT_EQ(info.operating_system.name, "unknown");
  EXPECT_EQ(info.memory.bytes, 0);
  // With no machine-info file, both names come from the same host name call.
  EXPECT_EQ(info.machine.name, info.user.domain_name) << "the host name";
  EXPECT_FALSE(info.user.user_name.empty());
  EXPECT_EQ(info.app_generation, "V0CP");
}

}  // namespace
}  // namespace talvo_sdk::system_info
