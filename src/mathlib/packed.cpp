#include "mathlib/packed.h"

#include "mathlib/lanes.h"

#include <algorithm>

namespace {

// Decodes four values at a time; the last few go through a buffer of four.
template <int inputsPerValue, class Out, class Decode4>
void DecodeInFours(Out* out, const uint16_t* in, int count, Decode4 decode) {
    int i = 0;
    for (; i + 4 <= count; i += 4) decode(out + i, in + i * inputsPerValue);
    if (i >= count) return;
    alignas(16) uint16_t lastIn[4 * inputsPerValue] = {};
    alignas(16) Out lastOut[4];
    std::copy(in + i * inputsPerValue, in + count * inputsPerValue, lastIn);
    decode(lastOut, lastIn);
    std::copy_n(lastOut, count - i, out + i);
}

void Decode4Halves(float* out, const uint16_t* in) {
    const __m128i half = _mm_cvtepu16_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(in)));
    const __m128i magnitude = _mm_and_si128(half, _mm_set1_epi32(0x7FFF));
    // Shifted into place the exponent is 112 too low, also for numbers with leading zeros.
    const __m128 value = _mm_mul_ps(_mm_castsi128_ps(_mm_slli_epi32(magnitude, 13)), _mm_set1_ps(0x1p112f));
    const __m128i notFinite = _mm_cmpgt_epi32(magnitude, _mm_set1_epi32(0x7BFF));
    const __m128i exponent = _mm_and_si128(notFinite, _mm_set1_epi32(0x7F800000));
    const __m128i sign = _mm_slli_epi32(_mm_xor_si128(half, magnitude), 16);
    _mm_storeu_ps(out, _mm_or_ps(value, _mm_castsi128_ps(_mm_or_si128(exponent, sign))));
}

void Decode4Quaternions(Quaternion* out, const uint16_t* in) {
    auto lanes = [in](int i) { return _mm_setr_epi32(in[i], in[i + 3], in[i + 6], in[i + 9]); };
    auto component = [](__m128i v) {
        const __m128i centered = _mm_sub_epi32(_mm_and_si128(v, _mm_set1_epi32(0x7FFF)), _mm_set1_epi32(16384));
        return _mm_mul_ps(_mm_cvtepi32_ps(centered), _mm_set1_ps(4.3162985e-05f));
    };
    const __m128i s2 = lanes(2);
    Float4 a = component(lanes(0)), b = component(lanes(1)), c = component(s2);
    // Rounding, or a damaged file, may leave less than nothing for the fourth component.
    const Float4 rest = _mm_max_ps(1.0f - (a * a + b * b + c * c), _mm_setzero_ps());
    const __m128i sign = _mm_slli_epi32(_mm_srli_epi32(s2, 15), 31);
    Float4 missing = _mm_or_ps(_mm_sqrt_ps(rest), _mm_castsi128_ps(sign));
    Transpose(a, b, c, missing);

    // The stored components follow the missing one in a circle, so each quaternion turns until that is in its place.
    static constexpr int kLanesToTurn[] = {0, 2, 3, 1}; // w, y, x, z is missing
    const Float4 quaternions[] = {a, b, c, missing};
    for (int i = 0; i < 4; ++i) {
        const __m128i q = _mm_castps_si128(quaternions[i]);
        __m128i turned = q;
        switch (kLanesToTurn[in[3 * i] >> 15 | in[3 * i + 1] >> 15 << 1]) {
        case 1: turned = _mm_shuffle_epi32(q, _MM_SHUFFLE(0, 3, 2, 1)); break;
        case 2: turned = _mm_shuffle_epi32(q, _MM_SHUFFLE(1, 0, 3, 2)); break;
        case 3: turned = _mm_shuffle_epi32(q, _MM_SHUFFLE(2, 1, 0, 3)); break;
        }
        _mm_store_si128(reinterpret_cast<__m128i*>(&out[i]), turned);
    }
}

} // namespace

void HalfToFloatArray(float* out, const uint16_t* halves, int count) {
    DecodeInFours<1>(out, halves, count, Decode4Halves);
}

void DecodeQuaternion48Array(Quaternion* out, const uint16_t* triples, int count) {
    DecodeInFours<3>(out, triples, count, Decode4Quaternions);
}
