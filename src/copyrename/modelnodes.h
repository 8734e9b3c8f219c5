#pragma once
// The nodes of a model's document that say which materials it shows, as they stand in the file.

#include "common/meshmaterials.h"
#include "copyrename/modelmaterials.h"
#include "morv0/text.h"

#include <algorithm>

inline bool IsClass(const KeyValues3& node, std::initializer_list<TextView> classes) {
    const char* name = node.GetMemberString("_class");
    return std::ranges::any_of(classes, [&](TextView wanted) { return K_stricmp_fast(name, wanted) == 0; });
}
inline bool IsMesh(const KeyValues3& node) { return IsClass(node, {"RenderMeshFile", "GeoCacheMeshFile"}); }
inline bool IsAppendFile(const KeyValues3& node) { return IsClass(node, {"RenderMeshAppendFile"}); }

// Calls `visit` for each child of a node, with whether it or a node above it is disabled.
template <class Visit> void VisitChildren(const KeyValues3& node, bool isDisabled, Visit visit) {
    const KeyValues3* children = node.FindMember("children");
    if (!children || !children->IsArray()) return;
    for (int i = 0; i < children->GetArrayElementCount(); ++i)
        if (const KeyValues3* child = children->GetArrayElement(i); child->IsTable())
            visit(*child, isDisabled || child->GetMemberBool("disabled"));
}

// The same for all nodes below it.
template <class Visit> void VisitNodesBelow(const KeyValues3& node, bool isDisabled, const Visit& visit) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        visit(child, isChildDisabled);
        VisitNodesBelow(child, isChildDisabled, visit);
    });
}

// As loaded models know it.
inline std::string GetBestName(TextView meshName) {
    const std::vector<std::string> names = GetMeshMaterialNames(meshName);
    return names.empty() ? "" : names.front();
}
inline std::string GetReplacedName(const KeyValues3& remap) { return GetBestName(remap.GetMemberString("from")); }

inline void AddRemaps(const KeyValues3& node, MaterialRemapSet& out) {
    const KeyValues3* remaps = node.FindMember("remaps");
    for (int i = 0; remaps && i < remaps->GetArrayElementCount(); ++i) {
        const KeyValues3& remap = *remaps->GetArrayElement(i);
        out.AddRemapPair(GetReplacedName(remap), remap.GetMemberString("to"));
    }
}

// Names behind one that the default group replaces don't count.
inline void EndAtDefaultReplacement(std::vector<std::string>& names, const MaterialRemapSet& defaultRemaps) {
    if (!defaultRemaps.assignToAll)
        EndAtReplacedName(names, [&](const std::string& name) { return defaultRemaps.Map(name); });
}
