// An object of an HDF5 file, be it a group, a dataset or a type, is a list of messages. The list may be
// continued elsewhere, more than once. The format's description has it under "Data Object Headers".
//
// When HDF5 finds fault with a continuation it keeps the object half read, and the next call takes that for the
// whole. So everything for which it would refuse one is refused here, a wrong checksum too.
#pragma once

#include <cstdint>
#include <vector>

#include "h5_check/file.h"

namespace talvo::nn::h5 {

struct Message {
  std::uint64_t type;
  bool shared;  // the bytes only tell where it is
  Bytes bytes;
};

// All but those that tell where the list goes on.
std::vector<Message> ReadMessages(File& file, std::uint64_t object);

}  // namespace talvo::nn::h5
