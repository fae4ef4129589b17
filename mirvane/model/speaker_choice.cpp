// See speaker_choice.h.
#include "model/speaker_choice.h"

#include <numeric>
#include <random>

#include "runtime/h5_utils.h"
#include "runtime/log.h"

namespace talvo::nn {
namespace {

using Embedding = std::vector<float>;

// The rows of one gender's pool. The ids are indices into embeddings but come from a separate
// dataset, so even a drawn id has to go through Has.
struct Pool {
  bool present = false;
  std::vector<Embedding> embeddings;
  std::vector<int> ids;  // rows that may be drawn at random

  // With three rows 0 to 2 pass; -1, which stands for no speaker, never does.
  bool Has(int id) const { return id >= 0 && static_cast<std::size_t>(id) < embeddings.size(); }
};

Pool LoadPool(hid_t file, const std::string& modelKey) {
  // Just these two spellings select the female pool; any other key, an empty one included, selects
  // the male one.
  const bool female =
      modelKey.find("Feminine") != std::string::npos || modelKey.find("feminine") != std::string::npos;
  const std::string gender = female ? "female" : "male";
  const std::string embeddings = "enrollment_pool_" + gender;
  const std::string ids = gender + "_speaker_ids";
  Pool pool;
  pool.present = has_parameter(file, embeddings.c_str());
  if (pool.present) pool.embeddings = loadMatrix(file, embeddings.c_str());
  // Without this list nothing can be drawn at random, but choices by id or by embedding still
  // work.
  if (has_parameter(file, ids.c_str())) pool.ids = loadVector<int>(file, ids.c_str());
  return pool;
}

std::optional<Embedding> Nothing() {
  LogInfo("No speaker embedding set");
  return std::nullopt;
}

std::optional<Embedding> ChooseAtRandom(const Pool& pool) {
  // The check for an empty list also protects the range below, where size() - 1 would wrap around
  // to the largest std::size_t.
  if (!pool.present || pool.ids.empty()) return Nothing();
  // Seeded anew on each call, so two loads of the same file may get different voices.
  std::mt19937 generator(std::random_device{}());
  const int id = pool.ids[std::uniform_int_distribution<std::size_t>(0, pool.ids.size() - 1)(generator)];
  if (!pool.Has(id)) return Nothing();
  LogInfo("Speaker embedding set through random speaker logic");
  return pool.embeddings[static_cast<std::size_t>(id)];
}

std::optional<Embedding> ChooseById(const Pool& pool, int id) {
  if (!pool.present) return Nothing();
  // An id outside the pool is no error: -1, or 7 with five rows, leads to a random draw.
  if (!pool.Has(id)) return ChooseAtRandom(pool);
  LogInfo("Speaker embedding set through speaker_id");
  return pool.embeddings[static_cast<std::size_t>(id)];
}

Embedding ChooseMostAlike(const Pool& pool, const Embedding& wanted) {
  if (!pool.present) {
    LogInfo("Speaker embedding set through embedding");
    return wanted;
  }
  if (pool.embeddings.empty() || wanted.empty()) {
    LogInfo("Speaker embedding set through embedding (empty pool)");
    return wanted;
  }
  // A row has to exceed -1 to be chosen, and a NaN product never does. The comparison is strict,
  // so of the products 0.2, 0.9, 0.9 the row with index 1 wins.
  float best = -1;
  const Embedding* chosen = nullptr;
  for (const Embedding& embedding : pool.embeddings) {
    // inner_product runs over the length of `wanted` and would read past the end of a shorter row.
    if (embedding.size() != wanted.size()) continue;
    const float product = std::inner_product(wanted.begin(), wanted.end(), embedding.begin(), 0.0f);
    if (product > best) {
      best = product;
      chosen = &embedding;
    }
  }
  if (!chosen) {
    LogInfo("Speaker embedding set through embedding (no pool match found)");
    return wanted;
  }
  // The loop takes rows by reference, so `chosen` points into the pool and the difference is the
  // row's index.
  LogInfo("Speaker embedding set through dot product matching (index: {}, dot_product: {:f})",
          chosen - pool.embeddings.data(), best);
  return *chosen;
}

}  // namespace

std::optional<Embedding> ChooseSpeaker(hid_t file, const std::string& modelKey,
                                       const SpeakerEmbeddingInfo* speaker) {
  const Pool pool = LoadPool(file, modelKey);
  if (!speaker) return ChooseAtRandom(pool);
  // An id counts whatever `valid` says. A default SpeakerEmbeddingInfo holds -1 and so ends in a
  // random draw.
  if (const int* const id = std::get_if<int>(&speaker->speaker)) return ChooseById(pool, *id);
  if (!speaker->valid) return ChooseAtRandom(pool);
  return ChooseMostAlike(pool, std::get<Embedding>(speaker->speaker));
}

}  // namespace talvo::nn
