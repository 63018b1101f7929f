# Writes the exported functions for a list of routines, whose language blas.routines explains, or their declarations.
#
#   mawk -v library=lapack -v narrow=1 -f routines.awk lapack.routines > lapack_1.cpp
#   mawk -v library=lapack -v header=1 -f routines.awk lapack.routines > include/ozr/lapack_core.h
#
# library  blas or lapack. LAPACK is compiled Fortran, which expects the length of every letter behind the arguments.
# narrow   1 for callers with 32-bit integers, which then pass through the adapters of narrow_integers.h.

# "a[bc]" -> "ab", "ac"
function spell(name, spelt,    open, end, i) {
  open = index(name, "[")
  if (!open) { spelt[1] = name; return 1 }
  end = index(name, "]")
  for (i = 1; open + i < end; i++)
    spelt[i] = substr(name, 1, open - 1) substr(name, open + i, 1) substr(name, end + 1)
  return i - 1
}

function result_type(name, kind) {
  if (kind == "integer") return narrow ? "int32_t" : "int64_t"
  if (kind == "real") return name ~ /^[sc]/ ? "float" : "double"
  if (kind == "complex") return name ~ /^c/ ? "ozr_complex8" : "ozr_complex16"
  return "void"
}

# A length such as 5*#3 in terms of the C++ arguments.
function spelt_length(text) {
  gsub(/#[0-9]+/, "int64_t{*&}", text)
  gsub(/[*]#/, "*a", text)
  return text
}

# An integer or an array of them, of known length.
function is_integer(argument) { return argument ~ /^(i|=$|=:)/ }

# The length of a workspace, by which callers may also ask how long it has to be.
function is_workspace_length(name) { return name ~ /^l([ir]?work|tb)$/ }

# How many integers to copy for an array. Who asks for lengths may pass anything for an array, or nothing: LAPACK then
# reads none but `select`, and writes only to the first element of a workspace that has a length of its own.
function copied_length(i, arguments, names, asks,    text, asked) {
  text = spelt_length(substr(arguments[i], 3))
  if (!asks || names[i] == "select") return text
  match(arguments[i], /#[0-9]+/)
  asked = is_workspace_length(names[substr(arguments[i], RSTART + 1, RLENGTH - 1)]) ? "a" i " != nullptr" : 0
  return asks " ? " asked " : " text
}

function define(name, other_prefix, count, arguments, names, kind,
                i, code, comma, outer, inner, passed, arrays, usable, type, prefix, call, options, listed, asks) {
  listed = library == "blas" && !narrow && count > 6 ? 6 : count
  for (i = 1; i <= count; i++)
    if (is_workspace_length(names[i])) asks = asks (asks ? " || *a" : "*a") i " == -1"
  for (i = 1; i <= listed; i++) {
    code = is_integer(arguments[i]) ? substr(arguments[i], 1, 1) : arguments[i]
    comma = i > 1 ? ", " : ""
    if (code ~ /^f/) arrays = arrays "const ozr::os::uncancelled_section section; "
    if (code in option_letters) options = options ", option{a" i ", " option_letters[code] "}"
    type = !narrow || !is_integer(arguments[i]) ? "void*" : code == "i" ? "const int32_t*" : "int32_t*"
    outer = outer comma type " a" i
    inner = inner comma "void*"
    if (type == "void*") {
      passed = passed comma "a" i
    } else if (index(arguments[i], ":")) {
      type = code == "i" ? "read_integers" : "written_integers"
      arrays = arrays type " w" i "(a" i ", " copied_length(i, arguments, names, asks) "); "
      usable = usable (usable ? " && w" : "w") i
      passed = passed comma "w" i
    } else {
      passed = passed comma (code == "i" ? "read_integer" : "written_integer") "(a" i ")"
    }
  }
  if (listed < count) {
    outer = outer ", on_stack<" count - listed "> others"
    inner = inner ", on_stack<" count - listed ">"
    passed = passed ", others"
  }
  if (library == "lapack")
    for (i = 1; i <= count; i++)
      if (arguments[i] ~ /^=?c$/) { inner = inner ", size_t"; passed = passed ", 1" }

  if (options != "") arrays = arrays "if (refuses(\"" name "\"" options ")) return; "

  type = result_type(name, kind)
  prefix = "ozr_" library (narrow ? "_lp64_" : "_")
  print (kind == "integer" ? "int64_t" : type) " " name "_(" inner ");"
  call = name "_(" passed ")"
  if (kind == "complex") {
    outer = type "* result, " outer
    call = "*result = " call
    type = "void"
  } else if (type != "void") call = "return " call
  if (usable && arguments[count] == "=") arrays = arrays "if (!(" usable ")) { *a" count " = no_memory; return; } "
  print "OZR_API " type " " prefix name "(" outer ") { " arrays call "; }"
  if (other_prefix != "")
    print "OZR_API decltype(" prefix name ") " prefix other_prefix name " __attribute__((alias(\"" prefix name "\")));"
}

# 32-bit callers go without routines that take functions or arrays of unknown length, and without those that need
# memory for an array but have no last argument to report that there is none.
function can_narrow(count, arguments,    i) {
  for (i = 1; i <= count; i++)
    if (arguments[i] ~ /^(=?[*]|f)/ || (arguments[i] ~ /:.*#/ && arguments[count] != "=")) return 0
  return 1
}

# The C type of an argument of the routine `name`. In a macro for several types T, R and I stand for the routine's type,
# the real one of the same precision, and the integer.
function c_type(argument, element, real, integer,    kind, type, i) {
  kind = argument; sub(/^=/, "", kind); sub(/:.*/, "", kind)
  if (kind == "f") {
    for (i = substr(argument, 3); i > 0; i--) type = type (type ? ", " : "") "const " element "*"
    return integer " (*)(" type ")"
  }
  if (kind == "e") type = element
  else if (kind == "r") type = real
  else if (kind in element_types) type = element_types[kind]
  else type = kind ~ /^[i*]?$/ ? integer : "char"
  return (argument ~ /^=/ ? "" : "const ") type "*"
}

# A declaration whose name has a prefix for the integer's width, in lines that end with `line_end`.
function declare(name, count, arguments, names, kind, element, real, integer, line_end,
                 i, line, text, type, next_one, result) {
  result = kind == "integer" ? integer : kind == "real" ? real : "void"
  line = (line_end ? "  " : "") "OZR_API " result " ozr_" library "_" name "("
  if (kind == "complex") line = line element "* result, "
  for (i = 1; i <= count; i++) {
    type = c_type(arguments[i], element, real, integer)
    next_one = sub(/[(][*][)]/, "(*" names[i] ")", type) ? type : type " " names[i]
    next_one = next_one (i < count ? ", " : ");")
    if (length(line next_one) > 116) { sub(/ $/, "", line); text = text line line_end "\n"; line = "    " }
    line = line next_one
  }
  return text line
}

# The declarations of a name and its forms for several types, in both widths where there are two.
function declare_all(name, both, count, arguments, names, kind,    letters, sets, element, real, end) {
  end = index(name, "]")
  if (end) {
    letters = substr(name, 2, end - 2)
    sets = letters == "sdcz" ? "ALL" : letters == "sd" ? "REAL" : "COMPLEX"
    print "#define OZR_ROUTINE(P, T, R, I) \\"
    print declare("##P##" substr(name, end + 1), count, arguments, names, kind, "T", "R", "I", " \\")
    print (both ? "OZR_" : "OZR_WIDE_") sets "(OZR_ROUTINE)\n#undef OZR_ROUTINE"
    return
  }
  element = element_types[toupper(substr(name, 1, 1))]
  real = name ~ /^[sc]/ ? "float" : "double"
  print declare(name, count, arguments, names, kind, element, real, "int64_t", "")
  if (both) print declare("lp64_" name, count, arguments, names, kind, element, real, "int32_t", "")
}

BEGIN {
  element_types["S"] = "float"; element_types["D"] = "double"
  element_types["C"] = "ozr_complex8"; element_types["Z"] = "ozr_complex16"
  option_letters["s"] = "sides"; option_letters["u"] = "triangles"; option_letters["d"] = "diagonals"
  option_letters["t"] = "transpositions"; option_letters["y"] = "plain_or_transposed"
  option_letters["h"] = "plain_or_conjugated"
  if (header) {
    capitals = toupper(library)
    guard = "OZR_" capitals "_CORE_H"
    print "/* Every routine of " capitals ", with its arguments in Fortran. Made by routines.awk from " library ".routines."
    print " *"
    print " * P is the letter of the element type T: s, d, c or z; R is the real type of the same precision. With lp64_ before"
    print " * that letter the integers I have 32 bits, else 64. A complex result is stored where the first argument points."
    if (library == "lapack") {
      print " * There is no lp64_ form where a routine takes a function, an array of integers whose length the others of its"
      print " * arguments don't tell, or one but no info: gees, gelsd, gesvx, syevr, trevc and lacn2 are of this kind."
    }
    print " * ozr/" library ".h describes the routines that this library adds threads to. */"
    print "/* clang-format off */"
    print "#ifndef " guard "\n#define " guard "\n\n#include \"types.h\"\n\nOZR_BEGIN_DECLARATIONS\n"
    print "#define OZR_WIDE_REAL(X) X(s, float, float, int64_t) X(d, double, double, int64_t)"
    print "#define OZR_WIDE_COMPLEX(X) X(c, ozr_complex8, float, int64_t) X(z, ozr_complex16, double, int64_t)"
    print "#define OZR_REAL(X) OZR_WIDE_REAL(X) X(lp64_s, float, float, int32_t) X(lp64_d, double, double, int32_t)"
    print "#define OZR_COMPLEX(X) \\"
    print "  OZR_WIDE_COMPLEX(X) X(lp64_c, ozr_complex8, float, int32_t) X(lp64_z, ozr_complex16, double, int32_t)"
    print "#define OZR_WIDE_ALL(X) OZR_WIDE_REAL(X) OZR_WIDE_COMPLEX(X)\n#define OZR_ALL(X) OZR_REAL(X) OZR_COMPLEX(X)\n"
  } else {
    print "// Made by routines.awk from " library ".routines."
    print "#include " (narrow ? "\"platform/core/narrow_integers.h\"" : "\"ozr/types.h\"")
    print "#include \"platform/os/cancellation.h\""
    print "#include <cstddef>\n"
    if (narrow) print "using namespace ozr_core;\n"
    if (library == "blas") print "#include \"common/core/option_letters.h\"\nusing namespace ozr::core;\n"
    if (library == "blas" && !narrow) {
      print "// Arguments from the seventh on lie on the stack. As one record they stay there, where the compiler would load"
      print "// each of them first."
      print "template <int count> struct on_stack { void* arguments[count]; };\n"
    }
    print "extern \"C\" {"
  }
}

/^[^#]/ {
  open = index($0, "(")
  end = match($0, /\)[^()]*$/)
  delete arguments
  count = split(substr($0, open + 1, end - open - 1), arguments, " ")
  arrow = index($0, " -> ")
  kind = arrow ? substr($0, arrow + 4) : ""
  split(substr($0, end + 1), argument_names, " ")
  both = can_narrow(count, arguments)
  if (narrow && !both) next
  names = split(substr($0, 1, open - 1), name, " ")
  for (n = 1; n <= names; n++) {
    plus = index(name[n], "+")
    prefix = substr(name[n], 1, plus - 1)
    plain_name = substr(name[n], plus + 1)
    if (header) {
      declare_all(plain_name, both, count, arguments, argument_names, kind)
      continue
    }
    letters = prefix == "own" ? 0 : spell(plain_name, spelt)
    for (l = 1; l <= letters; l++) define(spelt[l], prefix, count, arguments, argument_names, kind)
  }
}

END {
  if (header)
    for (n = split("OZR_REAL OZR_COMPLEX OZR_ALL OZR_WIDE_REAL OZR_WIDE_COMPLEX OZR_WIDE_ALL", name, " "); n > 0; n--)
      print "#undef " name[n]
  print header ? "\nOZR_END_DECLARATIONS\n\n#endif" : "}"
}
