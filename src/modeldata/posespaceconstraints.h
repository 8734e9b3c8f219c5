#pragma once
// Bones and morphs that depend on where an attachment is, by examples.
//
// An example holds a point, as the parent of the attachment's bone sees it, and what the outputs are there. In between
// they are blended.

#include "modeldata/boneconstraints.h"
#include "modeldata/rbfinterpolator.h"

// How the examples are blended. Binding a constraint fixes it.
template <class Constraint> class BlendingConstraint : public Constraint {
public:
    int GetRbfType() const { return m_nRbfType; }
    void SetRbfType(int type) { // unknown ones are ignored
        if (type >= 0 && type < GetRbfTypeCount()) m_nRbfType = type;
    }
    float GetFalloff() const { return m_flFalloff; }
    void SetFalloff(float distance) { m_flFalloff = distance > 0 ? distance : 1; }

protected:
    template <class Input> CRbfInterpolator MakeInterpolator(const CUtlVector<Input>& inputs) const {
        std::vector<Vector> points;
        for (const Input& input : inputs) points.push_back(input.m_inputValue);
        return {std::move(points), m_nRbfType, m_flFalloff};
    }
    CRbfInterpolator m_Interpolator;

private:
    int m_nRbfType = 0;
    float m_flFalloff = 1;
};

struct CBoneConstraintPoseSpaceBone_Input_t {
    FIELDS(CBoneConstraintPoseSpaceBone_Input_t)
    FIELD(Vector, m_inputValue)
    FIELD(CUtlVector<CTransform>, m_outputTransformList) // of each slave, within its parent
    END_FIELDS
};

class CBoneConstraintPoseSpaceBone : public BlendingConstraint<CBaseConstraint> {
    using Input_t = CBoneConstraintPoseSpaceBone_Input_t;
    FIELDS(CBoneConstraintPoseSpaceBone)
    FIELD(CUtlVector<Input_t>, m_inputList)
    PROP(int32_t, "m_eRbfType", GetRbfType, SetRbfType)
    PROP(double, "m_flFalloff", GetFalloff, SetFalloff)
    END_FIELDS

    // New examples and new bones begin with identity transforms. Both return an index; it is -1 for a bone that is
    // there already or has no name.
    int AddInput(const Vector& point);
    int AddOutputBone(const char* name);
    void ClearOutputBones();

    // Only the first call counts.
    void SetAttachmentName(const char* name);
    const char* GetAttachmentName() const { return m_targets.empty() ? "" : m_targets[0].m_sName.Get(); }

    // The identity, or false, when there is no such example or output.
    CTransform GetOutputTransform(int input, int output) const;
    bool SetOutputTransform(int input, int output, const CTransform& transform);

    CONSTRAINT_KIND(12)
    bool BindToModel(const CModel& model) override;
};

struct CBoneConstraintPoseSpaceMorph_Input_t {
    FIELDS(CBoneConstraintPoseSpaceMorph_Input_t)
    FIELD(Vector, m_inputValue)
    FIELD(CUtlVector<float>, m_outputWeightList) // of each morph
    END_FIELDS
};

class CBoneConstraintPoseSpaceMorph : public BlendingConstraint<CBoneConstraintBase> {
    using Input_t = CBoneConstraintPoseSpaceMorph_Input_t;
    FIELDS(CBoneConstraintPoseSpaceMorph)
    FIELD(CUtlString, m_sBoneName)
    FIELD(CUtlString, m_sAttachmentName)
    FIELD(CUtlVector<CUtlString>, m_outputMorph)
    FIELD(CUtlVector<Input_t>, m_inputList)
    FIELD(bool, m_bClamp) // the weights to 0 and 1
    PROP(int32_t, "m_eRbfType", GetRbfType, SetRbfType)
    PROP(double, "m_flFalloff", GetFalloff, SetFalloff)
    END_FIELDS

    // As above, with weights that begin at 0.
    int AddInput(const Vector& point);
    int AddOutputMorph(const char* name);
    void ClearOutputMorphs();
    float GetOutputWeight(int input, int output) const;
    bool SetOutputWeight(int input, int output, float weight);

    CONSTRAINT_KIND(12)
    bool BindToModel(const CModel& model) override;

private:
    int m_nBone = -1;
    Vector m_vAttachment; // as the bone sees it
    std::vector<int> m_Morphs;
};
