/*
 * Edits and checks blends along one or two pose parameters. A blend in one dimension is a flat
 * list of names and weights. One in two dimensions is a grid of names, m_BlendAnims[row][column],
 * beside a list of weights for the rows and one for the columns, and its setters change these
 * together so that a weight stays with its animations. For validation each blend collects its
 * names through GetReferencedAnimationNames, and a shared check looks them up in the document
 * during pass 1.
 */
#include "modeldoc/animation/blends.h"

#include "modeldoc/animation/animgraph.h"
#include "modeldoc/editorsupport.h"

#include <algorithm>

CLASS(ModelDocBlendItem_t, void)
MODEL_NODE(PoseParam, CModelDocPoseParam, CModelDocNode, .reference = REFERENCE_POSE_PARAMETER,
           .parents = {"PoseParamList"}, .icon = "poseparam",
           .description = "Defines a named pose parameter which is a float value that is an interface to controlling "
                          "sequences.\nShould not be used with AnimGraph, use AnimGraph parameters instead.",
           .traits = MODELDOC_TRAIT_1 | MODELDOC_TRAIT_3, .forcedTraits = REPLACED_BY_ANIMGRAPH)
MODEL_NODE(1DBlend, CModelDoc1DBlend, CModelDocAnimBaseParams, .parents = {"AnimationList"}, .icon = "1dblend",
           .description = "A list of animations which blend in a single dimension.\nShould not be used with AnimGraph, "
                          "use the \"Blend 1D\" node in AnimGraph instead.",
           .traits = MODELDOC_TRAIT_1, .forcedTraits = REPLACED_BY_ANIMGRAPH, .replacements = {"AnimReplacements"})
MODEL_NODE(2DBlend, CModelDoc2DBlend, CModelDocAnimBaseParams, .parents = {"AnimationList"}, .icon = "2Dblend",
           .description = "A list of animations which blend in two dimensions.", .traits = MODELDOC_TRAIT_1,
           .forcedTraits = REPLACED_BY_ANIMGRAPH, .replacements = {"AnimReplacements"})

void CModelDocPoseParam::Validate(CModelDocErrorList& errors, int) const {
    CheckAnimGraphReplacement(*this, "graph parameters", errors);
}

void CModelDocPoseParam::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New pose parameter name:", "name_prompt");
}

// The names come through the virtual method, so those that the base class adds are checked as
// well. Each name that fails gets a warning of its own.
static void CheckReferencedAnimations(const CModelDocAnimBase& blend, const char* none, CModelDocErrorList& errors) {
    CUtlVector<CUtlString> names;
    blend.GetReferencedAnimationNames(names);
    // The text is passed through "%s" so that it is never read as a format itself.
    if (names.empty()) errors.ReportWarning(&blend, "%s", none);
    for (const CUtlString& name : names) {
        // A blend that is in no document finds no node, so each of its names is warned about.
        const CModelDocNode* node =
            blend.GetDocument() ? blend.GetDocument()->FindNodeByName(NAMES_ANIM, name.Get()) : nullptr;
        // A matching name isn't enough: the node also has to be an AnimBase or derive from it.
        if (!node || !node->IsA("AnimBase"))
            errors.ReportWarning(&blend, "Invalid or Disabled Referenced Animation:: %s", name.Get());
    }
}

// --- One dimension --------------------------------------------------------------------------------------

int CModelDoc1DBlend::AddBlendItem(const char* name, float weight) {
    // The item goes to the end whatever its weight, unlike a row or column of the grid, which is
    // moved to its place. With two items in the list the new one gets index 2.
    MarkModified();
    m_BlendList.push_back({name, weight});
    return m_BlendList.Count() - 1;
}

void CModelDoc1DBlend::GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const {
    CModelDocAnimBaseParams::GetReferencedAnimationNames(names);
    for (const ModelDocBlendItem_t& item : m_BlendList) names.push_back(item.m_Name);
}

void CModelDoc1DBlend::Validate(CModelDocErrorList& errors, int pass) const {
    // The comparison with the blend's own name ignores case, so "Run" in a blend called "run" is
    // an error. It is made in every pass, while the lookup of names below waits for pass 1.
    CModelDocAnimBaseParams::Validate(errors, pass);
    for (const ModelDocBlendItem_t& item : m_BlendList)
        if (K_stricmp_fast(item.m_Name, GetName()) == 0)
            errors.ReportError(this, "Animation references itself as blend target");
    CheckAnimGraphReplacement(*this, "\"Blend 1D\" node", errors);
    if (pass == 1) CheckReferencedAnimations(*this, "1D Blend Has No Referenced Animations", errors);
}

// --- Two dimensions -------------------------------------------------------------------------------------

// Beside an equal weight the changed one stays on its side.
static int FindPlaceOfWeight(std::span<const float> weights, int index, float weight) {
    while (index > 0 && weight < weights[index - 1]) --index;
    while (index + 1 < int(weights.size()) && weight > weights[index + 1]) ++index;
    // The weights have to ascend already, or the loops may stop too early. With 0, 1, 2, 3 and
    // index 0 changing to 2.5, the second loop passes 1 and 2 and stops before 3, which gives
    // place 2.
    return index;
}

