// The service on a platform that the tests play, and on the real one, which has nothing.
#include "audio/service/audio_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

#include "audio/service/played_devices.h"
#include "support/received.h"
#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// The tests run an AudioService on a live dispatcher, with PlayedDevices in the place of the
// platform. Create comes first in each test, as audio_ is empty until then. What the service tells
// its callbacks lands in lists_ and active_, and what it asks of the device manager in
// platform_.requests, so a test acts through the platform or the service and then compares these
// records. Start and Stop reach the enrolment on the loop's thread through OnLoop.
constexpr auto kMic = AudioDeviceType::Mic;
constexpr auto kStarted = SpeakerEnrollmentResult::Started;
constexpr auto kNotFound = SpeakerEnrollmentResult::DeviceNotFound;

template <typename Devices>
std::vector<std::string> Ids(const Devices& devices) {
  std::vector<std::string> ids;
  for (const auto& device : devices) ids.push_back(device.id);
  return ids;
}

class AudioServiceTest : public testing::Test {
 protected:
  // Ends the loop while all members still exist, so that no task on it meets a service that is
  // being destroyed.
  ~AudioServiceTest() override { dispatcher_.End(); }

  void Create(const AudioServiceSetup& setup) {
    // Looks audio_ up when it is called, since the service does not exist yet when the function is
    // made. What it records is the service's answer for the direction, not the state in the
    // report.
    const auto on_session = [this](const AudioSessionDetails& changed, std::size_t) {
      active_.Add(audio_->Sessions().IsDeviceActive(changed.is_mic));
    };
    audio_.emplace(
        dispatcher_, setup, [this](const auto& devices) { lists_.Add(Ids(devices)); },
        AudioSessions::Callbacks{.session = on_session});
    audio_->Devices().Initialize("Acme Microphone", "Acme Speaker");
  }

  // Waits until the function has run, which is why callers may capture locals by reference. A
  // failed ASSERT leaves this helper and not the test; it needs a function that returns void, so
  // Start and Stop pass their results out through a local.
  void OnLoop(const Dispatcher::Function& function) { ASSERT_TRUE(dispatcher_.DispatchWait(function)); }

  SpeakerEnrollmentResult Start(const std::string& device_id) {
    SpeakerEnrollmentResult result{};
    OnLoop([&] { result = audio_->Enrolment().StartAudioRecorder(device_id); });
    return result;
  }

  RecordedAudio Stop() {
    RecordedAudio recorded;
    OnLoop([&] { recorded = audio_->Enrolment().StopAudioRecorder(); });
    return recorded;
  }

  // Members are destroyed from the last to the first: the service goes before the dispatcher, the
  // records and the platform, to which its manager and audio elements hold references.
  test::PlayedDevices platform_;
  support::Received<std::vector<std::string>> lists_;
  support::Received<bool> active_;
  RunningDispatcher dispatcher_;
  std::optional<AudioService> audio_;
};

// ---- Devices ---------------------------------------------------------------------------------------------

TEST_F(AudioServiceTest, HasNothingOnThisPlatform) {
  // This setup names neither a device manager nor an audio element, so platform_ plays no part
  // here.
  Create({});
  EXPECT_THAT(audio_->Devices().GetAudioDevices(), IsEmpty());
  EXPECT_FALSE(audio_->Devices().IsDeviceCompatible("any", true));
  EXPECT_EQ(Start("mic-1"), kNotFound);
}

TEST_F(AudioServiceTest, ListsNoDevicesOfItsOwn) {
  // Set before Create, because the manager copies the list when it initializes or refreshes. The
  // first name is the microphone's with a number after it; the second is the speaker's name on a
  // microphone.
  platform_.devices = {{.id = "own", .name = "Acme Microphone (2)", .type = kMic},
                       {.id = "namesake", .name = "Acme Speaker", .type = kMic},
                       {.id = "older", .name = "TALVO Line", .type = AudioDeviceType::Spk}};
  Create(platform_.Setup());
  EXPECT_THAT(Ids(audio_->Devices().GetAudioDevices()), UnorderedElementsAre("namesake", "older"));
  EXPECT_THAT(Ids(audio_->Devices().GetAudioDeviceInfos()), UnorderedElementsAre("own", "namesake"));
}

TEST_F(AudioServiceTest, KnowsTheCurrentDevicesByName) {
  Create(platform_.Setup());
  AudioDevices& devices = audio_->Devices();
  devices.SetCurrentHeadset("mic-1");
  // A microphone's id on purpose: the lookup heeds the direction, and falls back to the id itself.
  devices.SetCurrentSpeaker("mic-1");
  EXPECT_EQ(devices.GetCurrentHeadset(), "Headset Microphone");
  EXPECT_EQ(devices.GetCurrentSpeaker(), "mic-1") << "no speaker has this id";
  devices.SetCurrentHeadset("");
  EXPECT_EQ(devices.GetCurrentHeadset(), "");
}

