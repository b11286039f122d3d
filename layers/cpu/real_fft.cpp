#include "layers/cpu/real_fft.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <numbers>
#include <type_traits>
#include <utility>
#include <vector>

namespace zem {
namespace {

// std::complex looks after infinities in every product.
struct Complex {
  float re;
  float im;

  Complex operator+(Complex b) const { return {re + b.re, im + b.im}; }
  Complex operator-(Complex b) const { return {re - b.re, im - b.im}; }
  Complex operator*(Complex b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
  Complex operator*(float b) const { return {re * b, im * b}; }
  Complex conjugate() const { return {re, -im}; }
  Complex times_i() const { return {-im, re}; }
};

}  // namespace

// The transform begins with n spectra of one value each. Every pass joins groups of `radix` of them
// until one is left. They are all stored as the result is.
struct RealFftPlan {
  int n;
  std::vector<int> radices;    // of the passes
  std::vector<Complex> roots;  // e^(-2 pi i k / n)
  std::vector<Complex> terms;  // of the largest radix
  std::vector<float> work;     // what one pass leaves for the next
};

namespace {

// Transforms of a few terms, which may change them. Frequency q goes to emit(q, value).
struct Radix2 : std::integral_constant<int, 2> {
  template <typename Emit>
  void operator()(const Complex* z, Emit emit) const {
    emit(0, z[0] + z[1]);
    emit(1, z[0] - z[1]);
  }
};

struct Radix4 : std::integral_constant<int, 4> {
  template <typename Emit>
  void operator()(const Complex* z, Emit emit) const {
    const Complex even_sum = z[0] + z[2];
    const Complex even_difference = z[0] - z[2];
    const Complex odd_sum = z[1] + z[3];
    const Complex odd_difference = (z[1] - z[3]).times_i();
    emit(0, even_sum + odd_sum);
    emit(1, even_difference - odd_difference);
    emit(2, even_sum - odd_sum);
    emit(3, even_difference + odd_difference);
  }
};

// Terms j and radix - j have conjugate factors, and so have frequencies q and radix - q. Sums and
// differences of such pairs save three products of four.
struct OddRadix {
  int value;
  const Complex* roots;
  int root_step;

  template <typename Emit>
  void operator()(Complex* z, Emit emit) const {
    Complex total = z[0];
    for (int j = 1; 2 * j < value; ++j) {
      const Complex a = z[j];
      const Complex b = z[value - j];
      z[j] = a + b;
      z[value - j] = a - b;
      total = total + z[j];
    }
    emit(0, total);
    for (int q = 1; 2 * q < value; ++q) {
      Complex sums = z[0];
      Complex differences = {0, 0};
      int turn = 0;  // j * q, without whole turns
      for (int j = 1; 2 * j < value; ++j) {
        turn += q;
        if (turn >= value) turn -= value;
        const Complex root = roots[int64_t{turn} * root_step];
        sums = sums + z[j] * root.re;
        differences = differences + z[value - j] * root.im;
      }
      emit(q, sums + differences.times_i());
      emit(value - q, sums - differences.times_i());
    }
  }
};

// Joins all spectra of `length` values. Those of a group lie as far apart as there are groups.
template <class Radix>
void Join(const RealFftPlan& plan, const Radix& radix, int length, Complex* terms,
          const float* from, float* to) {
  const int joined = radix.value * length;
  const int groups = plan.n / joined;
  for (int group = 0; group < groups; ++group, from += length, to += joined) {
    // Frequency m of the spectra makes m, m + length, m + 2 * length ... of the joined one. Only
    // the first and the last m can have or make frequencies without an imaginary part.
    const auto join = [&](auto at_edge, int m) {
      constexpr bool kAtEdge = decltype(at_edge)::value;
      const float* spectrum = from;
#pragma GCC unroll 4  // keeps the terms of the fixed radices in registers
      for (int j = 0; j < radix.value; ++j) {
        if (kAtEdge) {
          terms[j] = {spectrum[m == 0 ? 0 : length - 1], 0};
        } else {
          terms[j] = {spectrum[2 * m - 1], spectrum[2 * m]};
        }
        if (j > 0 && m > 0) terms[j] = terms[j] * plan.roots[int64_t{groups} * j * m];
        spectrum += int64_t{groups} * length;
      }
      radix(terms, [&](int q, Complex value) {
        int frequency = m + length * q;
        if (2 * q >= radix.value) {
          frequency = joined - frequency;
          value = value.conjugate();
        }
        to[kAtEdge && frequency == 0 ? 0 : 2 * frequency - 1] = value.re;
        if (!kAtEdge || (frequency > 0 && 2 * frequency < joined)) to[2 * frequency] = value.im;
      });
    };
    join(std::true_type(), 0);
    for (int m = 1; 2 * m < length; ++m) join(std::false_type(), m);
    if (length % 2 == 0) join(std::true_type(), length / 2);
  }
}

}  // namespace

RealFftPlan* RealFftPlanCreate(int n) {
  if (n < 1) return nullptr;
  std::vector<int> radices;
  int rest = n;
  for (const int radix : {4, 2}) {
    for (; rest % radix == 0; rest /= radix) radices.push_back(radix);
  }
  for (int radix = 3; rest > 1; radix += 2) {
    for (; rest % radix == 0; rest /= radix) radices.push_back(radix);
  }
  // The first pass has the least to do for each term, so the largest radix goes there.
  std::ranges::sort(radices, std::greater());

  std::vector<Complex> roots;
  for (int k = 0; k < n; ++k) {
    const double angle = 2 * std::numbers::pi * k / n;
    roots.push_back({static_cast<float>(std::cos(angle)), static_cast<float>(-std::sin(angle))});
  }
  std::vector<Complex> terms(n > 1 ? radices.front() : 0);
  return new RealFftPlan{n, std::move(radices), std::move(roots), std::move(terms),
                         std::vector<float>(n)};
}

void RealFftPlanDestroy(RealFftPlan* plan) { delete plan; }

void RealFftForward(RealFftPlan* plan, const float* in, float* out) {
  if (plan->n == 1) *out = *in;
  size_t passes_left = plan->radices.size();
  int length = 1;
  for (const int radix : plan->radices) {
    float* to = --passes_left % 2 == 0 ? out : plan->work.data();
    Complex terms[4];
    if (radix == 4) {
      Join(*plan, Radix4(), length, terms, in, to);
    } else if (radix == 2) {
      Join(*plan, Radix2(), length, terms, in, to);
    } else {
      const OddRadix odd = {radix, plan->roots.data(), plan->n / radix};
      Join(*plan, odd, length, plan->terms.data(), in, to);
    }
    length *= radix;
    in = to;
  }
}

}  // namespace zem
