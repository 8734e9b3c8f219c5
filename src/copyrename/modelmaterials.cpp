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

    CUtlVector<MeshMaterial_t> List(const KeyValues3& root) {
        ListBelow(root, false);
        return std::move(m_Materials);
    }

private:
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
            if (m_DefaultRemap.Map(name)) continue;
            const std::string file = ResolveMaterialInSearchPath(name, searchPath);
            m_Model.AddChildReference(file, kind);
            if (!replaced) AddMaterial({name, file, material.alternateName});
        }
    }

    void AddMaterial(const MeshMaterial_t& material) {
        const auto known = std::ranges::find(m_Materials, material.name, &MeshMaterial_t::name);
        if (known == m_Materials.end())
            m_Materials.push_back(material);
        else if (known->alternateName.empty())
            known->alternateName = material.alternateName;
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
    CUtlVector<MeshMaterial_t> m_Materials;
};

// --- Naming them in the document ---

// The first node of the class below this one, or null.
KeyValues3* FindNode(KeyValues3& node, TextView nodeClass) {
    KeyValues3* children = node.FindMember("children");
    for (int i = 0; children && i < children->GetArrayElementCount(); ++i) {
        KeyValues3& child = *children->GetArrayElement(i);
        if (IsClass(child, {nodeClass})) return &child;
        if (KeyValues3* found = FindNode(child, nodeClass)) return found;
    }
    return nullptr;
}

KeyValues3& AddNode(KeyValues3& parent, TextView nodeClass) {
    KeyValues3& node = *parent.FindOrCreateMember("children")->ArrayAddToTail();
    node.SetMemberString("_class", nodeClass);
    return node;
}

void AddRemap(KeyValues3& group, const CUtlString& from, const CUtlString& to, bool replace) {
    KeyValues3& remaps = *group.FindOrCreateMember("remaps");
    for (int i = 0; i < remaps.GetArrayElementCount(); ++i) {
        KeyValues3& remap = *remaps.GetArrayElement(i);
        if (!IsSameAssetName(SetExtension(remap.GetMemberString("from"), "kmat"), from)) continue;
        if (replace) remap.SetMemberString("to", to);
        return;
    }
    KeyValues3& remap = *remaps.ArrayAddToTail();
    remap.SetMemberString("from", from);
    remap.SetMemberString("to", to);
}

} // namespace

CUtlVector<MeshMaterial_t> ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document) {
    const KeyValues3* root = document.FindMember("rootNode");
    return root ? MaterialLister(model, *root).List(*root) : CUtlVector<MeshMaterial_t>();
}

void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document,
                           const CUtlVector<MeshMaterial_t>& materials) {
    CUtlString note;
    for (const MeshMaterial_t& material : materials)
        if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(material.file)) {
            visit.m_Report.AppendFormat("<font color = yellow>&nbsp;&nbsp;&nbsp;&nbsp;Adding file mesh material %s to "
                                        "DefaultMaterialGroup to remap.<br></font>\n",
                                        material.name.c_str());
            note = CUtlString::CreateFormatted("Automatically generated when renaming material %s to %s",
                                               material.name.c_str(),
                                               move->destinationName.c_str());
        }
    KeyValues3* root = document.FindMember("rootNode");
    if (note.empty() || !root) return;

    KeyValues3* list = FindNode(*root, "MaterialGroupList"); // left out of files while it is empty
    if (!list) list = &AddNode(*root, "MaterialGroupList");
    if (list->GetMemberBool("disabled")) list->SetMemberBool("disabled", false);
    KeyValues3* group = FindNode(*root, "DefaultMaterialGroup");
    // What a disabled one says about the materials had no effect, and must not get one now.
    const bool wasDisabled = group && group->GetMemberBool("disabled");
    if (wasDisabled) {
        group->SetMemberBool("disabled", false);
        if (group->GetMemberBool("use_global_default")) group->SetMemberBool("use_global_default", false);
    }
    if (!group) {
        group = &AddNode(*list, "DefaultMaterialGroup");
        group->SetMemberString("note", note);
        visit.m_Report.Append("<font color = yellow>&nbsp;&nbsp;&nbsp;&nbsp;Adding DefaultMaterialGroup.<br></font>\n");
    }
    for (const MeshMaterial_t& material : materials) {
        const bool isMoved = visit.FindMovedFile(material.file);
        // A model compiles although its mesh names a material that nobody has, but not when it names one itself.
        if (!isMoved && !g_pAssetSystem->FindAsset(material.file.c_str())) continue;
        AddRemap(*group, material.name, material.file, wasDisabled);
        if (!material.alternateName.empty() && isMoved)
            AddRemap(*group, material.alternateName, material.file, wasDisabled);
    }
}
