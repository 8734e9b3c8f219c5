/*
 * Scales and mirrors a whole model by letting each node convert itself, and can swap the names of
 * left and right bones afterwards. Nodes other than attachments come first, then attachments, and
 * then the bones get their new transforms. That order matters because nodes such as the render
 * primitives look up their bone's old transform while they convert. Names are swapped last, and
 * references to them are then remapped throughout the document.
 */
#include "meshprocessing/scaleandmirror.h"

#include "modeldoc/bone.h"
#include "modeldoc/meshnodes/modelmodifiers.h"
#include "modeldoc/nameremap.h"

#include <map>
#include <optional>

MODEL_NODE(ModelModifier_ScaleAndMirror, CModelDocModelModifier_ScaleAndMirror, CModelDocBaseModelModifier,
           .icon = "model_modifier_scale_and_mirror", .description = "Apply a scale to the entire model")

static CUtlVector<CModelDocBone*> GetBones(const CModelDoc& document) {
    // Without a skeleton the list is empty, and both converting and swapping do nothing.
    const CModelDocNode* skeleton = document.FindSingletonNode("Skeleton");
    return skeleton ? skeleton->GetChildrenOfType<CModelDocBone>(ModelDocDepth::All) : CUtlVector<CModelDocBone*>();
}

static void ConvertSkeleton(const CModelDoc& document, const CScaleAndMirrorSettings& settings) {
    const CUtlVector<CModelDocBone*> bones = GetBones(document);
    CUtlVector<CTransform> transforms; // all of them before any bone moves
    for (const CModelDocBone* bone : bones) {
        CTransform& transform = transforms.emplace_back(settings.TransformCTransform(bone->GetWorldTransform()));
        if (!bone->GetParentBone()) continue;
        const CTransform parent = settings.TransformCTransform(bone->GetParentWorldTransform());
        // A bone stores its place relative to its parent, so the converted parent is taken out of
        // the converted world transform. A bone without a parent keeps the world transform.
        transform = ConcatCTransforms(InvertCTransform(parent), transform);
    }
    for (int i = 0; i < bones.Count(); ++i) {
        bones[i]->SetOrigin(transforms[i].position);
        bones[i]->SetAngles(QuaternionAngles(transforms[i].orientation));
        bones[i]->SetScale(transforms[i].scale);
    }
}

// --- Left and right -------------------------------------------------------------------------------------

namespace {

// Left comes first in each row, and SidedName::side is the column. Earlier rows win, so a lone
// "arm_rt" becomes "arm_lt", not "arm_lf".
constexpr const char* kSides[][2] = {
    {"_l", "_r"},
    {"_L", "_R"},
    {"_l", "_r1"},
    {"_L", "_R1"},
    {"_left", "_right"},
    {"_Left", "_Right"},
    {"_LEFT", "_RIGHT"},
    {"_lt", "_rt"},
    {"_lf", "_rt"},
    {"_LT", "_RT"},
    {"_LF", "_RT"},
};

struct SidedName {
    int row, side;
    std::string before, after; // what the token stands between
    std::string GetNameOfOtherSide() const { return before + kSides[row][1 - side] + after; }
};

// Where the name has the token as a word; npos when it hasn't.
size_t FindToken(const std::string& name, std::string_view token, bool anyCase) {
    // The token must end the name or be followed by an underscore. In "arm_left_l", "_l" is first
    // found at 3, where an "e" follows, and then at 8, which counts.
    const auto find = [&](size_t from) {
        if (!anyCase) return name.find(token, from);
        const size_t at = K_stristr_fast(std::string_view(name).substr(from), token);
        return at == name.npos ? at : at + from;
    };
    size_t at = find(0);
    while (at != name.npos && at + token.size() < name.size() && name[at + token.size()] != '_') at = find(at + 1);
    return at;
}

std::optional<SidedName> FindSide(const std::string& name) {
    // All rows are tried in exact case first, so "hand_RT" becomes "hand_LT". Only a name like
    // "arm_lEFT" needs the second pass, and becomes "arm_right".
    for (const bool anyCase : {false, true})
        for (int row = 0; row < int(std::size(kSides)); ++row)
            for (const int side : {0, 1}) {
                const std::string_view token = kSides[row][side];
                const size_t at = FindToken(name, token, anyCase);
                if (at != name.npos) return SidedName{row, side, name.substr(0, at), name.substr(at + token.size())};
            }
    return {};
}

} // namespace

static void SwapLeftAndRight(CModelDoc& document) {
    struct Pair {
        CModelDocBone* bones[2] = {};
        CUtlString newNames[2];
    };
    std::map<std::pair<std::string, std::string>, Pair> pairs;
    for (CModelDocBone* bone : GetBones(document))
        if (const std::optional<SidedName> name = FindSide(bone->GetName())) {
            // Both sides share what stands around the token: "arm_l_twist" and "arm_r_twist" meet
            // under "arm" and "_twist".
            Pair& pair = pairs[{name->before, name->after}];
            pair.bones[name->side] = bone;
            pair.newNames[name->side] = name->GetNameOfOtherSide();
        }

    CModelDocNameRemapTable table;
    for (auto& [pattern, pair] : pairs) {
        CUtlString oldNames[2];
        for (const int side : {0, 1})
            if (pair.bones[side]) oldNames[side] = pair.bones[side]->GetName();
        // When both bones exist they trade their real names, since the table may guess another
        // spelling: "arm_rt" alone would give "arm_lt", but next to "arm_lf" it takes that name.
        if (pair.bones[0] && pair.bones[1]) pair.newNames[0] = oldNames[1], pair.newNames[1] = oldNames[0];
        for (CModelDocBone* bone : pair.bones)
            if (bone) document.RenameNode(bone, ""); // so that both names are free
        for (const int side : {0, 1}) {
            if (!pair.bones[side]) continue;
            // Only a rename that worked goes into the table; otherwise the bone gets its old name
            // back and references to it stay.
            if (document.RenameNode(pair.bones[side], pair.newNames[side].Get(), true))
                table.Insert(oldNames[side].Get(), pair.newNames[side].Get());
            else
                document.RenameNode(pair.bones[side], oldNames[side].Get(), true);
        }
    }
    // Waits for the full table, as applying the halves of a swap one by one would turn "arm_l"
    // into "arm_r" and back.
    for (int i = 0; i < document.GetNodeCount(); ++i) document.GetNode(i)->RemapReferences(table);
}

void CModelDocModelModifier_ScaleAndMirror::Apply(CModelDoc& document, CModelDocErrorList&) const {
    const CScaleAndMirrorSettings settings{m_flScale, m_bMirrorX, m_bMirrorY, m_bMirrorZ, m_bFlipBoneForward};
    CUtlVector<CModelDocNode*> attachments; // other nodes may be placed relative to them
    for (int i = 0; i < document.GetNodeCount(); ++i) {
        CModelDocNode* node = document.GetNode(i);
        if (node->IsA("AttachmentBase"))
            attachments.push_back(node);
        else
            node->ApplyScaleAndMirror(settings);
    }
    for (CModelDocNode* attachment : attachments) attachment->ApplyScaleAndMirror(settings);
    // Has to follow the loops above, or nodes that convert their bone's transform themselves would
    // do so a second time.
    ConvertSkeleton(document, settings);
    if (m_bSwapLeftAndRightBones) SwapLeftAndRight(document);
}
