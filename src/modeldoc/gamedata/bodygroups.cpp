/*
 * Registers the mesh list, the body group and its choices, and checks that the meshes named in a
 * list exist. Lists refer to render meshes by name only, and a choice has no stored number: it is
 * worked out from the tree whenever it is asked for.
 */
#include "modeldoc/gamedata/bodygroups.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"

MODEL_NODE(MeshList, CModelDocMeshList, CModelDocNode, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(BodyGroup, CModelDocBodyGroup, CModelDocNode, .names = NAMES_BODY_GROUP, .reference = REFERENCE_BODY_GROUP,
           .parents = {"BodyGroupList"}, .icon = "body_group",
           .description = "A list of choices (each of which is group of meshes), only one of which will be visible at "
                          "a time in-game.",
           .traits = MODELDOC_TRAIT_1)
MODEL_NODE(BodyGroupChoice, CModelDocBodyGroupChoice, CModelDocMeshList, .names = NAMES_BODY_GROUP,
           .parents = {"BodyGroup"}, .icon = "body_group_choice",
           .description = "A list of meshes that form a single choice within a bodygroup.")

int CModelDocMeshList::AddMesh(const char* name) {
    MarkModified();
    m_Meshes.push_back(name);
    return m_Meshes.Count() - 1;
}

void CModelDocMeshList::Validate(CModelDocErrorList& errors, int) const {
    for (const CUtlString& name : m_Meshes) {
        // Such names are let through without a lookup. A missing name that is listed twice gives
        // one warning, as the error list drops repeats.
        const bool isNumbered = name.starts_with("unnamed_"); // as those without a name are called
        if (GetDocument() && !isNumbered && !GetDocument()->FindNodeByName(NAMES_RENDER_MESH, name.Get()))
            errors.ReportWarning(this, "There is no mesh \"%s\" for %s", name.c_str(), GetTypeName());
    }
}

int CModelDocBodyGroupChoice::GetChoiceIndex() const {
    if (!GetParent() || !GetParent()->IsA("BodyGroup")) return -1;
    CUtlVector<CModelDocNode*> choices;
    // The search goes to any depth, so choices deeper in the group count towards the index too,
    // though such a choice itself gets -1. Moving or removing a choice can renumber those after
    // it.
    GetParent()->GetChildrenOfClass("BodyGroupChoice", ModelDocDepth::All, 0, choices);
    return choices.Find(const_cast<CModelDocBodyGroupChoice*>(this));
}

bool CModelDocBodyGroupChoice::GetDisplayText(CUtlString* text, int) const {
    const int index = GetChoiceIndex();
    // The first choice reads "Choice #0 (default)", the third "Choice #2".
    text->Format(index == 0 ? "Choice #%d (default)" : "Choice #%d", index);
    return true;
}

void CModelDocBodyGroup::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New bodygroup name:", "name_prompt");
}
