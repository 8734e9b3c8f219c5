/*
 * Helpers for reading model documents and for importing into them: they look up listed nodes,
 * place bones and attachments, gather meshes, strip an old prefix from bone names, and carry
 * attachments, morph controls and morph rules into another document. The lookups start at a
 * singleton node and give an empty result when it is missing, so loops over them need no check.
 * Bone prefixes, mesh names and morph targets are compared without regard to case. Failed renames
 * and conflicting rules go to the caller's error list, and what was changed before an error stays
 * changed.
 */
#include "modeldoc/utilities.h"

#include "animframes/animframes.h"
#include "iface/globals.h"
#include "iface/modeldocutils.h"
#include "meshprocessing/bonelist.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/bone.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/lists.h"
#include "polygonmesh/polygonmeshdata.h"

#include <algorithm>
#include <map>
#include <set>

// The nodes of a type below a list of the document.
static CUtlVector<CModelDocNode*> GetListed(const CModelDoc& document, const char* list, const char* type) {
    CUtlVector<CModelDocNode*> nodes;
    // Searches at depth All, while GetListedNodes, otherwise the same, stops at Folders.
    if (const CModelDocNode* singleton = document.FindSingletonNode(list))
        singleton->GetChildrenOfClass(type, ModelDocDepth::All, 0, nodes);
    return nodes;
}

CUtlVector<CModelDocNode*> GetListedNodes(const CModelDoc& document, const char* list, const char* type) {
    CUtlVector<CModelDocNode*> nodes;
    if (const CModelDocNode* singleton = document.FindSingletonNode(list))
        singleton->GetChildrenOfClass(type, ModelDocDepth::Folders, 0, nodes);
    return nodes;
}

void AppendNewName(CUtlVector<CUtlString>& names, const CUtlString& name) {
    const auto isName = [&](const CUtlString& other) { return K_stricmp_fast(other, name) == 0; };
    // The first spelling wins: with "Head" in the list, "head" isn't added.
    if (!name.empty() && std::ranges::none_of(names, isName)) names.push_back(name);
}

// --- Places ---------------------------------------------------------------------------------------------

bool FindBoneTransform(const CModelDoc* document, const char* boneName, CTransform* out) {
    // Set even when the bone isn't found, so a caller may ignore the result and go on with a
    // default transform, as FindAttachmentTransform does.
    if (out) *out = {};
    const auto* bone =
        dynamic_cast<CModelDocBone*>(document ? document->FindNodeByName(NAMES_BONE, boneName) : nullptr);
    if (bone && out) *out = bone->GetWorldTransform();
    return bone;
}

bool FindAttachmentTransform(const CModelDoc* document, const char* attachmentName, CTransform* out) {
    if (out) *out = {};
    const CModelDocAttachment* attachment = FindAttachment(document, attachmentName);
    // Without `out` the answer is only whether the attachment exists.
    if (!attachment || !out) return attachment;
    CTransform parent;
    // The result is ignored on purpose of the default: an attachment whose bone is missing is
    // placed relative to a default transform. The offset is local to the bone, so the parent comes
    // first when the two are joined.
    FindBoneTransform(document, attachment->GetTargetName(), &parent);
    *out =
        ConcatCTransforms(parent, {attachment->m_vRelativeOrigin, 1, AngleQuaternion(attachment->m_aRelativeAngles)});
    return true;
}

// --- Meshes ---------------------------------------------------------------------------------------------

bool GetNamedMeshes(const CModelDoc& document, CUtlVector<ModelDocNamedMesh_t>& out) {
    // False means that the document has no such list; a list without meshes gives true and adds
    // nothing. Results are appended, so what `out` held before stays.
    if (!document.FindSingletonNode("RenderMeshList")) return false;
    int unnamed = 0;
    for (CModelDocNode* node : GetListed(document, "RenderMeshList", "Node")) {
        ModelDocNamedMesh_t mesh{node->GetName(), node, {}};
        // Skipped before a number is given out, so the unnamed meshes count 1, 2, 3 without gaps.
        if (node->GetMeshList(mesh.m_Meshes) < 1) continue;
        if (mesh.m_Name.empty()) mesh.m_Name.Format("unnamed_%d", ++unnamed);
        out.push_back(std::move(mesh));
    }
    return true;
}

int FindNamedMesh(const CUtlVector<ModelDocNamedMesh_t>& meshes, const char* name) {
    // When names repeat, the first mesh is found.
    for (int i = 0; i < meshes.Count(); ++i)
        if (K_stricmp_fast(meshes[i].m_Name, name) == 0) return i;
    return -1;
}

