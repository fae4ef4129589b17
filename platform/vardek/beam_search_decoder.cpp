// Prefix beam search. A prefix is what has been said up to a frame; it grows by one token at a time, and all
// ways through the frames that say the same add up.
#include "vardek/beam_search_decoder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <stdexcept>
#include <utility>

namespace vardek {
namespace {

constexpr double kImpossible = -std::numeric_limits<double>::infinity();
// Every frame may keep as many new prefixes, each of some 100 bytes.
constexpr int kMaxBeamSize = 500;

// Adds a probability to another, both as logarithms.
void Add(double& sum, double addend) {
  const auto [smaller, larger] = std::minmax(sum, addend);
  sum = smaller == kImpossible ? larger : larger + std::log1p(std::exp(smaller - larger));
}

// What a prefix is called: the number of the one that it extends, and its last token.
using Name = std::pair<int, int>;

struct Prefix {
  Name name{-1, -1};
  std::string word;           // the last one, which may still grow
  double finished_words = 0;  // the score of those before it
  double all_words = 0;       // with the last one as it is
};

// The ways to say a prefix, by their last frame. A token that is said again is a new one only after a blank.
struct Ways {
  double ending_in_blank = kImpossible;
  double ending_in_token = kImpossible;

  double All() const {
    double all = ending_in_blank;
    Add(all, ending_in_token);
    return all;
  }
};

}  // namespace

// Numbers every prefix once, so that equal ones have equal names.
class BeamSearchDecoder::Search {
 public:
  explicit Search(const BeamSearchDecoder& decoder) : decoder_(decoder) {}

  void Advance(const std::vector<Class>& frame) {
    std::map<Name, Ways> next;
    for (const auto& [prefix, ways] : beam_) {
      const Name name = prefixes_[prefix].name;
      for (const auto& [token, logarithm] : frame) {
        if (token == decoder_.tokens_.blank()) {
          Add(next[name].ending_in_blank, ways.All() + logarithm);
        } else if (token == name.second) {
          Add(next[name].ending_in_token, ways.ending_in_token + logarithm);
          Add(next[{prefix, token}].ending_in_token, ways.ending_in_blank + logarithm);
        } else {
          Add(next[{prefix, token}].ending_in_token, ways.All() + logarithm);
        }
      }
    }
    KeepBest(next);
  }

  std::vector<int> Best() const {
    const auto score = [this](const auto& entry) {
      return entry.second.All() + prefixes_[entry.first].all_words;
    };
    const auto best = std::max_element(beam_.begin(), beam_.end(),
                                       [&](const auto& a, const auto& b) { return score(a) < score(b); });
    std::vector<int> tokens;
    for (Name name = prefixes_[best->first].name; name.first >= 0; name = prefixes_[name.first].name) {
      tokens.push_back(name.second);
    }
    std::reverse(tokens.begin(), tokens.end());
    return tokens;
  }

 private:
  void KeepBest(const std::map<Name, Ways>& candidates) {
    std::vector<std::pair<double, Name>> ranking;
    for (const auto& [name, ways] : candidates) ranking.emplace_back(ways.All() + FinishedWords(name), name);
    const auto kept = std::min<std::ptrdiff_t>(decoder_.beam_size_, std::ssize(ranking));
    std::partial_sort(ranking.begin(), ranking.begin() + kept, ranking.end(), std::greater<>());
    ranking.resize(kept);
    beam_.clear();
    for (const auto& [score, name] : ranking) beam_.emplace_back(Number(name), candidates.at(name));
  }

  double FinishedWords(const Name& name) const {
    if (name.first < 0) return 0;
    const Prefix& shorter = prefixes_[name.first];
    return decoder_.tokens_[name.second].begins_word ? shorter.all_words : shorter.finished_words;
  }

  int Number(const Name& name) {
    const auto [entry, is_new] = numbers_.try_emplace(name, static_cast<int>(prefixes_.size()));
    if (is_new) {
      const Token& token = decoder_.tokens_[name.second];
      Prefix prefix{name, token.begins_word ? "" : prefixes_[name.first].word, FinishedWords(name)};
      prefix.word += token.text;
      prefix.all_words = prefix.finished_words + decoder_.WordScore(prefix.word);
      prefixes_.push_back(std::move(prefix));
    }
    return entry->second;
  }

  const BeamSearchDecoder& decoder_;
  std::vector<Prefix> prefixes_{Prefix()};  // the first one is empty
  std::map<Name, int> numbers_{{Name(-1, -1), 0}};
  std::vector<std::pair<int, Ways>> beam_{{0, Ways{0, kImpossible}}};
};

BeamSearchDecoder::BeamSearchDecoder(const void* tokenizer_model, std::size_t size,
                                     const std::string& language_model_path, int beam_size, double alpha,
                                     double beta, double cutoff_prob, int cutoff_top_n)
    : tokens_({static_cast<const char*>(tokenizer_model), size}),
      language_model_(language_model_path),
      beam_size_(beam_size),
      alpha_(alpha),
      beta_(beta),
      cutoff_prob_(cutoff_prob),
      cutoff_top_n_(cutoff_top_n) {
  if (beam_size < 1 || beam_size > kMaxBeamSize || cutoff_top_n < 1) {
    throw std::invalid_argument("beam search: sizes out of range");
  }
}

int BeamSearchDecoder::Decode(const float* data, int rows, int cols, std::string* text) const {
  if (cols != tokens_.size() + 1) return 1;
  Search search(*this);
  for (int row = 0; row < rows; ++row, data += cols) {
    const std::vector<Class> frame = LikeliestClasses(data);
    if (!frame.empty()) search.Advance(frame);
  }
  *text = tokens_.Text(search.Best());
  return 0;
}

std::vector<BeamSearchDecoder::Class> BeamSearchDecoder::LikeliestClasses(const float* frame) const {
  std::vector<Class> classes;
  for (int token = 0; token <= tokens_.size(); ++token) {
    if (frame[token] > kImpossible) classes.push_back({token, frame[token]});  // nor is it NaN
  }
  std::stable_sort(classes.begin(), classes.end(),
                   [](const Class& a, const Class& b) { return a.logarithm > b.logarithm; });
  double probability = 0;
  std::size_t kept = 0;
  while (kept < std::min<std::size_t>(cutoff_top_n_, classes.size()) && probability < cutoff_prob_) {
    probability += std::exp(classes[kept++].logarithm);
  }
  classes.resize(kept);
  return classes;
}

double BeamSearchDecoder::WordScore(const std::string& word) const {
  return word.empty() ? 0 : alpha_ * language_model_(word) + beta_;
}

}  // namespace vardek
