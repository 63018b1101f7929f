# Writes the exported functions for a list of routines, whose language blas.routines explains.
#
#   mawk -v library=lapack -v narrow=1 -f routines.awk lapack.routines > lapack_1.cpp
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

function define(name, other_prefix, count, arguments, kind,
                i, code, comma, outer, inner, passed, arrays, usable, type, prefix, call, options) {
  for (i = 1; i <= count; i++) {
    code = substr(arguments[i], 1, 1)
    comma = i > 1 ? ", " : ""
    if (code in option_letters) options = options ", option{a" i ", " option_letters[code] "}"
    type = !narrow || code !~ /[i=]/ ? "void*" : code == "i" ? "const int32_t*" : "int32_t*"
    outer = outer comma type " a" i
    inner = inner comma "void*"
    if (type == "void*") {
      passed = passed comma "a" i
    } else if (index(arguments[i], ":")) {
      type = code == "i" ? "read_integers" : "written_integers"
      arrays = arrays type " w" i "(a" i ", " spelt_length(substr(arguments[i], 3)) "); "
      usable = usable (usable ? " && w" : "w") i
      passed = passed comma "w" i
    } else {
      passed = passed comma (code == "i" ? "read_integer" : "written_integer") "(a" i ")"
    }
  }
  if (library == "lapack")
    for (i = 1; i <= count; i++)
      if (arguments[i] == "c") { inner = inner ", size_t"; passed = passed ", 1" }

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
    if (arguments[i] ~ /^[*f]/ || (arguments[i] ~ /:.*#/ && arguments[count] != "=")) return 0
  return 1
}

BEGIN {
  print "// Made by routines.awk from " library ".routines."
  print "#include " (narrow ? "\"platform/core/narrow_integers.h\"" : "\"ozr/types.h\"")
  print "#include <cstddef>\n"
  if (narrow) print "using namespace ozr_core;\n"
  if (library == "blas") print "#include \"common/core/option_letters.h\"\nusing namespace ozr::core;\n"
  option_letters["s"] = "sides"; option_letters["u"] = "triangles"; option_letters["d"] = "diagonals"
  option_letters["t"] = "transpositions"; option_letters["y"] = "plain_or_transposed"
  option_letters["h"] = "plain_or_conjugated"
  print "extern \"C\" {"
}

/^[^#]/ {
  open = index($0, "(")
  end = match($0, /\)[a-z ]*$/)
  delete arguments
  count = split(substr($0, open + 1, end - open - 1), arguments, " ")
  kind = substr($0, end + 1); gsub(/ /, "", kind)
  if (narrow && !can_narrow(count, arguments)) next
  names = split(substr($0, 1, open - 1), name, " ")
  for (n = 1; n <= names; n++) {
    plus = index(name[n], "+")
    letters = spell(substr(name[n], plus + 1), spelt)
    for (l = 1; l <= letters; l++) define(spelt[l], substr(name[n], 1, plus - 1), count, arguments, kind)
  }
}

END { print "}" }
