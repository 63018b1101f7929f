/*
 * Checks discrete Fourier transforms against the same transforms written out as plain sums in long
 * double. Most tests create a descriptor, change its scales or placement, commit it, compute and
 * compare within a tolerance that depends on the length. Settings have to be in place before the
 * commit, which derives the nodes' fields and plans from them; a computation before it is refused.
 * Some tests then alter the committed plan to force a certain path or a shortage of memory. The
 * last ones check the table of thread services and the records that hand out memory.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <complex>
#include <numbers>
#include <vector>

#include "common/core/dft_records.h"
#include "ozr/dft.h"
#include "src/dft/memory.h"
#include "tests/support/failures.h"
#include "tests/support/numbers.h"

using ozr::dft_dimension;
using ozr::dft_four_step_plan;
using ozr::dft_node;
using complex = std::complex<double>;
using single_complex = std::complex<float>;

// Each use declares a pair: one transform in place and one from constant input to a separate
// result. The handle is the address of the node pointer, not the node itself.
#define DECLARE_COMPUTE(name)                                                \
  std::int32_t ozr_dft_compute_##name##_par(dft_node* const*, void*, void*); \
  std::int32_t ozr_dft_compute_##name##_out_par(dft_node* const*, const void*, void*, void*);
extern "C" {
// These names have C linkage, so the linker does not compare parameter types. A declaration here
// that differs from its definition would still link and then pass wrong arguments.
std::int32_t ozr_dft_create_node(dft_node**, std::int32_t, std::int32_t, std::int32_t, const dft_dimension*,
                                 void*);
std::int32_t ozr_dft_commit_node_s_c2c_1d_omp(dft_node*);
std::int32_t ozr_dft_commit_node_d_c2c_1d_omp(dft_node*);
std::int32_t ozr_dft_commit_node_d_c2c_md_omp(dft_node*);
std::int32_t ozr_dft_commit_node_d_r2c_md_omp(dft_node*);
void** ozr_dft_bless_node_thr(dft_node*);
DECLARE_COMPUTE(forward_c)
DECLARE_COMPUTE(forward_z)
DECLARE_COMPUTE(forward_d)
DECLARE_COMPUTE(backward_c)
DECLARE_COMPUTE(backward_z)
DECLARE_COMPUTE(backward_d)
}

namespace {

using namespace ozr::test;

constexpr std::int32_t single_precision = 35, double_precision = 36, out_of_place = 44;

// A descriptor of dense data, the first dimension closest together.
class Descriptor {
 public:
  Descriptor(std::int32_t precision, std::int32_t domain, const std::vector<std::int64_t>& lengths) {
    std::int64_t data_step = 1, result_step = 1;
    for (const std::int64_t n : lengths) {
      // The dimension is added before the steps grow, so a size of 1 below means the first
      // dimension. Real lengths {6, 5} get data steps 1 and 6 but result steps 1 and 4, since only
      // 6 / 2 + 1 = 4 elements of each line are stored.
      dimensions_.push_back({n, {data_step, result_step}, {}});
      data_step *= n;
      result_step *= domain == OZR_DFT_REAL && dimensions_.size() == 1 ? n / 2 + 1 : n;
    }
    // A constructor cannot use the ASSERT macros, which return from the function, so a failure
    // here is recorded and the test goes on.
    EXPECT_EQ(ozr_dft_create_node(&root_, precision, domain, static_cast<std::int32_t>(lengths.size()),
                                  dimensions_.data(), nullptr),
              0);
  }
  ~Descriptor() { ozr_dft_free_descriptor(reinterpret_cast<ozr_dft_descriptor**>(&root_)); }
  // The destructor frees the node, so a copy would free it twice.
  Descriptor(const Descriptor&) = delete;

  dft_node* operator->() { return root_; }
  dft_node* root() { return root_; }
  dft_node* const* handle() { return &root_; }

 private:
  std::vector<dft_dimension> dimensions_;
  dft_node* root_ = nullptr;
};

TEST(FftCommit, NodesDescribeTheirDimensions) {
  Descriptor cube(double_precision, OZR_DFT_COMPLEX, {8, 4, 4});
  cube->whole_forward_scale = 0.5;
  cube->whole_backward_scale = 0.25;
  // This is set on the first node only; the loop below expects the commit to carry it to every
  // node.
  cube->settings_200[1] = 77;
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_md_omp(cube.root()), 0);
  const struct {
    std::int64_t length, half_length, elements, half_elements, log2;
    double forward_scale, backward_scale;
  } expected[] = {{8, 5, 128, 80, 3, 1, 1}, {4, 4, 32, 20, 2, 0.5, 0.25}, {4, 4, 128, 80, 2, 1, 1}};
  const dft_node *node = cube.root(), *previous = nullptr;
  for (std::int64_t k = 0; k < 3; ++k, previous = node, node = node->next) {
    ASSERT_NE(node, nullptr);
    EXPECT_EQ(node->previous, previous);
    EXPECT_EQ(node->index, k);
    EXPECT_EQ(node->committed_rank, 3);
    EXPECT_EQ(node->length, expected[k].length);
    EXPECT_EQ(node->half_length, expected[k].half_length);
    EXPECT_EQ(node->elements, expected[k].elements);
    EXPECT_EQ(node->half_elements, expected[k].half_elements);
    EXPECT_EQ(node->length_log2, expected[k].log2);
    EXPECT_EQ(node->no_power_of_two, 0);
    EXPECT_EQ(node->longest, 8);
    EXPECT_EQ(node->forward_scale, expected[k].forward_scale);
    EXPECT_EQ(node->backward_scale_single, expected[k].backward_scale);
    EXPECT_EQ(node->settings_200[1], 77);
  }
  EXPECT_EQ(node, nullptr);
  EXPECT_EQ(ozr_dft_commit_node_d_c2c_md_omp(cube.root()), OZR_DFT_COMMITTED_BEFORE);
}

// The whole scale goes to a single node, or it would be applied once per dimension. Lines of
// length 1 have no work and are passed over: {3, 1, 2} scales in its last node. On a tie the first
// node wins, and it also scales when all lengths are 1.
TEST(FftCommit, TheShortestLineWithWorkScales) {
  const struct {
    std::vector<std::int64_t> lengths;
    int scaling;
  } examples[] = {{{1, 6, 3}, 2}, {{1, 1}, 0}, {{4, 4}, 0}, {{3, 1, 2}, 2}};
  for (const auto& [lengths, scaling] : examples) {
    Descriptor descriptor(double_precision, OZR_DFT_COMPLEX, lengths);
    descriptor->whole_forward_scale = 0.5;
    ASSERT_EQ(ozr_dft_commit_node_d_c2c_md_omp(descriptor.root()), 0);
    for (const dft_node* node = descriptor.root(); node; node = node->next) {
      EXPECT_EQ(node->forward_scale, node->index == scaling ? 0.5 : 1) << node->index;
    }
  }
}

TEST(FftCommit, AFailureLeavesTheDescriptorUncommitted) {
  Descriptor empty(double_precision, OZR_DFT_COMPLEX, {0});
  EXPECT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(empty.root()), OZR_DFT_INVALID);
  EXPECT_EQ(empty->length_log2, -1);
  std::vector<complex> data(4);
  // The data are present, so the refusal comes from the missing commit and not from a null
  // pointer.
  EXPECT_EQ(ozr_dft_compute_forward_z_par(empty.handle(), data.data(), nullptr), OZR_DFT_NOT_COMMITTED);
}

// The transform written out as a sum over all elements, more exact than the one under test.
std::vector<complex> sums(const std::vector<complex>& data, const std::vector<std::int64_t>& lengths,
                          int direction) {
  const std::int64_t elements = data.size();
  // One table of roots serves all dimensions, at steps of 1 / elements of a turn. A direction of 1
  // turns clockwise, as the forward transform does, and -1 the other way. No scale is applied.
  std::vector<std::complex<long double>> roots;
  for (std::int64_t k = 0; k < elements; ++k)
    roots.push_back(std::polar(1.0L, -2 * std::numbers::pi_v<long double> * direction * k / elements));
  std::vector<complex> result(data.size());
  for (std::int64_t j = 0; j < elements; ++j) {
    std::complex<long double> sum = 0;
    for (std::int64_t k = 0; k < elements; ++k) {
      std::int64_t turns = 0, j_rest = j, k_rest = k;
      for (const std::int64_t n : lengths) {
        // The index is taken apart with the first dimension running fastest, and each fraction of
        // a turn is brought to the common denominator. For lengths {6, 5}, j = 7 is (1, 1) and k =
        // 8 is (2, 1): 2/6 + 1/5 gives 10 + 6 = 16 steps of 1/30.
        turns += j_rest % n * (k_rest % n) % n * (elements / n);
        j_rest /= n;
        k_rest /= n;
      }
      // The dimensions together may exceed a full turn, so the index wraps around the table.
      sum += std::complex<long double>(data[k]) * roots[turns % elements];
    }
    result[j] = complex(sum);
  }
  return result;
}

TEST(FftCompute, ComplexDataOfAnyShapeGoForthAndBack) {
  // The lengths include 1, a power of two, primes such as 37 and 17, and products with larger
  // primes such as 91 = 7 * 13 and 66 = 2 * 3 * 11.
  for (const std::vector<std::int64_t>& lengths : std::vector<std::vector<std::int64_t>>{
           {1}, {8}, {60}, {91}, {37}, {6, 5}, {4, 3, 5}, {17, 2, 2}, {32, 66}}) {
    Descriptor descriptor(double_precision, OZR_DFT_COMPLEX, lengths);
    ASSERT_EQ(ozr_dft_commit_node_d_c2c_md_omp(descriptor.root()), 0);
    const std::int64_t n = descriptor->elements;
    SCOPED_TRACE(testing::Message() << n << " elements in " << lengths.size() << " dimensions");
    const auto data = random_numbers<complex>(n, 1);
    // The backward transform starts from the original data, not from the forward result, so an
    // error in one cannot cancel an error in the other.
    std::vector<complex> result(n), back = data;
    EXPECT_EQ(ozr_dft_compute_forward_z_out_par(descriptor.handle(), data.data(), result.data(), nullptr), 0);
    EXPECT_TRUE(close(result, sums(data, lengths, 1), tolerance<double>(n)));
    EXPECT_EQ(ozr_dft_compute_backward_z_par(descriptor.handle(), back.data(), nullptr), 0);
    EXPECT_TRUE(close(back, sums(data, lengths, -1), tolerance<double>(n)));
  }
}

TEST(FftCompute, RealDataHaveHalfATransform) {
  for (const std::vector<std::int64_t>& lengths :
       std::vector<std::vector<std::int64_t>>{{9}, {10}, {6, 5}, {5, 4, 3}}) {
    Descriptor descriptor(double_precision, OZR_DFT_REAL, lengths);
    ASSERT_EQ(ozr_dft_commit_node_d_r2c_md_omp(descriptor.root()), 0);
    const std::int64_t n = descriptor->elements, half = descriptor->half_length;
    SCOPED_TRACE(testing::Message() << n << " elements in " << lengths.size() << " dimensions");
    const auto data = random_numbers<double>(n, 1);
    const std::vector<complex> all = sums({data.begin(), data.end()}, lengths, 1);
    std::vector<complex> result(descriptor->half_elements), expected;
    for (std::int64_t i = 0; i < n; ++i) {
      // Only elements whose first index lies below the half length are stored, as the rest are
      // conjugates of these. For {6, 5} that keeps 4 of every 6, or 20 of 30.
      if (i % lengths[0] < half) expected.push_back(all[i]);
    }
    EXPECT_EQ(ozr_dft_compute_forward_d_out_par(descriptor.handle(), data.data(), result.data(), nullptr), 0);
    EXPECT_TRUE(close(result, expected, tolerance<double>(n)));
    std::vector<double> back(n);
    EXPECT_EQ(ozr_dft_compute_backward_d_out_par(descriptor.handle(), result.data(), back.data(), nullptr),
              0);
    // Neither direction scales by default, so going forth and back multiplies the data by n.
    for (double& element : back) element /= static_cast<double>(n);
    EXPECT_TRUE(close(back, data, tolerance<double>(n)));
    // The result was the input of the backward transform, and a transform out of place must leave
    // its input as it was.
    EXPECT_TRUE(close(result, expected, tolerance<double>(n)));
  }
}

TEST(FftCompute, MissingDataAreRefused) {
  Descriptor line(double_precision, OZR_DFT_COMPLEX, {4});
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(line.root()), 0);
  complex data[4] = {};
  // The last pointer is given in all three calls, so that only the missing input or result can be
  // the cause of the status.
  EXPECT_EQ(ozr_dft_compute_forward_z_par(line.handle(), nullptr, data), 3);
  EXPECT_EQ(ozr_dft_compute_forward_z_out_par(line.handle(), data, nullptr, data), 3);
  EXPECT_EQ(ozr_dft_compute_backward_z_out_par(line.handle(), nullptr, data, data), 3);
}

TEST(FftCompute, CallersTransformALineInPlace) {
  const auto data = random_numbers<float>(1000, 1);
  std::vector<float> line = data;
  // In place, 1000 real numbers turn into 501 complex ones, which take 1002 floats.
  line.resize(1002);
  ozr_dft_descriptor* descriptor = nullptr;
  ASSERT_EQ(ozr_dft_create_descriptor_s_1d(&descriptor, OZR_DFT_REAL, 1000), 0);
  // The refused call must not touch the line, because the same numbers are transformed below and
  // compared with the original data.
  EXPECT_EQ(ozr_dft_compute_forward(descriptor, line.data()), OZR_DFT_NOT_COMMITTED);
  EXPECT_EQ(ozr_dft_commit_descriptor(descriptor), 0);
  EXPECT_EQ(ozr_dft_compute_forward(descriptor, line.data()), 0);
  EXPECT_EQ(ozr_dft_compute_backward(descriptor, line.data()), 0);
  line.resize(1000);
  for (float& element : line) element /= 1000;
  EXPECT_TRUE(close(line, data, tolerance<float>(1000)));
  EXPECT_EQ(ozr_dft_free_descriptor(&descriptor), 0);
  EXPECT_EQ(descriptor, nullptr);
}

template <class R>
void expect_sums(std::int64_t n) {
  using T = std::complex<R>;
  SCOPED_TRACE(testing::Message() << n << " elements of " << 2 * sizeof(R) << " bytes");
  // The data come by value, so each transform in place works on a copy of its own. The result is
  // widened to double for the comparison with the sums.
  const auto transformed = [&](std::int32_t domain, auto compute, std::vector<T> data) {
    ozr_dft_descriptor* descriptor = nullptr;
    EXPECT_EQ((sizeof(R) == 4 ? ozr_dft_create_descriptor_s_1d : ozr_dft_create_descriptor_d_1d)(&descriptor,
                                                                                                 domain, n),
              0);
    EXPECT_EQ(ozr_dft_commit_descriptor(descriptor), 0);
    EXPECT_EQ(compute(descriptor, data.data()), 0);
    EXPECT_EQ(ozr_dft_free_descriptor(&descriptor), 0);
    return std::vector<complex>(data.begin(), data.end());
  };
  const double near = tolerance<T>(n, 2);
  const auto data = random_numbers<T>(n, 1);
  const std::vector<complex> exact(data.begin(), data.end());
  EXPECT_TRUE(close(transformed(OZR_DFT_COMPLEX, ozr_dft_compute_forward, data), sums(exact, {n}, 1), near));
  EXPECT_TRUE(
      close(transformed(OZR_DFT_COMPLEX, ozr_dft_compute_backward, data), sums(exact, {n}, -1), near));

  // Real data stand two by two in the complex elements that their transform takes.
  const std::int64_t half = n / 2 + 1;
  // Half of n, rounded down, plus one complex elements hold at least n real numbers. For n = 5
  // there is room for 6, and the last is left over.
  std::vector<T> pairs(half), results(half);
  std::vector<complex> real(n), mirrored(n);
  for (std::int64_t k = 0; k < n; ++k) {
    real[k] = data[k].real();
    reinterpret_cast<R*>(pairs.data())[k] = data[k].real();
  }
  std::vector<complex> expected = sums(real, {n}, 1);
  expected.resize(half);
  EXPECT_TRUE(close(transformed(OZR_DFT_REAL, ozr_dft_compute_forward, pairs), expected, near));

  for (std::int64_t k = 0; k < half; ++k) {
    // A spectrum of real data is its own conjugate at 0 and, for even n, at n / 2, so the
    // imaginary part must be zero there. These are the places where 2k is a multiple of n.
    results[k] = 2 * k % n == 0 ? data[k % n].real() : data[k];
    // The missing half is filled with conjugates to give the full sum its input: for n = 5,
    // element 1 also fills element 4. The remainder sends k = 0 to 0 instead of past the end.
    mirrored[(n - k) % n] = std::conj(complex(results[k]));
    mirrored[k % n] = results[k];
  }
  std::vector<complex> back = transformed(OZR_DFT_REAL, ozr_dft_compute_backward, results), numbers;
  // The backward result is n real numbers packed in pairs, so even positions are real parts and
  // odd ones imaginary parts.
  for (std::int64_t k = 0; k < n; ++k)
    numbers.push_back(k % 2 == 0 ? back[k / 2].real() : back[k / 2].imag());
  EXPECT_TRUE(close(numbers, sums(mirrored, {n}, -1), near));
}

TEST(FftCompute, LinesOfEveryLengthAreTheirSums) {
  // A sum costs n * n terms, over six million for 2520, so beyond 300 only a few lengths are
  // tried. They are 2^10, 2^9 * 3, 2 * 7 * 11 * 13 and 2^3 * 3^2 * 5 * 7.
  std::vector<std::int64_t> lengths = {1024, 1536, 2002, 2520};
  for (std::int64_t n = 1; n <= 300; ++n) lengths.push_back(n);
  for (const std::int64_t n : lengths) {
    expect_sums<float>(n);
    expect_sums<double>(n);
  }
}

// Long lines in four steps, on lengths that are short enough to check.
template <class T>
struct four_step_calls;
// The general template has no body, so a typed test with an element type that lacks a
// specialization does not compile.
template <>
struct four_step_calls<complex> {
  static constexpr std::int32_t precision = double_precision;
  static constexpr auto commit = ozr_dft_commit_node_d_c2c_1d_omp;
  // Names declared under one auto must have the same type. The transform out of place has one
  // parameter more and needs a line of its own.
  static constexpr auto forward = ozr_dft_compute_forward_z_par, backward = ozr_dft_compute_backward_z_par;
  static constexpr auto forward_out = ozr_dft_compute_forward_z_out_par;
};
template <>
struct four_step_calls<single_complex> {
  static constexpr std::int32_t precision = single_precision;
  static constexpr auto commit = ozr_dft_commit_node_s_c2c_1d_omp;
  static constexpr auto forward = ozr_dft_compute_forward_c_par, backward = ozr_dft_compute_backward_c_par;
  static constexpr auto forward_out = ozr_dft_compute_forward_c_out_par;
};

template <class T>
class FftFourSteps : public testing::Test {};
using ComplexTypes = testing::Types<single_complex, complex>;
TYPED_TEST_SUITE(FftFourSteps, ComplexTypes);

TYPED_TEST(FftFourSteps, EveryMeetingPlaceGivesTheTransform) {
  using calls = four_step_calls<TypeParam>;
  // With no bytes allowed for whole lines, even 72 elements get a four-step plan. The answer must
  // be in force before the commit, which makes the plan, and it lasts until the end of the test.
  const ozr_core::tuned_answer no_whole_lines("work bytes of whole lines", 0);
  for (const std::int64_t n : {20 * 23, 16 * 16, 8 * 9, 2 * 37}) {
    const auto data = random_numbers<TypeParam>(n, 1);
    const std::vector<complex> forward = sums({data.begin(), data.end()}, {n}, 1);
    const std::vector<complex> backward = sums({data.begin(), data.end()}, {n}, -1);
    for (const auto meet :
         {dft_four_step_plan::transposed, dft_four_step_plan::buffer, dft_four_step_plan::direct}) {
      for (const std::int32_t placement : {dft_node::in_place, out_of_place}) {
        SCOPED_TRACE(testing::Message() << n << " elements, meeting " << meet << ", placement " << placement);
        Descriptor line(calls::precision, OZR_DFT_COMPLEX, {n});
        line->placement = placement;
        line->whole_forward_scale = 0.5;
        ASSERT_EQ(calls::commit(line.root()), 0);
        ASSERT_NE(line->four_step, nullptr);
        // The choice made by the commit is replaced afterwards, since the plan does not exist
        // earlier. A fresh descriptor for each case keeps one choice from affecting the next.
        line->four_step->meet = meet;
        std::vector<TypeParam> result = data;
        if (placement == out_of_place) {
          // Elements that the transform fails to write stay not-a-number and cannot pass the
          // comparison.
          std::fill(result.begin(), result.end(), not_a_number<TypeParam>());
          EXPECT_EQ(calls::forward_out(line.handle(), data.data(), result.data(), nullptr), 0);
        } else {
          EXPECT_EQ(calls::forward(line.handle(), result.data(), nullptr), 0);
        }
        // This undoes the forward scale of 0.5. The backward scale was left alone, so that result
        // is compared as it is.
        for (TypeParam& element : result) element *= 2;
        const double near = tolerance<TypeParam>(n, 2);  // two transforms, one after another
        EXPECT_TRUE(close(std::vector<complex>(result.begin(), result.end()), forward, near));
        if (placement == out_of_place) continue;
        result = data;
        EXPECT_EQ(calls::backward(line.handle(), result.data(), nullptr), 0);
        EXPECT_TRUE(close(std::vector<complex>(result.begin(), result.end()), backward, near));
      }
    }
  }
}

TEST(FftFourSteps, ACallThatFindsTheBufferTakenBringsItsOwn) {
  const ozr_core::tuned_answer no_whole_lines("work bytes of whole lines", 0);
  Descriptor line(double_precision, OZR_DFT_COMPLEX, {60});
  ASSERT_EQ(ozr_dft_commit_node_d_c2c_1d_omp(line.root()), 0);
  const auto data = random_numbers<complex>(60, 1);
  const std::vector<complex> expected = sums(data, {60}, 1);
  const auto requests = [&] {
    std::vector<complex> result = data;
    // The watch starts after the copy of the data is made and counts the requests of the
    // computation.
    const ozr_core::allocation_watch memory;
    EXPECT_EQ(ozr_dft_compute_forward_z_par(line.handle(), result.data(), nullptr), 0);
    EXPECT_TRUE(close(result, expected, tolerance<double>(60)));
    return memory.requests();
  };
  const std::int64_t with_the_plans = requests();
  // This stands for another call that is using the plan's buffer.
  line->four_step->in_use = 1;
  // Exactly one request more means that the call brought a buffer of its own. The flag must stay
  // at 1 afterwards, because this call never took the shared buffer and must not release it.
  EXPECT_EQ(requests(), with_the_plans + 1);
  EXPECT_EQ(line->four_step->in_use, 1);

  line->four_step->in_use = 0;
  // Without the buffer the plan has to ask for memory. The pointer is saved and put back at the
  // end so that the plan is whole again when the descriptor is freed.
  void* const buffer = std::exchange(line->four_step->rows_buffer, nullptr);
  for_each_refused_allocation([&] {
    std::vector<complex> result = data;
    const std::int32_t status = ozr_dft_compute_forward_z_par(line.handle(), result.data(), nullptr);
    // A refused request may still end in success if the transform can do without that memory, but
    // then the result has to be right. The only other outcome allowed is the status for no memory.
    if (status == 0) {
      EXPECT_TRUE(close(result, expected, tolerance<double>(60)));
    } else {
      EXPECT_EQ(status, OZR_DFT_NO_MEMORY);
    }
    // The buffer must be released on failure too, or later calls would find it taken.
    EXPECT_EQ(line->four_step->in_use, 0);
  });
  line->four_step->rows_buffer = buffer;
}

TEST(FftThreads, AFullTableStaysAsItIs) {
  void* table[14] = {};
  // Any address that is not null will do as a mark. The call must fill the empty entries around it
  // and leave this one alone.
  table[5] = table;
  dft_node node{};
  node.thread_services = table;
  EXPECT_EQ(ozr_dft_bless_node_thr(&node), table);
  for (void* service : table) EXPECT_NE(service, nullptr);
  EXPECT_EQ(table[5], table);

  // Here the first entry is set, and the call then takes the table as filled: entry 7 stays null.
  // In the first table that entry was empty, although entry 5 was not.
  void* full[14] = {table};
  node.thread_services = full;
  EXPECT_EQ(ozr_dft_bless_node_thr(&node), full);
  EXPECT_EQ(full[0], table);
  EXPECT_EQ(full[7], nullptr);
}

TEST(FftThreads, TheLargestAnswerOfSeveralPartsComesBack) {
  void* table[14] = {};
  dft_node node{};
  node.thread_services = table;
  ozr_dft_bless_node_thr(&node);
  const auto answer_from_list = [](std::int64_t part, std::int64_t parts, void* list) -> std::int64_t {
    const auto& answers = *static_cast<std::vector<std::int64_t>*>(list);
    EXPECT_EQ(parts, static_cast<std::int64_t>(answers.size()));
    return answers.at(part);
  };
  const struct {
    std::vector<std::int64_t> answers;
    std::int64_t expected;
  } examples[] = {{{0, -5, 3, 7}, 7}, {{0, 0, 0, 0}, 0}, {{-1, -2}, 0}, {{-7}, -7}};
  for (const int service : {6, 7}) {
    const auto run =
        reinterpret_cast<std::int64_t (*)(std::int64_t, ozr::dft_part_function*, void*)>(table[service]);
    // The answers are copied because the services take a pointer to data that are not constant.
    for (auto [answers, expected] : examples) {
      EXPECT_EQ(run(static_cast<std::int64_t>(answers.size()), answer_from_list, &answers), expected);
    }
  }
  // The arguments are written as decimal digits, so one number shows all four. The expected 17
  // means 0, 0, 1 and the caller's 7: the function gets these whatever the count of 99 says.
  const auto digits = [](std::int64_t a, std::int64_t b, std::int64_t c, void* last) {
    return 1000 * a + 100 * b + 10 * c + *static_cast<std::int64_t*>(last);
  };
  std::int64_t last = 7;
  using whole =
      std::int64_t (*)(std::int64_t, std::int64_t(*)(std::int64_t, std::int64_t, std::int64_t, void*), void*);
  EXPECT_EQ(reinterpret_cast<whole>(table[8])(99, digits, &last), 17);
}

TEST(FftMemoryDeathTest, RecordsHandOutMemoryOrCountIt) {
  using namespace ozr::dft;
  // The choice holds for the process, so each is made in one of its own.
  const auto with_records = [] {
    int context = 0;
    choose_allocators(&context);
    // The second call must not undo the first, or the records below would no longer be used.
    choose_allocators(nullptr);
    const allocators& memory = chosen_allocators();
    alignas(64) char block[256];
    std::fill_n(block, 256, 'x');
    // The first record hands out memory from the block; the second starts at 0 and only counts.
    memory_record present{reinterpret_cast<std::uint64_t>(block), 1}, counting{0, 0};
    // Each request moves the next address up to a multiple of 64. One byte takes 0 to 63, the 30
    // zeros start at 64, the next 64 bytes at 128, and the request for nothing gets 192.
    bool right = memory.malloc(1, 64, &present) == block;
    right &= memory.calloc(3, 10, 64, &present) == block + 64;
    // Just the 30 bytes asked for are cleared; the padding after them and the other requests keep
    // their x.
    right &= std::count(block, block + 256, 0) == 30;
    right &= memory.allocate(64, 64, &present) == block + 128;
    right &= memory.malloc(0, 64, &present) == block + 192;
    right &= memory.malloc(100, 64, &counting) == nullptr && memory.calloc(1, 200, 64, &counting) == nullptr;
    // The counting record gave only null, but added 100 rounded up to 128 and 200 rounded up to
    // 256, which makes 384.
    right &= counting.next == 384;
    // Without a record, the core has memory.
    const scratch own(100, 64);
    right &= own && own.data();
    // The exit status carries the answer out of the child process, where a failed expectation
    // would not reach the parent.
    std::exit(right ? 0 : 1);
  };
  EXPECT_EXIT(with_records(), testing::ExitedWithCode(0), "");
}

}  // namespace
