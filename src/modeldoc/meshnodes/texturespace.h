#pragma once
// Draws a mesh flat, where its texture coordinates put it, into an image.

#include "bitmap/floatbitmap.h"
#include "mathlib/vector.h"
#include "polygonmesh/polygonmeshdata.h"

#include <functional>

// A point of the surface: the corners of its triangle, and how much each counts.
struct TexturePoint_t {
    HalfEdgeHandle_t corners[3];
    float weights[3];

    // What the corners have in a stream of theirs, blended.
    template <class T> T Blend(const CPolygonMeshData& mesh, int stream) const {
        T value{};
        for (int i = 0; i < 3; ++i) value = value + mesh.m_FaceVertices.GetValue<T>(stream, corners[i]) * weights[i];
        return value;
    }
    Vector BlendPosition(const CPolygonMeshData& mesh, int positionStream) const;
};

// What only the vertices have (texture coordinates, normals, colours), for the corners, too.
CPolygonMeshData WithCornerData(CPolygonMeshData mesh);

// Calls `shade` for the middle of every pixel that a triangle covers, and gives the pixel that colour and an alpha of
// 1. Pixel rows follow the second coordinate, from 0 on.
void DrawInTextureSpace(const CPolygonMeshData& mesh, FloatBitMap_t& image,
                        const std::function<Vector(const TexturePoint_t& point, int x, int y)>& shade);

// Positions as colours; alpha is 0 where there is no surface.
FloatBitMap_t DrawPositionMap(const CPolygonMeshData& mesh, int size);
