#pragma once
// Boxes, capsules and spheres that hang on a bone: solid parts of the model, and what its cloth collides with.
//
// A node lists those of its members that are places and sizes, and all of them follow the model in the same way.

#include "modeldoc/placement.h"

struct ModelDocPrimitive_t {
    CUtlVector<Vector*> m_Points; // relative to the bone, or in model space without one
    QAngle* m_pAngles = nullptr;  // of the frame whose origin is the first point
    CUtlVector<float*> m_Sizes;

    // Only what hangs on no bone moves by itself.
    void Translate(const ModelDocPlacement& bone, const Vector& delta) const;
    void ApplyScaleAndMirror(const ModelDocPlacement& bone, const CScaleAndMirrorSettings& settings) const;
    void Move(const CTransform& change) const;
};

// "Box: spine_1", or "Box"
CUtlString DescribeOnBone(const char* kind, const CUtlString& boneName);
