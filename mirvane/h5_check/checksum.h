// The checksum with which the structures of newer HDF5 files end: the hash known as lookup3, started from 0.
#pragma once

#include <cstdint>
#include <string_view>

namespace talvo::nn::h5 {

constexpr std::uint64_t kChecksumSize = 4;

std::uint32_t Checksum(std::string_view bytes);

}  // namespace talvo::nn::h5
