// File names and what they mean, overrides of keys, and product names.
#include "catalogue/model_params.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tuple>

#include "support/short_names.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Runs file names through ModelsFromFileName and compares the entries with a table, then does the
// same for names that must be refused. Further tests apply overrides to models made from such
// names and look up products by the names hosts use. Nothing here touches the disk, since the name
// alone decides.
TEST(ModelParams, FollowFromTheFileName) {
  struct Case {
    const char* name;
    ModelType type;
    const char* version;
    bool quantized;
    Provider provider;
    // Compared as a list, so the order counts too: a file for both directions must give its
    // outbound entry first.
    std::vector<std::tuple<bool, ModelRange, std::string>> entries;  // outbound, range, masculine key
  };
  const std::string at = "at_masculine_vi_n_vad", nc = "snc_model", out = "se_vi_n_vad",
                    in = "se_st_vad_with_rt";
  const Case cases[] = {
      {"AT1.2.BASE.US.OV.hdf5", kAt, "1.2", false, Provider::OV, {{true, ModelRange::Standard, at}}},
      {"OB-NC2.0.1Q.ONNX.hdf5", kNc, "2.0.1", true, Provider::ONNX, {{true, ModelRange::Standard, nc}}},
      {"IB-NC2.0ONNX.hdf5", kNc, "2.0", false, Provider::ONNX, {{false, ModelRange::Standard, nc}}},
      {"SE2.1.OV.hdf5",
       kSe,
       "2.1",
       false,
       Provider::OV,
       {{true, ModelRange::Standard, out}, {false, ModelRange::Standard, in}}},
      {"SE-ST-RT3.0Q.ONNX.hdf5",
       kSe,
       "3.0",
       true,
       Provider::ONNX,
       {{false, ModelRange::StandardRingtonePassthrough, in}}},
      {"SE-VI-N3.0.OV.hdf5",
       kSe,
       "3.0",
       false,
       Provider::OV,
       {{true, ModelRange::VoiceIsolationNearField, out}}},
      {"PII1.0.OV.hdf5", ModelType::PII, "1.0", false, Provider::OV, {{true, ModelRange::Standard, nc}}},
  };
  for (const Case& expected : cases) {
    std::vector<std::tuple<bool, ModelRange, std::string>> entries;
    for (const ModelParams& model : ModelsFromFileName(expected.name)) {
      EXPECT_EQ(model.model_type, expected.type);
      EXPECT_EQ(model.version.text, expected.version);
      EXPECT_EQ(model.quantized, expected.quantized);
      EXPECT_EQ(model.provider, expected.provider);
      EXPECT_EQ(model.file_name, expected.name);
      entries.emplace_back(model.outbound, model.range, model.masculine_key);
    }
    // This also catches a name that gives no entries at all, for which the loop above checks
    // nothing.
    EXPECT_EQ(entries, expected.entries) << expected.name;
  }
  // Neither accent is the default of ModelParams (BASE and US), so a parser that left the fields
  // alone would be noticed.
  const ModelParams latin = ModelsFromFileName("AT1.0.LATAM.UK.ONNX.hdf5").at(0);
  EXPECT_EQ(latin.accent_in, ModelAccent::LATAM);
  EXPECT_EQ(latin.accent_out, ModelAccent::UK);
  EXPECT_EQ(latin.feminine_key, "at_feminine_vi_n_vad");
}

// In order: no accents, a code in lower case, an extension in upper case, an unknown accent,
// something after the name, something before it, a version of one number, and no name at all.
TEST(ModelParams, ArentMadeFromOtherFiles) {
  for (const char* name :
       {"AT1.2.OV.hdf5", "at1.0.BASE.US.OV.hdf5", "AT1.0.BASE.UK.OV.HDF5", "AT1.0.IND.US.OV.hdf5",
        "AT1.0.BASE.US.OV.hdf5.bak", "xAT1.0.BASE.US.OV.hdf5", "OB-NC1.OV.hdf5", ""}) {
    EXPECT_THAT(ModelsFromFileName(name), IsEmpty()) << name;
  }
}

TEST(ModelParams, TakeOverridesOfTheirProduct) {
  // Makes a new model for each call, so no override carries over to the next check. The result is
  // the masculine key, the feminine key and the provider's name.
  const auto keys = [](const char* file_name, const ModelConfigOverrides& overrides) {
    ModelParams model = ModelsFromFileName(file_name).at(0);
    ApplyOverrides(overrides, model);
    return std::vector{model.masculine_key, model.feminine_key, std::string(GetEnumName(model.provider))};
  };
  // The two files have different providers, so it shows whether an override replaced the provider
  // or left it alone.
  const char *at = "AT1.0.BASE.US.ONNX.hdf5", *se = "SE1.0.OV.hdf5";
  // No provider is given, yet ONNX becomes OV: the default in the overrides counts as a choice.
  // For accent translation the masculine key leaves the feminine one alone.
  EXPECT_THAT(keys(at, {.model_type = kAt, .masculine = "m"}),
              ElementsAre("m", "at_feminine_vi_n_vad", "OV"));
  // With speech enhancement a lone masculine key goes to both voices; the next check shows that a
  // feminine key still takes precedence.
  EXPECT_THAT(keys(se, {.model_type = kSe, .masculine = "m", .provider = Provider::ONNX}),
              ElementsAre("m", "m", "ONNX"));
  EXPECT_THAT(keys(se, {.model_type = kSe, .masculine = "m", .feminine = "f"}), ElementsAre("m", "f", "OV"));
  // Overrides for another product change nothing, not even the provider, which stays ONNX.
  EXPECT_THAT(keys(at, {.model_type = kNc, .masculine = "m"}),
              ElementsAre("at_masculine_vi_n_vad", "at_feminine_vi_n_vad", "ONNX"));
}

TEST(ModelTypeFromModelName, LooksForTheProductsLetters) {
  EXPECT_EQ(ModelTypeFromModelName("AT"), kAt);
  // Both "se" and "nc" occur here, and "nc" is looked for first.
  EXPECT_EQ(ModelTypeFromModelName("se_nc"), kNc);
  EXPECT_EQ(ModelTypeFromModelName("SE_premium"), kSe);
  EXPECT_EQ(ModelTypeFromModelName("lt-es"), ModelType::LanguageTranslation);
  // No product's letters occur, so the fallback is noise cancellation.
  EXPECT_EQ(ModelTypeFromModelName("x"), kNc);
}

}  // namespace
}  // namespace talvo
