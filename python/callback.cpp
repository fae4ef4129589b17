// Keeps all callables in one list, which is emptied before the interpreter ends.
#include "callback.h"

namespace nb = nanobind;

namespace talvo::python {
namespace {

using Callables = std::list<nb::callable>;

// Never destroyed: threads of the SDK may outlive main().
Callables& All() {
  static auto& all = *new Callables;
  return all;
}

}  // namespace

GilSafeCallable::GilSafeCallable(nb::callable callable)
    : callable_(All().insert(All().end(), std::move(callable))) {}

GilSafeCallable::~GilSafeCallable() {
  const GilHeld held;
  if (!held) return;
  Callables last;  // takes it off the list before its end can run anything
  last.splice(last.end(), All(), callable_);
}

void EndCallbacks() {
  EndGil();
  Callables last;
  last.swap(All());
}

}  // namespace talvo::python
