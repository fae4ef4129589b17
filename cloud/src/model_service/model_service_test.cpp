// What the service reads from two real directories, and what it downloads into one of them.
#include "model_service/model_service.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/crypto.h>

#include <cstdlib>

#include "loopback/demo_account.h"
#include "loopback/digest.h"
#include "model_service/sha256.h"
#include "support/files.h"
#include "support/next_message.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::model_service {
namespace {

using namespace std::string_literals;
using messaging::Messages;
using support::next_message;
using support::write_file;
using testing::ElementsAre;
using testing::Pair;
using types::enums::ModelType;
using user::UserError;

// Runs the service against real directories, a loopback server and a message queue. The tests of
// names and reports write files and compare what the service makes of them. Those of downloads
// take a record from `released`, often spoil or change one field, schedule it and read the posted
// messages from the queue to learn what was started, finished or skipped. The digest function is
// tested on its own, once in a process that is about to exit.
struct Models : testing::Test {
  // A model that is on the server alone.
  ModelInfo released(const std::string& name) {
    // Whether a download is required is settled here, by what is on disk at this moment.
    ModelInfo model = service.model_info_from_filename(name).value();
    model.download_url = loopback::ModelFile{name, "weights"}.serve(server);
    model.expected_sha256 = loopback::digest_of("weights");
    return model;
  }

  std::string next_start() { return next_message<Messages::ModelDownloadStarted>(*queue).value().file_name; }
  ModelInfo next_ready() { return next_message<Messages::ModelReady>(*queue).value().data; }

