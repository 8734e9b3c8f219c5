#include "copyrename/modelmaterials.h"

#include "common/html.h"
#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues3.h"

#include <algorithm>
#include <map>

void MaterialRemapSet::AddRemapPair(const std::string& from, const std::string& to) {
    if (!assignToAll && !Map(from)) pairs.emplace_back(from, to);
}

const std::string* MaterialRemapSet::Map(TextView material) const {
    if (assignToAll) return &*assignToAll;
    for (const auto& [from, to] : pairs)
        if (IsSameAssetName(from, material)) return &to;
    return nullptr;
}

namespace {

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

// With a model, those that lead to files alone.
void AddRemaps(const KeyValues3& node, CCopyRename_Base* model, MaterialRemapSet& out) {
    const KeyValues3* remaps = node.FindMember("remaps");
    for (int i = 0; remaps && i < remaps->GetArrayElementCount(); ++i) {
        const KeyValues3& remap = *remaps->GetArrayElement(i);
        const std::string from = SetExtension(remap.GetMemberString("from"), "kmat"); // scenes leave it out
        const char* to = remap.GetMemberString("to");
        if (!model || model->FindAsset(to)) out.AddRemapPair(from, to);
    }
}

// Those that hold for all meshes below the node. Each mesh has more of its own.
void CollectMaterialRemaps(CCopyRename_Base& model, const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        if (isChildDisabled || IsMesh(child) || IsAppendFile(child)) return;
        if (IsClass(child, {"ReplaceMeshMaterials"})) AddRemaps(child, &model, out);
        const char* material = child.GetMemberString("material_name");
        if (IsClass(child, {"Assign Material to Faces"}) && *material && model.FindAsset(material)) {
            if (child.GetMemberBool("assign_to_all_faces"))
                out.assignToAll = material;
            else
                out.partialAssign = true;
        }
        CollectMaterialRemaps(model, child, false, out);
    });
}

// The replacements of the whole model.
void ReadMaterialGroups(const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        if (IsClass(child, {"MaterialGroup", "Prefab"})) return;
        if (!IsClass(child, {"DefaultMaterialGroup"})) return ReadMaterialGroups(child, isChildDisabled, out);
        if (isChildDisabled) return;
        AddRemaps(child, nullptr, out);
        if (child.GetMemberBool("use_global_default"))
            out.assignToAll = child.GetMemberString("global_default_material");
    });
}

std::string ResolveMaterialInSearchPath(CCopyRename_Base& model, const std::string& name,
                                        const std::string& searchPath) {
    if (searchPath.empty() || model.FindContentFile(name)) return name;
    const std::string candidate = NormalizeFileName(ComposeFileName(searchPath, K_FileBase(name) + ".kmat"));
    return model.FindContentFile(candidate) ? candidate : name;
}

class MaterialLister {
public:
    MaterialLister(CCopyRename_Base& model, const KeyValues3& root, ModelMaterials_t& out)
        : m_Model(model), m_Out(out) {
        VisitNodesBelow(root, false, [&](const KeyValues3& node, bool isDisabled) {
            if (IsClass(node, {"MaterialGroupList"})) ReadMaterialGroups(node, isDisabled, out.defaultRemap);
        });
        if (!model.IsMaterialOrModel()) return;
        VisitPrefabs(model.m_Handlers, out.prefabs, [&](const CCopyRename_Base& prefab, bool isDisabled) {
            const ModelMaterials_t* shown = isDisabled ? nullptr : prefab.GetModelMaterials();
            if (!shown) return;
            for (const auto& [from, to] : shown->defaultRemap.pairs) out.defaultRemap.AddRemapPair(from, to);
            if (!out.defaultRemap.assignToAll) out.defaultRemap.assignToAll = shown->defaultRemap.assignToAll;
        });
    }

    void List(const KeyValues3& root) { ListBelow(root, false); }

private:
    // The pieces of a breakable model stand deeper than other meshes, each with replacements of its own.
    void ListBelow(const KeyValues3& node, bool isDisabled) {
        if (m_Out.defaultRemap.assignToAll) return;
        VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
            MaterialRemapSet remaps;
            CollectMaterialRemaps(m_Model, child, isChildDisabled, remaps);
            VisitNodesBelow(child, isChildDisabled, [&](const KeyValues3& mesh, bool isMeshDisabled) {
                if (IsMesh(mesh) || IsAppendFile(mesh)) ListMesh(mesh, isMeshDisabled, remaps);
                if (IsClass(mesh, {"Prefab"})) ListPrefab(mesh, isMeshDisabled, remaps);
            });
            if (IsClass(child, {"Prefab"})) ListPrefab(child, isChildDisabled, remaps);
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
        CollectMaterialRemaps(m_Model, mesh, isDisabled, remaps);
        std::string searchPath;
        VisitNodesBelow(mesh, isDisabled, [&](const KeyValues3& node, bool) {
            if (searchPath.empty() && IsClass(node, {"RenderMeshMarkup"}))
                searchPath = node.GetMemberString("material_search_path");
        });
        for (const SceneMaterial_t& material : *scene->GetMaterialList()) {
            const std::string* replaced = remaps.Map(material.name);
            const std::string name = replaced ? *replaced : material.name;
            AddMaterial({name,
                         ResolveMaterialInSearchPath(m_Model, name, searchPath),
                         material.alternateName,
                         isDisabled || remaps.partialAssign},
                        replaced);
        }
    }

