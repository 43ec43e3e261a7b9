#pragma once

#include <span>

#include "security/toolkit/engine/limbs.h"

// Sums of points on a curve y^2 = x^3 - 3x + b over the field F.
namespace qe {

template <class F>
struct AffinePoint {
  F x, y;

  AffinePoint operator-() const { return {x, F() - y}; }
  void select(NativeLimb where, const AffinePoint& other) {
    x.select(where, other.x);
    y.select(where, other.y);
  }
};

template <class F>
struct JacobianPoint {
  typename F::Sum x, y, z;  // the point (x / z^2, y / z^3); z is 0 at infinity

  void select(NativeLimb where, const JacobianPoint& other) {
    x.select(where, other.x);
    y.select(where, other.y);
    z.select(where, other.z);
  }
};

template <class F>
JacobianPoint<F> qe_ECJacobianDouble(const JacobianPoint<F>& p) {
  const auto zz = square(p.z), yy = square(p.y);
  const auto xyy4 = factor(scaled<4>(p.x * yy));
  const auto slope = factor(scaled<3>((p.x - zz) * (p.x + zz)));
  const typename F::Sum x = square(slope) - scaled<2>(xyy4);
  return {x, slope * (xyy4 - x) - scaled<2>(square(scaled<2>(yy))), scaled<2>(p.y * p.z)};
}

// p + q for points that differ; neither is infinity. When they are the same, or p is infinity after
// all, z comes out as 0.
template <class F>
JacobianPoint<F> sumOfDistinct(const JacobianPoint<F>& p, const AffinePoint<F>& q) {
  const auto zz = square(p.z);
  const auto run = factor(q.x * zz - p.x), rise = factor(q.y * (zz * p.z) - p.y);
  const auto run2 = square(run), run3 = run * run2, v = p.x * run2;
  const typename F::Sum x = square(rise) - run3 - scaled<2>(v);
  return {x, rise * (v - x) - p.y * run3, p.z * run};
}

// p + q for all points but q at infinity, in a time that depends on them.
template <class F>
JacobianPoint<F> qe_ECMixedAdd(const JacobianPoint<F>& p, const AffinePoint<F>& q) {
  const JacobianPoint<F> sum = sumOfDistinct(p, q);
  if (!sum.z.isZero()) [[likely]]
    return sum;
  const JacobianPoint<F> second{q.x, q.y, F::one()};
  if (p.z.isZero()) return second;
  const F difference = q.y * (square(p.z) * p.z) - p.y;
  return difference.isZero() ? qe_ECJacobianDouble(second) : JacobianPoint<F>{};
}

// The affine forms of points that aren't infinity, at the price of one inversion.
template <class F>
void toAffine(std::span<const JacobianPoint<F>> from, std::span<AffinePoint<F>> to) {
  F product = F::one();
  for (size_t i = 0; i < from.size(); ++i) {
    to[i].x = product;  // of the z before this one
    product = product * from[i].z;
  }
  F rest = inverse(product);  // 1 over the product of the z up to this one
  for (size_t i = from.size(); i-- > 0;) {
    const F z = rest * to[i].x, zz = square(z);
    rest = rest * from[i].z;
    to[i] = {from[i].x * zz, from[i].y * (zz * z)};
  }
}

}  // namespace qe
