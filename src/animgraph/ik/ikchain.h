#pragma once
// A model's chains of bones that can reach for a target (arms, legs), and what limits their joints.
//
// Chains aren't changed after they were loaded, and copies share their constraints.

#include "animgraph/attachment.h"
#include "animgraph/ik/iksettings.h"
#include "morv0/refcount.h"

class IAnimationDebugRenderer;
struct IKChainData;

// --- Limits of joints ---------------------------------------------------------------------------------------

enum class IKConstraintType { Hinge, Plane };

class IIKJointConstraintData : public CRefMT {
public:
    FIELDS(IIKJointConstraintData)
    END_ROOT

    virtual IKConstraintType GetConstraintType() const = 0;
    virtual Vector GetHingeAxis() const { return {0, 1, 0}; }
    // Where the joint may be in the world, when the solver wants to have it at the proposed place. Only levels above 0
    // draw.
    virtual CTransform ApplyConstraint(const IKChainData& chain, const CTransform& proposed, int joint,
                                       const IPoseAccessor& pose, IAnimationDebugRenderer* renderer,
                                       int debugLevel) const = 0;
};

enum class HingeAxis : int32_t { Left, Right, Up, Down };
ENUM_INFO(HingeAxis)

// The joint turns about its parent, in the plane across the axis. Angles count from the direction in which the chain
// above points.
class CIKJointConstraintData_Hinge final : public IIKJointConstraintData {
public:
    FIELDS(CIKJointConstraintData_Hinge)
    FIELD(float, m_flMinRadians, -1.57079637f)
    FIELD(float, m_flMaxRadians, 1.57079637f)
    FIELD(HingeAxis, m_HingeAxis, HingeAxis::Up)
    END_FIELDS

    IKConstraintType GetConstraintType() const override { return IKConstraintType::Hinge; }
    Vector GetHingeAxis() const override;
    CTransform ApplyConstraint(const IKChainData& chain, const CTransform& proposed, int joint,
                               const IPoseAccessor& pose, IAnimationDebugRenderer* renderer,
                               int debugLevel) const override;
};

// The joint stays in front of a plane that moves with its parent. It keeps its distance from the parent.
class CIKJointConstraintData_Plane final : public IIKJointConstraintData {
public:
    FIELDS(CIKJointConstraintData_Plane)
    FIELD(Vector4D, m_Plane, Vector4D(0, 0, 1, 0)) // the normal, and the distance along it
    END_FIELDS

    void NormalizePlane(CKV3TransferLoadContext& context); // after loading
    IKConstraintType GetConstraintType() const override { return IKConstraintType::Plane; }
    // Goes by where the joint is, not by the proposed place.
    CTransform ApplyConstraint(const IKChainData& chain, const CTransform& proposed, int joint,
                               const IPoseAccessor& pose, IAnimationDebugRenderer* renderer,
                               int debugLevel) const override;
};

// Onto the circle about the pivot, across the axis, and there to the nearest angle within the range.
Vector ConstrainPointToHinge(const Vector& axis, const Vector& pivot, const Vector& zeroDirection, float minDegrees,
                             float maxDegrees, const Vector& point);
Vector ProjectPointOntoPlaneAtDistance(const Vector& normal, const Vector& origin, const Vector& point, float distance);
// False when the point may stay. The fallback is where to go from straight behind the plane.
bool ConstrainPointToPlane(const Vector& pivot, const Vector& point, const Vector4D& plane,
                           const Vector& fallbackDirection, Vector& out);

// --- Chains -------------------------------------------------------------------------------------------------

struct IKChainJointData {
    FIELDS(IKChainJointData)
    FIELD(IKBoneNameAndIndex_t, m_Bone)
    FIELD(CUtlVector<CSmartPtr<IIKJointConstraintData>>, m_JointConstraintData) // some may be null
    FIELD(Quaternion, m_qFixupRotation)
    END_FIELDS

    bool HasHingeConstraint() const;
    Vector GetHingeAxis() const; // (0, 1, 0) without a hinge
};

struct IKAttachmentNameAndData_t {
    FIELDS(IKAttachmentNameAndData_t)
    FIELD(CUtlString, m_Name)
    END_FIELDS
    CAnimAttachment m_Attachment; // not valid when the model has none of that name
};

enum class IKChainDataPoleVectorForAxis : int32_t { X, Y, Z };
ENUM_INFO(IKChainDataPoleVectorForAxis)

struct IKChainData {
    FIELDS(IKChainData)
    FIELD(CUtlString, m_Name)
    FIELD(CUtlVector<IKChainJointData>, m_Joints) // from the root of the chain on
    FIELD(IKAttachmentNameAndData_t, m_EndEffectorFixedOffsetAttachment)
    FIELD(IKChainJointData, m_ParentJoint) // above the first joint
    FIELD(bool, m_bDoBonesOrientAlongPositiveX, true)
    FIELD(IKSolverSettings_t, m_DefaultSolverSettings)
    FIELD(IKTargetSettings_t, m_DefaultTargetSettings)
    FIELD(bool, m_bParentJointRequiresAlignment, true)
    FIELD(IKChainDataPoleVectorForAxis, m_PoleVectorForAxis, IKChainDataPoleVectorForAxis::Y)
    FIELD(bool, m_bUseNewPoleVectorForAxis)
    END_FIELDS
    Vector m_vBoundHingeAxis; // that of the first three joints as they are bound; zero for a straight limb

    // -1 is the parent joint, and numbers below go on to the parents of its bone. -1 when there is no such bone.
    int GetJointBoneIndex(const CModel& model, int joint) const;
    Vector GetPoleVectorAxis() const;
    // What a limb of three joints bends about, as its middle bone sees it: by the settings, else as it is bound, else
    // its Y axis.
    Vector GetLimbHingeAxis() const;
    Vector GetPoleVectorDirection(const CTransform& transform) const {
        return QuaternionRotate(transform.orientation, GetPoleVectorAxis());
    }
    bool PassesDebugChainFilter() const; // ik_debug_chain_to_filter_by
};

// Across two bones that meet in the middle one, as that sees it. Zero for a straight limb.
Vector GetHingeAxisBetween(const CTransform& fixed, const CTransform& middle, const CTransform& end);

// They are read when they are first asked for, and live as long as the model.
const CUtlVector<IKChainData>& GetIKChains(const CModel& model);
