/*
 * Collects the modifier nodes that apply to a mesh source and runs them in order on its mesh and
 * bind pose. Each one works on what those before it left.
 */
#include "modeldoc/meshmodifier.h"

#include "meshprocessing/skinning.h"

MODEL_NODE(BaseMeshModifier, CModelDocBaseMeshModifier, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"RenderMeshFileBase", "KSNAPFile", "SkeletonFile", "RenderMeshList", "KSNAPList", "Skeleton"})

// A modifier may have nodes below it, which are its own business.
static void AppendModifiersOf(const CModelDocNode& node, CUtlVector<CModelDocBaseMeshModifier*>& modifiers) {
    // Folders and prefabs are looked through as if their children stood here; other nodes end the
    // search.
    for (CModelDocNode* child : node.GetChildren())
        if (auto* modifier = dynamic_cast<CModelDocBaseMeshModifier*>(child))
            modifiers.push_back(modifier);
        else if (child->IsFolder() || child->IsPrefab())
            AppendModifiersOf(*child, modifiers);
}

CUtlVector<CModelDocBaseMeshModifier*> GetMeshModifiers(const CModelDocNode& source, MeshModifierScope_t scope) {
    CUtlVector<CModelDocBaseMeshModifier*> modifiers;
    AppendModifiersOf(source, modifiers);
    // Folders and prefabs on the way up are skipped because the search from the node above them
    // goes through them anyway. Their modifiers would otherwise be applied twice.
    if (scope == MeshModifierScope_t::OwnAndAbove)
        for (const CModelDocNode* above = source.GetParent(); above; above = above->GetParent())
            if (!above->IsFolder() && !above->IsPrefab()) AppendModifiersOf(*above, modifiers);
    std::erase_if(modifiers, [](const CModelDocNode* modifier) { return modifier->IsDisabledInHierarchy(); });
    return modifiers;
}

void ApplyMeshModifiers(const CModelDocNode& source, CPolygonMeshData& mesh, CBoneList& bindPose,
                        CModelDocErrorList& errors, MeshModifierScope_t scope) {
    // Modifiers find bones in the mesh by name, so bones without weights must be added before the
    // first one runs.
    if (!GetBoneWeights(mesh).empty())
        for (const CBoneList::Bone_t& bone : bindPose) mesh.AddString(bone.name);
    for (CModelDocBaseMeshModifier* modifier : GetMeshModifiers(source, scope))
        modifier->ApplyTo(source, mesh, bindPose, errors);
}
