/*
 * Carries out the modifiers that edit a model's document during the compile. GenerateData is the
 * common way in and hands the node's own document to the virtual Apply, which changes nodes or
 * mesh data in place. Modifiers therefore build on each other's results: after a bone was renamed,
 * a later one has to use the new name. Wrong settings and missing targets go to the error list.
 */
#include "modeldoc/meshnodes/modelmodifiers.h"

#include "meshprocessing/skinning.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/nameremap.h"
#include "toolattr/walk.h"

// The modifiers below give no parent list or expansion stage of their own; both are stated here
// once.
MODEL_NODE(BaseModelModifier, CModelDocBaseModelModifier, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"ModelModifierList"}, .expands = MODELDOC_WITH_MODIFIERS)
MODEL_NODE(CopyMeshSkinning, CModelDocModelModifier_CopyMeshSkinning, CModelDocBaseModelModifier,
           .description = "Copy skinning information from one rendermesh to another, based on a simple heuristic.")
MODEL_NODE(ModelModifier_DisableMorph, CModelDocModelModifier_DisableMorph, CModelDocBaseModelModifier,
           .icon = "model_modifier_disable_morph", .description = "Removes all morph data from the compiled model.")
MODEL_NODE(RenameBone, CModelDocModelModifier_RenameBone, CModelDocBaseModelModifier,
           .icon = "model_modifier_rename_bone",
           .description = "Rename the specified bone replacing all references to the original bone name with the new "
                          "bone name.")
MODEL_NODE(ReplaceResourceReferenceSubstring, CModelDocModelModifier_ReplaceResourceReferenceSubstring,
           CModelDocBaseModelModifier, .icon = "model_modifier_resource_substring",
           .description = "Find and replace in resource references across the document (NOTE: Some references like "
                          "materialgroups may be missed with the current implementation.)")
MODEL_NODE(ModelModifier_Translate, CModelDocModelModifier_Translate, CModelDocBaseModelModifier,
           .icon = "model_modifier_translate", .description = "Translate the overall model by the specified vector.")

ModelDocCompileStatus_t CModelDocBaseModelModifier::GenerateData(IModelDocMeshFileLoader&,
                                                                 ModelDocCompileExpansion& out) {
    // The status is the same whether Apply worked, reported errors or was skipped for want of a
    // document. Failures show in the error list only.
    if (GetDocument()) Apply(*GetDocument(), out.GetErrors());
    return MODELDOC_COMPILE_PRODUCED;
}

void CModelDocModelModifier_CopyMeshSkinning::Apply(CModelDoc& document, CModelDocErrorList& errors) const {
    const CModelDocNode* source = document.FindNodeByName(NAMES_RENDER_MESH, m_SourceMesh.Get());
    CModelDocNode* destination = document.FindNodeByName(NAMES_RENDER_MESH, m_DestMesh.Get());
    if (!source) return errors.ReportError(this, "Failed to find source node '%s'", m_SourceMesh.Get());
    if (!destination) return errors.ReportError(this, "Failed to find dest node '%s'", m_DestMesh.Get());
    // TransferSkinning would otherwise read and write the same mesh. Nodes are compared and not
    // names, so two spellings that lead to one node are caught as well.
    if (source == destination) return errors.ReportError(this, "Source and dest cannot be the same");
    const CPolygonMeshData* sourceMesh = source->GetMeshData();
    if (!sourceMesh) return errors.ReportError(this, "Source node has no mesh data");
    // Writable data is asked for last, so a bad source leaves the destination untouched.
    CPolygonMeshData* mesh = destination->GetMeshDataForModify();
    if (!mesh) return errors.ReportError(this, "Dest node has no mesh data");
    // The function takes a range of source meshes; this is a range of one.
    TransferSkinning(*mesh, {&sourceMesh, 1});
}

void CModelDocModelModifier_DisableMorph::Apply(CModelDoc& document, CModelDocErrorList&) const {
    // Controls and rules would otherwise speak of morphs that are gone. The lists are disabled,
    // not deleted, and a document may lack either.
    for (const char* list : {"MorphControlList", "MorphRuleList"})
        if (CModelDocNode* node = document.FindSingletonNode(list)) node->SetDisabled(true);
    // Testing first keeps meshes without morphs from being opened for modification.
    for (CModelDocMesh* node : document.GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All))
        if (node->GetMeshData()->HasMorphs()) RemoveMorphs(*node->GetMeshDataForModify());
}

