#pragma once
// Constraints: operators that make a node follow others. rigconstraints.h has the kinds.
//
// A constraint weighs its targets, of which it may have many: of two constraints that move one node only one has an
// effect. As far as the weights don't add up to 1, the node stays in its base pose: what its animation says. While the
// constraint is in use, the channels that would write the node's transform write that pose, which the constraint's
// slave keeps.

#include "datamodel/partowner.h"
#include "movieobjects/operator.h"

class CDmeDag;

class CDmeConstraintTarget : public CDmElement {
    FIELDS(CDmeConstraintTarget)
    FIELD(CDmMemberElement<CDmeDag>, m_Target, {}, .key = "target")
    FIELD(CDmMemberVar<float>, m_flTargetWeight, 0, .key = "targetWeight")
    FIELD(CDmMemberVar<Vector>, m_vecOffset, {}, .key = "vecOffset")
    FIELD(CDmMemberVar<QuaternionStorage>, m_oOffset, {}, .key = "oOffset")
    END_FIELDS
};

// A constrained node with its base pose within its parent.
class CDmeConstraintSlave : public CDmElement {
    FIELDS(CDmeConstraintSlave)
    FIELD(CDmMemberElement<CDmeDag>, m_Target, {}, .key = "target")
    FIELD(CDmMemberVar<Vector>, m_Position, {}, .key = "position")
    FIELD(CDmMemberVar<QuaternionStorage>, m_Orientation, {}, .key = "orientation")
    END_FIELDS
};

enum class RigConstraintType : int { None, Point, Orient, Aim, IK, Parent, Rotation, Twist, Spline };
enum RigTransformParts_t : int { RIG_POSITION = 1, RIG_ORIENTATION = 2 };

struct RigConstraintKind_t {
    RigConstraintType type = RigConstraintType::None;
    int reads = 0;  // of the targets' transforms
    int writes = 0; // of the constrained nodes' transforms
};

struct RigPose_t {
    Vector position;
    Quaternion orientation;
};

class CDmeRigBaseConstraintOperator : public CDmeOperator, public IDmPartOwner {
public:
    CDmeRigBaseConstraintOperator() = default;

    FIELDS(CDmeRigBaseConstraintOperator)
    FIELD(CDmMemberElementArray<CDmeConstraintTarget>, m_Targets, {}, .key = "targets")
    FIELD(CDmMemberElement<CDmeConstraintSlave>, m_Slave, {}, .key = "slave", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberVar<int32_t>, m_nMode, 0, .key = "mode")
    END_FIELDS

    RigConstraintType GetConstraintType() const { return m_Kind.type; }
    CDmeDag* GetSlaveDag() const;                    // null when there is none
    CDmeDag* GetConstrainedDag() const;              // of several, the first
    virtual bool HasSlaveNamed(TextView name) const; // in any case

    // Moves the channels from the transforms to the base poses, and back, or to the base pose of another constraint
    // that writes the same. A constraint that is destroyed takes its slaves along: whoever wants the nodes to keep
    // their animation restores the channels first.
    void RedirectChannelsToSlave();
    void RestoreChannelsToTransform();

    // The offset that a target needs for the node to stay where it is now. Zero when it isn't to be preserved.
    virtual RigPose_t ComputeTargetOffset(const CDmeConstraintTarget& target, bool preserveOffset) const;
    virtual void ClearTargetOffsets() {}
    // For constraints with an up vector: turns it by 90 degrees about Z, or about Y and then X.
    virtual void ConvertUpVectorAxis(bool aboutZ) { (void)aboutZ; }

    void Operate() override {} // the base class alone constrains nothing
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GatherInputOperators(CUtlVector<CDmeOperator*>& operators) override;
    void DestroyParts() override;
    void OnRemovedToUndo() override;
    void OnRestoredFromUndo() override;

protected:
    explicit CDmeRigBaseConstraintOperator(const RigConstraintKind_t& kind) : m_Kind(kind) {}

    // The nodes whose transforms it writes, the first one first.
    virtual CUtlVector<CDmeConstraintSlave*> GetConstrainedSlaves() const;

    struct WeightedPose : RigPose_t {
        float weight = 0; // at most 1
    };
    // The mean of what `getPose` says of each target and its node.
    template <class GetPose> WeightedPose WeighTargets(GetPose&& getPose) const;
    WeightedPose GetWeightedPosition() const; // with the offsets
    WeightedPose GetWeightedOrientation() const;
    WeightedPose GetWeightedTransform() const;                   // as if the node were a child of the targets
    RigPose_t BlendWithBasePose(const WeightedPose& pose) const; // in the world

private:
    CUtlVector<CDmeDag*> GetOtherNodes() const; // that it names itself, such as a pole
    CUtlVector<DmElementHandle_t> GetParts() const;

    RigConstraintKind_t m_Kind;
    CUtlVector<CDmUndoRef> m_HiddenParts; // as long as the constraint is out of the document
};
