#pragma once
// Nodes with a place in space, and the bones among them.

#include "mathlib/decl_types.h"
#include "modeldoc/node.h"

class CModelDocTransform : public CModelDocNode {
public:
    FIELDS(CModelDocTransform)
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin", .dirty = MODELDOC_TRANSFORM,
          .state = STATE(self.m_bOriginLocked ? ReadOnly : Editable))
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles", .dirty = MODELDOC_TRANSFORM,
          .state = STATE(self.m_bAnglesLocked ? ReadOnly : Editable))
    FIELD(float, m_flScale, 1, .notStored = true, .dirty = MODELDOC_TRANSFORM)
    END_FIELDS

    void SetOrigin(const Vector& origin) { Set(&CModelDocTransform::m_vOrigin, origin); }
    void SetAngles(const QAngle& angles) { Set(&CModelDocTransform::m_vAngles, angles); }
    void SetScale(float scale) { Set(&CModelDocTransform::m_flScale, scale); }
    CTransform GetLocalTransform() const;

    // The editor shows them, and changes them no more.
    void LockOrigin() { MarkDirty(MODELDOC_SHOWN_ATTRIBUTES), m_bOriginLocked = true; }
    void LockAngles() { MarkDirty(MODELDOC_SHOWN_ATTRIBUTES), m_bAnglesLocked = true; }

private:
    bool m_bOriginLocked = false, m_bAnglesLocked = false;
};

// Its place is relative to its parent bone: the nearest one above it, whatever stands between them.
class CModelDocBone : public CModelDocTransform {
public:
    FIELDS(CModelDocBone)
    FIELD(bool, m_bDoNotDiscard, false, .key = "do_not_discard", .label = "Do Not Discard")
    END_FIELDS
    CUtlString m_DisplayNote; // in the outliner's second column

    virtual CModelDocBone* GetParentBone() const; // null when there is none
    CTransform GetWorldTransform() const;
    CTransform GetParentWorldTransform() const; // of the parent bone
    matrix3x4_t GetWorldMatrix() const;         // scaled

    void Translate(const Vector& delta) override; // moves bones without a parent bone
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};