  loopback::Server server;
  const support::TemporaryDirectory directory;
  const std::filesystem::path packaged = directory.path() / "packaged";
  const std::filesystem::path dynamic = directory.path() / "dynamic";
  const std::shared_ptr<messaging::Queue> queue = std::make_shared<messaging::Queue>();
  tasks::Runtime runtime;
  // Declared last, so it is destroyed first, while the runtime, the queue and the directories
  // still exist.
  ModelService service{runtime, {packaged, dynamic}, messaging::Sender(queue)};
};

TEST_F(Models, ReadsARecordFromAFilesNameAndPlace) {
  write_file(packaged / "IB-NC3.0.ONNX.hdf5");
  write_file(packaged / "SE-ST-RT1.0.OV.hdf5");
  // The same name lies in both directories, to show that the downloaded file wins.
  write_file(dynamic / "SE-ST-RT1.0.OV.hdf5");
  const auto described = [&](const std::string& name) -> std::string {
    const auto model = service.model_info_from_filename(name);
    if (!model) return "none";
    // Reads as type, direction, version, source>target, state and directory.
    return fmt::format("{} {} {} {}>{} {} in {}", json::write(model->model_type),
                       model->is_outbound ? "out" : "in", model->model_version,
                       model->source_accent.value_or(""), model->target_accent.value_or(""),
                       model->is_download_required ? "missing" : "present",
                       model->destination_path->parent_path().filename().native());
  };
  EXPECT_EQ(described("AT2.1.4Q.IND.UK.OV.hdf5"), R"("AT" out 2.1.4 IND>UK missing in dynamic)");
  EXPECT_EQ(described("IB-NC3.0.ONNX.hdf5"), R"("NC" in 3.0 > present in packaged)");
  EXPECT_EQ(described("SE-ST-RT1.0.OV.hdf5"), R"("SE" in 1.0 > present in dynamic)");
  EXPECT_EQ(described("STT1.0.BASE.US.ONNX.hdf5"), R"("STT" out 1.0 > missing in dynamic)");
  // The code "SE" isn't in the table, as it tells no direction.
  EXPECT_EQ(described("SE1.0.OV.hdf5"), "none");
  EXPECT_EQ(described("../AT2.1.OV.hdf5"), "none");
}

TEST_F(Models, FindsNoFileUnderANameThatLeadsElsewhere) {
  // The file exists, so "../dynamic/x" and the absolute path below would find it if the name
  // weren't refused.
  write_file(dynamic / "x");
  write_file(dynamic / "x.tmp");
  EXPECT_TRUE(service.model_file_exists("x"));
  // The suffix s keeps the whole length of "x\0y"; as a plain C string it would be "x" and be
  // found.
  for (const std::string& name :
       {""s, "."s, ".."s, "../dynamic/x"s, "x\0y"s, "x.tmp"s, (dynamic / "x").native()}) {
    EXPECT_FALSE(service.model_file_exists(name)) << name;
  }
}

TEST_F(Models, ReportsTheSelectedFilesThatAreThereAndElseThePackagedOnes) {
  // Nothing has created the packaged directory yet, so reading it fails.
  EXPECT_EQ(service.get_models_for_heartbeat().error().kind, UserError::Io);
  // AT2.2 is written before AT2.1, so that the expected 2.1 comes from the sorting and not from
  // the order of writing.
  for (const char* name :
       {"AT2.2.OV.hdf5", "AT2.1.OV.hdf5", "AT2.3.OV.hdf5", "OB-NC1.0.OV.hdf5", "notes.txt"}) {
    write_file(packaged / name);
  }
  // Never written to disk, so the reports must fall back to a packaged AT file.
  std::vector<ModelInfo> selected = {released("AT9.0.OV.hdf5")};
  for (const char* name : {"OB-NC3.0.OV.hdf5", "OB-NC4.0.OV.hdf5", "PII1.5.ONNX.hdf5"}) {
    // Written before `released` is called, so that the record says the file is present.
    write_file(dynamic / name);
    selected.push_back(released(name));
  }
  service.set_selected_models(selected);

  // Selected 3.0 goes before selected 4.0 and packaged 1.0; there is no inbound file at all.
  EXPECT_EQ(json::write(service.get_models_for_heartbeat().value()),
            R"({"at":"AT2.1.OV.hdf5","ncIn":"","ncOut":"OB-NC3.0.OV.hdf5"})");
  // The map is ordered by key, hence AT, NC, PII.
  EXPECT_THAT(service.resolve_telemetry_model_versions(selected).value(),
              ElementsAre(Pair("AT", "2.1"), Pair("NC", "3.0"), Pair("PII", "1.5")));
}

TEST(ShortCode, OfSpeechEnhancementFollowsTheModelsName) {
  const auto code = [](bool is_outbound, const char* version) {
    // The third value is `is_download_required`, which has no effect on the code.
    return short_code({ModelType::SpeechEnhancement, is_outbound, false, version});
  };
  EXPECT_EQ(code(true, "se_outbound_vi_g_1.0"), "SE-VI-G");
  EXPECT_EQ(code(true, "se_outbound_vi_n_1.0"), "SE-VI-N");
  EXPECT_EQ(code(true, "1.0"), "SE-VI");
  EXPECT_EQ(code(false, "se_inbound_st_rt_1.0"), "SE-ST-RT");
  EXPECT_EQ(code(false, "se_inbound_st_1.0"), "SE-ST");
  EXPECT_EQ(code(false, "se_x"), "SE");
}

TEST_F(Models, ComparesAFileOfManyBlocksWithItsDigest) {
  const std::string million_a = "zcduXJkU+5KBocfihNc+Z/GAmkiklyAOBG05zMcRLNA=";  // from the standard
  // A million bytes are 122 blocks of 8192 and a rest of 576, so the short last block is covered
  // too.
  write_file(dynamic / "a", std::string(1'000'000, 'a'));
  // Differs in the last byte alone, which lies in that rest.
  write_file(dynamic / "b", std::string(999'999, 'a') + "b");
  EXPECT_TRUE(validate_sha256(dynamic / "a", million_a, {}));
  EXPECT_EQ(validate_sha256(dynamic / "b", million_a, {}).error().kind, UserError::Sha256ValidationFailed);
  // Fails in decoding, before the file is opened.
  EXPECT_EQ(validate_sha256(dynamic / "a", "?", {}).error().kind, UserError::Sha256DecodeFailed);
  EXPECT_EQ(validate_sha256(dynamic, million_a, {}).error().kind, UserError::Io);
  std::stop_source stop;
  // The digest would match, so only the stop request can make this call fail.
  stop.request_stop();
  EXPECT_FALSE(validate_sha256(dynamic / "a", million_a, stop.get_token()));
}

TEST(Sha256, IsComputedAlsoWhileTheProcessExits) {
  const support::TemporaryDirectory directory;
  write_file(directory.path() / "model", "weights");
  const std::string digest = loopback::digest_of("weights");
  const auto after_the_exit_handlers = [&] {
    // Puts OpenSSL in the state it has after its exit handler. EXPECT_EXIT runs this in a child
    // process, so the other tests keep a working library.
    OPENSSL_cleanup();
    // _Exit runs no exit handlers, and the exit code carries the result to the parent.
    std::_Exit(validate_sha256(directory.path() / "model", digest, {}) ? 0 : 1);
  };
  EXPECT_EXIT(after_the_exit_handlers(), testing::ExitedWithCode(0), "");
}

TEST_F(Models, ReportsEverySelectedModelThatADownloadServes) {
  const ModelInfo outbound = released("AT2.1.OV.hdf5");
  ModelInfo inbound = outbound;
  // Same file, address and digest as `outbound`: one download has to serve two records.
  inbound.is_outbound = false;
  service.set_selected_models({outbound, inbound});
  loopback::Gate gate;
  // The reply is held until scheduling has returned, so the first download can't end before all
  // four models are handed in.
  server.on("GET /models/AT2.1.OV.hdf5", loopback::Reply{.body = "weights", .hold = gate});
  service.schedule_model_download(
      {outbound, inbound, released("STT1.0.ONNX.hdf5"), released("OB-NC1.0.OV.hdf5")});
  gate.open();

  EXPECT_EQ(next_start(), "AT2.1.OV.hdf5");
  EXPECT_TRUE(next_ready().is_outbound);
  // A second ModelReady without a second start, in the order of the selected models.
  EXPECT_FALSE(next_ready().is_outbound);
  for (const ModelInfo& model : service.get_selected_models()) EXPECT_FALSE(model.is_download_required);
  EXPECT_EQ(next_start(), "OB-NC1.0.OV.hdf5");
  EXPECT_FALSE(next_ready().is_download_required);  // though it is not selected
}

TEST_F(Models, FetchesTheFilesOfBothDirectionsThoughTheyShareTheirCode) {
  ModelInfo inbound = released("AT3.0.OV.hdf5");
  // short_code gives "AT" for either direction, so the two differ only in file and version and
  // neither may displace the other.
  inbound.is_outbound = false;
  service.schedule_model_download({released("AT2.1.OV.hdf5"), inbound});
  for (const char* version : {"2.1", "3.0"}) {
    next_start();
    EXPECT_EQ(next_ready().model_version, version);
  }
}

TEST_F(Models, FetchesNothingThatCouldNotBeTrustedOrWouldLieElsewhere) {
  // Each entry spoils one field of a record that would otherwise be downloaded. The 64 letters
  // have the length of a hexadecimal digest, but as base64 they give 48 bytes instead of 32.
  const std::function<void(ModelInfo&)> faults[] = {
      [](ModelInfo& model) { model.download_url.reset(); },
      [](ModelInfo& model) { model.destination_path.reset(); },
      [](ModelInfo& model) { model.expected_sha256.reset(); },
      [](ModelInfo& model) { model.expected_sha256 = ""; },
      [](ModelInfo& model) { model.expected_sha256 = std::string(64, 'a'); },
      [&](ModelInfo& model) { model.destination_path = dynamic / ".." / "AT2.1.OV.hdf5"; },
      [&](ModelInfo& model) { model.destination_path = dynamic / "AT2.1.OV.hdf5.tmp"; },
  };
  for (const auto& fault : faults) {
    ModelInfo faulty = released("AT2.1.OV.hdf5");
    fault(faulty);
    // The second model is valid and marks the end: were the faulty one not skipped, its start
    // would be expected first, as in KeepsNothingOfAFileWithAnotherDigest.
    service.schedule_model_download({faulty, released("PII1.0.ONNX.hdf5")});
    ASSERT_EQ(next_start(), "PII1.0.ONNX.hdf5");
    next_ready();
  }
}

TEST_F(Models, TriesAModelWithoutADigestOverTls) {
  ModelInfo model = released("AT2.1.OV.hdf5");
  model.expected_sha256.reset();
  // No server is needed: the start message alone shows that the model wasn't skipped for its
  // missing digest.
  model.download_url = "https://127.0.0.1:1/AT2.1.OV.hdf5";
  service.schedule_model_download({model});
  EXPECT_EQ(next_start(), "AT2.1.OV.hdf5");
}

TEST_F(Models, KeepsNothingOfAFileWithAnotherDigest) {
  ModelInfo forged = released("AT2.1.OV.hdf5");
  // The server still sends "weights", so the download itself succeeds and only the comparison
  // fails.
  forged.expected_sha256 = loopback::digest_of("other weights");
  service.set_selected_models({forged});
  service.schedule_model_download({forged, released("PII1.0.ONNX.hdf5")});
  EXPECT_EQ(next_start(), "AT2.1.OV.hdf5");
  // Waiting for the next start makes sure that the first download is over before its files are
  // looked for.
  EXPECT_EQ(next_start(), "PII1.0.ONNX.hdf5");
  EXPECT_FALSE(exists(dynamic / "AT2.1.OV.hdf5") || exists(dynamic / "AT2.1.OV.hdf5.tmp"));
  EXPECT_TRUE(service.get_selected_models().front().is_download_required);
}

}  // namespace
}  // namespace talvo_sdk::model_service
