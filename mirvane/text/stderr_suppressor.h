// Silences the process's standard error, for libraries that print there and can't be told not to:
//
//   const StderrSuppressor silence;
//   normalizer.Setup(...);
//
// Any number may be alive at once, on any threads: the last one brings standard error back. What other
// threads write there in the meantime is lost as well, so keep it short.
#pragma once

namespace talvo::nn {

class StderrSuppressor {
 public:
  StderrSuppressor();
  ~StderrSuppressor();
  StderrSuppressor(const StderrSuppressor&) = delete;
  StderrSuppressor& operator=(const StderrSuppressor&) = delete;
};

}  // namespace talvo::nn
