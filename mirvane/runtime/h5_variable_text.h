// Reads the text of an attribute whose length is not fixed.
//
// HDF5 keeps such texts in heaps and believes what the file says about them: one changed byte, and H5Aread
// crashes or takes gigabytes. So this goes its own way from the attribute to the text, and checks each step.
#pragma once

#include <optional>
#include <string>

#include <hdf5.h>

namespace talvo::nn::h5 {

// Empty when the text was never written; nothing when the file is damaged. The attribute holds a single text.
std::optional<std::string> ReadVariableText(hid_t attribute);

}  // namespace talvo::nn::h5
