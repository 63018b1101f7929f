// A temporary file that only this process can reach. It is made for this user alone, under a new name in
// TMPDIR or /tmp, and unlinked at once: neither a crash nor a kill leaves it behind. Positions and lengths
// count bytes; several threads may read and write at once.
#pragma once

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "platform/os/cancellation.h"

namespace ozr_core::tembrix {

class value_file {
 public:
  // The length is reserved, so that a full disk shows now and not after hours of work.
  explicit value_file(std::int64_t length = 0) {
    const ozr::os::uncancelled_section section;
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
  value_file(value_file&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  ~value_file() {
    if (!*this) return;
    const ozr::os::uncancelled_section section;
    close(descriptor_);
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

  // Beyond the process's limit on the length of files the system would end it: to be asked before much is written.
  static bool is_allowed(std::int64_t end) {
    rlimit most;
    return getrlimit(RLIMIT_FSIZE, &most) != 0 || static_cast<rlim_t>(end) <= most.rlim_cur;
  }

 private:
  // Reserving more than there is would leave others without a disk until that fails. Some systems don't count.
  static bool has_room(int descriptor, std::int64_t length) {
    struct statvfs disk;
    return fstatvfs(descriptor, &disk) != 0 || disk.f_blocks == 0 || length / disk.f_frsize <= disk.f_bavail;
  }
  // In pieces, so that a signal makes the call go on and not start over.
  static bool reserve(int descriptor, std::int64_t length) {
    constexpr std::int64_t piece = std::int64_t{64} << 20;
    if (!is_allowed(length) || !has_room(descriptor, length)) return false;
    for (std::int64_t done = 0; done < length;) {
      const int error = posix_fallocate(descriptor, done, std::min(piece, length - done));
      if (error == 0) done += std::min(piece, length - done);
      if (error != 0 && error != EINTR) return false;
    }
    return true;
  }

  template <class Call, class Byte>
  bool move(const Call& call, std::int64_t position, std::int64_t length, Byte* bytes) const {
    const ozr::os::uncancelled_section section;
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
