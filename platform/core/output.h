// Everything that the core prints goes through `emit`, so that tests can take it.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string>

namespace ozr_core {

int emit(FILE* file, const char* format, va_list arguments);

void start_capture();
void end_capture();
std::string captured_text();

}  // namespace ozr_core
