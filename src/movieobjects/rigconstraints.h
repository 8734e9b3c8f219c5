#pragma once
// The kinds of constraints.

#include "movieobjects/rigconstraint.h"

// Stands where the targets do.
class CDmeRigPointConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigPointConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Point, RIG_POSITION | RIG_ORIENTATION, RIG_POSITION}) {}
    FIELDS(CDmeRigPointConstraintOperator)
    END_FIELDS
    void Operate() override;
};

// Is turned as the targets are.
class CDmeRigOrientConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigOrientConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Orient, RIG_ORIENTATION, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigOrientConstraintOperator)
    END_FIELDS
    void Operate() override;
};

// Moves and turns like a child of the targets.
class CDmeRigParentConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigParentConstraintOperator()
        : CDmeRigBaseConstraintOperator(
              {RigConstraintType::Parent, RIG_POSITION | RIG_ORIENTATION, RIG_POSITION | RIG_ORIENTATION}) {}
    FIELDS(CDmeRigParentConstraintOperator)
    END_FIELDS
    void Operate() override;
    RigPose_t ComputeTargetOffset(const CDmeConstraintTarget& target, bool preserveOffset) const override;
};

// Is turned about some axes, one after the other. It has no targets.
class CDmeRigRotationConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigRotationConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Rotation, 0, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigRotationConstraintOperator)
    FIELD(CDmMemberArray<float>, m_Rotations, {}, .key = "rotations") // in degrees
    FIELD(CDmMemberArray<Vector>, m_Axes, {}, .key = "axies")         // of each
    END_FIELDS
    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
};

// Points at the targets with its Y axis, with Z up.
class CDmeRigAimConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigAimConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Aim, RIG_POSITION, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigAimConstraintOperator)
    FIELD(CDmMemberVar<QuaternionStorage>, m_AimOffset, {}, .key = "aimOffset")
    FIELD(CDmMemberVar<Vector>, m_UpVector, Vector(0, 0, 1), .key = "upVector")
    FIELD(CDmMemberElement<CDmeDag>, m_UpSpaceTarget, {}, .key = "upSpaceTarget")
    FIELD(CDmMemberVar<int32_t>, m_nUpType, 0, .key = "upType") // AimUpType
    END_FIELDS
    void Operate() override;
    void ClearTargetOffsets() override;
    void ConvertUpVectorAxis(bool aboutZ) override;
};

// Bends two bones so that the end joint reaches the targets. The bones lie along the joints' X axes; the middle joint
// goes towards the pole.
class CDmeRigIKConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigIKConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::IK, RIG_POSITION | RIG_ORIENTATION, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigIKConstraintOperator)
    FIELD(CDmMemberVar<QuaternionStorage>, m_StartOffset, {}, .key = "startOffset")
    FIELD(CDmMemberVar<QuaternionStorage>, m_MidOffset, {}, .key = "midOffset")
    FIELD(CDmMemberVar<Vector>, m_PoleVector, Vector(0, 0, 1), .key = "poleVector")
    FIELD(CDmMemberElement<CDmeDag>, m_PvTarget, {}, .key = "pvTarget") // in place of the vector
    FIELD(CDmMemberElement<CDmeConstraintSlave>, m_StartJoint, {}, .key = "startJoint", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmeConstraintSlave>, m_MidJoint, {}, .key = "midJoint", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmeConstraintSlave>, m_EndJoint, {}, .key = "endJoint", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS
    void Operate() override;

protected:
    CUtlVector<CDmeConstraintSlave*> GetConstrainedSlaves() const override;
};

// Lays a chain of joints along a curve. The four targets are its control points.
class CDmeRigSplineConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigSplineConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Spline, RIG_POSITION | RIG_ORIENTATION, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigSplineConstraintOperator)
    FIELD(CDmMemberElementArray<CDmeConstraintSlave>, m_Slaves, {}, .key = "slaves") // the root first
    FIELD(CDmMemberArray<QuaternionStorage>, m_SlaveOffsets, {}, .key = "slaveOffsets")
    FIELD(CDmMemberVar<Vector>, m_StartUp, {}, .key = "startUp") // as the first target sees it
    FIELD(CDmMemberVar<Vector>, m_EndUp, {}, .key = "endUp")     // as the last one does
    END_FIELDS
    void Operate() override;

protected:
    CUtlVector<CDmeConstraintSlave*> GetConstrainedSlaves() const override;
};

class CDmeRigTwistSlave : public CDmeConstraintSlave {
    FIELDS(CDmeRigTwistSlave)
    FIELD(CDmMemberVar<float>, m_flWeight, 0, .key = "weight") // its share of the twist
    END_FIELDS
};

// Keeps the settings of twist joints. It doesn't move them.
class CDmeRigTwistConstraintOperator : public CDmeRigBaseConstraintOperator {
public:
    CDmeRigTwistConstraintOperator()
        : CDmeRigBaseConstraintOperator({RigConstraintType::Twist, RIG_POSITION | RIG_ORIENTATION, RIG_ORIENTATION}) {}
    FIELDS(CDmeRigTwistConstraintOperator)
    FIELD(CDmMemberVar<bool>, m_bInverse, false, .key = "inverse")
    FIELD(CDmMemberVar<Vector>, m_UpVector, Vector(0, 1, 0), .key = "upVector")
    FIELD(CDmMemberArray<float>, m_Weights, {}, .key = "weights")
    FIELD(CDmMemberElementArray<CDmeRigTwistSlave>, m_TwistJoints, {}, .key = "twistJoints")
    FIELD(CDmMemberVar<QuaternionStorage>, m_ParentBindRotation, {}, .key = "parentBindRotation")
    FIELD(CDmMemberVar<QuaternionStorage>, m_ChildBindRotation, {}, .key = "childBindRotation")
    END_FIELDS
    bool HasSlaveNamed(TextView name) const override; // the joint's own name, not that of its node
    RigPose_t ComputeTargetOffset(const CDmeConstraintTarget&, bool) const override { return {}; }
    void ConvertUpVectorAxis(bool aboutZ) override;

protected:
    CUtlVector<CDmeConstraintSlave*> GetConstrainedSlaves() const override;
};
