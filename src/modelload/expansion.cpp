/*
 * Replaces nodes of a document by what they stand for, stage by stage. Run takes the nodes of the
 * earliest stage that has any left and gives them to Expand, which asks each one through Ask,
 * passes its messages on and disables it once it has produced something. Nodes that can't be made
 * yet wait, and are asked again after another node has been dealt with. Failing on a file for the
 * shape ends the run, while other failures leave messages and the model goes on without the node.
 */
#include "modelload/expansion.h"

#include "common/names.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/importing.h"
#include "modeldoc/meshnodes/bonemodifiers.h"
#include "modelload/nodes.h"
#include "modelload/readahead.h"
#include "modelload/sequences.h"

#include <unordered_set>

namespace {

// Works on one document for one run. It keeps references to the document, the dependencies and the
// errors, and the plain pointer to the path, so these have to outlive it.
class Expansion {
public:
    Expansion(CModelDoc& document, const char* path, IModelDocMeshFileLoader& files,
              CUtlVector<CUtlString>& dependencies, CModelDocErrorList& errors)
        : m_Document(document), m_pPath(path), m_Files(files), m_Dependencies(dependencies), m_Errors(errors) {}

    bool Run() {
        // These are disabled before the first stage, and Expand passes over disabled nodes.
        for (CModelDocNode* node : GetNodes<CModelDocNode>(m_Document))
            if (node->IsExactClass("GeoCacheAnimFile")) {
                m_Errors.ReportWarning(node, "The vertices of \"%s\" don't move in loaded models yet", node->GetName());
                node->SetDisabled(true);
            }
        // The list is fetched anew after each round because expanding adds nodes. The loop ends
        // since Expand marks every node it gets as asked, and takes that mark back only from
        // waiting ones, after another node has produced something or failed.
        for (CUtlVector<CModelDocNode*> nodes = GetNextNodes(); !nodes.empty(); nodes = GetNextNodes()) {
            // All nodes of a round belong to one stage, so the first one speaks for the others.
            const bool readsAhead = nodes[0]->GetTypeDescriptor().expands == MODELDOC_WITH_ANIMATION_FILES;
            size_t read = 0;
            for (size_t i = 0; i < nodes.size(); ++i) {
                // `read` is the index up to which files are read ahead. If the first call takes 4
                // of 10 nodes, the next call comes at node 4 with the remaining 6.
                if (readsAhead && i == read) read += m_Files.Read(std::span(nodes).subspan(i));
                if (!Expand(*nodes[i])) return false;
            }
        }
        for (const CModelDocNode* node : m_Waiting)
            m_Errors.ReportWarning(node, "%s \"%s\" has no parent bone", node->GetTypeName(), node->GetName());
        return true;
    }

private:
    // Those of the first stage that has any left. What a stage makes may belong to the same one, or to an earlier one.
    CUtlVector<CModelDocNode*> GetNextNodes() const {
        // One pass is enough, as a lower stage throws away what was collected so far: stages 3, 1,
        // 2, 1 leave the two nodes of stage 1. This relies on the stages being numbered in their
        // order, with MODELDOC_NOT_LOADED above all that are to be expanded.
        CUtlVector<CModelDocNode*> next;
        ModelDocStage_t first = MODELDOC_NOT_LOADED;
        for (CModelDocNode* node : GetNodes<CModelDocNode>(m_Document)) {
            const ModelDocStage_t stage = node->GetTypeDescriptor().expands;
            if (stage > first || stage == MODELDOC_NOT_LOADED || m_Asked.contains(node)) continue;
            if (stage < first) next.clear();
            first = stage;
            next.push_back(node);
        }
        return next;
    }

