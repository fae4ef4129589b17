// Memory for the bytes of a network while it is being read and loaded.
//
// Large networks lie in large pages: a process gets memory page by page, and with the usual ones that takes
// longer than reading the file. Mapping the file instead is no faster, and would end the host when somebody
// cuts the file short.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

namespace talvo::nn {

class NetworkBytes {
 public:
  NetworkBytes() = default;
  // All zero at first. Throws std::bad_alloc.
  explicit NetworkBytes(std::size_t size);

  char* data() { return data_; }
  operator std::string_view() const { return {data_, size_}; }

 private:
  struct Free {
    std::size_t mapped;  // 0 for memory of calloc()
    void operator()(void* memory) const;
  };

  std::unique_ptr<void, Free> memory_;
  char* data_ = nullptr;
  std::size_t size_ = 0;
};

}  // namespace talvo::nn
