/*
 * Lays a mesh out by its texture coordinates and fills the pixels that its triangles cover.
 * WithCornerData prepares the mesh, since the drawing reads texture coordinates from the corners
 * alone. DrawInTextureSpace then goes through the triangles and gives a callback the three corners
 * and their weights, from which it blends whatever stream it needs into a colour. DrawPositionMap
 * is a plain use of this.
 */
#include "texturespace.h"

#include "meshprocessing/facetriangles.h"

#include <algorithm>
#include <cmath>

Vector TexturePoint_t::BlendPosition(const CPolygonMeshData& mesh, int positionStream) const {
    Vector position;
    for (int i = 0; i < 3; ++i)
        position += mesh.m_Vertices.GetValue<Vector>(positionStream, mesh.GetHalfEdgeVertex(corners[i])) * weights[i];
    return position;
}

CPolygonMeshData WithCornerData(CPolygonMeshData mesh) {
    CUtlVector<int> vertexOfCorner(mesh.m_FaceVertices.Count());
    for (const HalfEdgeHandle_t corner : mesh.m_FaceVertices.GetAllHandles())
        vertexOfCorner[mesh.m_FaceVertices.GetElementDataIndex(corner)] =
            mesh.m_Vertices.GetElementDataIndex(mesh.GetHalfEdgeVertex(corner));
    CMeshStreamSet& corners = mesh.m_FaceVertices.m_Streams;
    for (const CMeshDataStream* stream : mesh.m_Vertices.m_Streams.GetAllStreams()) {
        const MeshStreamType type = stream->GetType();
        if (type == MeshStreamType::Position3D || type == MeshStreamType::BoneIndexAndWeight) continue;
        // Type and name both count, so corner normals win over those of the vertices. Streams
        // added by this loop count, too: of two vertex streams with one type, only the first is
        // copied.
        if (corners.FindStreamByType(type) >= 0 || corners.FindStreamByName(stream->GetName()) >= 0) continue;
        const int added = corners.AddStream(stream->GetName(), type, stream->GetFlags());
        corners.GetStream(added).CopyValuesFrom(0, *stream, vertexOfCorner);
    }
    return mesh;
}

void DrawInTextureSpace(const CPolygonMeshData& mesh, FloatBitMap_t& image,
                        const std::function<Vector(const TexturePoint_t& point, int x, int y)>& shade) {
    const int texcoords = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D);
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const auto triangles = TriangulatePolygonMeshFaces(mesh, mesh.m_Faces.GetAllHandles(), positions);
    if (texcoords < 0 || !triangles) return;

    const int width = image.GetColumns(), height = image.GetRows();
    // The pixels whose middles lie between two places.
    const auto getRange = [](float from, float to, int size) {
        // From 1.2 to 3.6 gives ceil(0.7) = 1 and floor(3.1) = 3, with the middles 1.5, 2.5 and
        // 3.5. Off the image the limits leave first above last, so nothing is drawn.
        const double first = std::ceil(double(from) - 0.5), last = std::floor(double(to) - 0.5);
        return std::pair(int(std::clamp(first, 0.0, double(size))), int(std::clamp(last, -1.0, size - 1.0)));
    };
    for (int i = 0; i + 2 < triangles->cornerIndices.Count(); i += 3) {
        TexturePoint_t point;
        Vector2D p[3];
        for (int k = 0; k < 3; ++k) {
            point.corners[k] = triangles->corners[triangles->cornerIndices[i + k]];
            const Vector2D coordinate = mesh.m_FaceVertices.GetValue<Vector2D>(texcoords, point.corners[k]);
            p[k] = {coordinate.x * float(width), coordinate.y * float(height)};
        }
        const auto getArea = [](const Vector2D& a, const Vector2D& b, double x, double y) {
            return (double(b.x) - a.x) * (y - a.y) - (double(b.y) - a.y) * (x - a.x);
        };
        const double area = getArea(p[0], p[1], p[2].x, p[2].y);
        // Skips what would divide by zero below, and coordinates that aren't finite, which can't
        // be turned into pixel numbers.
        if (area == 0 || !std::isfinite(area)) continue;
        const auto [firstX, lastX] =
            getRange(std::min({p[0].x, p[1].x, p[2].x}), std::max({p[0].x, p[1].x, p[2].x}), width);
        const auto [firstY, lastY] =
            getRange(std::min({p[0].y, p[1].y, p[2].y}), std::max({p[0].y, p[1].y, p[2].y}), height);
        for (int y = firstY; y <= lastY; ++y)
            for (int x = firstX; x <= lastX; ++x) {
                // Each weight is the share of the area opposite its corner. For (0, 0), (4, 0),
                // (0, 4) the doubled area is 16, and pixel (0, 0) gets 12/16, 2/16 and 2/16. The
                // signs cancel, so either winding works.
                for (int k = 0; k < 3; ++k)
                    point.weights[k] = float(getArea(p[(k + 1) % 3], p[(k + 2) % 3], x + 0.5, y + 0.5) / area);
                // Zero passes, so a middle on a shared edge is drawn by both triangles and the
                // later one stays.
                if (std::min({point.weights[0], point.weights[1], point.weights[2]}) < 0) continue;
                const Vector color = shade(point, x, y);
                for (int channel = 0; channel < 3; ++channel) image.RowPointer<float>(channel, y)[x] = color[channel];
                image.RowPointer<float>(3, y)[x] = 1;
            }
    }
}

FloatBitMap_t DrawPositionMap(const CPolygonMeshData& mesh, int size) {
    FloatBitMap_t image(size, size, 1, FloatBitMap_t::ALL_CHANNELS);
    // Drawing touches only covered pixels, so this is what leaves alpha at 0 elsewhere.
    image.Clear(0, 0, 0, 0);
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    DrawInTextureSpace(
        mesh, image, [&](const TexturePoint_t& point, int, int) { return point.BlendPosition(mesh, positions); });
    return image;
}
