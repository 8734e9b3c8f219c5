#pragma once
// The nodes of a scene: where they are, what they show, and what moves them.
//
//     matrix3x4_t world = node->GetAbsTransform();
//     node->SetAbsPosition({0, 0, 64});
//
// A node stands in the space of the node that has it among its children. Its attributes can name another one instead:
// the element "overrideParent", for the position when the bool "overridePos" is true, for the rotation when
// "overrideRot" is.

#include "datamodel/element.h"

class CDmeChannel;
class CDmeOperator;
class CDmeShape;
class CDmeTransformControl;

// A node's place within its parent. It may also have the attributes "scale", a float, and "vscale", a vector3 for each
// axis, which counts when there are both.
class CDmeTransform : public CDmElement {
    FIELDS(CDmeTransform)
    FIELD(CDmMemberVar<Vector>, m_Position, {}, .key = "position", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<QuaternionStorage>, m_Orientation, {}, .key = "orientation", .elementFlags = DMATTRIBUTE_NOTIFY)
    END_FIELDS

    matrix3x4_t GetTransform() const;
    // A matrix without scale leaves the scale as it is.
    void SetTransform(const matrix3x4_t& transform);
    class CDmeDag* GetDag() const; // the node of the same file that has it; null when there is none

    void OnAttributeChanged(CDmAttribute* attribute) override; // tells the node
};

class CDmeDag : public CDmElement {
    FIELDS(CDmeDag)
    FIELD(CDmMemberElement<CDmeTransform>, m_Transform, {}, .key = "transform", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmeShape>, m_Shape, {}, .key = "shape")
    FIELD(CDmMemberVar<bool>, m_bVisible, true, .key = "visible", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElementArray<CDmeDag>, m_Children, {}, .key = "children")
    // Whether the node stays with its parent, whatever the attributes above say.
    FIELD(CDmMemberVar<bool>, m_bDisableOverride, false, .key = "disableOverride",
          .elementFlags = DMATTRIBUTE_NOT_SAVED)
    END_FIELDS

    // --- Where it is. A node without a transform stands where its parent does, and can't be moved. ---

    matrix3x4_t GetLocalTransform() const;
    matrix3x4_t GetAbsTransform() const { return ComputeAbsTransform(GetLocalTransform()); }
    Vector GetAbsPosition() const { return GetAbsTransform().Position(); }
    Quaternion GetAbsOrientation() const;
    void SetAbsTransform(const matrix3x4_t& world);
    void SetAbsPosition(const Vector& position);           // keeps the rotation
    void SetAbsOrientation(const Quaternion& orientation); // keeps the position within the parent

    matrix3x4_t ComputeAbsTransform(const matrix3x4_t& local) const; // where it would be
    matrix3x4_t WorldToLocal(const matrix3x4_t& world) const;        // the way back

    // --- Its parents: null, and the identity, for none ---

    CDmeDag* GetParent() const;
    CUtlVector<CDmeDag*> GetAncestors() const; // the parent first
    CDmeDag* GetPositionParent() const;
    CDmeDag* GetRotationParent() const;
    matrix3x4_t GetRotationParentWorldMatrix() const;
    // A place within its position's parent, as its rotation's parent sees it. What turns the node looks from there.
    Vector PlaceInRotationParent(const Vector& local) const;
    // What takes the local transform to the world. With different parents for position and rotation there is no such
    // matrix: the result only keeps the node's position, and a warning is given.
    matrix3x4_t GetParentWorldMatrix() const;

    // --- What moves it ---

    // The channels that refer to its transform, or to what constraints keep for it.
    CUtlVector<CDmeChannel*> FindDrivingChannels() const;
    CDmeTransformControl* FindTransformControl() const; // that the first such channel reads; null when none does
    // Appends the operators that have to run before the node's place in the world is known, in their order.
    void GatherOperators(CUtlVector<CDmeOperator*>& operators) const;

    void Resolve() override;

private:
    CDmeDag* GetOverrideParent() const; // null also while it is disabled
    struct Frames {
        matrix3x4_t position, rotation; // of the world matrices of its parents
    };
    Frames GetParentFrames() const;

    mutable bool m_bIsInTurn = false; // see CTurn
};
