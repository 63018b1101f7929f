// The tests play the core's part: they hand kernels of their own to the threaders.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <complex>
#include <vector>

using std::complex;

extern "C" {
void ozr_vml_serv_threader_d_1i_1o(void (*)(int, const double*, double*), int, const double*, double*, float,
                                   void*);
void ozr_vml_serv_threader_s_1iI_c_1oI(void (*)(int, const float*, int, complex<float>*, int), int,
                                       const float*, int, complex<float>*, int, float, void*);
void ozr_vml_serv_threader_c_1iI_2oI(void (*)(int, const complex<float>*, int, complex<float>*, int,
                                              complex<float>*, int),
                                     int, const complex<float>*, int, complex<float>*, int, complex<float>*,
                                     int, float, void*);
void ozr_vml_serv_threader_d_2iI_1oI(void (*)(int, const double*, int, const double*, int, double*, int), int,
                                     const double*, int, const double*, int, double*, int, float, void*);
void ozr_vml_serv_threader_z_cz_2i_z_1o(void (*)(int, const complex<double>*, complex<double>,
                                                 complex<double>*),
                                        int, const complex<double>*, complex<double>, complex<double>*, float,
                                        void*);
void ozr_vml_serv_threader_s_6iI_1oI(void (*)(int, const float*, int, const float*, int, float, float, float,
                                              float, float*, int),
                                     int, const float*, int, const float*, int, float, float, float, float,
                                     float*, int, float, void*);
void ozr_vml_serv_LoadFunctions(void*, void**, void**, void**, void**, void**, void**, void**);

void* ozr_vml_kernel_GetErrorCallBack();
void ozr_vml_kernel_SetErrorCallBack(void*);
std::uint32_t ozr_vml_kernel_GetMode();
void ozr_vml_kernel_SetMode(std::uint32_t);
const void* ozr_vml_kernel_GetInterfInputVectorPointer();
void ozr_vml_kernel_SetInterfInputVectorPointer(const void*);
std::int32_t ozr_vml_kernel_GetErrStatus();
void ozr_vml_kernel_SetErrStatus(std::int32_t);
}

