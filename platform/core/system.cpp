// Services for threads, the processor and the process.
#include <sched.h>
#include <sys/platform/x86.h>
#include <x86intrin.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "platform/core/core.h"
#include "platform/core/services.h"
#include "platform/os/cancellation.h"

namespace {

// A lock is one 32-bit word that starts as 0. Held and awaited both mean taken; awaited also tells
// the one who unlocks that a thread may be asleep on the word.
constexpr int32_t word_free = 0, word_held = 1, word_awaited = 2;

// A flag that can accompany the branch number in a mode: 0x10001 is branch 1 with the flag set.
constexpr int32_t strict_order = 0x10000;
std::atomic<int32_t> reproducibility{1};

// Kernels for 512-bit vectors are built for all that x86-64-v4 has.
const bool has_wide_vectors = CPU_FEATURE_ACTIVE(AVX512F) && CPU_FEATURE_ACTIVE(AVX512BW) &&
                              CPU_FEATURE_ACTIVE(AVX512CD) && CPU_FEATURE_ACTIVE(AVX512DQ) &&
                              CPU_FEATURE_ACTIVE(AVX512VL);

// The result is in GHz: 3000000 kHz gives 3.0. A file that can't be opened or read gives 0, which
// callers take as the sign to fall back on the clock rate.
double frequency_from(const char* file) {  // these files tell kHz
  const ozr::os::uncancelled_section section;
  double frequency = 0;
  std::ifstream(file) >> frequency;
  return frequency * 1e-6;
}

// Clock ticks a nanosecond: the counter runs at a fixed rate on every processor that the core supports.
double measured_clock_rate() {
  using clock = std::chrono::steady_clock;
  const auto start = clock::now();
  const uint64_t first = __rdtsc();
  while (clock::now() - start < std::chrono::milliseconds(2)) _mm_pause();
  // At 3 GHz the wait of 2 ms yields some 6,000,000 ticks over 2,000,000 ns, so 3. The wait is
  // long beside the clock calls at its ends, which keeps their cost out of the result.
  const uint64_t ticks = __rdtsc() - first;
  return static_cast<double>(ticks) / std::chrono::duration<double, std::nano>(clock::now() - start).count();
}

}  // namespace

void ozr_serv_lock(int32_t* word) {
  std::atomic_ref state(*word);
  // Most sections are over sooner than a thread falls asleep.
  constexpr int looks = 200;
  for (int look = 0; look < looks; ++look) {
    // Set anew on each pass, since a failed exchange overwrites it with the value found.
    int32_t expected = word_free;
    // The plain load comes first so that waiting threads only read the word while it is held, and
    // don't pull its cache line from each other.
    if (state.load(std::memory_order_relaxed) == word_free &&
        state.compare_exchange_weak(expected, word_held, std::memory_order_acquire)) {
      return;
    }
    _mm_pause();
  }
  // Whoever had to wait leaves the word "awaited": it can't know whether others still do.
  while (state.exchange(word_awaited, std::memory_order_acquire) != word_free)
    state.wait(word_awaited, std::memory_order_relaxed);
}

void ozr_serv_unlock(int32_t* word) {
  std::atomic_ref state(*word);
  // The release makes the writes of this section visible to the next holder. Waking one thread is
  // enough: it takes the lock by writing "awaited" again, so its own unlock wakes the next.
  if (state.exchange(word_free, std::memory_order_release) == word_awaited) state.notify_one();
}

void ozr_serv_thread_yield() { sched_yield(); }

int32_t ozr_serv_cpu_detect() {
  return static_cast<int32_t>(ozr_core::tuned("processor class", has_wide_vectors ? 7 : 5));
}

int32_t ozr_serv_cpuisrtw() { return static_cast<int32_t>(ozr_core::tuned("many-core processor", 0)); }

uint64_t ozr_serv_get_cpu_clocks() { return __rdtsc(); }

double ozr_serv_get_clocks_frequency() {
  // Threads that ask first at the same time each measure it.
  static constinit std::atomic<double> rate{0};
  // Zero stands for "not measured yet", so later calls skip the wait of 2 ms.
  if (rate == 0) rate = measured_clock_rate();
  return rate;
}

double ozr_serv_get_cpu_frequency() {
  const double now = frequency_from("/sys/devices/system/cpu/cpu0/cpufreq/scaling_cur_freq");
  // Ticks a nanosecond are GHz too, so both answers have the same unit.
  return now > 0 ? now : ozr_serv_get_clocks_frequency();
}

double ozr_serv_get_max_cpu_frequency() {
  const double most = frequency_from("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq");
  return most > 0 ? most : ozr_serv_get_clocks_frequency();
}

int32_t ozr_serv_cbwr_get(int32_t what) {
  const auto mode = static_cast<int32_t>(
      ozr_core::tuned("reproducibility mode", reproducibility.load(std::memory_order_relaxed)));
  // Only -1 gets the mode with its flag; for anything else 0x10001 comes back as 1.
  return what == -1 ? mode : mode & ~strict_order;
}

int32_t ozr_serv_cbwr_get_nolock(int32_t what) { return ozr_serv_cbwr_get(what); }

int32_t ozr_serv_cbwr_get_auto_branch() {
  constexpr int32_t vectors_of_256_bits = 10, vectors_of_512_bits = 12;
  return ozr_serv_cpu_detect() == 7 ? vectors_of_512_bits : vectors_of_256_bits;
}

int32_t ozr_serv_enable_instructions(int32_t) { return 0; }

int32_t ozr_serv_cbwr_set(int32_t mode) {
  const int32_t branch = mode & ~strict_order;
  // The flag is left out of this check, but stored with the mode. A refused mode leaves the
  // earlier one in force.
  if (branch != 1 && branch != 2) return -1;
  reproducibility.store(mode, std::memory_order_relaxed);
  return 0;
}

double ozr_serv_dsecnd() {
  // Only differences between two calls mean anything, as the starting point of this clock is
  // arbitrary.
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

int32_t ozr_serv_getenv(const char* name, char* value, int32_t room) {
  if (room < 1) return 0;
  value[0] = 0;
  const char* found = getenv(name);
  const size_t length = found ? strlen(found) : 0;
  // A value is never cut short: 8 characters need a room of 9, and with 8 the answer is 0 and an
  // empty text, as for a variable that isn't set.
  if (length >= static_cast<size_t>(room)) return 0;
  memcpy(value, found ? found : "", length + 1);
  return static_cast<int32_t>(length);
}

void ozr_serv_exit(int32_t code) {
  const ozr::os::uncancelled_section section;
  // This runs exit handlers and static destructors, but doesn't unwind the stack, so the section
  // above isn't destroyed first.
  exit(code);
}

void ozr_serv_get_version(ozr_version* version) {
  const char* processor = ozr_serv_cpu_detect() == 7 ? "with 512-bit vectors" : "with 256-bit vectors";
  *version = {1, 0, 0, "Release", "1", processor, "x86-64 processors"};
}

void ozr_serv_get_version_string(char* text, int32_t room) {
  ozr_version version;
  ozr_serv_get_version(&version);
  // Without room nothing is written, not even the final zero; a text that is too long is cut to
  // fit.
  if (room > 0)
    snprintf(text, room, "%d.%d.%d %s build %s for %s %s", version.major, version.minor, version.update,
             version.release, version.build, version.platform, version.processor);
}

void ozr_serv_get_version_string_c(char* text, int32_t room) { ozr_serv_get_version_string(text, room); }
