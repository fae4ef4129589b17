// Facts from texts like those of the system, and the summary of this machine.
#include "common/machine_info.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <sstream>

namespace talvo {
namespace {

using nlohmann::json;

TEST(MachineInfo, ReadsTheSystemsFiles) {
  MachineInfo info("2.0.1");
  std::istringstream os_release(
      "NAME=\"Ubuntu\"\nPRETTY_NAME=\"Ubuntu 22.04.4 LTS\"\nID=ubuntu\nID=a=b\nNAMES=x\n"),
      memory("MemFree: 1 kB\nMemTotal:       16318412 kB\nMemTotal: 2 kB\n");
  info.ReadOsRelease(os_release);
  info.ReadMemory(memory);
  EXPECT_EQ(info.os_name, "Ubuntu");
  EXPECT_EQ(info.os_version, "Ubuntu 22.04.4 LTS");
  EXPECT_EQ(info.os_manufacturer, "ubuntu");
  EXPECT_EQ(info.total_physical_memory, 16'710'053'888);

  std::istringstream odd("NAME=\"\nID=half\"\nPRETTY_NAME\n"), broken("MemTotal: much");
  info.ReadOsRelease(odd);
  info.ReadMemory(broken);
  EXPECT_EQ(info.os_name, "");
  EXPECT_EQ(info.os_manufacturer, "half");
  EXPECT_EQ(info.os_version, "Ubuntu 22.04.4 LTS");
  EXPECT_EQ(info.total_physical_memory, 16'710'053'888);
}

TEST(MachineInfo, SumsUpThisMachine) {
  MachineInfo info("2.0.1");
  info.machine_name = "not UTF-8: \xFF";
  const json summary = json::parse(info.CollectSystemSummary());
  ASSERT_EQ(summary.size(), 3);
  for (const char* part : {"CPU", "ComputerSystem", "OS"}) {
    ASSERT_TRUE(summary[part].is_array()) << part;
    ASSERT_EQ(summary[part].size(), 1) << part;
    ASSERT_EQ(summary[part][0].size(), 4) << part;
  }
  EXPECT_GE(summary["CPU"][0]["NumberOfLogicalProcessors"], 1);
  EXPECT_GT(summary["ComputerSystem"][0]["TotalPhysicalMemory"], 0);
  EXPECT_EQ(summary["OS"][0]["OSArchitecture"], "x86_64");
  EXPECT_EQ(GetEnumName(info.user_profile.type), "AzureActiveDirectory");
}

}  // namespace
}  // namespace talvo