namespace {

// Opened once and never closed, so the handle stays valid for all tests.
void* core_module() {
  static void* const handle = dlopen("libozr_core.so.1", RTLD_LAZY);
  return handle;
}

std::atomic<int> calls;

// Adds, so that an element which is passed twice shows.
void add_twice_the_input(int n, const double* a, double* r) {
  ++calls;
  for (int i = 0; i < n; ++i) r[i] += 2 * a[i];
}

TEST(VectorMath, EachElementBelongsToOnePieceWhateverTheCost) {
  // Elements and cost decide together whether a call is split. 200000 elements of cost 1 must be
  // split, but at cost 1e-7 the whole call costs 0.02 and stays in one piece. A cost of 0, below 0
  // or NaN also means one piece, and even 0 elements reach the kernel once.
  const struct {
    int n;
    float cost;
    int fewest_calls, most_calls;
  } examples[] = {{99, 1, 1, 1},        {100, 1, 1, 1},        {0, 1, 1, 1},       {10000, 1, 1, 1},
                  {200000, 1, 2, 40},   {200000, 0, 1, 1},     {200000, -1, 1, 1}, {200000, NAN, 1, 1},
                  {200000, 1e-7, 1, 1}, {3000, 20000, 1, 3000}};
  for (const auto& [n, cost, fewest, most] : examples) {
    SCOPED_TRACE(testing::Message() << n << " elements of cost " << cost);
    std::vector<double> a(n), r(n), expected(n);
    // No input is 0, so an element that is left out shows as 0 and one that is passed twice as 4 *
    // (i + 1).
    for (int i = 0; i < n; ++i) expected[i] = 2 * (a[i] = i + 1);
    calls = 0;
    ozr_vml_serv_threader_d_1i_1o(add_twice_the_input, n, a.data(), r.data(), cost, core_module());
    EXPECT_EQ(r, expected);
    EXPECT_GE(calls, fewest);
    EXPECT_LE(calls, most);
  }
}

// A piece that starts at element s must get each array moved by s times that array's increment.
// For s = 100 that is a + 300, r + 200 and b moved back by 100. All values are small whole
// numbers, exact in float too, so the results can be compared without a tolerance.
TEST(VectorMath, ArraysMoveByTheirIncrementsAndScalarsStay) {
  constexpr int n = 50000;
  constexpr float cost = 10;
  std::vector<double> a(3 * n), b(n), r(2 * n), expected_r(2 * n);
  std::vector<float> sa(3 * n), sb(n), sr(2 * n), expected_sr(2 * n);
  std::vector<complex<float>> c(2 * n), expected_c(2 * n), c1(n), c2(n), expected_c1(n), expected_c2(n);
  std::vector<complex<double>> z(n), zr(n), expected_z(n);
  for (int i = 0; i < n; ++i) {
    sa[3 * i] = a[3 * i] = i % 100;
    // b is read from its end with increment -1, so element i of the call lies at n - 1 - i.
    sb[n - 1 - i] = b[n - 1 - i] = i % 77;
    z[i] = {1.0 * i, 1};
    // The odd places stay 0, so a write between the elements shows as well.
    expected_r[2 * i] = a[3 * i] - b[n - 1 - i];
    // The scalars 2, 3, 4 and 5 differ, so that an exchange or a shift with the start of a piece
    // would change the sum.
    expected_sr[2 * i] = 2 * sa[3 * i] + 3 + 4 * sb[n - 1 - i] + 5;
    expected_c[2 * i] = {0, sa[3 * i]};
    // The inputs for these two are the results in c, so the call that fills c has to come first.
    expected_c1[i] = {0, 2 * sa[3 * i]};
    expected_c2[n - 1 - i] = {1, sa[3 * i]};
    expected_z[i] = z[i] + complex<double>(10, 20);
  }
  ozr_vml_serv_threader_d_2iI_1oI(
      [](int n, const double* a, int inca, const double* b, int incb, double* r, int incr) {
        for (int i = 0; i < n; ++i) r[i * incr] += a[i * inca] - b[i * incb];
      },
      n, a.data(), 3, &b[n - 1], -1, r.data(), 2, cost, core_module());
  EXPECT_EQ(r, expected_r);

  ozr_vml_serv_threader_s_6iI_1oI(
      [](int n, const float* a, int inca, const float* b, int incb, float k1, float k2, float k3, float k4,
         float* r, int incr) {
        for (int i = 0; i < n; ++i) r[i * incr] += k1 * a[i * inca] + k2 + k3 * b[i * incb] + k4;
      },
      n, sa.data(), 3, &sb[n - 1], -1, 2, 3, 4, 5, sr.data(), 2, cost, core_module());
  EXPECT_EQ(sr, expected_sr);

  ozr_vml_serv_threader_s_1iI_c_1oI(
      [](int n, const float* a, int inca, complex<float>* r, int incr) {
        for (int i = 0; i < n; ++i) r[i * incr] += complex<float>(0, a[i * inca]);
      },
      n, sa.data(), 3, c.data(), 2, cost, core_module());
  EXPECT_EQ(c, expected_c);

  // Two outputs with increments of their own, the second running backwards from its end.
  ozr_vml_serv_threader_c_1iI_2oI(
      [](int n, const complex<float>* a, int inca, complex<float>* r1, int incr1, complex<float>* r2,
         int incr2) {
        for (int i = 0; i < n; ++i) r1[i * incr1] += 2.0f * a[i * inca], r2[i * incr2] += 1.0f + a[i * inca];
      },
      n, c.data(), 2, c1.data(), 1, &c2[n - 1], -1, cost, core_module());
  EXPECT_EQ(c1, expected_c1);
  EXPECT_EQ(c2, expected_c2);

  // The complex scalar must reach each piece unchanged, while both arrays move.
  ozr_vml_serv_threader_z_cz_2i_z_1o(
      [](int n, const complex<double>* a, complex<double> k, complex<double>* r) {
        for (int i = 0; i < n; ++i) r[i] += a[i] + k;
      },
      n, z.data(), {10, 20}, zr.data(), cost, core_module());
  EXPECT_EQ(zr, expected_z);
}

// These stand outside the test because the kernel is passed as a plain function pointer and its
// lambda can't capture anything.
const double* first_input;
std::atomic<int> strange_settings;

TEST(VectorMath, PiecesWorkUnderTheCallersSettingsAndReportTheirStatus) {
  // Just the address matters, as a value other than null that the pieces can look for.
  int callback;
  ozr_vml_kernel_SetErrorCallBack(&callback);
  ozr_vml_kernel_SetMode(0x1234);
  const std::vector<double> a(100000, 1);
  std::vector<double> r(a.size());
  first_input = a.data();
  const auto check_settings = [](int n, const double* a, double*) {
    // Each piece must see the caller's mode and callback, the start of the whole input rather than
    // of its own part, and a status of 0 in spite of the caller's 7.
    const bool right = ozr_vml_kernel_GetMode() == 0x1234 && ozr_vml_kernel_GetErrorCallBack() &&
                       ozr_vml_kernel_GetInterfInputVectorPointer() == first_input &&
                       ozr_vml_kernel_GetErrStatus() == 0;
    if (!right) ++strange_settings;
    // Only the piece that holds element 70000 reports a status.
    if (a <= first_input + 70000 && first_input + 70000 < a + n) ozr_vml_kernel_SetErrStatus(4);
  };
  const auto run = [&](int n) {
    // An old status that must be replaced and not combined: 4 joined to 7 bit by bit would still
    // be 7.
    ozr_vml_kernel_SetErrStatus(7);
    ozr_vml_serv_threader_d_1i_1o(check_settings, n, a.data(), r.data(), 1, core_module());
    // The pointer to the input is set for the duration of the call and is null again afterwards.
    EXPECT_EQ(ozr_vml_kernel_GetInterfInputVectorPointer(), nullptr);
    return ozr_vml_kernel_GetErrStatus();
  };
  EXPECT_EQ(run(100000), 4);
  // 60000 elements don't reach element 70000, so no piece reports anything and the 7 becomes 0.
  EXPECT_EQ(run(60000), 0);
  EXPECT_EQ(strange_settings, 0);
  // Puts the settings back, as they would otherwise hold for later tests on this thread.
  ozr_vml_kernel_SetErrorCallBack(nullptr);
  ozr_vml_kernel_SetMode(0);
}

TEST(VectorMath, ShortCallsGoStraightToTheKernel) {
  ozr_vml_kernel_SetErrStatus(7);
  std::vector<double> a(99, 1), r(99);
  calls = 0;
  // Below 100 elements the module isn't needed, so null will do here. The status isn't touched
  // either and keeps its 7.
  ozr_vml_serv_threader_d_1i_1o(add_twice_the_input, 99, a.data(), r.data(), 1, nullptr);
  // A negative count is passed on as it is, and the kernel's loop then makes no pass.
  ozr_vml_serv_threader_d_1i_1o(add_twice_the_input, -5, a.data(), r.data(), 1, nullptr);
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(ozr_vml_kernel_GetErrStatus(), 7);
}

// Each load runs in a child process, whose exit code and message on the error stream are compared.
TEST(VectorMathDeathTest, AMissingServiceEndsTheProcess) {
  void* entry[7];
  const auto load = [&](void* module) {
    ozr_vml_serv_LoadFunctions(module, entry, entry + 1, entry + 2, entry + 3, entry + 4, entry + 5,
                               entry + 6);
  };
  EXPECT_EXIT(load(nullptr), testing::ExitedWithCode(2), "no module");
  // The maths library opens but lacks the services, so the message names the first one that can't
  // be found.
  EXPECT_EXIT(load(dlopen("libm.so.6", RTLD_LAZY)), testing::ExitedWithCode(2), "_vmlGetErrorCallBack");
}

}  // namespace
