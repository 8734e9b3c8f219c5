/*
 * Turns a list of children, each with a blend value, into a CBlendUpdateNode (Compile) or a
 * CMotionNodeBlend1D (BuildMotionNode). Both walk m_children in stored order. Compile then sorts a
 * list of indices, and just for user key values, while BuildMotionNode sorts the items themselves.
 * BuildMotionNode descends into children that are motion builders too, and m_bIsBuilding, shared
 * by the nested calls, stops it when a connection leads back to the node.
 */
#include "animgraph/nodes/blend.h"

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/motion/motionnodebuilder.h"
#include "animgraphdoclib/parametermanager.h"
#include "nodehelpers.h"

#include <algorithm>

struct CBlendNodeChild final : Reflection::Object {
    FIELDS(CBlendNodeChild)
    FIELD(CAnimGraphDoc_NodeConnection, m_inputConnection, {}, .hidden = true)
    FIELD(CUtlString, m_name, "Unnamed", .label = "Name", .published = "name")
    FIELD(float, m_blendValue, 0, .label = "Blend Value", .published = "blendValue") // where the child plays alone
    END_FIELDS
};
static void ReflectChild(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::UI::AutoExpand()); }
REFLECTED_CLASS(CBlendNodeChild, Reflection::Object, .label = "Blend Item", .storesClassName = true,
                .reflect = ReflectChild)

// Blends the two children between whose values a value lies.
class CAnimGraphDoc_BlendNode final : public CAnimGraphDoc_Node, public CAnimGraphDoc_MotionNodeBuilder {
public:
    FIELDS(CAnimGraphDoc_BlendNode)
    FIELD(CUtlVector<CBlendNodeChild>, m_children, {}, .label = "Blend Items", .published = "children",
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter, .label = "Blend Source",
          .state = STATE(GetSourceState(self.m_blendValueSource)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .published = "param",
          .metadata = {ChoiceOf("FloatParameter")})
    FIELD(BlendKeyType, m_blendKeyType, {}, .label = "Blend Key Values", .published = "blendKeyType")
    FIELD(bool, m_bLockBlendOnReset, false, .label = "Lock Blend on Reset", .published = "bLockBlendOnReset")
    FIELD(bool, m_bSyncCycles, true, .label = "Sync Cycles", .published = "bSyncCycles")
    FIELD(bool, m_bLoop, true, .label = "Loop", .published = "bLoop")
    FIELD(bool, m_bLockWhenWaning, true, .label = "Lock Blend When Waning", .published = "bLockWhenWaning")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping", .published = "damping")
    END_FIELDS

    INPUT_LIST(m_children)
    bool IsInMotionGraph() const { return GetParameterProvider(); }
    // Reports what is wrong through the context but still returns a node, unlike BuildMotionNode,
    // which returns null for a bad parameter or a loop.
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
    CSmartPtr<CMotionNode> BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                           const CAnimGraphDoc_NodeManager& nodes) const override;

private:
    // Mutable because BuildMotionNode is const. It belongs to the node and not to a call, so one
    // node can't be built by two threads at once.
    mutable bool m_bIsBuilding = false; // so that loops of connections end
};

