#include "animgraphdoclib/motionmatching/motionmatchingnode.h"

#include "animgraph/attributes.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "modeldata/model.h"

static void ReflectGroup(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.FindField("conditions")->AddAttribute(Attribute::UI::Embed());
}
REFLECTED_CLASS(CAnimGraphDoc_MotionItemGroup, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_MotionItemGroup),
                .reflect = ReflectGroup)
REFLECTED_CLASS(CAnimGraphDoc_MotionMatchingNode, CAnimGraphDoc_Node, .label = "Motion Matching",
                .bases = BASES(CAnimGraphDoc_MotionMatchingNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser),
                .metadata = {{"Color", 0x6c7cbaff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

// --- Groups ---------------------------------------------------------------------------------------------

void CAnimGraphDoc_MotionItemGroup::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    CAnimGraphDoc_Object::SetOwner(owner);
    m_conditions.SetOwner(owner);
    for (const CSmartPtr<CAnimGraphDoc_MotionItem>& motion : m_motions)
        if (motion) motion->SetOwner(owner);
}

void CAnimGraphDoc_MotionItemGroup::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    m_conditions.CollectUsedIDs(used);
    for (const CSmartPtr<CAnimGraphDoc_MotionItem>& motion : m_motions)
        if (motion) motion->CollectUsedIDs(used);
}

// --- The node -------------------------------------------------------------------------------------------

void CAnimGraphDoc_MotionMatchingNode::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    CAnimGraphDoc_Node::SetOwner(owner);
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : m_groups)
        if (group) group->SetOwner(owner);
    for (const CSmartPtr<CAnimGraphDoc_MotionMetric>& metric : m_metrics)
        if (metric) metric->SetOwner(owner);
}

void CAnimGraphDoc_MotionMatchingNode::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    for (const CSmartPtr<CAnimGraphDoc_MotionMetric>& metric : m_metrics)
        if (metric) metric->CollectUsedIDs(used);
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : m_groups)
        if (group) group->CollectUsedIDs(used);
}

void CAnimGraphDoc_MotionMatchingNode::CollectSequences(AnimGraphDocSequenceUses& uses) const {
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : m_groups) {
        if (!group) continue;
        for (const CSmartPtr<CAnimGraphDoc_MotionItem>& motion : group->m_motions)
            if (motion) motion->CollectSequences(uses);
    }
}

bool CAnimGraphDoc_MotionMatchingNode::ConvertDeprecatedMetrics(const CModel& model) {
    return std::erase_if(m_metrics, [&](const CSmartPtr<CAnimGraphDoc_MotionMetric>& metric) {
        return metric && metric->ConvertDeprecated(*this, model);
    });
}

bool CAnimGraphDoc_MotionMatchingNode::UpgradeData(void* model) {
    bool isChanged = model && ConvertDeprecatedMetrics(*static_cast<const CModel*>(model));
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : m_groups)
        if (group && group->m_conditions.FixupData(model)) isChanged = true;
    return isChanged;
}
