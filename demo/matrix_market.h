// Reads square matrices in the coordinate form of Matrix Market.
#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>
#include <fstream>
#include <numeric>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

// Compressed rows from 0. Unless it is general, only the upper triangle is held.
struct sparse_matrix {
  enum class symmetry { general, symmetric, hermitian };

  std::int64_t n = 0;
  symmetry kind = symmetry::general;
  bool is_complex = false;
  // Row i holds the entries from row_start[i] up to, but without, row_start[i + 1]. The leading 0
  // lets a builder append just the end of each row.
  std::vector<std::int64_t> row_start{0}, col_index;
  std::vector<std::complex<double>> values;
};

inline sparse_matrix read_matrix_market(const std::string& path) {
  std::int64_t line_number = 0;
  // Reads line_number by reference, so a complaint names the line read last.
  const auto expect = [&](bool holds, const char* complaint) {
    if (!holds) throw std::runtime_error(path + ", line " + std::to_string(line_number) + ": " + complaint);
  };
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path + " can't be read");
  std::string line, banner, object, format, field, symmetry;
  const auto next_line = [&] {
    // At the end of the file getline may leave the old text in place. Clearing it first makes an
    // empty line mean that nothing is left, which the checks below rely on.
    line.clear();
    ++line_number;
    return static_cast<bool>(std::getline(file, line));
  };
  next_line();
  std::ranges::transform(line, line.begin(), [](unsigned char letter) { return std::tolower(letter); });
  std::istringstream(line) >> banner >> object >> format >> field >> symmetry;
  expect(banner == "%%matrixmarket" && format == "coordinate",
         "this is no Matrix Market file in coordinate form");
  expect(symmetry == "general" || symmetry == "symmetric" || symmetry == "hermitian",
         "the symmetry is unknown");

  sparse_matrix matrix;
  matrix.is_complex = field == "complex";
  if (symmetry == "symmetric") matrix.kind = sparse_matrix::symmetry::symmetric;
  if (symmetry == "hermitian") matrix.kind = sparse_matrix::symmetry::hermitian;
  // Stops at the next line that is neither blank nor a comment, or at the end of the file with an
  // empty line.
  const auto next_numbers = [&] {
    while (next_line() && (line.find_first_not_of(" \t\r") == line.npos || line[0] == '%')) {
    }
  };
  next_numbers();
  std::int64_t columns = 0, count = 0;
  std::istringstream sizes(line);
  sizes >> matrix.n >> columns >> count;
  expect(matrix.n > 0 && columns == matrix.n, "the matrix isn't square");
  expect(static_cast<bool>(sizes), "the number of entries is missing");

  struct entry {
    std::int64_t row, column;
    std::complex<double> value;
  };
  std::vector<entry> entries;
  for (; count > 0; --count) {
    std::int64_t i = 0, j = 0;
    // Entries of a pattern have no value in the file and count as 1.
    double re = 1, im = 0;
    next_numbers();
    expect(!line.empty(), "entries are missing");
    for (char& letter : line)
      if (letter == 'D' || letter == 'd') letter = 'e';  // as Fortran writes exponents
    std::istringstream numbers(line);
    numbers >> i >> j;
    if (field != "pattern") numbers >> re;
    if (matrix.is_complex) numbers >> im;
    // Besides the range of the indices, this checks that nothing but white space follows the
    // numbers. A second value in a file that isn't complex is thus an error.
    expect(numbers && (numbers >> std::ws).eof() && std::min(i, j) >= 1 && std::max(i, j) <= matrix.n,
           "this is no entry of the matrix");
    // Moves entries below the diagonal to their mirrored place above it. In a hermitian file,
    // entry (3, 1) with 2 + 5i becomes (1, 3) with 2 - 5i, held as row 0, column 2.
    if (symmetry != "general" && i > j) {
      std::swap(i, j);
      if (symmetry == "hermitian") im = -im;
    }
    entries.push_back({i - 1, j - 1, {re, im}});
  }
  next_numbers();
  expect(line.empty(), "there are more entries than announced");
  std::ranges::stable_sort(entries, {}, &entry::row);
  // Entries of a row are counted one place further on, so that the running sum gives the starts.
  // Rows of 2, 0 and 1 entries give 0, 2, 0, 1, and then 0, 2, 2, 3.
  matrix.row_start.assign(matrix.n + 1, 0);
  for (const entry& e : entries) {
    ++matrix.row_start[e.row + 1];
    matrix.col_index.push_back(e.column);
    matrix.values.push_back(e.value);
  }
  std::partial_sum(matrix.row_start.begin(), matrix.row_start.end(), matrix.row_start.begin());
  return matrix;
}
