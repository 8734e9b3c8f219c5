#pragma once
// Makes one model of several meshes, as tools do that build models while they run.
//
// The model's skeleton has the bones of all meshes, each once, told apart by name. Those that attachments, hitboxes,
// physics and constraints need come first, then those of coarse levels of detail: a level only uses the first so many.

#include "modeldata/model.h"
#include "modeldata/physicsaggregate.h"

struct ModelBuildData_t {
    CUtlString m_sName{};
    CUtlVector<CModel::Mesh_t> m_Meshes{};             // m_Remap is filled
    CUtlVector<CModelSkeleton> m_Skeletons{};          // further bones, of animations for instance
    const KPhysXAggregateData_t* m_pPhysics = nullptr; // may be null
    CUtlString m_sRootBone{};                          // becomes the first bone, when it is there and has no parent
};

// Meshes that are missing, and hitboxes out of order, are logged.
CModel AssembleModel(const ModelBuildData_t& data);
