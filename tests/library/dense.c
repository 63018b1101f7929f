/* A first program with LAPACK, as a newcomer writes it from the headers. */
#include <ozr/lapack_core.h>
#include <stdio.h>

int main(void) {
  const int64_t n = 2, one = 1, length = 64;
  int64_t pivots[2], info, failures = 0;
  double work[64], values[2], left[4], right[4];

  /* Matrices are stored by columns: the equations are 4x + 2y = 8 and x + 3y = 7, solved by 1 and
     2. */
  double matrix[] = {4, 1, 2, 3}, solution[] = {8, 7};
  ozr_lapack_dgesv(&n, &one, matrix, &n, pivots, solution, &n, &info);
  failures += info != 0;
  printf("%.3g %.3g\n", solution[0], solution[1]);
  /* Needs the factors and pivots that dgesv left in matrix and pivots. The determinant is 10, so
     the diagonal of the inverse is 0.3 and 0.4. */
  ozr_lapack_dgetri(&n, matrix, &n, pivots, work, &length, &info);
  failures += info != 0;
  printf("%.3g %.3g\n", matrix[0], matrix[3]);

  double symmetric[] = {2, 1, 1, 2};
  ozr_lapack_dsyev("N", "U", &n, symmetric, &n, values, work, &length, &info);
  failures += info != 0;
  printf("%.3g %.3g\n", values[0], values[1]);

  double diagonal[] = {3, 0, 0, 4};
  /* Singular values come in descending order, so this prints 4 and 3. */
  ozr_lapack_dgesvd("A", "A", &n, &n, diagonal, &n, values, left, &n, right, &n, work, &length, &info);
  failures += info != 0;
  printf("%.3g %.3g\n", values[0], values[1]);

  /* The same with integers of 32 bits. */
  const int32_t rows = 3, columns = 2, sides = 1, room = 64;
  int32_t status;
  /* Fits a line through the heights 1, 3, 5 at 0, 1, 2: offset 1 and slope 2, returned in the
     first two heights. */
  double line[] = {1, 1, 1, 0, 1, 2}, heights[] = {1, 3, 5};
  ozr_lapack_lp64_dgels("N", &rows, &columns, &sides, line, &rows, heights, &rows, work, &room, &status);
  failures += status != 0;
  printf("%.3g %.3g\n", heights[0], heights[1]);
  return failures != 0;
}
