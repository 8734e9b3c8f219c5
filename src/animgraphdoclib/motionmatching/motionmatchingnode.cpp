/*
 * Edits the groups, motions and metrics of a motion matching node, and replaces metrics from old
 * files when the node is upgraded. New parts are created by class name through a factory, or
 * directly for a group, and go to AddPart with the owner of what holds them. An upgrade converts
 * the metrics first, which may add block spans to motions in the groups, and then runs the base
 * class.
 */
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"

#include "animgraph/attributes.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "animgraphdoclib/factories.h"
#include "modeldata/model.h"

static void ReflectGroup(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    // This is the published name from the field's declaration, not m_conditions, so the two have
    // to change together.
    type.FindField("conditions")->AddAttribute(Attribute::UI::Embed());
}
REFLECTED_CLASS(CAnimGraphDoc_MotionItemGroup, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_MotionItemGroup),
                .reflect = ReflectGroup)
REFLECTED_CLASS(CAnimGraphDoc_MotionMatchingNode, CAnimGraphDoc_Node, .label = "Motion Matching",
                .bases = BASES(CAnimGraphDoc_MotionMatchingNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser),
                .metadata = {{"Color", 0x6c7cbaff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

// --- Editing --------------------------------------------------------------------------------------------

CAnimGraphDoc_MotionItem* CAnimGraphDoc_MotionItemGroup::AddMotion(const char* className) {
    return AddPart(m_motions, g_AnimGraphDocMotionItemFactory.Create(className), GetOwner());
}
void CAnimGraphDoc_MotionItemGroup::RemoveMotion(const CAnimGraphDoc_MotionItem* motion) {
    // The list may hold null, so a search for null could remove an unrelated empty entry.
    if (motion) m_motions.FindAndRemove(motion);
}
CAnimGraphDoc_MotionItemGroup* CAnimGraphDoc_MotionMatchingNode::AddGroup() {
    return AddPart(m_groups, new CAnimGraphDoc_MotionItemGroup, GetOwner());
}
void CAnimGraphDoc_MotionMatchingNode::RemoveGroup(const CAnimGraphDoc_MotionItemGroup* group) {
    if (group) m_groups.FindAndRemove(group);
}
CAnimGraphDoc_MotionMetric* CAnimGraphDoc_MotionMatchingNode::AddMetric(const char* className) {
    return AddPart(m_metrics, g_AnimGraphDocMotionMetricFactory.Create(className), GetOwner());
}
void CAnimGraphDoc_MotionMatchingNode::RemoveMetric(const CAnimGraphDoc_MotionMetric* metric) {
    if (metric) m_metrics.FindAndRemove(metric);
}

// --- What it has ----------------------------------------------------------------------------------------

void CAnimGraphDoc_MotionMatchingNode::CollectSequences(AnimGraphDocSequenceUses& uses) const {
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : m_groups) {
        if (!group) continue;
        for (const CSmartPtr<CAnimGraphDoc_MotionItem>& motion : group->m_motions)
            if (motion) motion->CollectSequences(uses);
    }
}

bool CAnimGraphDoc_MotionMatchingNode::ConvertDeprecatedMetrics(const CModel* model) {
    // A metric whose conversion gives false stays in the list and can be tried again later, for
    // example once there is a model. Conversions may change the motions but must leave m_metrics
    // alone, since it is being walked here.
    return std::erase_if(m_metrics,
                         [&](const auto& metric) { return metric && metric->ConvertDeprecated(*this, model); });
}

bool CAnimGraphDoc_MotionMatchingNode::UpgradeData(const CModel* model) {
    const bool isConverted = ConvertDeprecatedMetrics(model);
    // The base class has to be called first in this expression: with the operands swapped, a
    // converted metric would skip its upgrade.
    return CAnimGraphDoc_Node::UpgradeData(model) || isConverted;
}
