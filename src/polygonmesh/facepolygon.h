#pragma once
// One face on its own: its corners with their data, ready to be asked about points on it and near it.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <array>
#include <optional>
#include <span>

class CMeshFacePolygon {
public:
    CMeshFacePolygon() = default;
    // Corners in loop order. The other data may be left out.
    explicit CMeshFacePolygon(std::span<const Vector> positions, std::span<const Vector2D> texCoords = {},
                              std::span<const Vector4D> firstAttribute = {},
                              std::span<const Vector4D> secondAttribute = {});

    const CUtlVector<Vector>& GetPositions() const { return m_Positions; }
    const CUtlVector<Vector2D>& GetTexCoords() const { return m_TexCoords; }
    const CUtlVector<Vector4D>& GetFirstAttribute() const { return m_FirstAttribute; }
    const CUtlVector<Vector4D>& GetSecondAttribute() const { return m_SecondAttribute; }

    const Vector& GetNormal() const { return m_vNormal; }
    const Vector& GetMins() const { return m_vMins; }
    const Vector& GetMaxs() const { return m_vMaxs; }
    bool IsConvex() const { return m_bConvex; }
    // Three corner numbers for each; none when the face can't be cut into triangles.
    const CUtlVector<int>& GetTriangles() const { return m_Triangles; }

    struct TriangleHit_t {
        int triangle; // its number
        std::array<float, 3> weights;
    };
    std::optional<TriangleHit_t> FindTriangleAtPoint(const Vector& point) const;

    // Beside the face, the texture goes on as it does at the best corner. (0, 0) without texture coordinates.
    Vector2D ComputeTexCoordAtPoint(const Vector& point) const;
    // One value for each corner; beside the face, the value at the nearest edge. The fallback when values are missing.
    Vector4D InterpolateAttributeAtPoint(const Vector& point, std::span<const Vector4D> values,
                                         const Vector4D& fallback) const;

    void RecenterTexCoords();       // by whole repeats of the texture
    void SnapPositions(float grid); // to its nearest multiples

private:
    void Update();

    CUtlVector<Vector> m_Positions;
    CUtlVector<Vector2D> m_TexCoords;
    CUtlVector<Vector4D> m_FirstAttribute, m_SecondAttribute;
    CUtlVector<int> m_Triangles;
    Vector m_vNormal, m_vMins, m_vMaxs;
    bool m_bConvex = true;
};

// The corner where a texture is best measured: long edges that meet at a right angle.
int FindBestTextureCorner(std::span<const Vector> positions);
