// Printed text, the message catalogue, and the two reports that a caller's own functions can take.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>

#include "platform/core/core.h"
#include "platform/core/services.h"
#include "platform/core/test_hooks.h"
#include "platform/os/cancellation.h"

using ozr::os::uncancelled_section;

namespace ozr_core {

namespace {

// Formats text and hands it to a C stream, or to `captured` while a captured_output lives. The
// flag chooses the way, and the mutex guards the string. Handlers for argument errors and progress
// sit in atomics apart from this and are asked at each report.
std::atomic<bool> capturing{false};
std::mutex capture_mutex;
std::string captured;

// Formats twice: the first pass only measures, on a copy, because vsnprintf uses up its list. "%d"
// with 42 gives length 2 and room 3, the closing 0 falling on the string's own.
std::string formatted(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  const int length = vsnprintf(nullptr, 0, format, again);
  va_end(again);
  if (length < 0) return {};
  std::string text(length, '\0');
  vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

// All that the core prints goes through here, so that tests can take it.
int emit(FILE* file, const char* format, va_list arguments) {
  const uncancelled_section section;
  // Relaxed is enough for a mere switch: the text itself is touched only under the mutex. Captured
  // text loses its stream, so output and warnings mix in one string.
  if (!capturing.load(std::memory_order_relaxed)) return vfprintf(file, format, arguments);
  std::lock_guard lock(capture_mutex);
  const std::string text = formatted(format, arguments);
  captured += text;
  return static_cast<int>(text.size());
}

}  // namespace

// All objects share one buffer and one flag, so captures can't be nested: a second one clears the
// text, and the first to end stops both.
captured_output::captured_output() {
  std::lock_guard lock(capture_mutex);
  captured.clear();
  capturing = true;
}

captured_output::~captured_output() { capturing = false; }

std::string captured_output::text() const {
  std::lock_guard lock(capture_mutex);
  return captured;
}

void warn(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  emit(stderr, format, arguments);
  va_end(arguments);
}

}  // namespace ozr_core

namespace {

struct message {
  int32_t number;
  const char* text;
};
// The text of 772 ends in a space because ozr_serv_print puts its detail right behind it.
constexpr message catalogue[] = {
    {771, "vector math: no module holds its kernels"},
    {772, "vector math: the module of its kernels lacks "},
};

std::atomic<ozr_xerbla_handler> xerbla_handler{nullptr};
std::atomic<ozr_progress_handler> progress_handler{nullptr};

}  // namespace

int32_t ozr_serv_printf_s(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = ozr_core::emit(stdout, format, arguments);
  va_end(arguments);
  return length;
}

// `count` only marks where the variable arguments begin; the format alone decides how many are
// read.
int32_t ozr_serv_format_print(int32_t channel, const char* format, int32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int length = ozr_core::emit(channel == 0 ? stdout : stderr, format, arguments);
  va_end(arguments);
  return length;
}

// Writes to the caller's stream directly, not by `emit`, so a capture doesn't see this text.
int32_t ozr_serv_file_format_print(void* file, const char* format, int32_t count, ...) {
  const uncancelled_section section;
  va_list arguments;
  va_start(arguments, count);
  const int length = vfprintf(static_cast<FILE*>(file), format, arguments);
  va_end(arguments);
  return length;
}

void* ozr_serv_fopen(const char* name, const char* mode) {
  const uncancelled_section section;
  return fopen(name, mode);
}
int32_t ozr_serv_fclose(void* file) {
  const uncancelled_section section;
  return fclose(static_cast<FILE*>(file));
}

int32_t ozr_serv_vsnprintf_s(char* text, uint64_t room, uint64_t limit, const char* format,
                             va_list arguments) {
  constexpr uint64_t most = INT32_MAX;  // Some C libraries lose their way in more room.
  // The limit is cut before 1 is added, or UINT64_MAX would wrap to 0. Room 100 and limit 10 give
  // 11 bytes: ten characters and the closing 0.
  return vsnprintf(text, std::min({room, most, std::min(limit, most) + 1}), format, arguments);
}

int32_t ozr_serv_sprintf_s(char* text, uint64_t limit, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // No room is known here, so `text` must hold limit + 1 bytes.
  const int length = ozr_serv_vsnprintf_s(text, UINT64_MAX, limit, format, arguments);
  va_end(arguments);
  return length;
}

const char* ozr_serv_verbose_output_file_mode() {
  const char* name = getenv("OZR_VERBOSE_OUTPUT_FILE");
  return name ? name : "";
}

const char* ozr_serv_get_msg(int32_t number) {
  for (const message& entry : catalogue)
    if (entry.number == number) return entry.text;
  return "unknown message";
}

void ozr_serv_print(int32_t, int32_t number, int32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  // The first variable argument must be a C string if `count` is above 0; further ones aren't
  // read.
  const char* detail = count > 0 ? va_arg(arguments, const char*) : "";
  va_end(arguments);
  ozr_core::warn("%s%s\n", ozr_serv_get_msg(number), detail);
}

void ozr_serv_xerbla(const char* routine, const int64_t* position, int64_t length) {
  const uncancelled_section section;
  // Loaded once, so that a handler removed meanwhile can't turn null between test and call. It
  // replaces the warning.
  if (const auto handler = xerbla_handler.load(std::memory_order_acquire))
    return handler(routine, position, length);
  // The precision bounds the name by `length`, so it needs no closing 0.
  ozr_core::warn("%.*s: argument %lld has an invalid value\n", static_cast<int>(length), routine,
                 static_cast<long long>(*position));
}

// Returns the former handler, which lets a caller put it back; null brings the printed warning
// back.
ozr_xerbla_handler ozr_serv_set_xerbla_interface(ozr_xerbla_handler handler) {
  return xerbla_handler.exchange(handler, std::memory_order_acq_rel);
}

int32_t ozr_serv_progress(const int32_t* thread, const int32_t* per_cent, const char* stage, int64_t length) {
  const auto handler = progress_handler.load(std::memory_order_acquire);
  if (!handler) return 0;
  const uncancelled_section section;
  return handler(thread, per_cent, stage, length);
}

ozr_progress_handler ozr_serv_set_progress_interface(ozr_progress_handler handler) {
  return progress_handler.exchange(handler, std::memory_order_acq_rel);
}
