#pragma once
// Says how much of the body the game's physics has while the child plays.

#include "animgraph/nodes/ragdoll.h"
#include "animgraphdoclib/node.h"
#include "reflection/attributes.h"

class CAnimGraphDoc_RagdollNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_RagdollNode)
    FIELD(CUtlString, m_weightListName, {}, .published = "weightListName") // of the graph's ragdoll component
    FIELD(RagdollPoseControl, m_poseControlMethod, {}, .published = "poseControlMethod")
    NODE_INPUT(m_inputConnection, "In")
    END_FIELDS

    CUtlVector<Attribute::UI::Choice_t> GetWeightListChoices() const; // of the whole document
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