static constexpr std::string_view kOldBonePrefix = "BraskBiped";

// Empty for names that have no such prefix; a name of nothing else gives an error.
static std::optional<CUtlString> StripBonePrefix(const char* name, CModelDocErrorList& errors) {
    // There are three outcomes: a new name, an empty one to leave the bone alone, and no value
    // after an error. "braskbiped_Head" gives "Head", while "BraskBipedHead" and a bare
    // "BraskBiped" are left alone for want of a separator. "BraskBiped_" is the error, as nothing
    // would remain.
    const std::string_view text = name;
    const size_t length = kOldBonePrefix.size();
    // The length is tested first, because the character after the prefix is read below.
    if (text.size() <= length || K_stricmp_fast(text.substr(0, length), kOldBonePrefix) != 0 ||
        (text[length] != '_' && text[length] != '.'))
        return CUtlString();
    if (text.size() > length + 1) return text.substr(length + 1);
    errors.ReportError(nullptr, "Cannot string prefix from bone '%s' - no name remaining!", name);
    return {};
}

void StripBonePrefixFromStreams(CAnimFrameData& animation, CModelDocErrorList& errors) {
    for (int i = 0; i < animation.GetStreamCount(); ++i) {
        // Streams of other types keep their names, even with the prefix.
        if (animation.GetStreamType(i) != MeshStreamType::Transform) continue;
        const CUtlString name = animation.GetStreamName(i);
        const std::optional<CUtlString> newName = StripBonePrefix(name.Get(), errors);
        // The error has been reported already, so this stops without a second one.
        if (!newName) return;
        // A rename that fails is taken to mean that the new name is in use, and ends the loop.
        if (newName->empty() || animation.RenameStream(i, *newName)) continue;
        return errors.ReportError(nullptr,
                                  "Cannot strip prefix from bone '%s', bone '%s' already exists in the bind pose",
                                  name.Get(),
                                  newName->Get());
    }
}

void StripBonePrefixFromMesh(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) {
    // A copy, since renaming changes the mesh's strings during the loop.
    const CUtlVector<CUtlString> names = mesh.GetStringList();
    for (const CUtlString& name : names) {
        const std::optional<CUtlString> newName = StripBonePrefix(name.Get(), errors);
        if (!newName) return;
        if (newName->empty()) continue;
        // A name that the bind pose doesn't have needs no rename there and counts as free. When an
        // error follows, false means that the bind pose refused the name and true that the mesh
        // did, which picks the last word of the message.
        const bool isFree = bindPose.FindBone(name) < 0 || bindPose.RenameBone(name, *newName);
        if (isFree && mesh.RenameString(name, *newName)) continue;
        return errors.ReportError(nullptr,
                                  "Cannot strip prefix from bone '%s', bone '%s' already exists in the %s",
                                  name.Get(),
                                  newName->Get(),
                                  isFree ? "mesh" : "bind pose");
    }
}

// --- From an imported document to another ---------------------------------------------------------------

void CopyAttachmentsBetweenDocuments(const CModelDoc& source, float scale, CModelDoc& destination) {
    CModelDocNode* list = destination.FindSingletonNode("AttachmentList");
    for (const CModelDocNode* attachment : GetListed(source, "AttachmentList", "Attachment")) {
        CModelDocNode* copy = destination.CreateNode("Attachment", attachment->GetName(), list, CREATE_EXACT_NAME);
        // An attachment for which no node could be made is left out, and the others are still
        // copied.
        if (!copy) continue;
        copy->CopyFrom(*attachment, 0);
        // Has to follow CopyFrom, which would otherwise replace the scaled values. The source
        // keeps its size.
        if (scale != 1) copy->ApplyScaleAndMirror({.m_flScale = scale});
    }
}

void CopyMorphControlsBetweenDocuments(const CModelDoc& source, CModelDoc& destination) {
    CModelDocNode* list = destination.FindSingletonNode("MorphControlList");
    for (const CModelDocNode* control : GetListed(source, "MorphControlList", "MorphControl"))
        if (CModelDocNode* copy = destination.CreateNode("MorphControl", control->GetName(), list, CREATE_EXACT_NAME))
            copy->CopyFrom(*control, 0);
}

