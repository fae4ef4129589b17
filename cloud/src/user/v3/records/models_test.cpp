// The request for model releases, and what releases and entitled models may leave out.
#include "user/v3/records/models.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/records/test_reading.h"

namespace talvo_sdk::user::v3 {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

json::Any release_with(const char* key, const json::Any& value) {
  json::Any release = json::Any::parse(R"({
    "featureKey": "nc", "featureName": "n", "version": "2.1", "versionType": "t", "releaseNotes": "",
    "releaseDate": "2025-01-01T10:00:00+02:00", "downloadLinks": [["linux", "https://h/f?sig=SECRET", -1]],
    "minAppVersion": "1.2.3-beta.1", "params": [], "createdAt": "2025-01-01T00:00:00Z",
    "updatedAt": "2025-01-01T00:00:00Z", "createdBy": "me"
  })");
  release[key] = value;
  return release;
}

TEST(ModelRequests, AreWhatTheServiceExpects) {
  EXPECT_EQ(json::write(ModelReleasesRequest{.query = "a\"b"}), R"({"page":1,"perPage":1,"query":"a\"b"})");
  EXPECT_EQ(json::write(EntitledModelsRequest()), R"({"mlModelKeys":[]})");
}

TEST(ModelReleases, AreReadStrictly) {
  const struct {
    const char* key;
    json::Any value;
    std::string expected;
  } cases[] = {
      {"other", 1, R"(feature_description: "")"},
      {"other", 1, "release_date: 2025-01-01T08:00:00Z"},
      {"other", 1,
       R"(DownloadLink { type: "linux", url: "https://h/f", size_in_mb: -1, sha256: "", architecture: "" })"},
      {"mlModelKey", nullptr, "ml_model_key: None"},
      {"mlModelKey", "", R"(ml_model_key: Some(""))"},
      {"featureDescription", nullptr, "invalid type: null"},
      {"minAppVersion", "1.2", "not a semantic version"},
      {"minAppVersion", "v1.2.3", "not a semantic version"},
      {"releaseDate", "2025-01-01", " at line 1"},
      {"downloadLinks", json::Any::parse(R"([["linux","u"]])"),
       "invalid length 2, expected struct DownloadLink with 5 elements"},
      {"downloadLinks", json::Any::parse(R"([["linux","u",12.5]])"), "invalid type: number"},
  };
  for (const auto& [key, value, expected] : cases) {
    EXPECT_THAT(read_record<ModelRelease>(release_with(key, value)), HasSubstr(expected)) << key << value;
  }
  EXPECT_THAT(read_text<ModelReleasesResponseData>("{}"), StartsWith("missing field `items`"));
}

TEST(EntitledModel, IsToldToTheHost) {
  const auto model =
      json::from_any<EntitledModel>(release_with("params", {{{"paramKey", "k"}, {"paramValue", "v"}}}));
  ASSERT_TRUE(model) << model.error().text;
  EXPECT_EQ(json::debug(model->to_entitled_model()),
            R"(EntitledModel { feature_key: "nc", feature_name: "n", version: "2.1", ml_model_key: "", )"
            R"(parent_feature_key: "", download_links: [EntitledModelDownloadLink { link_type: "linux", )"
            R"(url: "https://h/f", size_in_mb: -1, sha256: "" }], min_app_version: "1.2.3-beta.1", )"
            R"(params: [EntitledModelParam { param_key: "k", param_value: "v" }] })");
}

}  // namespace
}  // namespace talvo_sdk::user::v3
