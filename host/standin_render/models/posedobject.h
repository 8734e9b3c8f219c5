#pragma once
// A model whose vertices follow its bones and morphs. This renderer moves them on the processor.

#include "iface/sceneobject.h"
#include "modelload/loadedmodel.h"
#include "standin_render/models/geometry.h"

class PosedModelObject final : public CSceneObject {
public:
    using Meshes = std::vector<std::shared_ptr<const ModelGeometry_t>>; // of the model, with a draw for each part
    PosedModelObject(std::shared_ptr<const LoadedModel_t> model, Meshes meshes)
        : m_pModel(std::move(model)), m_Meshes(std::move(meshes)) {}

    void UpdateBounds() override; // and the vertices

private:
    const std::shared_ptr<const LoadedModel_t> m_pModel;
    const Meshes m_Meshes;
    // Those of the vertices, seen from the object.
    std::vector<matrix3x4_t> m_Pose;
    std::vector<float> m_MorphWeights;
};