// Fields are looked up by their published names, and the result is used without a test, so a
// change to a .published string above has to be made here as well.
static void ReflectNode(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.FindField("param")->AddAttribute(Attribute::UI::AnimGraph::EditParameter(
        {AnimParamType_t::ANIMPARAM_FLOAT, 6, &CAnimGraphDoc_BlendNode::GetParameterProvider}));
    // Motions have none of these.
    for (const char* name : {"blendKeyType", "bLockBlendOnReset", "bSyncCycles", "bLoop", "bLockWhenWaning", "damping"})
        type.FindField(name)->AddAttribute(Attribute::UI::Hidden(&CAnimGraphDoc_BlendNode::IsInMotionGraph));
}
REFLECTED_CLASS(CAnimGraphDoc_BlendNode, CAnimGraphDoc_Node, .label = "Blend 1D",
                .bases = BASES(CAnimGraphDoc_BlendNode, CAnimGraphDoc_Node, CAnimGraphDoc_MotionNodeBuilder),
                .metadata = {{"Color", 0x285b49ff}}, .reflect = ReflectNode)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_BlendNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CBlendUpdateNode> node(new CBlendUpdateNode);
    if (m_damping.m_speedFunction == DampingSpeedFunction::NoDamping) context.CheckParameterNetworked(m_param);
    node->m_paramIndex = context.GetParamHandle(m_param);
    // The handle is looked up whatever the source is, but a missing parameter matters just when
    // the value comes from one.
    if (m_blendValueSource == AnimValueSource::Parameter && !node->m_paramIndex.IsValid())
        context.Error(this, "Blend Source set to \"Parameter\", but no parameter is set");
    CopySettings(*this, *node);
    // The limit comes from m_sortedOrder, whose uint8_t entries can tell apart the children 0 to
    // 255.
    if (m_children.Count() > 256)
        context.Error(this, "Blend has %i items, of which only 256 can be played", m_children.Count());

    for (const CBlendNodeChild& child : m_children) {
        // The index is taken before the child is added, so the first gets 0. m_targetValues and
        // m_children grow in step, and one index serves for both.
        node->m_sortedOrder.push_back(uint8_t(node->m_children.Count()));
        node->m_targetValues.push_back(child.m_blendValue);
        node->m_children.push_back(
            context.CompileInput(child.m_inputConnection, *this, "Blend item is missing a connection to a child node"));
    }
    // Only the indices move; values and children stay in item order. Values 10, 0, 5 give the
    // order 1, 2, 0. The sort is stable, so children with equal values keep their item order. For
    // other key types the order remains 0, 1, 2.
    if (m_blendKeyType == BlendKeyType::BlendKey_UserValue)
        std::ranges::stable_sort(node->m_sortedOrder, {}, [&](int child) { return node->m_targetValues[child]; });
    return node;
}

CSmartPtr<CMotionNode> CAnimGraphDoc_BlendNode::BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                                                const CAnimGraphDoc_NodeManager& nodes) const {
    CSmartPtr<CMotionNodeBlend1D> node(new CMotionNodeBlend1D);
    node->m_name = GetName();
    node->m_id = m_nNodeID;
    // Without a parameter provider the index is -1, so a node outside a motion graph ends at the
    // same error as one whose parameter isn't found.
    node->m_nParamIndex = IsInMotionGraph() ? GetParameterProvider()->GetParameterIndex(m_param) : -1;
    if (node->m_nParamIndex < 0) return context.Error(this, "Blend Node set to invalid parameter"), nullptr;
    // True when a child, or a child of a child, leads back here while the loop below still runs.
    // The null goes to the inner caller, whose item then has no child.
    if (m_bIsBuilding) return context.Error(this, "Blend Node is its own child"), nullptr;

    // Set after both early returns, so neither can leave it on and block a later build.
    m_bIsBuilding = true;
    for (const CBlendNodeChild& child : m_children) {
        auto* motion =
            dynamic_cast<const CAnimGraphDoc_MotionNodeBuilder*>(nodes.FindNode(child.m_inputConnection.m_nodeID));
        // Added before the child is known to be a motion builder, so an item with no usable
        // connection still holds its place and key value. The reference outlives the nested build,
        // since that adds to the lists of other nodes.
        MotionBlendItem& item = node->m_blendItems.emplace_back();
        item.m_flKeyValue = child.m_blendValue;
        if (motion) item.m_pChild = motion->BuildMotionNode(context, nodes);
    }
    m_bIsBuilding = false;
    // Done here for every key type. It comes after the loop because it moves the items, each along
    // with its child.
    std::ranges::stable_sort(node->m_blendItems, {}, &MotionBlendItem::m_flKeyValue);
    return node;
}
