// The library's routines, and the core's sequential ones below them.
#include "bench/dense_lapack.h"

extern "C" {
// decltype gives each of these the type of its public counterpart, so no parameter list is
// repeated and both kinds fit the same table of routines.
decltype(ozr_lapack_dgetrf) ozr_lapack_xdgetrf;
decltype(ozr_lapack_dpotrf) ozr_lapack_xdpotrf;
decltype(ozr_lapack_dtrtri) ozr_lapack_xdtrtri;
decltype(ozr_lapack_dgeqrf) ozr_lapack_xdgeqrf;
decltype(ozr_lapack_dgelqf) ozr_lapack_xdgelqf;
decltype(ozr_lapack_dorgqr) ozr_lapack_xdorgqr;
decltype(ozr_lapack_dormqr) ozr_lapack_xdormqr;
decltype(ozr_lapack_dlatrd) ozr_lapack_xdlatrd;
decltype(ozr_lapack_dlasr3) ozr_lapack_xdlasr3;
}

namespace {

// Initialising this constant registers the runs at program start, and && goes on as long as
// measure returns true. Lists without names follow the order of the table's members, so the
// routines must keep their places; named members must also stand in the order of declaration, and
// those left out keep their defaults. getrf and geqrf are set to null where other routines are
// measured without them. The sequential sizes 64, 200 and 6000 also occur in the first list, so
// the two can be compared.
const bool added = measure<double>({ozr_lapack_dgetrf, ozr_lapack_dgeqrf, ozr_lapack_dpotrf,
                                    ozr_lapack_dtrtri, ozr_lapack_dgelqf, ozr_lapack_dorgqr,
                                    ozr_lapack_dormqr, ozr_lapack_dlatrd, ozr_lapack_dlasr3},
                                   "", {64, 200, 1000, 3000, 6000}) &&
                   measure<double>({ozr_lapack_xdgetrf, ozr_lapack_xdgeqrf, ozr_lapack_xdpotrf,
                                    ozr_lapack_xdtrtri, ozr_lapack_xdgelqf, ozr_lapack_xdorgqr,
                                    ozr_lapack_xdormqr, ozr_lapack_xdlatrd, ozr_lapack_xdlasr3},
                                   "_sequential", {64, 200, 6000}) &&
                   measure<float>({ozr_lapack_sgetrf, ozr_lapack_sgeqrf}, "", {32, 100, 300, 1000}) &&
                   measure<ozr_complex8>({ozr_lapack_cgetrf, ozr_lapack_cgeqrf}, "", {32, 100, 300, 1000}) &&
                   measure<ozr_complex16>({ozr_lapack_zgetrf, ozr_lapack_zgeqrf}, "", {32, 100, 300, 1000}) &&
                   measure<double>({.getrf = ozr_lapack_dgetrf,  // columns that meet in the caches
                                    .geqrf = ozr_lapack_dgeqrf,
                                    .ormqr = ozr_lapack_dormqr},
                                   "", {512}) &&
                   measure<double>({.getrf = nullptr, .geqrf = nullptr, .ormqr_column = ozr_lapack_dormqr},
                                   "", {5, 10, 20}) &&
                   measure<double>({.getrf = nullptr,
                                    .geqrf = nullptr,
                                    .gesv = ozr_lapack_dgesv,
                                    .getrs = ozr_lapack_dgetrs,
                                    .potrs = ozr_lapack_dpotrs,
                                    .trtrs = ozr_lapack_dtrtrs,
                                    .getri = ozr_lapack_dgetri},
                                   "", {100, 1000, 3000});

}  // namespace
