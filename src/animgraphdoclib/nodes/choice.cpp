/*
 * Compiles a list of options into a CChoiceUpdateNode, with weights turned into shares of their
 * sum. A first pass over m_children adds up the weights, and a second fills three lists in step,
 * for child, share and blend time, so that one index fits them all. Options with no connection
 * keep their place and lead to a single warning.
 */
#include "animgraph/nodes/choice.h"

#include "nodehelpers.h"

// The weight has no fixed scale: 1 and 3 mean the same as 10 and 30. The blend time is this
// option's own, apart from the one that the node has for SingleBlendTime.
struct CChoiceNodeChild {
    FIELDS(CChoiceNodeChild)
    FIELD(CAnimGraphDoc_NodeConnection, m_inputConnection, {}, .hidden = true)
    FIELD(CUtlString, m_name, {}, .label = "Name")
    FIELD(float, m_weight, 0, .label = "Weight") // compared with that of the others
    FIELD(float, m_blendTime, 0.2f, .label = "Blend Time")
    END_FIELDS

    void GetLabel(CUtlString& label) const;
};
CLASS(CChoiceNodeChild, void, .label = "Choice Item", .elementLabel = CALL(CChoiceNodeChild::GetLabel))

// Plays one child after the other, for variety.
class CAnimGraphDoc_ChoiceNode final : public CAnimGraphDoc_Node {
public:
    // Blend Duration shows just for SingleBlendTime, and Don't Reset Same Selection just while
    // m_bResetChosen is on.
    FIELDS(CAnimGraphDoc_ChoiceNode)
    FIELD(CUtlVector<CChoiceNodeChild>, m_children, {}, .label = "Options", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(int32_t, m_seed, RandomInt(0, 0x7fffffff), .hidden = true) // carried only
    FIELD(ChoiceMethod, m_choiceMethod, {}, .label = "Method")
    FIELD(ChoiceChangeMethod, m_choiceChangeMethod, {}, .label = "Change Selection")
    FIELD(ChoiceBlendMethod, m_blendMethod, {}, .label = "Blend Method", .group = "Blending", .changed = CHANGED(2))
    FIELD(float, m_blendTime, 0.2f, .label = "Blend Duration", .group = "Blending",
          .state = STATE(self.m_blendMethod == ChoiceBlendMethod::SingleBlendTime ? Editable : Hidden))
    FIELD(bool, m_bCrossFade, false, .label = "Cross Fade", .group = "Blending")
    FIELD(bool, m_bResetChosen, true, .label = "Reset On Selection", .changed = CHANGED(2))
    FIELD(bool, m_bDontResetSameSelection, false, .label = "Don't Reset Same Selection",
          .state = STATE(self.m_bResetChosen ? Editable : Hidden))
    END_FIELDS

    INPUT_LIST(m_children)
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_ChoiceNode, CAnimGraphDoc_Node, .label = "Choice", .metadata = {{"Color", 0x79843aff}})

void CChoiceNodeChild::GetLabel(CUtlString& label) const {
    // %g drops trailing zeros, so an option "Idle" with weight 0.5 reads "Idle (0.5)".
    label = CUtlString::CreateFormatted("%s (%g)", m_name.Get(), double(m_weight));
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_ChoiceNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CChoiceUpdateNode> node(new CChoiceUpdateNode);
    CopySettings(*this, *node);

    float sum = 0;
    for (const CChoiceNodeChild& child : m_children) sum += child.m_weight;
    // False for a sum of 0, which can't be divided by, and for NaN, which fails both comparisons.
    // This is why it isn't written as sum != 0, which NaN would pass.
    const bool areWeighted = sum < 0 || sum > 0; // not when it is no number
    bool isMissing = false;
    for (const CChoiceNodeChild& child : m_children) {
        node->m_children.emplace_back().m_nodeIndex = context.CompileChildNode(child.m_inputConnection);
        // Weights 1 and 3 give 0.25 and 0.75. Four options of weight 0 get 0.25 each. The count
        // can't be 0 here, as the loop has at least one child when it runs.
        node->m_weights.push_back(areWeighted ? child.m_weight / sum : 1 / float(m_children.Count()));
        node->m_blendTimes.push_back(child.m_blendTime);
        // Gathered over the loop so that the warning comes once, however many options lack a
        // child.
        isMissing |= !child.m_inputConnection.IsValid();
    }
    if (isMissing) context.Warning(this, "Choice node is missing one or more children");
    return node;
}
