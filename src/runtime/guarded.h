// Nothing is thrown to a caller: an entry point that uses containers runs its body through this.
#pragma once

namespace ozr {

// What body() returns, or `failure` when it throws.
template <class Status, class Body>
Status guarded(Status failure, const Body& body) noexcept {
  try {
    return body();
  } catch (...) {
    return failure;
  }
}

}  // namespace ozr
