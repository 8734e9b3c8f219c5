#pragma once
// A model whose vertices follow its bones. This renderer moves them on the processor.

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
    std::vector<matrix3x4_t> m_Pose; // that of the vertices, seen from the object
};