    // False means that the whole model is given up. A node that is disabled, waits or fails
    // without being part of the shape still gives true.
    bool Expand(CModelDocNode& node) {
        // Marking comes first, so a node that is reached again through MakeSources does nothing,
        // and animations that refer to each other can't recurse without end.
        if (!m_Asked.insert(&node).second || node.IsDisabledInHierarchy()) return true;
        const ModelDocStage_t stage = node.GetTypeDescriptor().expands;
        CUtlString file;
        if (!node.IsPrefab() && node.GetSourceReference(&file) && file.empty()) { // prefabs watch theirs themselves
            m_Errors.ReportError(&node, "%s \"%s\" has no file yet", node.GetTypeName(), node.GetName());
            node.SetDisabled(true);
            return true;
        }
        // The sources have to exist before this node is asked for its frames. The cast relies on
        // this stage belonging to animation nodes alone.
        if (stage == MODELDOC_WITH_ANIMATION_FRAMES && !MakeSources(static_cast<CModelDocAnimBase&>(node)))
            return false;

        // Messages are collected apart from the others, so that a failure without an error can be
        // given one, and errors can be passed on as warnings.
        CModelDocErrorList problems;
        const ModelDocCompileStatus_t status = Ask(node, problems);
        const bool hasFailed = status == MODELDOC_COMPILE_FAILED;
        if (hasFailed && !problems.HasErrors())
            problems.ReportError(&node, "%s \"%s\" can't be compiled", node.GetTypeName(), node.GetName());
        const bool isWhole = stage == MODELDOC_WITH_BREAK_PIECES; // also without what it breaks into
        for (const ModelDocErrorEntry_t& entry : problems.m_Errors)
            isWhole ? m_Errors.AddWarning(entry.m_pNode, entry.m_Text.c_str())
                    : m_Errors.AddError(entry.m_pNode, entry.m_Text.c_str());
        for (const ModelDocErrorEntry_t& entry : problems.m_Warnings)
            m_Errors.AddWarning(entry.m_pNode, entry.m_Text.c_str());
        // The messages have been passed on by now, so the last error tells why loading ended.
        if (hasFailed && IsPartOfShape(stage)) return false;

        if (status == MODELDOC_COMPILE_NOT_POSSIBLE) { // until another node has made what it needs
            // It stays enabled and marked as asked, so GetNextNodes leaves it out until the mark
            // is taken away below.
            m_Waiting.push_back(&node);
        } else if (status == MODELDOC_COMPILE_PRODUCED || hasFailed) {
            node.SetDisabled(true); // what it made stands for it
            // What is new may be what they lacked. Without their mark, the next round finds them
            // again, even those of an earlier stage.
            for (CModelDocNode* waiting : m_Waiting) m_Asked.erase(waiting);
            m_Waiting.clear();
        }
        return true;
    }

    // Models are shown without other things that can't be made, such as an animation.
    static bool IsPartOfShape(ModelDocStage_t stage) {
        return stage == MODELDOC_WITH_SKELETON_FILES || stage == MODELDOC_WITH_MESH_FILES ||
               stage == MODELDOC_WITH_PHYSICS_FILES || stage == MODELDOC_WITH_CLOTH_FILES;
    }

    // The node gets two chances: GenerateData is called if PrepareCompile had nothing to do. Both
    // write their messages to `problems`, which Expand sorts.
    ModelDocCompileStatus_t Ask(CModelDocNode& node, CModelDocErrorList& problems) {
        ModelDocCompileExpansion out{
            .m_pModelPath = m_pPath, .m_pRealignedBones = &m_RealignedBones, .m_pErrors = &problems};
        CUtlString file;
        // Noted before the node is asked, so that the file is a dependency even when it can't be
        // used.
        if (node.GetSourceReference(&file) && !file.empty()) AppendNewName(m_Dependencies, file);
        const ModelDocStage_t stage = node.GetTypeDescriptor().expands;
        // This has to come before the node is asked, since `out` gives it access to the table that
        // is filled here.
        if (stage == MODELDOC_WITH_SKELETON_FILES || stage == MODELDOC_WITH_MESH_FILES) FindRealignedBones(node);
        ModelDocCompileStatus_t status =
            node.IsExactClass("AnimBindPose") ? ExpandBindPose(node, out) : node.PrepareCompile(m_Files, out);
        if (status == MODELDOC_COMPILE_NOTHING) status = node.GenerateData(m_Files, out);
        for (const CUtlString& name : out.m_Dependencies) AppendNewName(m_Dependencies, name);
        return status;
    }

