/*
 * Compiles a plane of items into a CBlend2DUpdateNode and presents some of those items as the
 * node's inputs. Each kind of item fills its own BlendItem_t through the virtual Compile: the base
 * writes place and duration, then the derived class adds a sequence or a child node. Input numbers
 * aren't stored; FindInput works them out by counting the node items in m_items, so they shift
 * when items are added or removed. Entries that are null are passed over throughout.
 */
#include "animgraphdoclib/nodes/blend2d.h"

#include "animgraph/nodes/blend2d.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/unknownclasses.h"
#include "modeldata/sequence.h"
#include "nodehelpers.h"

// --- What lies on the plane -----------------------------------------------------------------------------

REFLECTED_CLASS(CAnimGraphDoc_Blend2DItem, Reflection::Object, .label = "Blend Item",
                KEEPS_STORED_FORM(CAnimGraphDoc_Blend2DItem))

void CAnimGraphDoc_Blend2DItem::Compile(CAnimGraphDoc_CompileContext&, BlendItem_t& item) const {
    // The custom duration is written even when it isn't in use; the flag beside it tells which
    // case holds, and a sequence item replaces the value when the flag is off.
    item.m_vPos = m_blendValue;
    item.m_flDuration = m_flCustomDuration;
    item.m_bUseCustomDuration = m_bUseCustomDuration;
}

// Stands in for an item whose class isn't known. Its place and duration still compile, so the item
// keeps its position in the list, and the error tells the user that it has no pose.
class CAnimGraphDoc_UnknownBlend2DItem final : public CAnimGraphDoc_Blend2DItem {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownBlend2DItem)
    void Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const override {
        CAnimGraphDoc_Blend2DItem::Compile(context, item);
        context.Error(this, "This version doesn't know the type of this blend item, which has no pose");
    }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};
UNKNOWN_CLASS(CAnimGraphDoc_UnknownBlend2DItem, CAnimGraphDoc_Blend2DItem)

static void ReflectNodeItem(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::FriendlyName("Node Item")); }
REFLECTED_CLASS(CAnimGraphDoc_NodeBlend2DItem, CAnimGraphDoc_Blend2DItem, .label = "Node Blend Item",
                .icon = "game:tools/images/animgraph_editor/search_result_node.png", .reflect = ReflectNodeItem)

static void ReflectSequenceItem(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::FriendlyName("Anim Clip Item"));
}
REFLECTED_CLASS(CAnimGraphDoc_SequenceBlend2DItem, CAnimGraphDoc_Blend2DItem, .label = "Sequence Blend Item",
                .icon = "game:tools/images/model_editor/hierarchy_animation.png",
                .bases = BASES(CAnimGraphDoc_SequenceBlend2DItem, CAnimGraphDoc_Blend2DItem,
                               IAnimGraphDoc_TagSpanContainer),
                .elementLabel = CALL(CAnimGraphDoc_SequenceBlend2DItem::GetLabel), .reflect = ReflectSequenceItem)

void CAnimGraphDoc_SequenceBlend2DItem::Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const {
    CAnimGraphDoc_Blend2DItem::Compile(context, item);
    // The sequence may not be found, so the pointer taken from this index is tested before its
    // duration is read.
    item.m_hSequence = context.FindSequenceIndex(GetClipName());
    const ISequence* animation = context.GetSequence(item.m_hSequence);
    // Has to follow the base's Compile, which would overwrite it. With a custom duration of 2 and
    // a sequence of 1.5, the item gets 1.5 when the flag is off and 2 when it is on. With no
    // sequence and the flag off it gets 0.
    if (!m_bUseCustomDuration) item.m_flDuration = animation ? animation->GetDuration() : 0;
    // The clip's own spans are looked up by the remapped name, while the sequence index above
    // comes from the name as stored.
    const CUtlString clipName = context.RemapAnimName(GetClipName());
    // Spans placed on this item and spans that belong to the clip go to the same list, with
    // different messages so that the user can tell which has the bad tag.
    CompileTagSpans(m_tagSpans, this, context, item.m_tags, "Node Span has invalid tag");
    CompileClipTagSpans(clipName, this, context, item.m_tags, "Clip Span has invalid tag");
}

void CAnimGraphDoc_NodeBlend2DItem::Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const {
    CAnimGraphDoc_Blend2DItem::Compile(context, item);
    // No duration is worked out for a child node; the item keeps what the base wrote.
    item.m_pChild.m_nodeIndex = context.CompileChildNode(m_inputConnection);
}

// --- The node -------------------------------------------------------------------------------------------

REFLECTED_CLASS(CAnimGraphDoc_Blend2DNode, CAnimGraphDoc_Node, .label = "Blend 2D",
                .bases = BASES(CAnimGraphDoc_Blend2DNode, CAnimGraphDoc_Node, IAnimGraphDoc_TagSpanContainer,
                               IAnimGraphDoc_SequenceUser, IAnimGraphDoc_ParamSpanContainer),
                .metadata = {{"Color", 0x08442eff}})

