# Writes the exported functions for a list of routines (see blas.routines for its language).
#
#   mawk -v library=blas -v narrow=0 -f routines.awk blas.routines > blas.cpp
#
# library  blas or lapack. LAPACK is compiled Fortran, which expects the length of every letter behind the arguments.
# narrow   1 for callers with 32-bit integers: each argument then passes through an adapter of narrow_integers.h.

function spell(names, list,    count, i, j, open, close_, letters) {  # "a[bc]" -> "ab ac"
  count = 0
  for (i = 1; i in names; i++) {
    open = index(names[i], "[")
    if (!open) { list[++count] = names[i]; continue }
    close_ = index(names[i], "]")
    letters = substr(names[i], open + 1, close_ - open - 1)
    for (j = 1; j <= length(letters); j++)
      list[++count] = substr(names[i], 1, open - 1) substr(letters, j, 1) substr(names[i], close_ + 1)
  }
  return count
}

function result_type(name, kind) {
  if (kind == "integer") return narrow ? "int32_t" : "int64_t"
  if (kind == "real") return name ~ /^[sc]/ ? "float" : "double"
  if (kind == "complex") return name ~ /^c/ ? "ozr_complex8" : "ozr_complex16"
  return "void"
}

function define(name, threaded, count, arguments, kind,    i, parts, type, prefix, outer, inner, passed, call) {
  outer = inner = passed = ""
  for (i = 1; i <= count; i++) {
    split(arguments[i], parts, ":")
    type = !narrow || parts[1] ~ /[c.]/ ? "void*" : parts[1] == "i" ? "const int32_t*" : "int32_t*"
    outer = outer (i > 1 ? ", " : "") type " a" i
    inner = inner (i > 1 ? ", " : "") "void*"
    if (type == "void*") call = "a" i
    else if (parts[2] != "") call = "integer_array(a" i ", " parts[2] ")"
    else call = (parts[1] == "i" ? "read_integer" : "written_integer") "(a" i ")"
    passed = passed (i > 1 ? ", " : "") call
  }
  if (library == "lapack")
    for (i = 1; i <= count; i++)
      if (arguments[i] == "c") { inner = inner ", size_t"; passed = passed ", 1" }

  type = result_type(name, kind)
  prefix = "ozr_" library (narrow ? "_lp64_" : "_")
  print (kind == "integer" ? "int64_t" : type) " " name "_(" inner ");"
  call = name "_(" passed ")"
  if (kind == "complex") {
    outer = type "* result, " outer
    call = "*result = " call
    type = "void"
  } else if (type != "void") call = "return " call
  print "OZR_API " type " " prefix name "(" outer ") { " call "; }"
  if (threaded) print "OZR_API decltype(" prefix name ") " prefix "x" name " __attribute__((alias(\"" prefix name "\")));"
}

BEGIN {
  print "// Made by routines.awk from a list of routines."
  print "#include \"" (narrow ? "platform/core/narrow_integers.h" : "include/ozr/types.h") "\""
  print "#include <cstddef>\n\nextern \"C\" {"
}

/^[^#]/ {
  open = index($0, "("); close_ = index($0, ")")
  delete names; delete list; delete arguments
  split(substr($0, 1, open - 1), names, " ")
  count = split(substr($0, open + 1, close_ - open - 1), arguments, " ")
  kind = substr($0, close_ + 1); gsub(/ /, "", kind)
  total = spell(names, list)
  for (n = 1; n <= total; n++) {
    threaded = sub(/^\+/, "", list[n])
    define(list[n], threaded, count, arguments, kind)
  }
}

END { print "}" }
