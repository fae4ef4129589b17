// When speech intelligence starts, and with which files.
#include "control/service/speech_intelligence.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "models/spoken_words.h"
#include "support/engine_bench.h"
#include "support/received.h"

namespace talvo::control {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Speech : public testing::Test {
 protected:
  void Choose(ModelType type, const std::string& version, bool download = false) {
    bench_->model_choice().ProcessSelectedModelsInfo({{.model_type = type,
                                                       .is_download_required = download,
                                                       .model_version = version,
                                                       .is_outbound = true}});
  }
  void Arrive(ModelType type, const std::string& name) {
    bench_->model_choice().HandleModelReadyFromSdk({.model_type = type,
                                                    .is_outbound = true,
                                                    .model_retentions_limit = 3,
                                                    .destination_path = bench_.Download(name)});
  }
  // The file that transcribes once the thread has ended; empty when none does.
  std::string Transcriber() {
    speech_.WaitForQsiAsyncInitIfRunning();
    if (!speech_.IsQsiReady()) return "";
    return std::filesystem::path(speech_.controller().ActiveConfig().stt_model_path).stem().stem();
  }
  void SwitchOnWithAllModels() {
    Arrive(ModelType::EOC, "EOC1.0");
    speech_.InitializeSpeechIntelligence(true, {});
  }

  support::Received<bool> readiness_;
  support::Received<std::string> transcripts_;
  std::function<void()> while_loading_ = [] {};
  EngineBench bench_{{"STT1.0", "PII1.0"}, [this](EngineCallbacks& callbacks) {
                       callbacks.on_qsi_readiness = [this](bool ready) {
                         readiness_.Add(ready);
                         if (!ready) while_loading_();
                       };
                       callbacks.on_qsi_transcript = [this](const QSITranscriptEvent& transcript) {
                         transcripts_.Add(transcript.text);
                       };
                     }};
  SpeechIntelligence& speech_ = bench_->speech_intelligence();
};

TEST_F(Speech, StartsWhenItsLastModelHasArrived) {
  speech_.InitializeSpeechIntelligence(true, {});
  Choose(ModelType::EOC, "1.0", true);
  Choose(ModelType::STT, "2.0", true);
  Arrive(ModelType::EOC, "EOC1.0");
  EXPECT_EQ(Transcriber(), "");
  EXPECT_THAT(readiness_.All(), IsEmpty());
  Arrive(ModelType::STT, "STT2.0");
  EXPECT_EQ(Transcriber(), "STT2.0");
  EXPECT_THAT(readiness_.All(), ElementsAre(false, true));

  speech_.InitializeSpeechIntelligence(false, {});
  Choose(ModelType::STT, "1.0");
  EXPECT_EQ(Transcriber(), "");
  EXPECT_FALSE(speech_.controller().IsInitialized());
}

TEST_F(Speech, UsesAnOlderDownloadWhileTheChosenOneIsOnItsWay) {
  speech_.InitializeSpeechIntelligence(true, {});
  bench_.Download("EOC1.0");
  Choose(ModelType::EOC, "2.0", true);
  EXPECT_EQ(Transcriber(), "STT1.0");
}

TEST_F(Speech, StartsDuringACallButChangesItsModelOnlyAfterIt) {
  bench_.SetCall(true);
  SwitchOnWithAllModels();
  EXPECT_EQ(Transcriber(), "STT1.0");
  bench_.Download("STT2.0");
  Choose(ModelType::STT, "2.0");
  EXPECT_EQ(Transcriber(), "STT1.0");
  bench_.SetCall(false);
  EXPECT_EQ(Transcriber(), "STT2.0");
  EXPECT_FALSE(speech_.IsInitializationDeferred());
}

TEST_F(Speech, IsNotReadyWithAFileThatDoesNotLoad) {
  Arrive(ModelType::STT, "STT3.0");
  SwitchOnWithAllModels();
  EXPECT_EQ(Transcriber(), "");
  EXPECT_THAT(readiness_.All(), ElementsAre(false));
  Choose(ModelType::STT, "1.0");
  EXPECT_EQ(Transcriber(), "STT1.0");
}

TEST_F(Speech, NeverTranscribesWithoutRedaction) {
  while_loading_ = [this] { std::filesystem::remove(EngineBench::File(bench_.params.models_dir, "PII1.0")); };
  SwitchOnWithAllModels();
  EXPECT_EQ(Transcriber(), "");
  EXPECT_THAT(readiness_.All(), ElementsAre(false));
}

// The controller works for a moment before it is found to have no PII model.
TEST_F(Speech, PassesOnOnlyRedactedTranscripts) {
  QSIController& controller = speech_.controller();
  const std::vector<float> name = test::Speech("john");
  for (const std::string pii : {"not there", "PII1.0"}) {
    const auto path = [](const std::string& model) { return EngineBench::File(test::TestModel(""), model); };
    controller.Initialize(QsiRuntimeConfig().WithModelPaths(path("STT1.0"), path(pii), std::nullopt));
    controller.SetQSIContext("A");
    controller.PushAudio(DeviceType::Microphone, name.data(), name.size(), 16000, 1);
    controller.Deinitialize();
  }
  EXPECT_THAT(transcripts_.All(), ElementsAre("[NAME]"));
}

TEST_F(Speech, IsNotReadyWhenItWasSwitchedOffDuringTheLoad) {
  // The load goes on only when the switch is off, which IsQsiReady() shows of a controller that works.
  SwitchOnWithAllModels();
  ASSERT_EQ(Transcriber(), "STT1.0");
  readiness_.Clear();
  while_loading_ = [this] {
    while (speech_.IsQsiReady()) std::this_thread::yield();
  };
  speech_.InitializeSpeechIntelligence(true, {});
  ASSERT_TRUE(readiness_.AwaitValue(false));
  speech_.InitializeSpeechIntelligence(true, {});  // starts no second thread, and doesn't wait for the first
  speech_.InitializeSpeechIntelligence(false, {});
  EXPECT_THAT(readiness_.All(), ElementsAre(false));
  EXPECT_FALSE(speech_.controller().IsInitialized());
}

}  // namespace
}  // namespace talvo::control
