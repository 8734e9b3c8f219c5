/*
 * Compiles a list of bones with spring settings into a CJiggleBoneUpdateNode. Each item becomes
 * one JiggleBoneSettings_t in m_opFixedData, in the order of the list, with the bone's name turned
 * into an index and the simulation rate into a time step. The child is compiled once for the whole
 * node.
 */
#include "animgraph/nodes/jigglebone.h"

#include "nodehelpers.h"

struct CJiggleBoneItem {
    FIELDS(CJiggleBoneItem)
    FIELD(CUtlString, m_boneName, {}, .label = "Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(float, m_flSpringStrength, 10, .label = "Spring Strength")
    FIELD(float, m_flSimRateFPS, 90, .label = "Sim Rate (FPS)")
    FIELD(float, m_flDamping, 0.01f, .label = "Damping", .max = 1)
    FIELD(JiggleBoneSimSpace, m_eSimSpace, JiggleBoneSimSpace::SimSpace_World, .label = "Sim Space")
    FIELD(Vector, m_vBoundsMaxLS, Vector(10, 10, 10), .label = "Max", .group = "Movement Limits")
    FIELD(Vector, m_vBoundsMinLS, Vector(-10, -10, -10), .label = "Min", .group = "Movement Limits")
    END_FIELDS

    void GetLabel(CUtlString& label) const { label = m_boneName; }
};
CLASS(CJiggleBoneItem, void, .label = "Item", .elementLabel = CALL(CJiggleBoneItem::GetLabel))

// Lets bones of the child's pose lag behind and spring back.
class CAnimGraphDoc_JiggleBoneNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_JiggleBoneNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlVector<CJiggleBoneItem>, m_items, {}, .label = "Jiggle Bones", .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_JiggleBoneNode, CAnimGraphDoc_Node, .label = "Jiggle Bone",
                .metadata = {{"Color", 0x4c996bff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_JiggleBoneNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    // An empty list is reported, but compilation goes on, so the node and its child still take
    // their place in the graph.
    if (m_items.IsEmpty())
        context.Error(this, "Jiggle Bone node (%s): No items defined; node will do nothing", m_sName.Get());
    CSmartPtr<CJiggleBoneUpdateNode> node(new CJiggleBoneUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    for (const CJiggleBoneItem& item : m_items) {
        JiggleBoneSettings_t& settings = node->m_opFixedData.m_boneSettings.emplace_back();
        // A bone that the model lacks gives -1 without an error, and its entry stays in the list.
        settings.m_nBoneIndex = FindBone(context, item.m_boneName);
        CopySettings(item, settings);
        // The rate becomes the length of a step in seconds: the default of 90 gives 1 / 90, about
        // 0.011. A rate of zero or less gives 0, which avoids dividing by zero and a negative
        // step.
        settings.m_flMaxTimeStep = item.m_flSimRateFPS > 0 ? 1 / item.m_flSimRateFPS : 0;
    }
    return node;
}
