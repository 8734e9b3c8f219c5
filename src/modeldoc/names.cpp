// The names of nodes.

#include "modeldoc/node.h"

#include <algorithm>

// The index is the namespace number, so the order must follow the enum. The assertion catches a
// wrong count, not a wrong order.
static constexpr const char* kNamespaces[] = {
    "",          "Anim",      "AnimProxy", "Bone",        "MorphControl",   "RenderMesh", "PhysicsShape",
    "HitboxSet", "BodyGroup", "IKChain",   "LookAtChain", "Attachment",     "WeightList", "SkeletalInput",
    "Feet",      "Configs",   "ClothNode", "ClothEffect", "ClothVertexMap", "ScaleSet",   "MaterialGroup",
};
static_assert(std::size(kNamespaces) == NAMES_COUNT);

const char* GetNameNamespaceName(int names) {
    return names >= 0 && names < NAMES_COUNT ? kNamespaces[names] : "INVALID";
}

static bool IsNameCharacter(char c) {
    return (c >= '0' && c <= '9') || (LowerChar(c) >= 'a' && LowerChar(c) <= 'z') || c == '_' || c == '@';
}

bool IsValidModelDocName(std::string_view name) { return std::ranges::all_of(name, IsNameCharacter); }

CUtlString MakeValidModelDocName(std::string_view text) {
    CUtlString name = text;
    // Goes byte by byte and keeps the length: "left arm.01" becomes "left_arm_01".
    for (char& c : name)
        if (!IsNameCharacter(c)) c = '_';
    return name;
}

std::optional<ModelDocQualifiedName> ParseNameWithNamespace(const char* text, bool anyName) {
    // The result is a view into the caller's text, which has to outlive it. Null reads as the
    // empty name, which is valid and general.
    std::string_view name = text ? text : "";
    const size_t colon = name.find(':');
    if (colon == name.npos) {
        if (!anyName && !IsValidModelDocName(name)) return {};
        return ModelDocQualifiedName{NAMES_GENERAL, name};
    }
    const std::string_view prefix = name.substr(0, colon);
    name.remove_prefix(colon + 1);
    // An empty prefix would match the first kind in the loop, so ":pelvis" is refused here. Of
    // several kinds that begin alike the first in the table wins: "B" is Bone, not BodyGroup.
    if (prefix.empty() || (!anyName && !IsValidModelDocName(name))) return {}; // a second colon isn't valid either
    // The beginning of a kind's name is enough: "B:pelvis".
    for (int names = 1; names < NAMES_COUNT; ++names)
        if (K_stricmp_fast(std::string_view(kNamespaces[names]).substr(0, prefix.size()), prefix) == 0)
            return ModelDocQualifiedName{ModelDocNames_t(names), name};
    return {};
}
