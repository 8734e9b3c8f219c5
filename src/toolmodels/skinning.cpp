/*
 * Turns a pose into matrices, and blends those for single vertices. Bone matrices come first, then
 * a mesh's skin matrices, then one matrix per vertex. Indexes that don't fit are skipped.
 */
#include "toolmodels/skinning.h"

std::vector<matrix3x4_t> GetSkinMatrices(const CModel& model, int mesh, std::span<const matrix3x4_t> bones) {
    const CRenderMesh* renderMesh = model.GetRenderMesh(mesh);
    if (!renderMesh) return {};
    const CUtlVector<uint16_t>& remap = model.m_Meshes[mesh].m_Remap;
    const CUtlVector<RenderSkeletonBone_t>& meshBones = renderMesh->m_skeleton.m_bones;
    // Entries without a matching model bone keep the default matrix, so indexes still fit the
    // mesh's bones.
    std::vector<matrix3x4_t> skin(size_t(meshBones.Count()));
    for (int i = 0; i < meshBones.Count(); ++i)
        if (remap.IsValidIndex(i) && remap[i] < bones.size())
            ConcatTransforms(bones[remap[i]], meshBones[i].m_invBindPose, skin[size_t(i)]);
    return skin;
}

matrix3x4_t GetVertexMatrix(const MeshGeometryVertex_t& vertex, std::span<const matrix3x4_t> skin) {
    matrix3x4_t sum;
    float total = 0;
    for (int i = 0; i < 4; ++i) {
        const float weight = vertex.weights[i];
        // Written as `!(weight > 0)` so that NaN is skipped too.
        if (!(weight > 0) || vertex.bones[i] < 0 || size_t(vertex.bones[i]) >= skin.size()) continue;
        const matrix3x4_t& bone = skin[size_t(vertex.bones[i])];
        // The first valid bone replaces the default matrix instead of adding to it.
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column)
                sum[row][column] = (total > 0 ? sum[row][column] : 0) + weight * bone[row][column];
        total += weight;
    }
    // Weights 0.5 and 0.25 give 0.75, and dividing by it restores a full sum.
    if (total > 0 && total < 0.999f) // some bones are missing, and the others don't pull the vertex to the origin
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column) sum[row][column] /= total;
    return sum;
}

std::vector<matrix3x4_t> GetBoneMatrices(std::span<const CTransform> pose, const matrix3x4_t& root) {
    std::vector<matrix3x4_t> bones(pose.size());
    for (size_t i = 0; i < pose.size(); ++i)
        ConcatTransforms(
            root, QuaternionMatrixUniformScale(pose[i].orientation, pose[i].position, pose[i].scale), bones[i]);
    return bones;
}
