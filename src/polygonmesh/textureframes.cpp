/*
 * Derives texture directions from a triangle's positions and coordinates, and turns them into
 * tangents or into axes with shift and scale. ComputeTextureAxes builds on
 * ComputeTriangleTextureGradients and gives nothing when that finds no gradients.
 */
#include "polygonmesh/textureframes.h"

#include "mathlib/angles.h"

// Keeps the sign: 2.75 gives 0.75 and -2.75 gives -0.75.
static float Fraction(float x) { return x - std::trunc(x); }

std::optional<TextureGradients> ComputeTriangleTextureGradients(const Vector positions[3],
                                                                const Vector2D texCoords[3]) {
    Vector edge1 = positions[1] - positions[0], edge2 = positions[2] - positions[0];
    Vector2D uv1 = texCoords[1] - texCoords[0], uv2 = texCoords[2] - texCoords[0];
    if (uv1.LengthSqr() < 1e-6f && uv2.LengthSqr() < 1e-6f) return {};
    float area = uv1.x * uv2.y - uv2.x * uv1.y;
    // Relative to both lengths this is the sine of the angle between the edges, so the triangle's
    // size does not matter. The negated comparison also refuses NaN and an edge of length zero.
    if (!(std::abs(area) > 1e-6f * uv1.Length() * uv2.Length())) return {}; // a line on the texture
    // Steps on the surface by which one coordinate grows by 1 while the other stays.
    Vector stepU = (uv2.y * edge1 - uv1.y * edge2) / area, stepV = (uv1.x * edge2 - uv2.x * edge1) / area;
    Vector normal = CrossProduct(stepU, stepV);
    // A gradient tells how much its coordinate grows per unit of distance. If u grows by 1 over 2
    // units along x, and v by 1 over 1 unit along y, stepU is (2, 0, 0) and gradientU is (0.5, 0,
    // 0).
    Vector gradientU = CrossProduct(stepV, normal) / normal.LengthSqr(),
           gradientV = CrossProduct(normal, stepU) / normal.LengthSqr();
    // Positions on one line leave no normal, and dividing by its zero length ends here.
    if (!gradientU.IsValid() || !gradientV.IsValid()) return {};
    return TextureGradients{gradientU, gradientV};
}

Vector4D ComputeTangentAndFlip(const Vector& gradientU, const Vector& gradientV, const Vector& normal) {
    Vector u = gradientU, v = gradientV;
    // Gradients too short to give a direction are replaced by two directions made from the normal
    // alone.
    if (u.Length() < 1e-12f || v.Length() < 1e-12f) ForwardToLeftUp(normal, u, v);
    bool isFlipped = !(DotProduct(normal, CrossProduct(u, v)) >= 0);
    // Where the texture is skewed, the tangent lies between what either direction asks for.
    Vector alongU = VectorNormalized(CrossProduct(CrossProduct(normal, u), normal));
    // Perpendicular to v on the surface; the order of the product changes with the flip so that it
    // points the way u does.
    Vector acrossV = VectorNormalized(isFlipped ? CrossProduct(normal, v) : CrossProduct(v, normal));
    Vector tangent = VectorNormalized(alongU + acrossV);
    return {tangent.x, tangent.y, tangent.z, isFlipped ? -1.0f : 1.0f};
}

std::optional<TextureAxes> ComputeTextureAxes(const Vector positions[3], const Vector2D texCoords[3],
                                              const Vector2D& textureSize) {
    std::optional<TextureGradients> gradients = ComputeTriangleTextureGradients(positions, texCoords);
    if (!gradients) return {};
    auto MakeAxis = [&](const Vector& gradient, float texCoord, float size) {
        float length = gradient.Length();
        // The shift makes the axis give the right coordinate at the first corner, up to whole
        // repeats. For 0.25 wanted and 2.75 from the gradient, -0.5 becomes 0.5, or 256 on a
        // texture of 512.
        float shift = Fraction(Fraction(texCoord) - Fraction(DotProduct(gradient, positions[0])));
        shift = (shift < 0 ? shift + 1 : shift) * size;
        // Adding 1 to a tiny negative shift can round to exactly 1, which would give the full size
        // instead of 0.
        return TextureAxis_t{gradient / length, shift >= size ? shift - size : shift, 1 / (size * length)};
    };
    return TextureAxes{MakeAxis(gradients->u, texCoords[0].x, textureSize.x),
                       MakeAxis(gradients->v, texCoords[0].y, textureSize.y)};
}

Vector ComputeTriangleNormal(const Vector& a, const Vector& b, const Vector& c) {
    // With this order the normal points to the side from which a, b, c run clockwise.
    return VectorNormalized(CrossProduct(c - a, b - a));
}

bool AreTexCoordsCongruent(const Vector2D& a, const Vector2D& b) {
    // Whole repeats drop out, so 1.25 matches 3.25. The limit is squared and allows a distance of
    // about 0.00024.
    return Vector2D(Fraction(a.x) - Fraction(b.x), Fraction(a.y) - Fraction(b.y)).LengthSqr() < 5.9604645e-8f;
}
