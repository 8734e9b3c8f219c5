#pragma once
// The triangles of a model's meshes, where its bones have moved them.

#include "iface/meshsystem.h"
#include "modeldata/model.h"

// What moves the vertices of a mesh from the bind pose to where these bones of the model are. A bone of the mesh that
// the model doesn't have moves nothing.
std::vector<matrix3x4_t> GetSkinMatrices(const CModel& model, int mesh, std::span<const matrix3x4_t> bones);
// Where the vertex then is. One without a valid bone stays where it is.
matrix3x4_t GetVertexMatrix(const MeshGeometryVertex_t& vertex, std::span<const matrix3x4_t> skin);

std::vector<matrix3x4_t> GetBoneMatrices(std::span<const CTransform> pose, const matrix3x4_t& root = g_MatrixIdentity);

// Calls with the numbers of each triangle's vertices, unless the file has others than there are.
template <class Call> void ForEachTriangle(const MeshGeometry_t& part, Call&& call) {
    const auto isValid = [&](int32_t index) { return index >= 0 && size_t(index) < part.vertices.size(); };
    for (size_t i = 0; i + 2 < part.indices.size(); i += 3) {
        const int32_t a = part.indices[i], b = part.indices[i + 1], c = part.indices[i + 2];
        if (isValid(a) && isValid(b) && isValid(c)) call(size_t(a), size_t(b), size_t(c));
    }
}