    // Becomes an animation like others, which has the places of all bones as soon as these are known.
    static ModelDocCompileStatus_t ExpandBindPose(CModelDocNode& node, ModelDocCompileExpansion& out) {
        auto* animation = out.Replace<CModelDocAnim>(node, node.GetParent());
        if (!animation) return MODELDOC_COMPILE_FAILED;
        // The qualified call copies what all nodes have in common and leaves the fields of an
        // animation alone.
        animation->CModelDocNode::CopyFrom(node, 0);
        animation->m_Frames.SetFrameCount(1);
        node.GetParent()->MoveChildAfter(animation, &node);
        return out.Produce(animation);
    }

    // Collects the offsets of bones that modifiers realign, under the names that the bones have in
    // the model. Several modifiers for one bone in the same source add up, in their order.
    void FindRealignedBones(const CModelDocNode& source) {
        ModelDocBoneOffsets_t offsets;
        const CUtlVector<CModelDocBaseMeshModifier*> modifiers =
            GetMeshModifiers(source, MeshModifierScope_t::OwnAndAbove);
        for (size_t i = 0; i < modifiers.size(); ++i)
            if (const auto* realign = dynamic_cast<const CModelDocMeshModifier_ForceRealignBone*>(modifiers[i]);
                realign && realign->m_bAffectAnimation) {
                // Only the modifiers after this one can still rename its target, so the search
                // begins at i + 1.
                CTransform& offset =
                    offsets[GetNameInModel(realign->m_strTargetBone, std::span(modifiers).subspan(i + 1))];
                offset = ConcatCTransforms(offset, realign->GetOffset());
            }
        m_RealignedBones.merge(offsets); // of several files with a bone, the model has that of the first
    }
    // Of a bone that these modifiers may still rename.
    static CUtlString GetNameInModel(const CUtlString& bone, std::span<CModelDocBaseMeshModifier* const> modifiers) {
        // Runs the real renaming on a mesh with one string and one bone, then reads the name back.
        // That way the rules for names needn't be repeated here.
        CPolygonMeshData mesh;
        mesh.AddString(bone);
        CBoneList bones;
        bones.AddBone(bone, -1, {});
        CModelDocErrorList ignored; // they are reported when the mesh is loaded
        for (CModelDocBaseMeshModifier* modifier : modifiers)
            if (modifier->IsExactClass("RenameBonePrefix")) modifier->Apply(mesh, bones, ignored);
        StripBonePrefixFromMesh(mesh, bones, ignored);
        return bones[0].name;
    }

    // Frames may come from animations that are made of frames themselves.
    bool MakeSources(const CModelDocAnimBase& animation) {
        // Expand and this method call each other until the animations at the bottom of the chain
        // are made. Names without a node are passed over.
        CUtlVector<CUtlString> names;
        animation.GetReferencedAnimationNames(names);
        for (const CUtlString& name : names) {
            CModelDocNode* source = m_Document.FindNodeByName(NAMES_ANIM, name.Get());
            if (auto* crossfade = dynamic_cast<CModelDocAnimCrossfade*>(source)) {
                // A crossfade is blended here instead of being expanded. It is marked before its
                // own sources are made, which ends a circle of references.
                if (!m_Asked.insert(crossfade).second) continue;
                if (!MakeSources(*crossfade)) return false;
                BlendCrossfade(*crossfade);
            } else if (source && source->GetTypeDescriptor().expands == MODELDOC_WITH_ANIMATION_FRAMES) {
                // Sources of an earlier stage need nothing here, because Run finishes those stages
                // first.
                if (!Expand(*source)) return false;
            }
        }
        return true;
    }

    CModelDoc& m_Document;
    const char* const m_pPath;
    ReadAheadLoader m_Files;
    CUtlVector<CUtlString>& m_Dependencies;
    CModelDocErrorList& m_Errors;
    // Nodes are known by their address. Expand disables them instead of deleting them.
    std::unordered_set<const CModelDocNode*> m_Asked;
    std::vector<CModelDocNode*> m_Waiting; // asked, too
    ModelDocBoneOffsets_t m_RealignedBones;
};

} // namespace

bool ExpandNodes(CModelDoc& document, const char* path, IModelDocMeshFileLoader& files,
                 CUtlVector<CUtlString>& dependencies, CModelDocErrorList& errors) {
    return Expansion(document, path, files, dependencies, errors).Run();
}
