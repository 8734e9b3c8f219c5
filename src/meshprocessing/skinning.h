#pragma once
// Which bones move the vertices of a mesh, and how much each.
//
// The mesh's texts are the names of its bones. Every stream of type BoneIndexAndWeight holds one bone and its weight
// for each vertex, so a vertex has as many bones as there are such streams. Bone -1 is none. Weights stay as they are
// given; nothing here makes their sum 1.

#include "mathlib/matrix.h"
#include "polygonmesh/polygonmeshdata.h"

struct BoneWeight_t {
    int32_t bone = 0;
    float weight = 0;
    bool operator==(const BoneWeight_t&) const = default;
};

// In the order of the streams, for reading and writing; entry i belongs to the vertex with record index i.
CUtlVector<std::span<BoneWeight_t>> GetBoneWeights(CPolygonMeshData& mesh);
CUtlVector<std::span<const BoneWeight_t>> GetBoneWeights(const CPolygonMeshData& mesh);

void CopyBoneWeights(CPolygonMeshData& mesh, VertexHandle_t from, VertexHandle_t to);
// The vertex follows the bones of both a (t = 0) and b, or those with the most weight if there isn't room for all.
void BlendBoneWeights(CPolygonMeshData& mesh, VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t);
// The bones that no vertex uses with more than this weight, ascending.
CUtlVector<int> FindUnusedBones(const CPolygonMeshData& mesh, float weight);

// Replaces bone i by newBones[i], unless the mesh has no such bone.
void RemapBoneIndices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, std::span<const int> newBones);
void RemapAllBoneIndices(CPolygonMeshData& mesh, std::span<const int> newBones);

// Gives the weights of these bones to the target, or in equal parts to the targets for which a vertex has room. The
// bones stay. The second one returns false when one of its lists is empty.
void MoveBoneWeights(CPolygonMeshData& mesh, std::span<const int> bones, int target);
bool RedistributeBoneWeights(CPolygonMeshData& mesh, std::span<const int> bones, std::span<const int> targets);
// Moves their weights to the target and removes the bones; the others are numbered anew. False, and nothing changes,
// without bones and for a target that doesn't exist or is one of them.
bool RemoveBones(CPolygonMeshData& mesh, std::span<const int> bones, int target);
inline bool RemoveBone(CPolygonMeshData& mesh, int bone, int target) { return RemoveBones(mesh, {&bone, 1}, target); }

void RemoveSkinning(CPolygonMeshData& mesh);
// The bone becomes the mesh's only one. Without a name the mesh loses its weights and keeps the names of its bones.
void SkinAllVerticesToBone(CPolygonMeshData& mesh, TextView boneName);
// Adds the bone when it is new. Nothing happens without a name.
void WeightVerticesToBone(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, TextView boneName);

// Gives each vertex the bones and weights of the corner that matches it best among all sources: by position, then by
// texture coordinate, then by normal. Nothing happens when no source has weights.
void TransferSkinning(CPolygonMeshData& target, std::span<const CPolygonMeshData* const> sources);

// Moves the vertices with their bones, and turns their normals, tangents and morphs. There is a matrix for each bone.
void PoseSkinnedMeshData(CPolygonMeshData& mesh, std::span<const matrix3x4_t> boneMatrices);