TEST_F(AudioServiceTest, KeepsItsDevicesTheDefaultsUntilTheLogout) {
  Create(platform_.Setup());
  // Takes the speaker away behind the manager's back; the list that the service hands on after the
  // update shows that it has looked again.
  platform_.devices.pop_back();
  OnLoop([&] {
    audio_->Devices().InitializeVirtualDevice(DeviceType::Microphone);
    // The second call must ask nothing of the manager: the requests below hold a single "up
    // Microphone".
    audio_->Devices().InitializeVirtualDevice(DeviceType::Microphone);
    audio_->Devices().ConfigureDefaultDevices(true, false);
    platform_.observer->DeviceChangeUpdate();
    platform_.observer->DefaultDeviceChanged();
  });
  EXPECT_THAT(lists_.Await(1), ElementsAre(ElementsAre("mic-1")));
  OnLoop([&] { audio_->HandleDeactivation(); });
  platform_.observer->DefaultDeviceChanged();
  EXPECT_THAT(lists_.Await(2), SizeIs(2));
  // Ending the loop and destroying the service first lets the comparison cover what they still
  // request on the way out. No "default" request may follow "down Microphone", although the
  // default device changed once more after the logout.
  dispatcher_.End();
  audio_.reset();
  EXPECT_THAT(platform_.requests.All(),
              ElementsAre("up Microphone", "default Microphone", "default Microphone", "down Microphone",
                          "no default Microphone", "no default Speaker"));
}

// ---- Sessions --------------------------------------------------------------------------------------------

TEST_F(AudioServiceTest, FollowsSessionsUntilTheyExpireOrTheUserLogsOut) {
  Create(platform_.Setup());
  platform_.Report({true, AudioDeviceState::Active, 7, "phone"});
  platform_.Report({false, AudioDeviceState::Active, 7, "phone"});
  ASSERT_THAT(active_.Await(2), ElementsAre(true, true));
  platform_.Report({true, AudioDeviceState::Expired, 7, "phone"});
  OnLoop([&] { audio_->HandleDeactivation(); });
  // The third entry comes from the microphone's expiry, the fourth from the logout, which ends the
  // speaker's session. Process 7 was active in both directions and is unsubscribed once.
  EXPECT_THAT(active_.All(), ElementsAre(true, true, false, false));
  EXPECT_THAT(platform_.requests.All(), ElementsAre("unsubscribe 7"));
}

// ---- Enrolment -------------------------------------------------------------------------------------------

TEST_F(AudioServiceTest, RecordsAVoice) {
  Create(platform_.Setup());
  ASSERT_EQ(Start("mic-1"), kStarted);
  platform_.Speak(std::vector{0.1F, 0.2F});
  // An empty id is refused before the running recorder is touched, and an unknown error does not
  // end the recording either, so 0.3 still joins the samples.
  EXPECT_EQ(Start(""), kNotFound);
  platform_.Fail(AudioStreamError::UnknownError);
  platform_.Speak(std::vector{0.3F});
  const RecordedAudio recorded = Stop();
  EXPECT_TRUE(recorded.ok);
  EXPECT_THAT(recorded.samples, ElementsAre(0.1F, 0.2F, 0.3F));
  EXPECT_EQ(recorded.device_name, "Headset Microphone");
  EXPECT_EQ(recorded.channels, 1);
  EXPECT_FALSE(platform_.Speak({}));
  EXPECT_FALSE(Stop().ok);

  EXPECT_EQ(Start("mic-2"), kNotFound);
  // The failed start has left its recorder behind, so there is something to fetch: no samples, and
  // the id in place of a name that nobody knows.
  EXPECT_THAT(Stop(), testing::FieldsAre(true, IsEmpty(), "mic-2", 1));
}

TEST_F(AudioServiceTest, StopsRecordingAfterAMinuteOrWithoutTheDevice) {
  Create(platform_.Setup());
  ASSERT_EQ(Start("mic-1"), kStarted);
  // Speaks 61 blocks of 16000 samples, 976000 in all, of which the first 60 make up the 960000
  // that are kept.
  for (int second = 0; second <= 60; ++second) ASSERT_TRUE(platform_.Speak(std::vector(16000, 0.5F)));
  // The stop is posted to the loop, so the check goes there too and runs after it.
  OnLoop([&] { EXPECT_FALSE(platform_.Speak({})); });
  EXPECT_EQ(Stop().samples.size(), 960000U);

  ASSERT_EQ(Start("mic-1"), kStarted);
  platform_.Speak(std::vector{0.1F});
  platform_.Fail(AudioStreamError::DeviceDisconnected);
  OnLoop([&] { EXPECT_FALSE(platform_.Speak({})); });
  EXPECT_THAT(Stop().samples, IsEmpty());
}

TEST_F(AudioServiceTest, LetsNoEarlierRecordingEndTheNext) {
  Create(platform_.Setup());
  ASSERT_EQ(Start("mic-1"), kStarted);
  // Both calls share one task, so the stop that the failure posts can run only after the second
  // start. It carries number 1 while the latest recording is 2, and is dropped.
  OnLoop([&] {
    platform_.Fail(AudioStreamError::DeviceDisconnected);
    audio_->Enrolment().StartAudioRecorder("mic-1");
  });
  OnLoop([&] { EXPECT_TRUE(platform_.Speak({})); });
}

}  // namespace
}  // namespace talvo
