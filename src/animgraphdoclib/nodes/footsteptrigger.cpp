/*
 * Compiles a list of feet, each with a step phase and tags, into the triggers of a
 * CFootStepTriggerUpdateNode. Each item gives one trigger, in the order of the list; its tags
 * become tag indexes and its foot name becomes a position in the model's m_Feet. Problems with
 * tags are reported to the context, but the node is returned even so.
 */
#include "animgraph/nodes/footsteptrigger.h"

#include "modeldata/model.h"
#include "nodehelpers.h"

struct CFootStepTriggerItem {
    FIELDS(CFootStepTriggerItem)
    FIELD(CUtlString, m_footName, {}, .label = "Foot", .metadata = {ChoiceOf("Foot")})
    FIELD(StepPhase, m_triggerPhase, {}, .label = "Trigger Phase")
    FIELD(CUtlVector<AnimTagID>, m_tags, {}, .label = "Tags", .metadata = {ChoiceOf("Tag")})
    END_FIELDS

    void GetLabel(CUtlString& label) const { label = m_footName; }
};
CLASS(CFootStepTriggerItem, void, .label = "Item", .elementLabel = CALL(CFootStepTriggerItem::GetLabel))

// Activates tags while a foot is on the ground, or while it isn't.
class CAnimGraphDoc_FootStepTriggerNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_FootStepTriggerNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(float, m_flTolerance, 1.5f, .label = "Tolerance")
    FIELD(CUtlVector<CFootStepTriggerItem>, m_items, {}, .label = "Feet", .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS

    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_FootStepTriggerNode, CAnimGraphDoc_Node, .label = "Foot Step Trigger",
                .metadata = {{"Color", 0x4b4a0bff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_FootStepTriggerNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CFootStepTriggerUpdateNode> node(new CFootStepTriggerUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    for (const CFootStepTriggerItem& item : m_items) {
        FootStepTrigger& trigger = node->m_triggers.emplace_back();
        trigger.m_triggerPhase = item.m_triggerPhase;
        for (AnimTagID tag : item.m_tags) {
            // A tag that isn't found still goes in with its negative index, so the trigger keeps
            // one entry for each tag of the item.
            trigger.m_tags.push_back(context.GetTagIndex(tag));
            if (trigger.m_tags.back() < 0) context.Error(this, "Item has invalid tag");
        }
        // Without a model the foot can't be looked up, and m_nFootIndex keeps the value that a new
        // trigger starts with. The same happens, with no error, when no foot has the name. The
        // tags come first because they don't need a model.
        if (!context.GetModel()) continue;
        const CUtlVector<CFootDefinition>& feet = context.GetModel()->m_Feet;
        for (int foot = 0; foot < feet.Count(); ++foot) // of several with the name, the last one
            if (feet[foot].m_name == item.m_footName) trigger.m_nFootIndex = foot;
    }
    return node;
}
