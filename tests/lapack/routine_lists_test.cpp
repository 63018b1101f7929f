// What holds for every routine in the lists that the core is made from (platform/core/*.routines), called by its name.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <complex>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "ozr/service.h"

namespace {

struct argument {
  std::string kind, name;  // the kind as blas.routines explains it

  bool is_letter() const { return kind.size() == 1 && std::strchr("csudtyh", kind[0]); }
  bool is_integer() const { return kind == "i" || kind == "="; }
  bool is_integer_array() const { return kind.ends_with('*') || kind.find(':') != kind.npos; }
  bool is_workspace_length() const {
    return name == "ltb" || name.starts_with("lhous") ||
           (name != "ldwork" && name[0] == 'l' && name.ends_with("work"));
  }
};

struct routine {
  std::string library, name, result;
  std::vector<argument> arguments;

  bool has(const char* name) const {
    return std::ranges::find(arguments, name, &argument::name) != arguments.end();
  }
};

std::vector<routine> read_list(const std::string& library) {
  std::vector<routine> all;
  std::ifstream list(OZR_ROUTINE_LISTS "/" + library + ".routines");
  for (std::string line; std::getline(list, line);) {
    if (line.empty() || line[0] == '#') continue;
    const auto open = line.find('('), close = line.rfind(')'), arrow = line.find(" -> ");
    std::istringstream names(line.substr(0, open)), kinds(line.substr(open + 1, close - open - 1)),
        argument_names(line.substr(close + 1));
    routine next{library, "", arrow == line.npos ? "" : line.substr(arrow + 4), {}};
    if (next.result == "complex") next.arguments.push_back({"=e", "result"});
    for (argument a; kinds >> a.kind && argument_names >> a.name;) next.arguments.push_back(a);
    for (std::string name; names >> name;) {
      name.erase(0, name.find('+') + 1);
      const auto end = name.find(']');
      if (end == name.npos) all.push_back(next), all.back().name = name;
      for (std::size_t type = 1; end != name.npos && type < end; ++type)
        all.push_back(next), all.back().name = name[type] + name.substr(end + 1);
    }
  }
  return all;
}

constexpr std::size_t most_arguments = 40;
using addresses = std::array<void*, most_arguments>;

// Null where the routine doesn't exist for integers of this width.
template <class I>
void* find(const routine& r) {
  return dlsym(RTLD_DEFAULT, ("ozr_" + r.library + (sizeof(I) == 4 ? "_lp64_" : "_") + r.name).c_str());
}

// The arguments that are too many do no harm.
template <class Result = void>
Result call(void* found, const addresses& a) {
  return [&]<std::size_t... i>(std::index_sequence<i...>) {
    return reinterpret_cast<Result (*)(std::remove_cvref_t<decltype(a[i])>...)>(found)(a[i]...);
  }
  (std::make_index_sequence<most_arguments>());
}

std::int64_t refused;  // the position of the last argument that was
void take_report(const char*, const std::int64_t* position, std::int64_t) { refused = *position; }

class RoutineLists : public testing::Test {
 protected:
  ~RoutineLists() override { ozr_serv_set_xerbla_interface(previous_); }
  const ozr_xerbla_handler previous_ = ozr_serv_set_xerbla_interface(take_report);
};

// Makes a call with other letters until none is refused, and returns these. Functions refuse none, but have no defined
// result for a norm that doesn't exist.
template <class Call>
std::string letters_of(const routine& r, const Call& call_with) {
  std::string letters;
  for (const argument& a : r.arguments) letters += a.name == "norm" ? 'I' : 'A';
  for (;;) {
    refused = 0;
    call_with(letters);
    if (refused == 0 || !r.arguments[refused - 1].is_letter() || letters[refused - 1] == 'Z') return letters;
    ++letters[refused - 1];
  }
}

using sizes = std::map<std::string, int>;
int size_of(const std::string& name, const sizes& known, int leading, int other) {
  const auto found = known.find(name);
  return found != known.end() ? found->second : name.starts_with("ld") ? leading : other;
}

// A variable between others, as on a caller's stack.
struct variable {
  std::int64_t before = 7, value[2] = {7, 7}, after = 7;
  bool operator==(const variable&) const = default;
};

// Asks for lengths of workspace with single variables in the place of arrays, or none. Answers whether it was told.
bool check_query(const routine& r, bool no_arrays) {
  static const sizes known = {{"p", 50},   {"q", 50},    {"n1", 50},  {"n2", 50},  {"il", 1},
                              {"ilo", 1},  {"itype", 1}, {"ijob", 1}, {"isgn", 1}, {"nb", 32},
                              {"nb1", 32}, {"nb2", 32},  {"j1", 1},   {"mb1", 200}};
  static const std::set<std::string> scalars = {"rcond", "vl",  "vu",    "abstol", "tola",
                                                "tolb",  "eps", "sfmin", "tol"};
  static std::int64_t zeros[2 * 400 * 100];  // trsen and tgsen read `select` and a matrix all the same
  void* const found = find<std::int32_t>(r);
  if (!found) return false;
  const auto has_length = [&](std::size_t i) {
    return i + 1 < r.arguments.size() && r.arguments[i + 1].is_workspace_length();
  };

  std::array<variable, most_arguments> before, after;
  letters_of(r, [&](const std::string& letters) {
    addresses a{};
    before = {};
    for (std::size_t i = 0; i < r.arguments.size(); ++i) {
      const auto& [kind, name] = r.arguments[i];
      const std::int32_t size = r.arguments[i].is_workspace_length() ? -1 : size_of(name, known, 400, 100);
      if (r.arguments[i].is_integer()) std::memcpy(before[i].value, &size, sizeof size);
      if (r.arguments[i].is_letter()) before[i].value[0] = letters[i];
      const bool is_array = !r.arguments[i].is_integer() && !r.arguments[i].is_letter() && !has_length(i) &&
                            !scalars.contains(name);
      a[i] = !is_array ? after[i].value : r.has("select") ? zeros : no_arrays ? nullptr : after[i].value;
    }
    after = before;
    call(found, a);
  });
  std::int32_t info;
  std::memcpy(&info, after[r.arguments.size() - 1].value, sizeof info);
  for (std::size_t i = 0; i < r.arguments.size(); ++i) {
    const argument& a = r.arguments[i];
    EXPECT_TRUE(info != 0 || !has_length(i) || after[i] != before[i]) << a.name << " has no answer";
    const bool is_answer = has_length(i) || a.kind == "=";
    std::memcpy(before[i].value, after[i].value,
                !is_answer                               ? 0
                : a.is_integer() || a.is_integer_array() ? sizeof info
                                                         : sizeof after[i].value);
    EXPECT_TRUE(after[i] == before[i]) << a.name << " was written to";
  }
  return info == 0;
}

TEST_F(RoutineLists, WorkspaceQueriesNeedNoArrays) {
  int told = 0;
  for (const routine& r : read_list("lapack")) {
    // geqr and gelq answer in five elements of t, and have no integers but scalars.
    if (std::ranges::none_of(r.arguments, &argument::is_workspace_length) || r.has("tsize")) continue;
    SCOPED_TRACE(r.name);
    for (const bool no_arrays : {false, true}) told += check_query(r, no_arrays);
  }
  EXPECT_GT(told, 800);
}

constexpr std::size_t array_size = 4096;
struct array {
  alignas(64) char bytes[array_size];
  bool operator==(const array&) const = default;
};

// The elements of a square matrix with a large diagonal, whose columns lie 8 apart. As a vector they do, too.
template <class T>
void fill(array& to) {
  for (std::size_t i = 0; i < array_size / sizeof(T); ++i) {
    const T element = i % 9 == 0 ? 4 + i / 9 % 4 : 1.0 / (2 + i % 8 + i / 8 % 8);
    std::memcpy(to.bytes + i * sizeof(T), &element, sizeof(T));
  }
}

template <class I>
void fill(const routine& r, const argument& a, array& to) {
  static const sizes known = {{"kl", 1},   {"ku", 1},   {"kd", 1},   {"ka", 1},       {"kb", 1},
                              {"k", 2},    {"l", 1},    {"p", 2},    {"q", 2},        {"il", 1},
                              {"iu", 2},   {"ilo", 1},  {"nb", 2},   {"mb", 2},       {"incx", 1},
                              {"incy", 1}, {"incv", 1}, {"incc", 1}, {"n1", 2},       {"n2", 2},
                              {"i1", 1},   {"i2", 2},   {"j1", 1},   {"itype", 1},    {"ijob", 1},
                              {"isgn", 1}, {"ifst", 1}, {"ilst", 2}, {"lwork", 10000}};
  if (a.is_integer() || a.is_integer_array()) {
    for (std::size_t i = 0; i < array_size / sizeof(I); ++i) {
      const I element =
          a.is_integer() ? size_of(a.name, known, 8, a.is_workspace_length() ? 200 : 4) : i % 4 + 1;
      std::memcpy(to.bytes + i * sizeof(I), &element, sizeof(I));
    }
    return;
  }
  const char kind = a.kind.back(), own = static_cast<char>(std::toupper(r.name[0]));
  switch (kind == 'e' ? own : kind != 'r' ? kind : own == 'C' ? 'S' : own == 'Z' ? 'D' : own) {
    case 'S':
      return fill<float>(to);
    case 'D':
      return fill<double>(to);
    case 'C':
      return fill<std::complex<float>>(to);
    case 'Z':
      return fill<std::complex<double>>(to);
  }
}

// All that a call returns: its arguments, and the result of a function.
struct outcome {
  std::int64_t refused;
  double result;
  std::vector<array> arguments;
  bool operator==(const outcome&) const = default;
};

template <class I>
void compare_letters(const routine& r) {
  void* const found = find<I>(r);
  if (!found) return;
  static std::complex<double> work[10000];
  std::vector<array> start(r.arguments.size());
  for (std::size_t i = 0; i < start.size(); ++i) fill<I>(r, r.arguments[i], start[i]);

  const auto run = [&](const std::string& letters) {
    outcome after{0, 0, start};
    addresses a{};
    for (std::size_t i = 0; i < start.size(); ++i) {
      a[i] = after.arguments[i].bytes;
      if (r.arguments[i].is_letter()) a[i] = const_cast<char*>(&letters[i]);
      if (r.arguments[i].name == "work") a[i] = work;
      if (r.arguments[i].kind[0] == 'f') a[i] = reinterpret_cast<void*>(+[]() -> I { return 0; });
    }
    refused = 0;
    if (r.result == "integer") {
      after.result = call<I>(found, a);
    } else if (r.result == "real") {
      after.result = std::strchr("sc", r.name[0]) ? call<float>(found, a) : call<double>(found, a);
    } else {
      call(found, a);
    }
    after.refused = refused;
    return after;
  };
  std::string letters = letters_of(r, run);
  for (std::size_t i = 0; i < letters.size(); ++i) {
    if (!r.arguments[i].is_letter()) continue;
    const char kept = letters[i];
    for (const char letter :
         std::string(r.arguments[i].name == "norm" ? "EFIMO" : "ABCDEFGHIJKLMNOPQRSTUVWXYZ")) {
      letters[i] = letter;
      const outcome capital = run(letters);
      letters[i] = static_cast<char>(std::tolower(letter));
      EXPECT_TRUE(run(letters) == capital) << r.arguments[i].name << " = " << letters[i];
    }
    letters[i] = kept;
  }
}

TEST_F(RoutineLists, SmallLettersMeanWhatCapitalsDo) {
  for (const char* library : {"blas", "lapack"}) {
    for (const routine& r : read_list(library)) {
      if (std::ranges::none_of(r.arguments, &argument::is_letter)) continue;
      SCOPED_TRACE(r.name);
      compare_letters<std::int64_t>(r);
      compare_letters<std::int32_t>(r);
    }
  }
}

}  // namespace
