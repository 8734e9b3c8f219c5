/*
 * Passes layers into and out of groups of terrain elements, matching names without regard to case.
 * Whoever asks a group for an output is led to the CMapTerrainGroupOutputs inside it; elements
 * inside that ask CMapTerrainGroupInputs are led out to the m_Inputs of the group around them.
 * SyncInputs keeps that list in line with the names declared inside, after edits and when the
 * group is added to a document.
 */
#include "mapdoc/terrain/group.h"

#include "mapdoc/mapdoc.h"

CLASS(CTerrainGroupOutput, CTerrainInput)
CLASS(CMapTerrainGroupBase, CMapTerrainElement)
CLASS(CMapTerrainGroup, CMapTerrainGroupBase, .label = "Group",
      .metadata = {{"terrain_elemment_graph_category", "Groups"}, {"terrain_element_is_group"}})
CLASS(CMapTerrainGroupInputs, CMapTerrainElement, .label = "Group Inputs",
      .metadata = {{"terrain_elemment_graph_category", "Groups"}})
CLASS(CMapTerrainGroupOutputs, CMapTerrainElement, .label = "Group Outputs",
      .metadata = {{"terrain_elemment_graph_category", "Groups"}})

template <class Element> static CUtlVector<Element*> GetContent(const CMapTerrainGroupBase& group) {
    CUtlVector<Element*> found;
    for (CMapTerrainElement* element : GetTerrainElements(group.GetContentNode(), false))
        if (auto* match = ElementCast<Element>(element)) found.push_back(match);
    return found;
}

static const CTerrainInput* FindInput(std::span<const CTerrainInput> inputs, const CUtlString& name) {
    const auto found =
        std::ranges::find_if(inputs, [&](const CTerrainInput& input) { return !K_stricmp_fast(input.m_Name, name); });
    return found == inputs.end() ? nullptr : &*found;
}

// --- What goes out --------------------------------------------------------------------------------------

void CMapTerrainGroupBase::GetOutputNames(CUtlVector<CUtlString>& names) const {
    for (const auto* outputs : GetContent<CMapTerrainGroupOutputs>(*this))
        for (const CTerrainInput& input : outputs->m_InternalInputs) names.push_back(input.m_Name);
}

CMapTerrainLayer* CMapTerrainGroupBase::FindOutput(const char* name, int depth) const {
    // The first input with the name decides, even if it leads to no layer: later ones with the
    // same name aren't tried.
    for (const auto* outputs : GetContent<CMapTerrainGroupOutputs>(*this))
        for (const CTerrainInput& input : outputs->m_InternalInputs)
            if (!K_stricmp_fast(input.m_Name, name)) return input.FindLayer(*outputs, depth);
    return nullptr;
}

// --- What comes in --------------------------------------------------------------------------------------

void CMapTerrainGroupInputs::GetOutputNames(CUtlVector<CUtlString>& names) const {
    names.insert(names.end(), m_ExternalInputs.begin(), m_ExternalInputs.end());
}

CMapTerrainLayer* CMapTerrainGroupInputs::FindOutput(const char* name, int depth) const {
    const CMapTerrainGroupBase* group = nullptr;
    // Climbs from the parent and stops at the nearest group, so in nested groups the inner one
    // answers.
    for (CMapNode* node = GetParent(); node && !group; node = GetNodeAroundInTerrain(*node))
        group = ElementCast<CMapTerrainGroupBase>(node);
    const CTerrainInput* input = group ? FindInput(group->m_Inputs, name) : nullptr;
    // The input belongs to the group, so its source is looked for from there and not from this
    // element.
    return input ? input->FindLayer(*group, depth) : nullptr;
}

void CMapTerrainGroupBase::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    for (CTerrainInput& input : m_Inputs) inputs.push_back(&input);
}

// Builds the list anew from what is inside, in that order, and takes over the sources of names
// that remain. If the group had A and B, and B and C are declared now, B keeps its source, C
// starts without one and A is gone. A name declared twice gives one input.
void CMapTerrainGroupBase::SyncInputs() {
    if (!GetContentNode()) return; // a map that isn't loaded may have all of them
    CUtlVector<CTerrainInput> inputs;
    for (const auto* inside : GetContent<CMapTerrainGroupInputs>(*this))
        for (const CUtlString& name : inside->m_ExternalInputs) {
            if (FindInput(inputs, name)) continue;
            inputs.push_back(CTerrainInput(name.Get()));
            if (const CTerrainInput* old = FindInput(m_Inputs, name)) inputs.back().TakeSource(*old);
        }
    // Compares names and their order alone. Most edits change neither, and then the group is not
    // marked as modified and no update is queued.
    if (std::ranges::equal(inputs, m_Inputs, {}, &CTerrainInput::m_Name, &CTerrainInput::m_Name)) return;
    MarkModified();
    m_Inputs = inputs;
    QueueUpdate();
}

// A file may have been written by hand. Undo brings the inputs back by itself, maybe before what is inside is complete.
void CMapTerrainGroupBase::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainElement::OnAddedToMapDoc(document);
    if (g_pDataModel->IsUndoing()) return;
    const CDisableUndo disableUndo;
    // A group without CMapTerrainGroupInputs keeps the inputs it came with here, while an edit
    // would remove them.
    if (!GetContent<CMapTerrainGroupInputs>(*this).empty()) SyncInputs();
}

void CMapTerrainGroupBase::OnEdited(const MapNodeEdit_t& edit) {
    CMapTerrainElement::OnEdited(edit);
    SyncInputs();
}
