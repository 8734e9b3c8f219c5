#pragma once
// Places that are given relative to a bone, or an attachment, which a node names, and how they follow the model:
//
//     ModelDocPlaces_t GetPlaces() override {
//         return {ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()), {&m_vCenter}, nullptr, {&m_flRadius}};
//     }

#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/node.h"

// In model space; the identity when there is none of that name. The answer is whether there is one.
bool FindBoneTransform(const CModelDoc* document, const char* boneName, CTransform* out);
bool FindAttachmentTransform(const CModelDoc* document, const char* attachmentName, CTransform* out);

// Without a name, or when the document has nothing of that name, places are in model space.
class ModelDocPlacement {
public:
    static ModelDocPlacement OfBone(const CModelDocNode& node, const char* boneName);
    static ModelDocPlacement OfAttachment(const CModelDocNode& node, const char* attachmentName);

    bool IsInModelSpace() const { return !m_bHasFrame; }
    // What becomes of a place when the whole model is scaled and mirrored.
    void Convert(const CScaleAndMirrorSettings& settings, Vector& point) const;
    void Convert(const CScaleAndMirrorSettings& settings, QAngle& angles) const;
    void Convert(const CScaleAndMirrorSettings& settings, Vector& origin, QAngle& angles) const;

private:
    CTransform m_Frame;
    bool m_bHasFrame = false;
    bool m_bIsBone = false;
};

// Those members of a node that are places, angles and sizes.
struct ModelDocPlaces_t {
    ModelDocPlacement m_Parent = {}; // that they are relative to
    CUtlVector<Vector*> m_Points = {};
    QAngle* m_pAngles = nullptr; // of the frame whose origin is the first point
    CUtlVector<float*> m_Sizes = {};
    bool m_bIsBox = false;  // the two points are its corners, and stay the lowest and the highest
    bool m_bIsBone = false; // the frame stands for a bone, and turns as these do

    void Translate(const Vector& delta) const; // only what hangs on nothing moves by itself
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) const;
    void Move(const CTransform& change) const;
};

// "Box: spine_1", or "Box"
CUtlString DescribeOnBone(const char* kind, const CUtlString& boneName);
