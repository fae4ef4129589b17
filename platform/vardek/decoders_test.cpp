// The stand-ins for the speech decoders, on matrices small enough to add up by hand.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <limits>

#include "support/temporary_directory.h"
#include "vardek/beam_search_decoder.h"
#include "vardek/greedy_decoder.h"

namespace vardek {
namespace {

// Feeds both decoders small matrices of probabilities and compares the text that comes out. The
// three tokens here and the blank after them make the four columns of a frame, which a shared
// helper turns into natural logarithms. For the beam search a fixture writes the word list to a
// file and builds a new decoder on every call, so a test can change the words or a single
// parameter.
const std::string kTokens = "a\n_b\nc\n";

using Frames = std::vector<std::vector<double>>;  // the probabilities of "a", "_b", "c" and the blank

template <typename Decoder>
std::string Text(const Decoder& decoder, const Frames& frames) {
  std::vector<float> matrix;
  for (const auto& frame : frames) {
    // A probability of 0 becomes minus infinity, which the beam search drops from the frame.
    for (const double probability : frame) matrix.push_back(static_cast<float>(std::log(probability)));
  }
  std::string text = "left over";
  EXPECT_EQ(decoder.Decode(matrix.data(), static_cast<int>(frames.size()), 4, &text), 0);
  // Three columns leave none for the blank. The text of the first call has to survive this one, as
  // it is what gets returned.
  EXPECT_EQ(decoder.Decode(matrix.data(), 1, 3, &text), 1);
  return text;
}

class BeamSearch : public testing::Test {
 protected:
  std::string Decode(const Frames& frames, int beam_size = 4, double alpha = 1, double beta = 0,
                     double cutoff_prob = 1, int cutoff_top_n = 40) {
    const std::string path = directory_.path() / "words";
    std::ofstream(path) << words_;
    return Text(BeamSearchDecoder(kTokens.data(), kTokens.size(), path, beam_size, alpha, beta, cutoff_prob,
                                  cutoff_top_n),
                frames);
  }

  const support::TemporaryDirectory directory_;
  std::string words_ = "a\t0\naa\t0\nb\t0\nbc\t-3\n";
};

TEST(Greedy, MergesRepeatsAndDropsBlanks) {
  const GreedyDecoder decoder(kTokens.data(), kTokens.size());
  const std::vector<double> a{1, 0, 0, 0}, b{0, 1, 0, 0}, c{0, 0, 1, 0}, blank{0, 0, 0, 1},
      even{.5, .5, 0, 0};
  // The tie in the last frame goes to "a", the first of the two, and merges with the "a" before
  // it. Had "_b" won, another " b" would follow.
  EXPECT_EQ(Text(decoder, {b, c, c, blank, c, b, a, even}), "bcc ba");
  EXPECT_EQ(Text(decoder, {}), "");
}

TEST_F(BeamSearch, AddsUpAllWaysToSayAText) {
  const std::vector<double> likely_blank{.4, 0, 0, .6};
  // Three ways say "a": in both frames (.16), only in the first and only in the second (.24 each).
  EXPECT_EQ(Decode({likely_blank, likely_blank}), "a");    // .64 against .36
  EXPECT_EQ(Decode({likely_blank, likely_blank}, 1), "");  // the blank alone survives the first frame
  EXPECT_EQ(Decode({{1, 0, 0, 0}, {0, 0, 0, 1}, {1, 0, 0, 0}}), "aa");
  EXPECT_EQ(Decode({}), "");
}

TEST_F(BeamSearch, WeighsWords) {
  const Frames b_or_bc{{0, 1, 0, 0}, {0, 0, .8, .2}};
  // The sound favours "bc" by ln 4, about 1.39. At full weight its score in the word list
  // outweighs that, at a tenth it doesn't.
  EXPECT_EQ(Decode(b_or_bc), "b");
  EXPECT_EQ(Decode(b_or_bc, 4, 0.1), "bc");
  const Frames c_or_nothing{{0, 0, .9, .1}};  // "c" is not in the language model
  EXPECT_EQ(Decode(c_or_nothing), "");
  EXPECT_EQ(Decode(c_or_nothing, 4, 1, 12), "c");
  const Frames one_or_two{{1, 0, 0, 0}, {.6, .4, 0, 0}};
  // ln .6 is -0.51 and ln .4 is -0.92, so "a" leads until beta adds 1 for each word: then it is
  // 0.49 against 1.08.
  EXPECT_EQ(Decode(one_or_two), "a");
  EXPECT_EQ(Decode(one_or_two, 4, 1, 1), "a b");
}

TEST_F(BeamSearch, LooksOnlyAtTheLikeliestClasses) {
  const Frames frames{{.4, 0, 0, .6}, {.4, 0, 0, .6}};
  EXPECT_EQ(Decode(frames, 4, 1, 0, 1, 1), "");
  // The blank's .6 reaches .5 alone, but not .7, where "a" is looked at as well.
  EXPECT_EQ(Decode(frames, 4, 1, 0, .5, 40), "");
  EXPECT_EQ(Decode(frames, 4, 1, 0, .7, 40), "a");
}

TEST_F(BeamSearch, TakesWhateverANetworkGives) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The first two frames have no class that can be used and are skipped; the third leaves only
  // "a".
  EXPECT_EQ(Decode({{nan, nan, nan, nan}, {0, 0, 0, 0}, {1, nan, 0, nan}}), "a");
}

TEST_F(BeamSearch, RefusesWhatItCantUse) {
  // The constructor throws, so no frames are needed. It loads the word list before it checks the
  // sizes, so the list has to be valid here.
  EXPECT_THROW(Decode({}, 0), std::invalid_argument);
  EXPECT_THROW(Decode({}, 1'000'000), std::invalid_argument);
  EXPECT_THROW(Decode({}, 4, 1, 0, 1, 0), std::invalid_argument);
  for (const char* words : {"a", "a\t", "a\t0 b", "a\tlikely\n"}) {
    words_ = words;
    EXPECT_THROW(Decode({}), std::runtime_error) << words;
  }
  EXPECT_THROW(BeamSearchDecoder("", 0, "/missing", 4, 1, 0, 1, 40), std::runtime_error);
}

}  // namespace
}  // namespace vardek
