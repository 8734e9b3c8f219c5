#include "mathlib/quad.h"

static bool IsInside(const Vector2D& uv) { return uv.x >= 0 && uv.x <= 1 && uv.y >= 0 && uv.y <= 1; }

// How far the worse coordinate is off.
static float Miss(const Vector2D& uv) {
    auto miss = [](float c) { return c >= 1 ? c - 1 : std::abs(c); };
    return std::max(miss(uv.x), miss(uv.y));
}

int InverseBilinear(const Vector& a, const Vector& b, const Vector& c, const Vector& d, const Vector& p, Vector2D& uv) {
    // Two coordinates are enough: those of the axes along which the quad lies most.
    const Vector normal = CrossProduct(c - a, d - b);
    const float nx = std::abs(normal.x), ny = std::abs(normal.y), nz = std::abs(normal.z);
    const int dropped = nx > ny && nx > nz ? 0 : ny > nz ? 1 : 2;
    const int i = dropped == 0 ? 1 : 0, j = dropped == 2 ? 1 : 2;
    struct Way {
        double x, y;
    };
    const auto way = [i, j](const Vector& from, const Vector& to) {
        return Way{double(to[i]) - from[i], double(to[j]) - from[j]};
    };
    const auto cross = [](const Way& v, const Way& w) { return v.x * w.y - v.y * w.x; };

    // p lies on the line between the places at v on AD and BC: (AP - v·AD) × (AB - v·narrowing) = 0.
    const Way ab = way(a, b), dc = way(d, c), ad = way(a, d), ap = way(a, p), narrowing{ab.x - dc.x, ab.y - dc.y};
    const double quadratic = cross(ad, narrowing), linear = cross(ap, narrowing) + cross(ad, ab),
                 constant = cross(ap, ab);
    const double discriminant = linear * linear - 4 * quadratic * constant;
    // In this form nothing cancels out. Where AB and DC are parallel, the second solution is infinitely far away.
    const double sum = (linear + std::copysign(std::sqrt(discriminant), linear)) / 2;
    if (!(discriminant >= 0) || (sum == 0 && quadratic == 0)) {
        uv = {-99999, -99999};
        return 2;
    }
    const auto solution = [&](double v) {
        const Way line{ab.x - v * narrowing.x, ab.y - v * narrowing.y}, rest{ap.x - v * ad.x, ap.y - v * ad.y};
        const bool alongX = std::abs(line.x) > std::abs(line.y);
        const double length = alongX ? line.x : line.y;
        return Vector2D(std::abs(length) < 1e-5 ? -99999 : float((alongX ? rest.x : rest.y) / length), float(v));
    };
    const Vector2D first = solution(sum == 0 ? 0 : constant / sum), second = solution(sum / quadratic);
    uv = !IsInside(first) && (IsInside(second) || Miss(first) > Miss(second)) ? second : first;
    return IsInside(uv);
}

void BilinearInterpolate2D(const Vector2D& p0, const Vector2D& p1, const Vector2D& p2, const Vector2D& p3,
                           const Vector2D& uv, Vector2D& out) {
    const Vector2D left = p0 + (p3 - p0) * uv.y, right = p1 + (p2 - p1) * uv.y;
    out = left + (right - left) * uv.x;
}
