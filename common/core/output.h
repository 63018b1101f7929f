// What the core says about itself, and its ways to print.
#pragma once

#include <cstdint>

#include "ozr/service.h"

extern "C" {
void core_ozr_serv_get_version(ozr_version* version);
double core_ozr_serv_get_max_cpu_frequency();
std::int32_t core_ozr_serv_get_fast_mm_status();
const char* core_ozr_serv_verbose_output_file_mode();
void* core_ozr_serv_fopen(const char* name, const char* mode);
std::int32_t core_ozr_serv_fclose(void* file);
std::int32_t core_ozr_serv_file_format_print(void* file, const char* format, std::int32_t count, ...);
std::int32_t core_ozr_serv_format_print(std::int32_t channel, const char* format, std::int32_t count, ...);
void core_ozr_serv_print(std::int32_t kind, std::int32_t message, std::int32_t count, ...);
}

namespace ozr::core {

inline ozr_version version() {
  ozr_version found;
  core_ozr_serv_get_version(&found);
  return found;
}
inline double highest_frequency() { return core_ozr_serv_get_max_cpu_frequency(); }  // GHz
inline bool fast_memory() { return core_ozr_serv_get_fast_mm_status() == 0; }

// Name of the file that takes the verbose lines; empty for standard output.
inline const char* verbose_file() { return core_ozr_serv_verbose_output_file_mode(); }

enum class channel : std::int32_t { output = 0, warnings = 1 };

// The format takes texts only.
template <class... Texts>
void print(channel to, const char* format, Texts... texts) {
  core_ozr_serv_format_print(static_cast<std::int32_t>(to), format, sizeof...(texts), texts...);
}

// Adds to the end of a file. False when it can't be opened.
template <class... Texts>
bool print_to_file(const char* name, const char* format, Texts... texts) {
  void* file = core_ozr_serv_fopen(name, "a");
  if (!file) return false;
  core_ozr_serv_file_format_print(file, format, sizeof...(texts), texts...);
  core_ozr_serv_fclose(file);
  return true;
}

// A message of the core's catalogue about a missing part of the library.
template <class... Texts>
void report_missing(int message, Texts... texts) {
  core_ozr_serv_print(1, message, sizeof...(texts), texts...);
}

}  // namespace ozr::core
