#include "mathlib/quad.h"

#include "mathlib/ray.h"

#include <utility>

namespace {

struct Edge {
    Vector direction; // length 1
    float length;
    explicit Edge(Vector v) : length(VectorNormalize(v)) { direction = v; }
    Edge(const Edge& a, const Edge& b)
        : direction((a.direction + b.direction) * 0.5f), length((a.length + b.length) * 0.5f) {}
};

bool AreParallel(const Edge& a, const Edge& b) { return DotProduct(a.direction, b.direction) > 0.99f; }

bool IsInside(const Vector2D& uv) { return uv.x >= 0 && uv.x <= 1 && uv.y >= 0 && uv.y <= 1; }

int InverseParallelogram(const Vector& a, const Edge& edgeU, const Edge& edgeV, const Vector& p, Vector2D& uv) {
    float u, v, unused;
    IntersectRayWithRay({a, edgeU.direction}, {p, -edgeV.direction}, u, unused);
    IntersectRayWithRay({a, edgeV.direction}, {p, -edgeU.direction}, v, unused);
    uv = {u / edgeU.length, v / edgeV.length};
    return IsInside(uv);
}

// How far the worse coordinate is off.
float Miss(const Vector2D& uv) {
    auto miss = [](float c) { return c >= 1 ? c - 1 : std::abs(c); };
    return std::max(miss(uv.x), miss(uv.y));
}

} // namespace

int InverseBilinear(const Vector& a, const Vector& b, const Vector& c, const Vector& d, const Vector& p, Vector2D& uv) {
    const Edge ab(b - a), dc(c - d), ad(d - a), bc(c - b);
    if (AreParallel(ab, dc) && std::abs(ab.length - dc.length) < 0.1f) return InverseParallelogram(a, ab, ad, p, uv);

    // p = a + x·e3 + y·((1 - x)·e1 + x·e2), solved for x in two coordinates of the quad's plane.
    const bool swapped = AreParallel(ad, bc);
    const Vector e1 = swapped ? d - a : b - a, e2 = swapped ? c - b : c - d, e3 = swapped ? b - a : d - a;
    const Vector n = CrossProduct(e1, e3);
    const float nx = std::abs(n.x), ny = std::abs(n.y), nz = std::abs(n.z);
    const int dropped = nx > ny && nx > nz ? 0 : ny > nz ? 1 : 2;
    int i = dropped == 0 ? 1 : 0, j = dropped == 2 ? 1 : 2;
    if (std::abs(e1[j]) > std::abs(e1[i])) std::swap(i, j);
    auto cross = [i, j](const Vector& v, const Vector& w) { return v[i] * w[j] - v[j] * w[i]; };

    const Vector r = a - p, narrowing = e1 - e2;
    const double quadratic = cross(e3, narrowing);
    const double linear = double(cross(narrowing, r)) + double(cross(e3, e1));
    const double constant = cross(e1, r);
    if (quadratic > -0.1 && quadratic < 0.1) return InverseParallelogram(a, Edge(ab, dc), Edge(ad, bc), p, uv);

    const double discriminant = linear * linear - 4 * quadratic * constant;
    if (discriminant < 0) {
        uv = {-99999, -99999};
        return 2;
    }
    auto solution = [&](double root) {
        const float x = float((linear + root) / (2 * quadratic));
        const float span = (1 - x) * e1[i] + x * e2[i];
        return Vector2D{std::abs(span) < 1e-5f ? -99999.0f : (p[i] - a[i] - e3[i] * x) / span, x};
    };
    const Vector2D first = solution(std::sqrt(discriminant)), second = solution(-std::sqrt(discriminant));
    const bool takeSecond = !IsInside(first) && (IsInside(second) || Miss(first) > Miss(second));
    uv = takeSecond ? second : first;
    if (swapped) std::swap(uv.x, uv.y);
    return IsInside(uv);
}

void BilinearInterpolate2D(const Vector2D& p0, const Vector2D& p1, const Vector2D& p2, const Vector2D& p3,
                           const Vector2D& uv, Vector2D& out) {
    const Vector2D left = p0 + (p3 - p0) * uv.y, right = p1 + (p2 - p1) * uv.y;
    out = left + (right - left) * uv.x;
}