// Rules are matched by their target and not by the name of their node. The destination's rules are
// entered first; then each source rule overwrites the one for its target, or gets a new node. So
// the source wins over the destination, and a later source rule over an earlier one; a conflict
// only gives warnings.
void MergeMorphRules(const CModelDoc& source, CModelDoc& destination, const CModelDocNode* reportNode,
                     CModelDocErrorList& errors) {
    struct Target {
        // The node in the destination that stands for this target, or null until there is one.
        CModelDocNode* rule = nullptr;
        // Expressions already named in a warning for this target.
        std::set<CUtlString> reported;
    };
    std::map<CUtlString, Target, NoCaseLess> targets;
    const auto getText = [](CModelDocNode& rule, const char* member) {
        // Stays empty when the rule has no such member, so rules without a target all meet under
        // the empty name.
        CUtlString text;
        if (IBaseToolAttr* attribute = rule.FindAttribute(member))
            attribute->AsValue()->GetValueAsString(rule.GetPath(), &text);
        return text;
    };
    const auto compare = [&](const CUtlString& name, Target& target, CModelDocNode& rule) {
        const CUtlString expressions[] = {getText(*target.rule, "expression"), getText(rule, "expression")};
        if (K_stricmp_fast(expressions[0], expressions[1]) == 0) return;
        // Both sides are named, but each expression once per target. If the destination has a, and
        // the source has b and then c, the first conflict warns of a and b. The node then holds b,
        // so the second adds only a warning of c.
        for (const CUtlString& expression : expressions)
            if (target.reported.insert(expression).second)
                errors.ReportWarning(reportNode, "Conflicting morph rule :: %s = %s", name.Get(), expression.Get());
    };

    CModelDocNode* list = destination.FindSingletonNode("MorphRuleList");
    for (CModelDocNode* rule : GetListed(destination, "MorphRuleList", "MorphRule")) {
        const CUtlString name = getText(*rule, "target");
        Target& target = targets[name];
        // Of several rules for one target in the destination, only the first can be overwritten
        // later; the others are compared and stay as they are.
        if (target.rule)
            compare(name, target, *rule);
        else
            target.rule = rule;
    }
    for (CModelDocNode* rule : GetListed(source, "MorphRuleList", "MorphRule")) {
        const CUtlString name = getText(*rule, "target");
        Target& target = targets[name];
        // The comparison must come before CopyFrom, which replaces the expression that it reads.
        if (target.rule)
            compare(name, target, *rule);
        else
            target.rule = destination.CreateNode("MorphRule", rule->GetName(), list, CREATE_EXACT_NAME);
        // If no node could be made the target stays null, and the next source rule for it tries
        // again.
        if (target.rule) target.rule->CopyFrom(*rule, 0);
    }
}

// --- Animation graphs -----------------------------------------------------------------------------------

static const CModelDocRoot* GetRoot(const CModelDoc* document) {
    return document ? dynamic_cast<const CModelDocRoot*>(document->GetRootNode()) : nullptr;
}

bool RequiresAnimGraphCompatibility(const CModelDocNode* node) {
    if (!node || !IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH)) return false;
    // Forcing comes before any look at the document, so it holds even for a node whose root names
    // no graph.
    if (IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH_FORCE)) return true;
    const CModelDocRoot* root = GetRoot(node->GetDocument());
    if (!IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH_CHECK) || !root || root->m_AnimGraphName.empty()) return false;
    // The root names a graph by now, so the answer is yes unless the model's archetype has the
    // attribute. Without the utilities the archetype can't be asked, and the answer is yes as
    // well.
    return !g_pModelDocUtils ||
           !g_pModelDocUtils->GetArchetypeAttribute(root->m_ModelArchetype.Get(), "animgraph_attribute");
}

bool IsModelDocAttributeHidden(const CModelDocNode& node, IBaseToolAttr& attribute) {
    // The flag is read first, so features and archetype are looked up only for attributes that
    // carry it. For the rest, or when compatibility isn't required, the node itself decides.
    return (attribute.GetMetadata()->GetMemberBool("animgraph_incompatible") &&
            RequiresAnimGraphCompatibility(&node)) ||
           node.IsAttributeHiddenByNode(attribute);
}

// --- Physics hulls --------------------------------------------------------------------------------------

#define HULL_SIMPLIFICATION_ALGORITHMS(ROW)                                                                            \
    ROW(QEM, 0, "Quadric Error Metric")                                                                                \
    ROW(IVR, 1, "Incremental Vertex Reduction")                                                                        \
    ROW(Exact, 2, "Exact Hull")                                                                                        \
    ROW(IFR, 3, "Incremental Face Reduction")
// The rows write their numbers out, so changing their order doesn't change the values.
ENUM_ROWS(HullSimplificationAlgorithm_t, HULL_SIMPLIFICATION_ALGORITHMS, .anyCase = true)
