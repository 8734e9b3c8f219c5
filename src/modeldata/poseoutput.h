#pragma once
// Reads what animation makes of a model.

#include "modeldata/model.h"

#include <cstddef>
#include <span>

struct ModelPoseOutput_t {
    const CModel* m_pModel = nullptr;
    std::span<const std::byte> m_Data; // laid out as the model says
    int m_nBones = 0;                  // with a transform in the data
};

// Places the first bones below `root`, as many as there is room and data for, and returns their number. Bones outside
// the mask stay as they are, and carry their children so.
int CalcBoneTransformsFromPose(const ModelPoseOutput_t& pose, const CTransform& root, std::span<CTransform> bones,
                               BoneMask mask = {});

// 0 when there is no such parameter, or when it is no float.
float GetPoseOutputFloat(const ModelPoseOutput_t& pose, int parameter);
// The value of a material parameter that the animation sets. One with a single component has it in all four.
Vector4D GetAnimatedMaterialAttribute(const ModelPoseOutput_t& pose, int attribute);