static CAnimGraphDoc_NodeBlend2DItem* AsInput(const CSmartPtr<CAnimGraphDoc_Blend2DItem>& item) {
    // A dynamic_cast of null gives null, so an empty entry counts as no input and needs no test of
    // its own.
    return dynamic_cast<CAnimGraphDoc_NodeBlend2DItem*>(item.Get());
}
CAnimGraphDoc_NodeBlend2DItem* CAnimGraphDoc_Blend2DNode::FindInput(int input) const {
    // The count goes down on node items alone, as && skips the rest for others. With a sequence,
    // node A, null and node B, input 1 passes A, which brings it to 0, and stops at B. A negative
    // number never reaches 0 and gives null.
    for (const auto& item : m_items)
        if (auto* found = AsInput(item); found && input-- == 0) return found;
    return nullptr;
}
// Uses the same test as FindInput, so the numbers from 0 up to this count are the ones that find
// an item.
int CAnimGraphDoc_Blend2DNode::GetInputCount() const { return int(std::ranges::count_if(m_items, AsInput)); }
CAnimGraphDoc_NodeConnection CAnimGraphDoc_Blend2DNode::GetInputConnection(int input) const {
    const auto* item = FindInput(input);
    return item ? item->m_inputConnection : CAnimGraphDoc_NodeConnection();
}
void CAnimGraphDoc_Blend2DNode::SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) {
    // A number with no item behind it is ignored.
    if (auto* item = FindInput(input)) item->m_inputConnection = connection;
}
CUtlString CAnimGraphDoc_Blend2DNode::GetInputName(int input) const {
    const auto* item = FindInput(input);
    return item ? item->m_name : CUtlString("Invalid Input");
}

CAnimGraphDoc_Blend2DItem* CAnimGraphDoc_Blend2DNode::AddItem(const char* className) {
    return AddPart(m_items, g_AnimGraphDocBlend2DItemFactory.Create(className), GetOwner());
}
void CAnimGraphDoc_Blend2DNode::RemoveItem(const CAnimGraphDoc_Blend2DItem* item) {
    // m_items may itself hold null, so without this test a null argument could match an empty
    // entry and remove it.
    if (item) m_items.FindAndRemove(item);
}

void CAnimGraphDoc_Blend2DNode::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // The parameter of an axis that follows something else isn't used.
    if (m_blendSourceX != AnimValueSource::Parameter) used.Ignore(m_paramX);
    // Each axis is judged by its own source: with X from a parameter and Y from elsewhere,
    // m_paramY alone is ignored.
    if (m_blendSourceY != AnimValueSource::Parameter) used.Ignore(m_paramY);
    CAnimGraphDoc_Node::CollectUsedIDs(used);
}

void CAnimGraphDoc_Blend2DNode::CollectSequences(AnimGraphDocSequenceUses& uses) const {
    // An item with no sequence name adds the placeholder from GetClipName, the same name that its
    // Compile looks up.
    for (const auto& item : m_items)
        if (auto* sequence = dynamic_cast<const CAnimGraphDoc_SequenceBlend2DItem*>(item.Get()))
            uses.Add(sequence->GetClipName());
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_Blend2DNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CBlend2DUpdateNode> node(new CBlend2DUpdateNode);
    CopySettings(*this, *node);
    node->m_paramX = context.GetParamHandle(m_paramX);
    node->m_paramY = context.GetParamHandle(m_paramY);

    // A missing parameter is reported but doesn't end the compile, so one run can show the faults
    // of both axes and of the items.
    if (m_blendSourceX == AnimValueSource::Parameter && !node->m_paramX.IsValid())
        context.Error(this, "Blend Source for the X Axis set to \"Parameter\", but no parameter is set");
    if (m_blendSourceY == AnimValueSource::Parameter && !node->m_paramY.IsValid())
        context.Error(this, "Blend Source for the Y Axis set to \"Parameter\", but no parameter is set");
    if (m_damping.m_speedFunction == DampingSpeedFunction::NoDamping) {
        context.CheckParameterNetworked(m_paramX);
        context.CheckParameterNetworked(m_paramY);
    }
    // The one failure here that gives up the whole node.
    if (!CompileParamSpans(m_paramSpans, *this, context, node->m_paramSpans.m_spans)) return nullptr;
    CompileTagSpans(m_tagSpans, this, context, node->m_tags, nullptr);

    for (const auto& item : m_items) {
        // Skipping null makes compiled positions differ from those in m_items. For a sequence,
        // null and a node, the node lands at 1 and not 2.
        if (!item) continue;
        // Must come before emplace_back, while the count is still the index that the new item will
        // get.
        if (AsInput(item)) node->m_nodeItemIndices.push_back(node->m_items.Count());
        item->Compile(context, node->m_items.emplace_back());
    }
    return node;
}
