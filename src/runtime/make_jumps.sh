#!/bin/sh
# Makes the assembler source through which the layer reaches the core and the scheduler, neither of which it links.
#
#   make_jumps.sh EXPORTS CORE_LIBRARY SCHEDULER_LIBRARY OUTPUT
#
# Every function NAME of the core gets one jump through a slot. The slot first leads to the binder, which looks the
# function up and stores its address. The jump has two labels: the hidden core_NAME, by which the layer's own sources
# call it, and the exported NAME, which forwards the caller. NAME is weak: a driver of that name takes its place.
# Aliases of the export list are jumps to their target. Functions of the scheduler have hidden names only, and so have
# the core's kernels for sparse matrices, whose routines all stand in the layer, and its services for the layer alone,
# ozr_core_*.
set -eu
exports=$1 core=$2 scheduler=$3 output=$4

functions() { nm -D --defined-only "$1" | awk -v prefix="$2" '$2 ~ /[TW]/ && index($3, prefix) == 1 { print $3 }' | LC_ALL=C sort -u; }

{
  functions "$core" "ozr_" | sed 's/^/core /'
  functions "$core" "__ozr_" | sed 's/^/core /'
  functions "$scheduler" "wvt_" | sed 's/^/scheduler /'
  # A merge of two branches may leave a line twice.
  awk '$2 == "alias" && !seen[$1]++ { print $2, $1, $3 }' "$exports" | LC_ALL=C sort -k2,2
} | awk '
  function jump(library, name,    number, mark) {
    number = count[library]++
    mark = ".L" library number
    printf "\tjmp *%s_slot(%%rip)\n", mark
    slots[library] = slots[library] mark "_slot: .quad " mark "_lazy\n"
    lazy[library] = lazy[library] mark "_lazy:\n\tpushq $" number "\n\tjmp .L" library "_bind\n"
    names[library] = names[library] "\t.quad " mark "_name\n"
    texts[library] = texts[library] mark "_name: .string \"" name "\"\n"
  }
  BEGIN { print "\t.text" }
  function is_kernel(name) { return name ~ /^ozr_core_/ || name ~ /^ozr_sparse_._.*_rows_i[48]$/ || (name ~ /^ozr_spblas_/ && name !~ /_ozr_/) }
  $1 == "core" {
    if (!is_kernel($2)) printf "\t.weak %s\n\t.type %s, @function\n%s:\n", $2, $2, $2
    printf "\t.globl core_%s\n\t.hidden core_%s\ncore_%s:\n", $2, $2, $2
    jump("core", $2)
  }
  $1 == "scheduler" {
    printf "\t.globl %s\n\t.hidden %s\n%s:\n", $2, $2, $2
    jump("scheduler", $2)
  }
  $1 == "alias" {
    printf "\t.weak %s\n\t.type %s, @function\n%s:\n\tjmp %s\n", $2, $2, $2, $3
  }
  END {
    for (library in count) {
      printf "%s.L%s_bind:\n\tleaq ozr_late_%s(%%rip), %%r11\n\tjmp ozr_late_binder\n", lazy[library], library, library
      printf "\t.data\n\t.balign 8\n.L%s_slots:\n%s", library, slots[library]
      printf "\t.section .data.rel.ro,\"aw\"\n\t.balign 8\n"
      printf ".L%s_names:\n%s", library, names[library]
      printf "\t.globl ozr_late_%s\n\t.hidden ozr_late_%s\n", library, library
      printf "ozr_late_%s: .quad %d, .L%s_names, .L%s_found, .L%s_slots\n", library, count[library], library, library, library
      printf "\t.bss\n\t.balign 8\n.L%s_found: .zero %d\n", library, 8 * count[library]
      printf "\t.section .rodata\n%s\t.text\n", texts[library]
    }
    print "\t.section .note.GNU-stack,\"\",@progbits"
  }' > "$output.new"

# An unchanged file keeps its time, so that a new build of the core doesn't relink the layer for nothing.
if cmp -s "$output.new" "$output"; then rm "$output.new"; else mv "$output.new" "$output"; fi
