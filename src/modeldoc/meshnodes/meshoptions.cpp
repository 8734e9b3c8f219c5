/*
 * Registers the nodes for levels of detail, material order, sort options and model flags, and
 * answers the editor's questions about them. The level of a LOD group is found from its place in
 * the document whenever it is asked for, so there is no stored number to keep up to date.
 */
#include "modeldoc/meshnodes/meshoptions.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/modeldoc.h"

MODEL_NODE(LODGroup, CModelDocLODGroup, CModelDocMeshList, .parents = {"LODGroupList"}, .icon = "lod_group",
           .description = "A group of meshes that render as a lower-detail LOD replacement beyond a certain threshold.",
           .replacements = {"LODGroupReplacements"})
MODEL_NODE(LODGroupAll, CModelDocLODGroupAll, CModelDocMeshList, .parents = {"LODGroupList"}, .icon = "lod_group",
           .description = "A group of meshes that are present in all lod levels.",
           .replacements = {"LODGroupReplacements"})
MODEL_NODE(MeshDrawOrder, CModelDocMeshDrawOrder, CModelDocNode, .features = FEATURE_TREL,
           .parents = {"RenderMesh", "RenderMeshFile"}, .icon = "meshdraworder",
           .description = "Controls the order of the draw calls for this mesh by specifying the order of materials for "
                          "each draw call the mesh.Only the materials on the original mesh need to be specified, any "
                          "materials no on the mesh will have no effect.")
CLASS(MeshSortMaterialOption_t, void)
MODEL_NODE(MeshSortOptions, CModelDocMeshSortOptions, CModelDocNode, .parents = {"RenderMesh", "RenderMeshFile"},
           .icon = "mesh_sort_options",
           .description = "Per-material sorting options. Normally used for transparency sorting.")
MODEL_NODE(ModelDataFlags, CModelDocModelDataFlags, CModelDocNode, .parents = {"ModelDataList"},
           .icon = "modeldata_flags", .description = "Set specific model flags.  This node is rarely used")

int CModelDocLODGroup::GetLODIndex() const {
    // Only CModelDocLODGroup nodes are counted, so a LODGroupAll in the list takes no number: with
    // the children LODGroupAll, A, B, the levels are A = 0 and B = 1. A node without a document,
    // or a document without the list, gives -1.
    const CModelDocNode* list = GetDocument() ? GetDocument()->FindSingletonNode("LODGroupList") : nullptr;
    return list ? list->GetChildrenOfType<CModelDocLODGroup>(ModelDocDepth::All).Find(this) : -1;
}

bool CModelDocLODGroup::GetDisplayText(CUtlString* text, int) const {
    // The second group with a threshold of 25 reads "LOD 1 (25.0)"; a group outside the list reads
    // "LOD -1".
    text->Format("LOD %d (%.1f)", GetLODIndex(), m_flSwitchThreshold);
    return true;
}

void CModelDocMeshDrawOrder::GetCustomButtons(CUtlVector<Button_t>& buttons) const { buttons = GetListButtons(); }

bool CModelDocMeshDrawOrder::ExecuteCustomButton(int id) {
    // An empty list isn't set again, so pressing the button twice makes no second change, yet the
    // button still counts as handled.
    if (id == LIST_BUTTON_CLEAR && !m_drawOrder.empty()) Set(&CModelDocMeshDrawOrder::m_drawOrder, {});
    return id != LIST_BUTTON_POPULATE;
}

void CModelDocMeshDrawOrder::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // This is the key of m_drawOrder in the header; the two have to change together.
    AddListContentWizardStep(steps, "draw_order", 12);
}
