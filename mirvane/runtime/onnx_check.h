// Checks a network before ONNX Runtime loads it.
//
// A network may say that the values of a tensor lie elsewhere, and ONNX Runtime fetches them: from any file of
// the user's, or from any address in the host's memory. From there they would go out with the sound.
//
// What a network computes is not checked, and can't be: it is a program. One that divides whole numbers by
// zero ends the process, and one can loop or take memory as it likes.
#pragma once

#include <string_view>

namespace talvo::nn {

// Throws std::runtime_error unless the bytes are an ONNX model that has all its values in itself. Skips over
// the values, so large networks cost no more than small ones.
void CheckNetwork(std::string_view model);

}  // namespace talvo::nn
