#pragma once
// The displacements of subdivided corners, as they are stored: in the frame of the face.

#include "polygonmesh/subdivision.h"

inline PolygonMeshStreamId_t GetDisplacementStream(const CPolygonMesh& mesh) {
    return mesh.m_FaceVertexData.GetSubdivisionLayout().GetStreamBySemantic(SubdivisionSemantic::Displacement);
}

// One for each grid point; empty for a corner without any.
inline std::span<const Vector> GetDisplacements(const CPolygonMesh& mesh, HalfEdgeHandle_t corner) {
    return mesh.m_FaceVertexData.GetPatch<Vector>(GetDisplacementStream(mesh), mesh.GetFaceVertexDataIndex(corner));
}

// The value at grid point (i, j) of a patch with the values that belong to its vertex, the middles and the centre.
template <class T>
T LerpOverPatch(const T& vertex, const T& nextMiddle, const T& ownMiddle, const T& center, float i, float j) {
    const T near = vertex + (ownMiddle - vertex) * i, far = nextMiddle + (center - nextMiddle) * i;
    return near + (far - near) * j;
}

inline Vector GetPatchPoint(const SubdivisionPatch_t& patch, float i, float j) {
    return LerpOverPatch(patch.vertex, patch.nextMiddle, patch.ownMiddle, patch.center, i, j);
}

// Writes to the patches of a subdivision stream, for as long as it lives.
struct SubdivisionStreamWriter {
    SubdivisionStreamWriter(CPolygonMesh& mesh, PolygonMeshStreamId_t id)
        : data(mesh.m_FaceVertexData), id(id), isOpen(data.AcquireSubdivisionStream(id)) {}
    ~SubdivisionStreamWriter() {
        if (isOpen) data.ReleaseSubdivisionStream(id);
    }
    SubdivisionStreamWriter(const SubdivisionStreamWriter&) = delete;
    SubdivisionStreamWriter& operator=(const SubdivisionStreamWriter&) = delete;

    CPolygonMeshFaceVertexStreamTable& data;
    const PolygonMeshStreamId_t id;
    const bool isOpen;
};

// The displaced surface of subdivided faces, to be put back after their vertices have moved.
class DisplacedSurface {
public:
    DisplacedSurface(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
    bool IsEmpty() const { return m_Patches.empty(); }
    void PutBack(CPolygonMesh& mesh) const;

private:
    struct Patch {
        HalfEdgeHandle_t corner;
        int first, count; // among the points
    };
    CUtlVector<FaceHandle_t> m_Faces;
    CUtlVector<Patch> m_Patches;
    CUtlVector<Vector> m_Points;
};
