/*
 * Keeps the name of a bone as an attribute and serves it as the node's target name, from which
 * derived nodes get their placement.
 */
#pragma once
// Nodes whose place is given relative to a bone that they name.

#include "modeldoc/placement.h"

class CModelDocBoneRelativeNode : public CModelDocNode {
public:
    FIELDS(CModelDocBoneRelativeNode)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone", .editor = EDIT_BONE)
    END_FIELDS

    const char* GetTargetName() const override { return m_ParentBoneName.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocBoneRelativeNode::m_ParentBoneName, name); }
    void Validate(CModelDocErrorList& errors, int pass) const override;

protected:
    // Made from the current name at each call, so fetch it again after the name has changed.
    ModelDocPlacement GetPlacement() const { return ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()); }
};
