/*
 * Collects the instances of an evaluation, lists their models once each for the instances to refer
 * to by index, and tells whether an element lies at or below a skipped one.
 */
#include "smartprops/result.h"

matrix3x4_t SmartPropOutputInstance_t::GetMatrix() const {
    return QuaternionMatrixScale(transform.orientation, transform.position, GetCombinedScale());
}

SmartPropOutputInstance_t& CSmartPropEvaluationResult::AddInstance() {
    // Resetting the scratch instance drops what the previous caller wrote to it.
    if (IsFull()) return m_Scratch = SmartPropOutputInstance_t();
    return m_Instances.emplace_back();
}

SmartPropOutputInstance_t& CSmartPropEvaluationResult::AddModelInstance(const CResourceName& model) {
    SmartPropOutputInstance_t& instance = AddInstance();
    if (&instance == &m_Scratch || model.IsEmpty() || !model.GetResourceType()) return instance;
    // The count is the index a new model is about to get, so it must be taken before the push.
    auto [place, isNew] = m_ModelIndices.try_emplace(model.GetId(), m_Models.Count());
    if (isNew) m_Models.push_back(model);
    instance.modelIndex = place->second;
    return instance;
}

const CResourceName& CSmartPropEvaluationResult::GetInstanceModel(const SmartPropOutputInstance_t& instance) const {
    static const CResourceName none;
    return m_Models.IsValidIndex(instance.modelIndex) ? m_Models[instance.modelIndex] : none;
}

bool CSmartPropEvaluationResult::IsInSkippedElement(SmartPropElementPath_t path) const {
    // Climbs towards the root, and an emptied path means no match.
    if (m_SkippedElements.empty()) return false;
    while (!path.empty() && !m_SkippedElements.contains(path)) path.pop_back();
    return !path.empty();
}
