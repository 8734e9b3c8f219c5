/*
 * Carries attachments, morph controls and morph rules from one model document into another, and
 * shortens old bone names in animations and meshes. The copying functions walk a list of the
 * source at every depth and create nodes in the matching list of the destination. The renaming
 * ones change their data in place and share StripBonePrefix, whose result has three meanings: a
 * new name, nothing to do, or an error. They return at the first error, and names changed before
 * it stay changed.
 */
#include "modeldoc/importing.h"

#include "animframes/animframes.h"
#include "meshprocessing/bonelist.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"
#include "polygonmesh/polygonmeshdata.h"

#include <map>
#include <set>

void CopyAttachmentsBetweenDocuments(const CModelDoc& source, float scale, CModelDoc& destination) {
    CModelDocNode* list = destination.FindSingletonNode("AttachmentList");
    // Finds attachments in folders too, but each copy is created right in the list, so the folders
    // aren't carried over.
    for (const CModelDocNode* attachment : GetListedNodes(source, "AttachmentList", "Attachment", ModelDocDepth::All)) {
        CModelDocNode* copy = destination.CreateNode("Attachment", attachment->GetName(), list, CREATE_EXACT_NAME);
        // A node that can't be created under exactly this name is left out without a message.
        if (!copy) continue;
        copy->CopyFrom(*attachment, 0);
        // Has to follow CopyFrom, which brings the unscaled values of the source.
        if (scale != 1) copy->ApplyScaleAndMirror({.m_flScale = scale});
    }
}

void CopyMorphControlsBetweenDocuments(const CModelDoc& source, CModelDoc& destination) {
    CModelDocNode* list = destination.FindSingletonNode("MorphControlList");
    for (const CModelDocNode* control : GetListedNodes(source, "MorphControlList", "MorphControl", ModelDocDepth::All))
        if (CModelDocNode* copy = destination.CreateNode("MorphControl", control->GetName(), list, CREATE_EXACT_NAME))
            copy->CopyFrom(*control, 0);
}

void MergeMorphRules(const CModelDoc& source, CModelDoc& destination, const CModelDocNode* reportNode,
                     CModelDocErrorList& errors) {
    // The rule that stands for one target so far, and the expressions that warnings about it have
    // already named.
    struct Target {
        CModelDocNode* rule = nullptr;
        std::set<CUtlString> reported;
    };
    // Targets that differ only in letter case are the same. Rules without a target share the empty
    // name.
    std::map<CUtlString, Target, NoCaseLess> targets;
    // A missing attribute gives an empty text, so it is compared like an empty expression.
    const auto getText = [](CModelDocNode& rule, const char* member) {
        CUtlString text;
        if (IBaseToolAttr* attribute = rule.FindAttribute(member))
            attribute->AsValue()->GetValueAsString(rule.GetPath(), &text);
        return text;
    };
    const auto compare = [&](const CUtlString& name, Target& target, CModelDocNode& rule) {
        const CUtlString expressions[] = {getText(*target.rule, "expression"), getText(rule, "expression")};
        if (K_stricmp_fast(expressions[0], expressions[1]) == 0) return;
        // Names both sides of a conflict, each expression once per target. If the destination has
        // "a" and the source has "b" and then "c", the warnings are a and b, then only c.
        for (const CUtlString& expression : expressions)
            if (target.reported.insert(expression).second)
                errors.ReportWarning(reportNode, "Conflicting morph rule :: %s = %s", name.Get(), expression.Get());
    };

    CModelDocNode* list = destination.FindSingletonNode("MorphRuleList");
    // The destination goes first, so that its rules are known when those of the source arrive. If
    // it has several for one target, the first is the one that is replaced; the others stay and
    // are only compared.
    for (CModelDocNode* rule : GetListedNodes(destination, "MorphRuleList", "MorphRule", ModelDocDepth::All)) {
        const CUtlString name = getText(*rule, "target");
        Target& target = targets[name];
        if (target.rule)
            compare(name, target, *rule);
        else
            target.rule = rule;
    }
    for (CModelDocNode* rule : GetListedNodes(source, "MorphRuleList", "MorphRule", ModelDocDepth::All)) {
        const CUtlString name = getText(*rule, "target");
        Target& target = targets[name];
        // The comparison must come before CopyFrom, which overwrites the expression that it reads.
        if (target.rule)
            compare(name, target, *rule);
        else
            target.rule = destination.CreateNode("MorphRule", rule->GetName(), list, CREATE_EXACT_NAME);
        // The copy also replaces what an earlier rule of the source has put there, so the last one
        // for a target wins.
        if (target.rule) target.rule->CopyFrom(*rule, 0);
    }
}

// --- Old names of bones ----------------------------------------------------------------------------------

static constexpr std::string_view kOldBonePrefix = "BraskBiped";

// Empty for names that have no such prefix; a name of nothing else gives an error.
static std::optional<CUtlString> StripBonePrefix(const char* name, CModelDocErrorList& errors) {
    // "BraskBiped_Head" and "braskbiped.Head" give "Head". "BraskBipedHead" and "BraskBiped" give
    // an empty text, which means the name stays. "BraskBiped_" has nothing left and gives no
    // value.
    const std::string_view text = name;
    const size_t length = kOldBonePrefix.size();
    // The length is checked first, because text[length] is read below.
    if (text.size() <= length || K_stricmp_fast(text.substr(0, length), kOldBonePrefix) != 0 ||
        (text[length] != '_' && text[length] != '.'))
        return CUtlString();
    if (text.size() > length + 1) return text.substr(length + 1);
    errors.ReportError(nullptr, "Cannot string prefix from bone '%s' - no name remaining!", name);
    return {};
}

void StripBonePrefixFromStreams(CAnimFrameData& animation, CModelDocErrorList& errors) {
    for (int i = 0; i < animation.GetStreamCount(); ++i) {
        // Only transform streams are named after bones; the names of other streams stay.
        if (animation.GetStreamType(i) != MeshStreamType::Transform) continue;
        // A copy, because the error below still needs the former name.
        const CUtlString name = animation.GetStreamName(i);
        const std::optional<CUtlString> newName = StripBonePrefix(name.Get(), errors);
        if (!newName) return;
        if (newName->empty() || animation.RenameStream(i, *newName)) continue;
        return errors.ReportError(nullptr,
                                  "Cannot strip prefix from bone '%s', bone '%s' already exists in the bind pose",
                                  name.Get(),
                                  newName->Get());
    }
}

void StripBonePrefixFromMesh(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) {
    // A copy, because RenameString changes the mesh's own list while this loop runs.
    const CUtlVector<CUtlString> names = mesh.GetStringList();
    for (const CUtlString& name : names) {
        const std::optional<CUtlString> newName = StripBonePrefix(name.Get(), errors);
        if (!newName) return;
        if (newName->empty()) continue;
        // A bone that the bind pose doesn't have can't clash there. If the bind pose refuses the
        // name, the mesh isn't touched, and isFree tells the message which of the two had it.
        const bool isFree = bindPose.FindBone(name) < 0 || bindPose.RenameBone(name, *newName);
        if (isFree && mesh.RenameString(name, *newName)) continue;
        return errors.ReportError(nullptr,
                                  "Cannot strip prefix from bone '%s', bone '%s' already exists in the %s",
                                  name.Get(),
                                  newName->Get(),
                                  isFree ? "mesh" : "bind pose");
    }
}