// Moves one element and shifts those between by one, keeping their order: moving 0 to 2 in a, b,
// c, d gives b, c, a, d. An index outside the list does nothing, which matters for rows from files
// that are shorter than the list of weights.
template <class T> static void MoveElement(CUtlVector<T>& list, int from, int to) {
    if (!list.IsValidIndex(from) || !list.IsValidIndex(to)) return;
    const auto at = [&](int index) { return list.begin() + index; };
    // Equal indices take the second branch, where the rotation covers one element and changes
    // nothing.
    if (from < to)
        std::rotate(at(from), at(from + 1), at(to + 1));
    else
        std::rotate(at(to), at(from), at(from + 1));
}

static void ResizeWeights(CUtlVector<float>& weights, int count) {
    // Repeating the last weight keeps the list ascending as it grows, and the first weight of an
    // empty list is 0. The conditional yields a copy, so the value doesn't refer into the vector
    // while that reallocates.
    weights.resize(count, weights.empty() ? 0 : weights.back());
}

void CModelDoc2DBlend::SetRowCount(int count) {
    count = std::max(count, 0);
    // An unchanged count returns before MarkModified, so the node isn't marked for nothing.
    if (count == m_RowWeights.Count()) return;
    MarkModified();
    ResizeWeights(m_RowWeights, count);
    // New rows get one empty name per column. Rows that stay keep the length they have.
    m_BlendAnims.resize(count, CUtlVector<CUtlString>(m_ColumnWeights.size()));
}

void CModelDoc2DBlend::SetColumnCount(int count) {
    count = std::max(count, 0);
    if (count == m_ColumnWeights.Count()) return;
    MarkModified();
    ResizeWeights(m_ColumnWeights, count);
    // Every row is resized, so rows of uneven length from a file become equal here.
    for (CUtlVector<CUtlString>& row : m_BlendAnims) row.resize(count);
}

void CModelDoc2DBlend::SetRowWeight(int row, float weight) {
    if (!m_RowWeights.IsValidIndex(row)) return;
    MarkModified();
    const int place = FindPlaceOfWeight(m_RowWeights, row, weight);
    // The weight is stored at its old index first, so that it travels with the move. The row's
    // index may be another one afterwards.
    m_RowWeights[row] = weight;
    MoveElement(m_RowWeights, row, place);
    // The same two indices are used for the names as for the weights, which keeps each row of
    // animations with its weight.
    MoveElement(m_BlendAnims, row, place);
}

void CModelDoc2DBlend::SetColumnWeight(int column, float weight) {
    if (!m_ColumnWeights.IsValidIndex(column)) return;
    MarkModified();
    const int place = FindPlaceOfWeight(m_ColumnWeights, column, weight);
    m_ColumnWeights[column] = weight;
    MoveElement(m_ColumnWeights, column, place);
    // A column isn't stored in one piece, so each row moves its own cell. A row too short to have
    // both cells is left alone.
    for (CUtlVector<CUtlString>& row : m_BlendAnims) MoveElement(row, column, place);
}

int CModelDoc2DBlend::AddRow(float weight) {
    const int row = m_RowWeights.Count();
    // The new row starts with the last weight, so the list ascends when SetRowWeight searches it.
    // AddRow(0.5) on 0, 1 first gives 0, 1, 1 and then 0, 0.5, 1. The result is 2 although the row
    // now stands at 1.
    SetRowCount(row + 1);
    SetRowWeight(row, weight);
    return row;
}

int CModelDoc2DBlend::AddColumn(float weight) {
    const int column = m_ColumnWeights.Count();
    SetColumnCount(column + 1);
    SetColumnWeight(column, weight);
    return column;
}

void CModelDoc2DBlend::SetBlendAnim(int row, int column, const char* name) {
    // The column is checked against the row itself and not against m_ColumnWeights, because rows
    // from a file may have another length.
    if (!m_BlendAnims.IsValidIndex(row) || !m_BlendAnims[row].IsValidIndex(column)) return;
    MarkModified();
    m_BlendAnims[row][column] = name;
}

void CModelDoc2DBlend::GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const {
    CModelDocAnimBaseParams::GetReferencedAnimationNames(names);
    // Cells are added row by row, empty and repeated names included.
    for (const CUtlVector<CUtlString>& row : m_BlendAnims) names.insert(names.end(), row.begin(), row.end());
}

void CModelDoc2DBlend::Validate(CModelDocErrorList& errors, int pass) const {
    CModelDocAnimBaseParams::Validate(errors, pass);
    CheckAnimGraphReplacement(*this, "\"Blend 2D\" node", errors);
    if (pass == 1) CheckReferencedAnimations(*this, "2D Blend Has No Referenced Animations", errors);
}