void RemoveMorphs(CPolygonMeshData& mesh) {
    // Vertices, face vertices and faces each have a morph list of their own, so all three must be
    // emptied.
    for (CMeshMorphList* morphs : {&mesh.m_Vertices.m_Morphs, &mesh.m_FaceVertices.m_Morphs, &mesh.m_Faces.m_Morphs})
        morphs->Purge();
}

void CModelDocModelModifier_RenameBone::Apply(CModelDoc& document, CModelDocErrorList& errors) const {
    const char *from = m_OriginalBoneName.Get(), *to = m_NewBoneName.Get();
    if (!*to) return errors.ReportError(this, "New bone name cannot be empty");
    if (!*from) return errors.ReportError(this, "Original bone name cannot be empty");
    if (m_OriginalBoneName == m_NewBoneName) return errors.ReportError(this, "Bone names must differ");

    // Take hip to pelvis. If hip exists, it is renamed and references follow. If only pelvis
    // exists, just the references are remapped. If neither exists, nothing changes, and
    // m_bErrorOnNotFound decides whether that is an error. When the new name is taken, the method
    // leaves before any reference is touched, so none points to a bone that didn't get the name.
    if (CModelDocNode* bone = document.FindNodeByName(NAMES_BONE, from)) {
        if (!document.RenameNode(bone, to, true))
            return errors.ReportError(
                this, "Unable to rename bone from '%s' to '%s', due to conflict with new name.", from, to);
    } else if (!document.FindNodeByName(NAMES_BONE, to)) { // else it was renamed before
        if (m_bErrorOnNotFound) errors.ReportError(this, "Could not find bone with name '%s' or '%s'", from, to);
        return;
    }
    CModelDocNameRemapTable table;
    table.Insert(from, to);
    // Any kind of node may refer to a bone, so the table goes to all nodes and not just to bones.
    for (int i = 0; i < document.GetNodeCount(); ++i) document.GetNode(i)->RemapReferences(table);
}

bool CModelDocModelModifier_RenameBone::GetDisplayText(CUtlString* text, int) const {
    *text = "RenameBone";
    // Until both names are filled in, the plain label stays.
    if (!m_OriginalBoneName.empty() && !m_NewBoneName.empty())
        text->Format("RenameBone '%s' -> '%s'", m_OriginalBoneName.Get(), m_NewBoneName.Get());
    return true;
}

void CModelDocModelModifier_ReplaceResourceReferenceSubstring::Apply(CModelDoc& document, CModelDocErrorList&) const {
    // An empty search text means that there is nothing to do.
    if (m_FindStr.empty()) return;
    CToolAttrIterator it;
    // Only string attributes that are edited as resources are visited. A reference kept in a plain
    // text field is passed over.
    it.SetFilter(TOOLATTR_STRING, EDIT_RESOURCE);
    for (int i = 0; i < document.GetNodeCount(); ++i) {
        CModelDocNode& node = *document.GetNode(i);
        for (it.Start(node, node.GetPath()); it.IsValid(); it.Advance()) {
            // The comparison gives 0 for a match, so anything else is skipped. An empty pattern
            // lets all attributes through, while "draw_*" would accept "draw_order".
            if (!m_AttrNameMatch.empty() &&
                K_CompareNameWithWildcards(m_AttrNameMatch, it.GetCurrent()->GetName()) != 0)
                continue;
            CUtlString text;
            it.GetValueAsText(&text);
            const std::string replaced = ReplaceText(text, m_FindStr, m_ReplaceStr, false);
            // Written only on a change, so other attributes aren't set needlessly. Replacing
            // "old/" by "new/" turns "old/a.kmat" into "new/a.kmat".
            if (replaced != text) it.SetValueFromText(replaced.c_str());
        }
    }
}

void CModelDocModelModifier_Translate::Apply(CModelDoc& document, CModelDocErrorList&) const {
    // Each node moves what it holds through its own Translate, and all get the same vector.
    for (int i = 0; i < document.GetNodeCount(); ++i) document.GetNode(i)->Translate(m_vTranslation);
}
