/*
 * Turns the bones of a document into a flat list, writes such a list back as nodes, and moves a
 * skinned mesh from one skeleton to another. The list names a parent by its index and the document
 * by nesting, so both directions handle a parent before its children. In a document, a bone counts
 * only when it stands below the node "Skeleton".
 */
#include "modeldoc/meshnodes/skeletons.h"

#include "meshprocessing/skinning.h"

#include <algorithm>

MODEL_NODE(
    MeshParentTransform, CModelDocMeshParentTransform, CModelDocBone, .parents = {"Skeleton", "Bone"},
    .icon = "mesh_parent_transform",
    .description =
        "A transform which was the parent of a mesh without explicit skinning defined in the source geometry file",
    .traits = MODELDOC_TRAIT_1 | MODELDOC_TRAIT_2, .replacements = {"BoneReplacements"})

static void AppendBonesBelow(const CModelDocNode& node, int parent, CBoneList& bones,
                             CUtlVector<const CModelDocBone*>* nodes) {
    // The node is pushed and its bone added before the step goes down, so both lists run in the
    // same order. What AddBone returns is the parent index for the bones below.
    for (const CModelDocBone* bone : node.GetChildrenOfType<CModelDocBone>(ModelDocDepth::Folders, FIND_ENABLED)) {
        if (nodes) nodes->push_back(bone);
        AppendBonesBelow(*bone, bones.AddBone(bone->GetName(), parent, bone->GetLocalTransform()), bones, nodes);
    }
}

// Without a node "Skeleton" the list comes back empty. `nodes` is cleared in that case too, so
// nothing of an earlier call stays in it.
CBoneList GatherSkeleton(const CModelDoc& document, CUtlVector<const CModelDocBone*>* nodes) {
    CBoneList bones;
    if (nodes) nodes->clear();
    if (const CModelDocNode* skeleton = document.FindSingletonNode("Skeleton"))
        AppendBonesBelow(*skeleton, -1, bones, nodes);
    return bones;
}

// Null when nothing has the name, when what has it is no bone, or when the bone stands outside the
// skeleton.
static CModelDocBone* FindBoneNode(const CModelDoc& document, const CUtlString& name) {
    auto* bone = dynamic_cast<CModelDocBone*>(document.FindNodeByName(NAMES_BONE, name.Get()));
    return bone && bone->HasAncestor(document.FindSingletonNode("Skeleton")) ? bone : nullptr;
}

void AddSkeletonBones(const CBoneList& bones, CModelDoc& target, bool doNotDiscard, const CModelDoc& imported) {
    // The list itself may hold a parent after its child, for instance once a bone got a new
    // parent. Parents go first here because a child looks for its parent's node in the target.
    for (const int index : bones.GetParentsFirst()) {
        const CBoneList::Bone_t& bone = bones[index];
        const auto* meshParent = dynamic_cast<CModelDocMeshParentTransform*>(FindBoneNode(imported, bone.name));
        if (meshParent && !meshParent->m_bDoNotDiscard) continue;

        // What was left out between the bone and its new parent still counts for its place.
        CTransform transform = bone.transform;
        // Climbs to the nearest ancestor that the target has and folds in each transform on the
        // way. With "tip" at z 2 below a left-out bone at z 2, "tip" gets z 4 below the bone above
        // that. When no ancestor is found, the result is the place in the model, for a node
        // directly below the skeleton.
        CModelDocNode* parent = nullptr;
        for (int i = bone.parent; i >= 0 && !parent; i = bones[i].parent) {
            parent = FindBoneNode(target, bones[i].name);
            if (!parent) transform = ConcatCTransforms(bones[i].transform, transform);
        }
        if (!parent) parent = target.FindSingletonNode("Skeleton");

        const ModelDocClassID type = meshParent ? ModelDocClassID(meshParent->GetClassID()) : "Bone";
        auto* node = dynamic_cast<CModelDocBone*>(
            target.CreateNode(type, bone.name.Get(), parent, CREATE_EXACT_NAME | CREATE_INTERNAL));
        if (!node) continue; // the model has its own
        node->SetOrigin(transform.position);
        node->SetAngles(QuaternionAngles(transform.orientation));
        node->SetScale(transform.scale);
        node->Set(&CModelDocBone::m_bDoNotDiscard, doNotDiscard);
        // Only a node made with the class of `meshParent` passes this cast, so `meshParent` isn't
        // null here.
        if (auto* ownMeshParent = dynamic_cast<CModelDocMeshParentTransform*>(node))
            ownMeshParent->Set(&CModelDocMeshParentTransform::m_sChildMeshName, meshParent->m_sChildMeshName);
    }
}

void RebindMeshToSkeleton(CPolygonMeshData& mesh, const CBoneList& from, const CBoneList& to) {
    bool anyMoves = false;
    CUtlVector<matrix3x4_t> matrices;
    for (const CUtlString& name : mesh.GetStringList()) {
        // Added before the tests below, so a name that one of the skeletons lacks, or a bone that
        // stays, still has its entry. The matrices must line up with the mesh's string list.
        matrix3x4_t& matrix = matrices.emplace_back();
        const int oldBone = from.FindBone(name), newBone = to.FindBone(name);
        if (oldBone < 0 || newBone < 0) continue;
        const CTransform oldPlace = from.GetModelTransform(oldBone), newPlace = to.GetModelTransform(newBone);
        if (CTransformsAlmostEqual(oldPlace, newPlace, 1e-5f, 1e-5f)) continue;
        // Goes from the model into the space of the old bone and out through the new one. Without
        // rotation or scale, a bone that went from x 1 to x 3 moves its points by 2.
        const CTransform move = ConcatCTransforms(newPlace, InvertCTransform(oldPlace));
        matrix = QuaternionMatrixUniformScale(move.orientation, move.position, move.scale);
        anyMoves = true;
    }
    // When no bone has moved, the mesh isn't touched at all and its data stays exactly as it was.
    if (anyMoves) PoseSkinnedMeshData(mesh, matrices);
}
