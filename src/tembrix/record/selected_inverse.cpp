// The entries of Z = A^-1 on the pattern of the factor, of which the record keeps the diagonal blocks.
//
// A supernode's columns of Z solve A Z = I. The forward step of that solve leaves something in the rows R
// below the supernode only; all that later supernodes make of it is the product with Z(R, R), which lies on
// the pattern and is known when supernodes go from the last to the first. The backward step then gives the
// diagonal block. An unsymmetric matrix needs the same for its transpose.
//
// While the Schur block isn't factorised, A is the matrix without it, and its blocks are zero.
#include "src/tembrix/record/selected_inverse.h"

#include <algorithm>
#include <numeric>

#include "common/tembrix/preparation_steps.h"
#include "src/tembrix/record/panels.h"
#include "src/tembrix/supernode_worker.h"

namespace ozr::tembrix {
namespace {

template <class T, class Int>
class selected_inverse {
 public:
  explicit selected_inverse(const pds_factor_record<Int>& record)
      : record_(record),
        panels_(record),
        shape_(panels_.shape()),
        form_(form_of(record)),
        last_(record.schur_completion ? shape_.supernodes : schur_supernodes(record).first - 1),
        sides_(form_.kind == factor_kind::lu ? 2 : 1),
        side_length_(shape_.lower_offset(last_ + 1)),
        most_(panel_bounds::of(shape_)),
        inverse_(sides_ * side_length_),
        given_(most_.height * most_.width),
        gathered_(most_.height * most_.width),
        rows_(most_.height),
        places_(shape_.order()),
        own_numbers_(most_.height) {}

  int run() {
    if (!inverse_ || !given_ || !gathered_ || !rows_ || !places_ || !own_numbers_)
      return step_status::no_memory;
    std::iota(own_numbers_.begin(), own_numbers_.end(), 1);
    T* const blocks = static_cast<T*>(record_.inverse_values);
    std::fill(blocks + record_.inverse_offsets[last_], blocks + record_.inverse_offsets[shape_.supernodes],
              T(0));
    for (std::int64_t s = last_; s >= 1; --s) {
      if (const int status = panels_.read({s, s})) return status;
      const panel<const T, Int> p = panels_.panel(s).read_only();
      for (int side = 0; side < sides_; ++side) solve(p, side, columns_of(s, side));
      for (std::int64_t j = 0; j < p.width; ++j)
        std::copy_n(columns_of(s, 0).column(j), p.width,
                    blocks + record_.inverse_offsets[s - 1] + j * p.width);
    }
    return 0;
  }

 private:
  // A supernode's columns of Z (side 0) or of its transpose, on the rows of its panel.
  vectors<T> columns_of(std::int64_t s, int side) const {
    const panel_shape<Int> p = shape_.shape(s);
    return {inverse_.data() + side % sides_ * side_length_ + shape_.lower_offset(s), p.height, p.width};
  }

  void solve(const panel<const T, Int>& p, int side, vectors<T> z) const {
    // The panel as if no other rows existed.
    panel<const T, Int> alone = p;
    static_cast<panel_shape<Int>&>(alone) = {1,        p.width, 0, p.width, p.height, own_numbers_.data(),
                                             p.height, {}};
    std::fill_n(z.values, p.height * p.width, T(0));
    for (std::int64_t j = 0; j < p.width; ++j) z.column(j)[j] = 1;
    forward_step(alone, form_, side == 1, z, gathered_.data());
    diagonal_step(alone, form_, z);
    multiply_rows_below(p, side, z.from_row(p.width));
    backward_step(alone, form_, side == 1, z, gathered_.data());
  }

  // y = Z(R, R) y. The rows C of R that are columns of one later supernode, and the rows B behind them, give
  //
  //   y(C, B) += Z((C, B), C) x(C)      y(C) += Z(C, B) x(B)
  void multiply_rows_below(const panel_shape<Int>& p, int side, vectors<T> y) const {
    const vectors<T> x{given_.data(), p.below(), y.count};
    for (std::int64_t j = 0; j < y.count; ++j) {
      std::copy_n(y.column(j), p.below(), x.column(j));
      std::fill_n(y.column(j), p.below(), T(0));
    }
    p.for_each_row_below([&](std::int64_t place, std::int64_t row) { rows_[place] = row; });
    for (std::int64_t first = 0, entry = p.blocks; entry < p.listed;) {
      const std::int64_t later = record_.column_supernode[p.row_list[entry] - 1];
      if (later > last_) break;
      const panel_shape<Int> above = shape_.shape(later);
      above.for_each_row(0, above.listed,
                         [&](std::int64_t place, std::int64_t row) { places_[row] = place; });
      std::int64_t end = first;
      for (; entry < p.listed && p.row_list[entry] < above.first_block + above.blocks; ++entry)
        end += p.rows.size(p.row_list[entry]);

      const auto gather = [&](int from_side, std::int64_t first_row) {
        const vectors<T> from = columns_of(later, from_side);
        T* to = gathered_.data();
        for (std::int64_t j = first; j < end; ++j) {
          for (std::int64_t i = first_row; i < p.below(); ++i)
            *to++ = from.column(places_[rows_[j]])[places_[rows_[i]]];
        }
        return p.below() - first_row;
      };
      std::int64_t height = gather(side, first);
      core::gemm(transpose::no, transpose::no, height, y.count, end - first, T(1), gathered_.data(), height,
                 x.values + first, x.ld, T(1), y.values + first, y.ld);
      if ((height = gather(side + 1, end)) > 0) {
        core::gemm(transpose::yes, transpose::no, end - first, y.count, height, T(1), gathered_.data(),
                   height, x.values + end, x.ld, T(1), y.values + first, y.ld);
      }
      first = end;
    }
  }

  const pds_factor_record<Int>& record_;
  record_panels<T, Int> panels_;
  const factor_shape<Int>& shape_;
  const factor_form form_;
  const std::int64_t last_;  // supernode that is factorised
  const int sides_;
  const std::int64_t side_length_;
  const panel_bounds most_;
  const workspace<T> inverse_, given_, gathered_;
  const workspace<std::int64_t> rows_;    // R
  const workspace<std::int64_t> places_;  // of the rows of a later supernode in its panel
  const workspace<Int> own_numbers_;      // 1, 2, 3, ...
};

}  // namespace

template <class T, class Int>
std::int32_t invert_diagonal_blocks(const pds_factor_record<Int>& record) {
  return selected_inverse<T, Int>(record).run();
}

#define OZR_INSTANTIATE(b, field, Int, T) \
  template std::int32_t invert_diagonal_blocks<T>(const pds_factor_record<Int>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
