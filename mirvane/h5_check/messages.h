// Checks single messages of the objects in an HDF5 file: what an object is, told in a few bytes each.
// structure.h is for the whole file. The format's description has each under its name, as given here, in "Data
// Object Header Messages".
//
// Every function throws std::runtime_error when the message is damaged, and Unknown when it has a version
// that is not known here.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

#include "h5_check/bytes.h"

namespace talvo::nn::h5 {

constexpr unsigned kDeepestType = 32;  // types within types; HDF5 takes room on the stack for each

struct Unknown {};

void Know(bool known);  // throws Unknown

// How the chunks of a dataset are found; the numbers are those in the file.
enum class IndexKind { kOldTree, kSingleChunk, kOneAfterTheOther, kFixedArray, kGrowingArray, kTree };

// What the messages of a dataset say about its elements.
struct Elements {
  std::bitset<32> kinds;              // of messages that were there
  std::optional<std::uint64_t> size;  // of one
  bool borrows_type = false;          // of another object
  std::optional<std::uint64_t> rank;
  std::uint64_t count = 0;
  std::vector<std::uint64_t> largest;   // how far each extent may grow; kNowhere for no limit
  std::uint64_t fill_size = kNowhere;   // of the value that stands for those never written, if there is one
  std::optional<std::uint64_t> stored;  // bytes, when all are in one place
  bool in_chunks = false;               // otherwise
  std::vector<std::uint64_t> chunk;     // the extents of each, followed by the size of an element
  IndexKind index_kind = IndexKind::kOldTree;
  std::uint64_t index = kNowhere;
  bool single_chunk_is_filtered = false;
  std::uint64_t filters = 0;  // a bit for each
};

// Datatype. Returns the size of a value.
std::uint64_t CheckType(Bytes& message, unsigned depth = 0);

void CheckSpace(Bytes message, Elements& elements);    // Dataspace
void CheckFill(Bytes message, Elements& elements);     // Fill Value
void CheckOldFill(Bytes message, Elements& elements);  // Fill Value (Old)
void CheckLayout(Bytes message, Elements& elements);   // Data Layout
void CheckFilters(Bytes message, Elements& elements);  // Filter Pipeline
// For the messages in which nothing can do harm but being too short.
void CheckLength(std::uint64_t type, Bytes message);

// Whether all of these fit together.
void CheckElements(const Elements& elements);

}  // namespace talvo::nn::h5