    // What it replaces is named in its own document.
    void ListPrefab(const KeyValues3& node, bool isDisabled, const MaterialRemapSet& remaps) {
        if (!m_Model.IsMaterialOrModel()) return;
        const CUtlVector<ModelMaterials_t::Prefab_t> shown{{node.GetMemberString("target_file"), isDisabled}};
        VisitPrefabs(m_Model.m_Handlers, shown, [&](const CCopyRename_Base& prefab, bool isPrefabDisabled) {
            const ModelMaterials_t* known = prefab.GetModelMaterials();
            if (!known) return;
            for (MeshMaterial_t material : known->materials) {
                material.isOptional |= isPrefabDisabled || remaps.partialAssign;
                if (!remaps.Map(material.name)) AddMaterial(material, false);
            }
        });
    }

    void AddMaterial(const MeshMaterial_t& material, bool isNamedInDocument) {
        if (m_Out.defaultRemap.Map(material.name)) return;
        if (m_Model.IsMaterialOrModel())
            m_Model.AddChildReference(material.file,
                                      material.isOptional ? EReferenceKind::Optional : EReferenceKind::Required);
        if (isNamedInDocument) return;
        const auto known = std::ranges::find(m_Out.materials, material.name, &MeshMaterial_t::name);
        if (known == m_Out.materials.end()) return m_Out.materials.push_back(material);
        if (known->alternateName.empty()) known->alternateName = material.alternateName;
        known->isOptional &= material.isOptional;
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
    ModelMaterials_t& m_Out;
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

CUtlVector<ModelMaterials_t::Prefab_t> ListPrefabs(const KeyValues3& document) {
    CUtlVector<ModelMaterials_t::Prefab_t> prefabs;
    if (const KeyValues3* root = document.FindMember("rootNode"))
        VisitNodesBelow(*root, false, [&](const KeyValues3& node, bool isDisabled) {
            if (IsClass(node, {"Prefab"})) prefabs.push_back({node.GetMemberString("target_file"), isDisabled});
        });
    return prefabs;
}

void VisitPrefabs(const CCopyRename_HandlerMap& handlers, const CUtlVector<ModelMaterials_t::Prefab_t>& prefabs,
                  const VisitPrefabFn& visit) {
    std::deque<const CCopyRename_Base*> enabled, disabled;
    const auto add = [&](const CUtlVector<ModelMaterials_t::Prefab_t>& shown, bool isDisabled) {
        for (const ModelMaterials_t::Prefab_t& prefab : shown)
            if (const CCopyRename_Base* file = handlers.FindHandler(prefab.file))
                (isDisabled || prefab.isDisabled ? disabled : enabled).push_back(file);
    };
    HandlerVisitSet visited; // prefabs may show each other
    for (add(prefabs, false); !enabled.empty() || !disabled.empty();) {
        const bool isDisabled = enabled.empty();
        std::deque<const CCopyRename_Base*>& open = isDisabled ? disabled : enabled;
        const CCopyRename_Base* file = open.front();
        open.pop_front();
        if (!visited.insert(file).second) continue;
        visit(*file, isDisabled);
        if (const ModelMaterials_t* shown = file->GetModelMaterials()) add(shown->prefabs, isDisabled);
    }
}

void ListFileMeshMaterials(CCopyRename_Base& model, const KeyValues3& document, ModelMaterials_t& out) {
    if (const KeyValues3* root = document.FindMember("rootNode")) MaterialLister(model, *root, out).List(*root);
}

static void RepeatRemaps(KeyValues3& node, const std::map<std::string, CUtlString>& newNames) {
    KeyValues3* children = node.FindMember("children");
    for (int i = 0; children && i < children->GetArrayElementCount(); ++i)
        RepeatRemaps(*children->GetArrayElement(i), newNames);
    if (!IsClass(node, {"DefaultMaterialGroup", "ReplaceMeshMaterials"})) return;
    MaterialRemapSet known;
    AddRemaps(node, nullptr, known);
    // The old names stay, since other meshes may have them. After a move back, one of them is the new name.
    for (const auto& [from, to] : known.pairs)
        if (const auto renamed = newNames.find(GetAssetNameKey(from)); renamed != newNames.end())
            AddRemap(node, renamed->second, to, true);
}

void ReplaceRenamedMaterials(CReferenceVisitor& visit, KeyValues3& document) {
    KeyValues3* root = document.FindMember("rootNode");
    if (!root) return;
    std::map<std::string, CUtlString> newNames; // by GetAssetNameKey
    VisitNodesBelow(*root, false, [&](const KeyValues3& node, bool) {
        const CCopyRename_Base* scene = visit.m_Handler.m_Handlers.FindHandler(node.GetMemberString("filename"));
        if (!scene || !scene->m_bMaterialsListed || !scene->GetMaterialList()) return;
        for (const SceneMaterial_t& material : *scene->GetMaterialList())
            if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(material.name))
                newNames[GetAssetNameKey(material.name)] = move->destinationName;
    });
    if (!newNames.empty()) RepeatRemaps(*root, newNames);
}

void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document,
                           const CUtlVector<MeshMaterial_t>& materials) {
    CUtlString note;
    for (const MeshMaterial_t& material : materials)
        if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(material.file)) {
            visit.m_Report.Append(
                FormatHtml("<font color = yellow>&nbsp;&nbsp;&nbsp;&nbsp;Adding file mesh material %s to "
                           "DefaultMaterialGroup to remap.<br></font>\n",
                           material.name));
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
