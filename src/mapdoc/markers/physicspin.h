#pragma once
// Ties a part of its parent's physics to the place where the pin stands.

#include "mapdoc/mapnode.h"

class CMapPhysicsPin : public CMapNode {
public:
    FIELDS(CMapPhysicsPin)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetBodyName, {}, .key = "targetBodyName") // "": the first body
    FIELD(CDmMemberVar<Vector>, m_vTargetOffset, {}, .key = "targetOffset")             // in the body's own space
    FIELD(CDmMemberVar<bool>, m_bConstrainRotation, false, .key = "constrainRotation",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<bool>, m_bRigidConstraint, false, .key = "rigidConstraint", .elementFlags = DMATTRIBUTE_NOTIFY)
    PROP(Vector, "Offset", GetTargetOffset, SetTargetOffset, .label = "Offset", .notStored = true)
    PROP(bool, "Constrain Rotation", GetConstrainRotation, SetConstrainRotation, .label = "Constrain Rotation",
         .notStored = true)
    PROP(bool, "Rigid Constraint", GetRigidConstraint, SetRigidConstraint, .label = "Rigid Constraint",
         .notStored = true)
    END_FIELDS

    Vector GetTargetOffset() const { return m_vTargetOffset; }
    void SetTargetOffset(const Vector& offset) { m_vTargetOffset = offset; }
    bool GetConstrainRotation() const { return m_bConstrainRotation; }
    void SetConstrainRotation(const bool& constrain) { m_bConstrainRotation = constrain; }
    bool GetRigidConstraint() const { return m_bRigidConstraint; }
    void SetRigidConstraint(const bool& rigid) { m_bRigidConstraint = rigid; }

    // While a simulation moves the parent, its pins stay where they are.
    void SetTransformsSuspended(bool suspended) { m_bTransformsSuspended = suspended; }

    void SetOrigin(const Vector& origin) override;
    void SetAngles(const QAngle& angles) override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    int GetTransformCapabilities() const override { return MAPTRANSFORM_MOVE | MAPTRANSFORM_ROTATE; }
    uint32_t GetHiddenFields() const override { return MAPFIELD_SCALES | MAPFIELD_UNIFORM_SCALE; }
    bool IsShownByDocument(const CMapDoc& document) const override;
    CUtlString GetDisplayName() const override;
    void CreateHelpers() override;
    void Render(CToolRenderContext& context) override; // the way from the body, while it is simulated
    void OnAttributeChanged(CDmAttribute* attribute) override;

private:
    bool m_bTransformsSuspended = false;
};
