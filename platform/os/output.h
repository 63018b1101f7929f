// Streams of this process.
#pragma once

namespace ozr::os {

// Writes out what standard output has buffered. Other streams are left alone: one that waits for input would
// hold up the caller.
void flush_standard_output() noexcept;

}  // namespace ozr::os
