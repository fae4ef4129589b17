// What a platform's manager gets from the base class.
#include "audio/devices/device_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/engine_log.h"

namespace talvo {
namespace {

using enum AudioDeviceClass;
using enum AudioDeviceType;
using ::testing::ElementsAre;
using ::testing::Field;

// Checks the base class's sorting, default lookup and log output on a manager whose list is filled
// by hand. The observer ignores all reports and is a global, because each manager keeps a
// reference to it.
struct Observer final : IDeviceChangeObserver {
  void DeviceChangeUpdate() override {}
  void DefaultDeviceChanged() override {}
  void AudioSessionChanged(const AudioSessionDetails&, std::size_t) override {}
  void DeviceVisibilityChanged(bool, unsigned int) override {}
} observer;

struct ThreeDevices final : NoOpDeviceManager {
  ThreeDevices() : NoOpDeviceManager(observer) {
    // Stored as HDMI (3), Virtual (4), USB (0), so sorting by class must give h, s, v.
    devices_ = {{"s", "Screen", "", 7, 0, 2, 44100, Spk, HDMI, true},
                {"v", "Cable", "", 8, 1, 0, 16000, Mic, Virtual, false},
                {"h", "Headset", "", 9, 1, 0, 48000, Mic, USB, true}};
  }
};

TEST(DeviceManager, ListsDevicesByClass) {
  const auto id = [](const char* value) { return Field(&AudioDeviceInfo::id, value); };
  EXPECT_THAT(ThreeDevices().GetDevices(), ElementsAre(id("h"), id("s"), id("v")));
}

TEST(DeviceManager, NamesTheDefaultOfEachType) {
  EXPECT_EQ(ThreeDevices().GetDefDevName(Mic), "Headset");
  EXPECT_EQ(ThreeDevices().GetDefDevName(Spk), "Screen");
  // The platform's own manager is asked here, without a list filled in, so the fallback name is
  // expected.
  EXPECT_EQ(GetAudioDeviceManager(observer)->GetDefDevName(Mic), "UnKnown");
}

TEST(DeviceManager, PrintsInputsBeforeOutputs) {
  const support::EngineLog log;
  ThreeDevices().PrintDevices();
  // Device 8 comes before 9 although USB sorts before Virtual: PrintDevices groups by type but
  // doesn't sort by class.
  EXPECT_EQ(log.Text(),
            "info: DevMgr: Input Device: 8 'v' 'Cable' 1 0 16000 Virtual false\n"
            "info: DevMgr: Input Device: 9 'h' 'Headset' 1 0 48000 USB true\n"
            "info: DevMgr: Output Device: 7 's' 'Screen' 0 2 44100 HDMI true\n");
}

}  // namespace
}  // namespace talvo
