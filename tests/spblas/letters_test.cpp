// What letters mean that no table names, and the routines that take theirs from their names.
#include <gtest/gtest.h>

#include "tests/spblas/storages.h"

namespace {

using namespace ozr::test;
using element = std::complex<double>;
using integer = std::int64_t;

// Checks how routines read lower-case and unknown letters, and that the simple routines agree with
// the general ones. For the first, two calls on the same storage, one with the odd letters and one
// with the letters they stand for, have to give equal numbers. The tables list such pairs for
// products and for solves, because the rules differ between formats. For the second, gemv, symv
// and trsv are compared with mv and sv given matching letters.
constexpr integer m = 12;

struct call_letters {
  letters how;
  char trans;
};
struct synonym {
  call_letters given, means;
};

// Reads the first four characters as type, triangle, diagonal and base, so the string needs at
// least four.
constexpr letters spell(const char* descr) { return {descr[0], descr[1], descr[2], descr[3]}; }

// y := alpha op(A) x + beta y, or a solve
template <class Storage>
std::vector<element> result_of(const Storage& a, const call_letters& said, bool solves) {
  const auto size = blocks<Storage, integer>;
  const auto x = whole_numbers<element>(m, 1);
  auto y = whole_numbers<element>(m, 2);
  // A beta other than 0 and 1 makes the old y count in a product, so a wrong scaling shows too.
  const element alpha(2, 1), beta(0, 1);
  if (solves)
    apply(Storage::sv, a, std::tuple(said.trans, size(m)), alpha, said.how, x.data(), y.data());
  else
    apply(Storage::mv, a, std::tuple(said.trans, size(m), size(m)), alpha, said.how, x.data(), beta,
          y.data());
  return y;
}

template <template <class, class> class Format>
void check_synonyms(bool solves, std::initializer_list<synonym> synonyms) {
  using storage = Format<element, integer>;
  const auto from = random_entries<element>(m, m, 3, true);
  for (const auto& [given, means] : synonyms) {
    // Built from the letters in means for both calls, so that only the letters passed to the
    // routine differ.
    const storage a(from, m, m, means.how);
    EXPECT_EQ(result_of(a, given, solves), result_of(a, means, solves))
        << given.how.type << given.how.triangle << given.how.diagonal << given.how.base << " with "
        << given.trans;
  }
}

TEST(Letters, OfProducts) {
  // An unknown triangle reads as U, an unknown diagonal as U, an unknown base as F and an unknown
  // operation as C.
  const std::initializer_list<synonym> common = {
      {{spell("tlnf"), 'n'}, {spell("TLNF"), 'N'}}, {{spell("huuc"), 't'}, {spell("HUUC"), 'T'}},
      {{spell("T*NF"), 'N'}, {spell("TUNF"), 'N'}}, {{spell("TL*F"), 'N'}, {spell("TLUF"), 'N'}},
      {{spell("TLN*"), 'N'}, {spell("TLNF"), 'N'}}, {{spell("GLNF"), '*'}, {spell("GLNF"), 'C'}},
      {{spell("TLNF"), '*'}, {spell("TLNF"), 'C'}}};
  check_synonyms<csr>(false, common);
  check_synonyms<csc>(false, common);
  check_synonyms<coo>(false, common);
  check_synonyms<dia>(false, common);
  // In BSR an unknown type reads as S, with L and N even where U and U are given. For type T an
  // unknown triangle is L and an unknown diagonal N. An unknown operation is T for type G but N
  // for type H, and for type T even C means T.
  check_synonyms<bsr>(false, {{{spell("tunc"), 'n'}, {spell("TUNC"), 'N'}},
                              {{spell("*UUF"), 'C'}, {spell("SLNF"), 'C'}},
                              {{spell("T*NF"), 'N'}, {spell("TLNF"), 'N'}},
                              {{spell("TL*F"), 'N'}, {spell("TLNF"), 'N'}},
                              {{spell("GLNF"), '*'}, {spell("GLNF"), 'T'}},
                              {{spell("HLNF"), '*'}, {spell("HLNF"), 'N'}},
                              {{spell("TLNF"), 'C'}, {spell("TLNF"), 'T'}}});
  // Skyline takes G as a unit diagonal, so the product is just alpha x + beta y. H with C acts as
  // S with N, and A ignores the diagonal and base letters. For type T an unknown triangle is U, an
  // unknown diagonal N and an unknown operation T.
  check_synonyms<skyline>(false, {{{spell("tunf"), 'n'}, {spell("TUNF"), 'N'}},
                                  {{spell("G*NF"), 'N'}, {spell("DLUF"), 'N'}},
                                  {{spell("HLNF"), 'C'}, {spell("SLNF"), 'N'}},
                                  {{spell("T*NF"), 'N'}, {spell("TUNF"), 'N'}},
                                  {{spell("TL*F"), '*'}, {spell("TLNF"), 'T'}},
                                  {{spell("ALUC"), 'N'}, {spell("ALNF"), 'N'}}});
}

TEST(Letters, OfSolves) {
  // A solve takes G or an unknown type as D, so it uses the diagonal alone. An unknown triangle,
  // diagonal or operation reads as in the products: U, U and C.
  const std::initializer_list<synonym> common = {
      {{spell("tlnf"), 'n'}, {spell("TLNF"), 'N'}}, {{spell("GLNF"), 'N'}, {spell("DLNF"), 'N'}},
      {{spell("*LNC"), 'C'}, {spell("DLNC"), 'C'}}, {{spell("T*NF"), 'N'}, {spell("TUNF"), 'N'}},
      {{spell("TL*F"), 'N'}, {spell("TLUF"), 'N'}}, {{spell("TLNF"), '*'}, {spell("TLNF"), 'C'}}};
  check_synonyms<csr>(true, common);
  check_synonyms<csc>(true, common);
  check_synonyms<coo>(true, common);
  check_synonyms<dia>(true, common);
  // BSR and skyline solve G as a triangle, and both C and an unknown operation mean T. Fallbacks
  // can differ from those of products: BSR reads an unknown triangle as U here, but as L there.
  const std::initializer_list<synonym> by_triangle = {
      {{spell("tlnf"), 'n'}, {spell("TLNF"), 'N'}}, {{spell("GLNF"), 'N'}, {spell("TLNF"), 'N'}},
      {{spell("T*NF"), 'N'}, {spell("TUNF"), 'N'}}, {{spell("TL*F"), 'N'}, {spell("TLUF"), 'N'}},
      {{spell("TLNF"), 'C'}, {spell("TLNF"), 'T'}}, {{spell("TLNF"), '*'}, {spell("TLNF"), 'T'}}};
  check_synonyms<bsr>(true, by_triangle);
  check_synonyms<skyline>(true, by_triangle);
}

// Where no letter names the type, CSR products leave the output alone, even what beta would clear. The others
// apply beta; only COO tells vectors from matrices.
TEST(Letters, WithoutAKnownType) {
  const auto from = random_entries<element>(m, m, 3);
  const letters how = spell("*LNF");
  const element alpha = 1, beta = 0;
  const auto output_of = [&]<class Storage>(const Storage& a, bool of_matrix) {
    // The 5 tells the outcomes apart: it stays if the routine returns early and becomes 0 if beta
    // is applied.
    std::vector<element> x(m, 1), y(m, 5);
    if (of_matrix)
      apply(Storage::mm, a, std::tuple('N', m, integer(1), m), alpha, how, x.data(), m, beta, y.data(), m);
    else
      apply(Storage::mv, a, std::tuple('N', m, m), alpha, how, x.data(), beta, y.data());
    return y;
  };
  const std::vector<element> untouched(m, 5), cleared(m);
  for (const bool of_matrix : {false, true}) {
    EXPECT_EQ(output_of(csr<element, integer>(from, m, m, how), of_matrix), untouched);
    EXPECT_EQ(output_of(csc<element, integer>(from, m, m, how), of_matrix), untouched);
    EXPECT_EQ(output_of(coo<element, integer>(from, m, m, how), of_matrix), of_matrix ? untouched : cleared);
    EXPECT_EQ(output_of(dia<element, integer>(from, m, m, how), of_matrix), cleared);
  }
}

template <template <class, class> class Format>
void check_simple() {
  for_all_kinds([]<class T, class I>() {
    using storage = Format<T, I>;
    const auto from = random_entries<T>(m, m, 4, true);
    const auto size = blocks<storage, I>;
    const auto x = whole_numbers<T>(m, 5);
    const T one = 1, zero = 0;
    for (const char base : {'F', 'C'}) {
      const storage a(from, m, m, {'G', 'L', 'N', base});
      // Starting from NaN shows whether the first call overwrites the old contents or adds to
      // them.
      std::vector<T> y(m, not_a_number<T>()), expected = y;
      // The letter is the operation for gemv and trsv but the triangle for symv, so each routine
      // also meets letters that it does not know.
      for (const char letter : {'N', 'T', 'C', 'L', 'U', '*'}) {
        SCOPED_TRACE(testing::Message() << letter << ", base " << base);
        // For BSR, gemv has to treat each letter but N as T; in the other formats mv gets the same
        // letter.
        const bool no_conjugate = std::is_same_v<storage, bsr<T, I>>;
        // The routines ending in 0 go with zero-based storage, so base picks both the arrays and
        // the routine.
        apply_simple(base == 'F' ? storage::gemv : storage::gemv0, a, std::tuple(letter, size(m)), x.data(),
                     y.data());
        apply(storage::mv, a, std::tuple(no_conjugate && letter != 'N' ? 'T' : letter, size(m), size(m)), one,
              {'G', 'L', 'N', base}, x.data(), zero, expected.data());
        EXPECT_EQ(y, expected) << "gemv";
        apply_simple(base == 'F' ? storage::symv : storage::symv0, a, std::tuple(letter, size(m)), x.data(),
                     y.data());
        apply(storage::mv, a, std::tuple('N', size(m), size(m)), one, {'S', letter, 'N', base}, x.data(),
              zero, expected.data());
        EXPECT_EQ(y, expected) << "symv";
        for (const char diagonal : {'N', 'U'}) {
          // The triangle stays L throughout, and the letter is the operation again.
          apply_simple(base == 'F' ? storage::trsv : storage::trsv0, a,
                       std::tuple('L', letter, diagonal, size(m)), x.data(), y.data());
          apply(storage::sv, a, std::tuple(letter, size(m)), one, {'T', 'L', diagonal, base}, x.data(),
                expected.data());
          EXPECT_EQ(y, expected) << "trsv";
        }
      }
    }
  });
}

TEST(SimpleRoutines, AgreeWithTheOthers) {
  check_simple<csr>();
  check_simple<coo>();
  check_simple<dia>();
  check_simple<bsr>();
}

}  // namespace
