// The line that verbose mode prints for a call. The core has measured the call and describes it; the line
// adds the settings that count for it. A banner precedes the first line of the process.
#include <cstdarg>
#include <cstdio>

#include "common/core/output.h"
#include "common/core/services.h"
#include "ozr/service.h"
#include "platform/os/forks.h"

namespace {

using namespace ozr;

// What doesn't fit is cut off.
class short_text {
 public:
  [[gnu::format(printf, 2, 3)]] void append(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int room = longest - length_;
    const int wanted = std::vsnprintf(text_ + length_, room + 1, format, arguments);
    length_ += wanted < 0 || wanted > room ? room : wanted;
    va_end(arguments);
  }
  const char* text() const { return text_; }

 private:
  static constexpr int longest = 399;
  char text_[longest + 1] = "";
  int length_ = 0;
};

void append_time(short_text& line, double seconds) {
  if (seconds <= 0) return line.append("0.00s");
  constexpr const char* units[] = {"s", "ms", "us", "ns"};
  int unit = 0;
  for (; unit < 3 && seconds <= 1; ++unit) seconds *= 1000;
  line.append(unit < 3 ? "%.2f%s" : "%.0f%s", seconds, units[unit]);
}

void append_branch(short_text& line, int code) {
  constexpr const char* names[] = {nullptr, "OFF",        "AUTO",   "COMPATIBLE",   "SSE2",
                                   nullptr, "SSSE3",      "SSE4_1", "SSE4_2",       "AVX",
                                   "AVX2",  "AVX512_HVY", "AVX512", "AVX512_HVY_E1"};
  const char* name = code > 0 && code < static_cast<int>(std::size(names)) ? names[code] : nullptr;
  name ? line.append(" CNR:%s", name) : line.append(" CNR:?%x", code);
}

void append_threads(short_text& line) {
  constexpr const char* domains[] = {"BLAS", "FFT", "VML", "TEMBRIX"};
  const int threads = ozr_serv_get_max_threads();
  line.append(" NThr:%d", threads);
  for (int domain = 1; domain <= 4; ++domain) {
    const int own = ozr_serv_domain_get_max_threads(domain);
    if (own != threads) line.append(",%s:%d", domains[domain - 1], own);
  }
}

// How the caller passes integers or arguments.
void append_interface(short_text& line, int kind) {
  switch (kind) {
    case 0:
      return;
    case 1:
      return line.append(" lp64");
    case 2:
      return line.append(" ilp64");
    case -1:
      return line.append(" cdecl");
    case -2:
      return line.append(" stdcall");
    default:
      return line.append(" iface%x", kind);
  }
}

template <class... Texts>
void write(const char* format, Texts... texts) {
  const char* file = core::verbose_file();
  if (*file) {
    if (core::print_to_file(file, format, texts...)) return;
    core::print(core::channel::warnings, "OZR_VERBOSE WARNING: %s\n",
                "unable to open output file. Print to STDOUT");
  }
  core::print(core::channel::output, format, texts...);
}

void write_banner(int interface) {
  const ozr_version version = core::version();
  short_text banner;
  banner.append("OZR_VERBOSE Corvisk(R) OZR %d.%d", version.major, version.minor);
  if (version.update > 0) banner.append(" Update %d", version.update);
  banner.append(" %s build %s for %s %s, Linux", version.release, version.build, version.platform,
                version.processor);
  banner.append(" %.2fGHz", core::highest_frequency());
  append_interface(banner, interface);
  banner.append(" wvt_thread");
  write("%s\n", banner.text());
}

}  // namespace

extern "C" OZR_API void ozr_serv_print_verbose_info(std::int32_t interface, const char* call,
                                                    double seconds) {
  short_text settings;
  append_time(settings, seconds);
  append_branch(settings, core::reproducibility_branch());
  if (core::strict_reproducibility()) settings.append(",STRICT");
  settings.append(" Dyn:%d FastMM:%d TID:%-2d", ozr_serv_get_dynamic(), core::fast_memory(), 0);
  append_threads(settings);

  os::made_once([&] {
    write_banner(interface);
    return true;
  });
  write("OZR_VERBOSE %s %s\n", call, settings.text());
}
