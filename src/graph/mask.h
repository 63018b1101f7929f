// Masks of products with a sparse vector.
#pragma once

#include "common/share.h"
#include "src/graph/hash_table.h"
#include "src/graph/records.h"

namespace ozr::graph {

// A place is admitted when it is listed with a value other than 0; a complemented mask admits the others.
class vector_mask {
 public:
  vector_mask(const vector& from, bool complement) : from_(from), complement_(complement) {}

  // Masks that list every place are read by position, dense ones among them.
  bool is_full() const { return from_.entries == from_.length; }
  std::int64_t length() const { return from_.length; }
  std::int64_t entries() const { return from_.entries; }
  bool complement() const { return complement_; }
  // From the first to the last listed row.
  range rows() const;

  // Marks the listed rows in an empty table.
  void seed(const hash_table& table) const;
  // Turns the values of refused rows into marks.
  void filter(const hash_table& table) const;

 private:
  const vector& from_;
  bool complement_;
};

}  // namespace ozr::graph
