#include "copyrename/modelmaterials.h"

#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues3.h"

#include <algorithm>

namespace {

// What a model puts in the place of its materials.
struct MaterialRemapSet {
    std::vector<std::pair<std::string, std::string>> pairs; // from, to
    std::optional<std::string> assignToAll;
    bool partialAssign = false; // some faces get another material, so the mesh's own may be used or not

    void AddRemapPair(const std::string& from, const std::string& to) {
        if (!assignToAll && !Map(from)) pairs.emplace_back(from, to);
    }
    const std::string* Map(TextView material) const {
        if (assignToAll) return &*assignToAll;
        for (const auto& [from, to] : pairs)
            if (IsSameAssetName(from, material)) return &to;
        return nullptr;
    }
};

bool IsClass(const KeyValues3& node, std::initializer_list<TextView> classes) {
    const char* name = node.GetMemberString("_class");
    return std::ranges::any_of(classes, [&](TextView wanted) { return K_stricmp_fast(name, wanted) == 0; });
}
bool IsMesh(const KeyValues3& node) { return IsClass(node, {"RenderMeshFile", "GeoCacheMeshFile"}); }
bool IsAppendFile(const KeyValues3& node) { return IsClass(node, {"RenderMeshAppendFile"}); }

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

void AddRemaps(const KeyValues3& node, bool onlyKnown, MaterialRemapSet& out) {
    const KeyValues3* remaps = node.FindMember("remaps");
    for (int i = 0; remaps && i < remaps->GetArrayElementCount(); ++i) {
        const KeyValues3& remap = *remaps->GetArrayElement(i);
        const std::string from = SetExtension(remap.GetMemberString("from"), "kmat"); // scenes leave it out
        const char* to = remap.GetMemberString("to");
        if (!onlyKnown || g_pAssetSystem->FindAsset(to)) out.AddRemapPair(from, to);
    }
}

// Those that hold for all meshes below the node. Each mesh has more of its own.
void CollectMaterialRemaps(const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        if (isChildDisabled || IsMesh(child) || IsAppendFile(child)) return;
        if (IsClass(child, {"ReplaceMeshMaterials"})) AddRemaps(child, true, out);
        const char* material = child.GetMemberString("material_name");
        if (IsClass(child, {"Assign Material to Faces"}) && g_pAssetSystem->FindAsset(material)) {
            if (child.GetMemberBool("assign_to_all_faces"))
                out.assignToAll = material;
            else
                out.partialAssign = true;
        }
        CollectMaterialRemaps(child, false, out);
    });
}

// The replacements of the whole model.
void ReadMaterialGroups(const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        if (IsClass(child, {"MaterialGroup", "Prefab"})) return;
        if (!IsClass(child, {"DefaultMaterialGroup"})) return ReadMaterialGroups(child, isChildDisabled, out);
        if (isChildDisabled) return;
        AddRemaps(child, false, out);
        if (child.GetMemberBool("use_global_default"))
            out.assignToAll = child.GetMemberString("global_default_material");
    });
}

std::string ResolveMaterialInSearchPath(const std::string& name, const std::string& searchPath) {
    if (searchPath.empty() || g_pFullFileSystem->FileExists(name.c_str(), "CONTENT")) return name;
    const std::string candidate = NormalizeFileName(ComposeFileName(searchPath, K_FileBase(name) + ".kmat"));
    return g_pFullFileSystem->FileExists(candidate.c_str(), "CONTENT") ? candidate : name;
}

class MaterialLister {
public:
    MaterialLister(CCopyRename_Base& model, const KeyValues3& root) : m_Model(model) {
        VisitNodesBelow(root, false, [&](const KeyValues3& node, bool isDisabled) {
            if (IsClass(node, {"MaterialGroupList"})) ReadMaterialGroups(node, isDisabled, m_DefaultRemap);
        });
    }

    // The pieces of a breakable model stand deeper than other meshes, each with replacements of its own.
    void ListBelow(const KeyValues3& node, bool isDisabled) {
        if (m_DefaultRemap.assignToAll) return;
        VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
            MaterialRemapSet remaps;
            CollectMaterialRemaps(child, isChildDisabled, remaps);
            VisitNodesBelow(child, isChildDisabled, [&](const KeyValues3& mesh, bool isMeshDisabled) {
                if (IsMesh(mesh) || IsAppendFile(mesh)) ListMesh(mesh, isMeshDisabled, remaps);
            });
            if (IsClass(child, {"BreakPieceEmbedded"})) TakeOverMaterials(child);
            if (!IsClass(child, {"RenderMeshList", "MaterialGroupList", "Prefab"})) ListBelow(child, isChildDisabled);
        });
    }

private:
    CCopyRename_Base* FindSceneFile(const KeyValues3& mesh) const {
        CCopyRename_Base* scene = m_Model.m_Handlers.FindHandler(mesh.GetMemberString("filename"));
        return scene && scene->GetMaterialList() ? scene : nullptr;
    }

    void ListMesh(const KeyValues3& mesh, bool isDisabled, MaterialRemapSet remaps) {
        const CCopyRename_Base* scene = FindSceneFile(mesh);
        if (!scene) return;
        CollectMaterialRemaps(mesh, isDisabled, remaps);
        std::string searchPath;
        VisitNodesBelow(mesh, isDisabled, [&](const KeyValues3& node, bool) {
            if (searchPath.empty() && IsClass(node, {"RenderMeshMarkup"}))
                searchPath = node.GetMemberString("material_search_path");
        });
        const EReferenceKind kind =
            isDisabled || remaps.partialAssign ? EReferenceKind::Optional : EReferenceKind::Required;
        for (const SceneMaterial_t& material : *scene->GetMaterialList()) {
            const std::string* replaced = remaps.Map(material.name);
            const std::string name = replaced ? *replaced : material.name;
            if (!m_DefaultRemap.Map(name))
                m_Model.AddChildReference(ResolveMaterialInSearchPath(name, searchPath), kind);
        }
    }

    // Such a mesh has no replacements: its scene file itself must follow when a material moves.
    void TakeOverMaterials(const KeyValues3& piece) {
        VisitChildren(piece, false, [&](const KeyValues3& mesh, bool) {
            CCopyRename_Base* scene = IsMesh(mesh) ? FindSceneFile(mesh) : nullptr;
            if (!scene || scene->m_bMaterialsListed) return;
            for (const SceneMaterial_t& material : *scene->GetMaterialList())
                scene->AddChildReference(material.name, EReferenceKind::Required);
            scene->m_bMaterialsListed = true;
        });
    }

    CCopyRename_Base& m_Model;
    MaterialRemapSet m_DefaultRemap;
};

} // namespace

void ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document) {
    if (const KeyValues3* root = document.FindMember("rootNode")) MaterialLister(model, *root).ListBelow(*root, false);
}
