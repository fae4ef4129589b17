// An open HDF5 object, closed at the end of the scope:
//
//   const H5Id<&H5Gclose> models(H5Gopen2(file.id, "models", H5P_DEFAULT));
#pragma once

#include <stdexcept>

#include <hdf5.h>

namespace talvo::nn {

template <herr_t (*Close)(hid_t)>
class H5Id {
 public:
  // Throws std::runtime_error when the object could not be opened.
  explicit H5Id(hid_t opened) : id(opened) {
    if (id < 0) throw std::runtime_error("Invalid hdf5 id");
  }
  ~H5Id() { Close(id); }
  H5Id(const H5Id&) = delete;
  H5Id& operator=(const H5Id&) = delete;

  const hid_t id;
};

// HDF5 tells each of its failures at length on standard error, which belongs to the host. Not on this thread
// in this scope; what fails is in our own log.
class QuietHdf5 {
 public:
  QuietHdf5() {
    H5Eget_auto2(H5E_DEFAULT, &print_, &data_);
    H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
  }
  ~QuietHdf5() {
    H5Eclear2(H5E_DEFAULT);  // HDF5 can't close at exit over what an ended thread has left there, and says so
    H5Eset_auto2(H5E_DEFAULT, print_, data_);
  }
  QuietHdf5(const QuietHdf5&) = delete;
  QuietHdf5& operator=(const QuietHdf5&) = delete;

 private:
  H5E_auto2_t print_ = nullptr;
  void* data_ = nullptr;
};

}  // namespace talvo::nn
