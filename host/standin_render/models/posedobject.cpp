/*
 * Moves a model's vertices on the processor and uploads them when its pose or morph weights have
 * changed. UpdateBounds brings the bones into the object's space and compares them with those of
 * the last upload. If anything differs, the morph weights become shape weights, which shift copies
 * of the resting vertices before the bones turn them, and each draw gets a new buffer.
 */
#include "standin_render/models/posedobject.h"

#include "iface/globals.h"
#include "modeldata/resourcedata.h"
#include "standin_render/models/shapeweights.h"
#include "toolmodels/skinning.h"

void PosedModelObject::UpdateBounds() {
    CSceneObject::UpdateBounds();
    matrix3x4_t toObject;
    if (!g_pRenderDevice || !MatrixInverseGeneral(transform, toObject)) return;
    std::vector<matrix3x4_t> pose = bones;
    // The renderer applies the object's transform when it draws, so the pose must not contain it
    // too.
    for (matrix3x4_t& bone : pose) ConcatTransforms(toObject, bone, bone);
    if (pose == m_Pose && morphWeights == m_MorphWeights) return;
    m_Pose = std::move(pose);
    m_MorphWeights = morphWeights;
    const CRenderMesh* first = m_pModel->m_Model.GetRenderMesh(0); // has what all follow
    const CMorphSetData* morphs = first ? GetResourceData(first->m_morphSet) : nullptr;
    const ShapeWeights_t shapes =
        morphs ? GetShapeWeights(m_pModel->m_Model, *morphs, m_MorphWeights) : ShapeWeights_t();

    // Runs on across meshes, because draws match the parts by order alone.
    size_t draw = 0;
    for (size_t mesh = 0; mesh < m_Meshes.size(); ++mesh) {
        const std::vector<matrix3x4_t> skin = GetSkinMatrices(m_pModel->m_Model, int(mesh), m_Pose);
        std::vector<float> weights;
        for (const CUtlString& shape : m_Meshes[mesh]->shapes) {
            const auto found = shapes.find(shape);
            weights.push_back(found == shapes.end() ? 0 : found->second);
        }
        for (size_t part = 0; part < m_Meshes[mesh]->parts.size() && draw < draws.size(); ++part, ++draw) {
            const std::vector<MeshGeometryVertex_t>& points = m_Meshes[mesh]->parts[part].vertices;
            // Starts from the resting vertices each time, or moves would add up from pose to pose.
            std::vector<ToolVertex_t> vertices = m_Meshes[mesh]->vertices[part];
            for (const auto& [shape, vertex, move] : m_Meshes[mesh]->moves[part])
                vertices[size_t(vertex)].position += move * weights[size_t(shape)];
            for (size_t i = 0; i < vertices.size(); ++i) {
                const matrix3x4_t moved = GetVertexMatrix(points[i], skin);
                vertices[i].position = moved.TransformVector(vertices[i].position);
                vertices[i].normal = moved.RotateVector(vertices[i].normal);
            }
            // Others may still show the buffer that it has.
            draws[draw].vertices = g_pRenderDevice->CreateBuffer(
                {.count = int32_t(vertices.size()), .stride = sizeof(ToolVertex_t), .name = "Posed model"},
                std::as_bytes(std::span(vertices)));
        }
    }
}
