// A temporary file that only this process can reach. It is made for this user alone, under a new name in
// TMPDIR or /tmp, and unlinked at once: neither a crash nor a kill leaves it behind. Positions and lengths
// count bytes; several threads may read and write at once.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace ozr_core::tembrix {

class value_file {
 public:
  // The length is reserved, so that a full disk shows now and not after hours of work.
  explicit value_file(std::int64_t length = 0) {
    const char* const folder = secure_getenv("TMPDIR");
    char name[PATH_MAX];
    if (std::snprintf(name, sizeof name, "%s/ozr_XXXXXX", folder && *folder ? folder : "/tmp") >= PATH_MAX)
      return;
    const int made = mkostemp(name, O_CLOEXEC);
    if (made < 0) return;
    if (unlink(name) == 0 && reserve(made, length)) {
      descriptor_ = made;
    } else {
      close(made);
    }
  }
  value_file(const value_file&) = delete;
  value_file& operator=(const value_file&) = delete;
  ~value_file() {
    if (*this) close(descriptor_);
  }

  // False when it couldn't be made.
  explicit operator bool() const { return descriptor_ >= 0; }

  // False unless every byte was moved.
  [[nodiscard]] bool read(std::int64_t position, std::int64_t length, void* to) const {
    return move(pread, position, length, static_cast<char*>(to));
  }
  [[nodiscard]] bool write(std::int64_t position, std::int64_t length, const void* from) const {
    return move(pwrite, position, length, static_cast<const char*>(from));
  }

 private:
  static bool reserve(int descriptor, std::int64_t length) {
    int error = length == 0 ? 0 : EINTR;
    while (error == EINTR) error = posix_fallocate(descriptor, 0, length);
    return error == 0;
  }

  template <class Call, class Byte>
  bool move(const Call& call, std::int64_t position, std::int64_t length, Byte* bytes) const {
    while (length > 0) {
      const std::int64_t moved = call(descriptor_, bytes, length, position);
      if (moved < 0 && errno == EINTR) continue;
      if (moved <= 0) return false;
      position += moved, length -= moved, bytes += moved;
    }
    return length == 0;
  }

  int descriptor_ = -1;
};

}  // namespace ozr_core::tembrix
