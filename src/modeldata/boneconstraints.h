#pragma once
// Bones of a model that are moved by others: they follow, aim at or twist with bones and attachments.
//
//     constraint.Bind(model);                            // once
//     constraint.Solve(model, bones, morphWeights);      // for each pose
//
// Poses are in model space. A bone that is moved takes along what hangs on it. Constraints that blend between examples
// are in posespaceconstraints.h.

#include "mathlib/decl_types.h"
#include "modeldata/modelskeleton.h"
#include "schemalib/decl.h"

class CModel;

// --- What drives and what is driven ---------------------------------------------------------------------

struct CConstraintTarget {
    FIELDS(CConstraintTarget)
    FIELD(Quaternion, m_qOffset)
    FIELD(Vector, m_vOffset)
    FIELD(uint32_t, m_nBoneHash) // counts when there is no name
    FIELD(CUtlString, m_sName)
    FIELD(float, m_flWeight)
    FIELD(bool, m_bIsAttachment)
    END_FIELDS

    bool Bind(const CModel& model);
    CTransform GetTransform(const CModel& model, std::span<const CTransform> bones) const;
    Vector GetPosition(const CModel& model, std::span<const CTransform> bones) const; // which isn't always that one's

    // After binding: below the bone, else below the attachment, else in the model itself.
    CTransform m_Offset;
    int m_nBone = -1;
    uint8_t m_nAttachment = 0;
};

struct CConstraintSlave {
    FIELDS(CConstraintSlave)
    FIELD(Quaternion, m_qBaseOrientation)
    FIELD(Vector, m_vBasePosition)
    FIELD(uint32_t, m_nBoneHash) // counts when there is no name
    FIELD(float, m_flWeight)
    FIELD(CUtlString, m_sName)
    END_FIELDS

    bool Bind(const CModel& model);
    void MoveTo(const CTransform& transform, std::span<CTransform> bones) const;

    bool m_bStays = false;
    int m_nBone = -1;
    std::vector<int> m_Descendants;
};

// --- All constraints ------------------------------------------------------------------------------------

enum class ConstraintResult : int { Nothing, Bones, MorphWeights }; // what has been written

class CBoneConstraintBase {
public:
    virtual ~CBoneConstraintBase() = default;
    FIELDS(CBoneConstraintBase)
    END_ROOT

    virtual int GetConstraintType() const = 0; // the number of its name
    const char* GetConstraintTypeName() const;
    virtual std::span<const CConstraintTarget> GetTargets() const { return {}; }
    virtual std::span<const CConstraintSlave> GetSlaves() const { return {}; }

    // False when the model lacks something. Only the first call looks; what is changed later needs a new constraint.
    bool Bind(const CModel& model);
    // After binding. These bones are placed by something else, and stay there with all that hangs on them.
    virtual void LeaveBones(const CModel&, const std::vector<bool>&) {}
    // For the model that it is bound to. Does nothing unless all bones that it needs are in the mask.
    ConstraintResult Solve(const CModel& model, std::span<CTransform> bones, std::span<float> morphWeights = {},
                           BoneMask mask = {});
    bool IsActiveForBoneMask(BoneMask mask) const;
    void OnLoaded(CKV3TransferLoadContext&) { m_Binding = Binding::None; }

protected:
    CBoneConstraintBase() = default;
    CBoneConstraintBase(const CBoneConstraintBase&) = default;
    CBoneConstraintBase& operator=(const CBoneConstraintBase&) = default;

    virtual bool BindToModel(const CModel& model) = 0;
    virtual ConstraintResult SolveBound(const CModel& model, std::span<CTransform> bones,
                                        std::span<float> morphWeights) = 0;

    std::vector<int> m_NeededBones;

private:
    enum class Binding : uint8_t { None, Failed, Bound } m_Binding = Binding::None;
};

// As `.copy` of each kind: copies are bound when the original is.
template <class Constraint> void* CopyConstraint(const void* from, void* to) {
    const auto& source = *static_cast<const Constraint*>(from);
    if (!to) return new Constraint(source);
    return &(*static_cast<Constraint*>(to) = source);
}

class CBaseConstraint : public CBoneConstraintBase {
    FIELDS(CBaseConstraint)
    FIELD(CUtlString, m_name)
    FIELD(Vector, m_vUpVector)
    FIELD(CUtlVector<CConstraintSlave>, m_slaves)
    FIELD(CUtlVector<CConstraintTarget>, m_targets)
    END_FIELDS

    std::span<const CConstraintTarget> GetTargets() const override { return m_targets; }
    std::span<const CConstraintSlave> GetSlaves() const override { return m_slaves; }
    void LeaveBones(const CModel& model, const std::vector<bool>& isPlaced) override;
    bool UsesBone(CUtlStringToken name) const;

protected:
    bool BindToModel(const CModel& model) override;

private:
    std::vector<bool> m_StayingBones;
};

// --- Each kind ------------------------------------------------------------------------------------------

#define CONSTRAINT_KIND(type)                                                                                          \
    int GetConstraintType() const override { return type; }                                                            \
                                                                                                                       \
protected:                                                                                                             \
    ConstraintResult SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float> morphWeights)       \
        override;

// Goes where the targets are.
class CPointConstraint : public CBaseConstraint {
    FIELDS(CPointConstraint)
    END_FIELDS
    CONSTRAINT_KIND(4)
};

// Turns as the targets do.
class COrientConstraint : public CBaseConstraint {
    FIELDS(COrientConstraint)
    END_FIELDS
    CONSTRAINT_KIND(6)
};

// Both.
class CParentConstraint : public CBaseConstraint {
    FIELDS(CParentConstraint)
    END_FIELDS
    CONSTRAINT_KIND(11)
};

// Points its Y axis at the targets. The last of several tells where up is.
class CAimConstraint : public CBaseConstraint {
    FIELDS(CAimConstraint)
    FIELD(Quaternion, m_qAimOffset)
    FIELD(uint32_t, m_nUpType) // AimUpType
    END_FIELDS
    CONSTRAINT_KIND(3)
};

// Takes a share of the twist of the second target's bone.
class CTwistConstraint : public CBaseConstraint {
    FIELDS(CTwistConstraint)
    FIELD(bool, m_bInverse)
    FIELD(Quaternion, m_qParentBindRotation)
    FIELD(Quaternion, m_qChildBindRotation)
    END_FIELDS
    CONSTRAINT_KIND(2)
};

// Turns about one axis as far as the target turns about another: 0 is X, 1 Y, 2 Z.
class CTiltTwistConstraint : public CBaseConstraint {
    FIELDS(CTiltTwistConstraint)
    FIELD(int32_t, m_nTargetAxis)
    FIELD(int32_t, m_nSlaveAxis)
    END_FIELDS
    CONSTRAINT_KIND(9)
    bool BindToModel(const CModel& model) override;

private:
    float m_flLastAngle = 0; // so that further turns count on
};

// Moves or turns along one axis as a morph controller says: 0 to 2 move along X, Y and Z, 3 to 5 turn about them.
class CMorphConstraint : public CBaseConstraint {
    FIELDS(CMorphConstraint)
    FIELD(CUtlString, m_sTargetMorph)
    FIELD(int32_t, m_nSlaveChannel)
    FIELD(float, m_flMin) // at the controller's minimum
    FIELD(float, m_flMax, 1)
    END_FIELDS
    CONSTRAINT_KIND(10)
    bool BindToModel(const CModel& model) override;

private:
    int m_nController = -1;
    float m_flControllerMin = 0, m_flControllerMax = 0;
};
