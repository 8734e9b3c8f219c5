#include "copyrename/modelmaterials.h"

#include "common/html.h"
#include "common/meshmaterials.h"
#include "copyrename/handlermap.h"
#include "copyrename/names.h"
#include "copyrename/scenefile.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues3.h"

#include <algorithm>
#include <unordered_map>

void MaterialRemapSet::AddRemapPair(const std::string& from, const std::string& to) {
    if (!assignToAll && !Map(from)) pairs.emplace_back(from, to);
}

void MaterialRemapSet::Add(const MaterialRemapSet& others) {
    for (const auto& [from, to] : others.pairs) AddRemapPair(from, to);
    if (!assignToAll) assignToAll = others.assignToAll;
}

bool MaterialRemapSet::IsReplaced(const std::string& name) const {
    const std::string* to = Map(name);
    return to && !IsSameAssetName(*to, name);
}

const std::string* MaterialRemapSet::Map(std::span<const std::string> names) const {
    if (assignToAll) return &*assignToAll;
    for (const std::string& name : names)
        for (const auto& [from, to] : pairs)
            if (IsSameAssetName(from, name)) return &to;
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

// As loaded models know it.
std::string GetBestName(TextView meshName) {
    const std::vector<std::string> names = GetMeshMaterialNames(meshName);
    return names.empty() ? "" : names.front();
}
std::string GetReplacedName(const KeyValues3& remap) { return GetBestName(remap.GetMemberString("from")); }

void AddRemaps(const KeyValues3& node, MaterialRemapSet& out) {
    const KeyValues3* remaps = node.FindMember("remaps");
    for (int i = 0; remaps && i < remaps->GetArrayElementCount(); ++i) {
        const KeyValues3& remap = *remaps->GetArrayElement(i);
        out.AddRemapPair(GetReplacedName(remap), remap.GetMemberString("to"));
    }
}

// Names behind one that the default group replaces don't count.
void EndAtDefaultReplacement(std::vector<std::string>& names, const MaterialRemapSet& defaultRemaps) {
    if (!defaultRemaps.assignToAll)
        EndAtReplacedName(names, [&](const std::string& name) { return defaultRemaps.Map(name); });
}

// Those that hold for all meshes below the node. Each mesh has more of its own.
void CollectMaterialRemaps(CCopyRename_Base& model, const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        if (isChildDisabled || IsMesh(child) || IsAppendFile(child)) return;
        if (IsClass(child, {"ReplaceMeshMaterials"})) AddRemaps(child, out);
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
        AddRemaps(child, out);
        if (child.GetMemberBool("use_global_default"))
            out.assignToAll = child.GetMemberString("global_default_material");
    });
}

std::string FindSearchPath(const KeyValues3& mesh) {
    std::string searchPath;
    VisitNodesBelow(mesh, false, [&](const KeyValues3& node, bool) {
        if (searchPath.empty() && IsClass(node, {"RenderMeshMarkup"}))
            searchPath = node.GetMemberString("material_search_path");
    });
    return searchPath;
}

class MaterialLister {
public:
    MaterialLister(CCopyRename_Base& model, const KeyValues3& root, ModelMaterials_t& out)
        : m_Model(model), m_Out(out) {
        VisitNodesBelow(root, false, [&](const KeyValues3& node, bool) {
            if (IsMesh(node)) m_MeshNumbers.emplace(&node, int(m_MeshNumbers.size()));
        });
        if (!model.IsMaterialOrModel()) return;
        VisitPrefabs(model.m_Handlers, out.prefabs, [&](const CCopyRename_Base& prefab, bool isDisabled) {
            const ModelMaterials_t* shown = isDisabled ? nullptr : prefab.GetModelMaterials();
            if (shown) out.defaultRemap.Add(shown->defaultRemap);
        });
    }

    void List(const KeyValues3& root) {
        ListBelow(root, false);
        VisitNodesBelow(root, false, [&](const KeyValues3& node, bool) {
            if (const char* own = node.GetMemberString("material_name"); *own && !IsMesh(node)) NoteName(Find(own, ""));
        });
    }

private:
    // The pieces of a breakable model stand deeper than other meshes, each with replacements of its own.
    void ListBelow(const KeyValues3& node, bool isDisabled) {
        if (m_Out.defaultRemap.assignToAll) return;
        VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
            MaterialRemapSet remaps;
            CollectMaterialRemaps(m_Model, child, isChildDisabled, remaps);
            VisitNodesBelow(child, isChildDisabled, [&](const KeyValues3& mesh, bool isMeshDisabled) {
                if (IsMesh(mesh)) ListMesh(mesh, isMeshDisabled, remaps);
                if (IsClass(mesh, {"Prefab"})) ListPrefab(mesh, isMeshDisabled, remaps);
            });
            if (IsClass(child, {"Prefab"})) ListPrefab(child, isChildDisabled, remaps);
            if (IsClass(child, {"BreakPieceEmbedded"})) TakeOverMaterials(child);
            if (!IsClass(child, {"RenderMeshList", "MaterialGroupList", "Prefab"})) ListBelow(child, isChildDisabled);
        });
    }

    CCopyRename_SceneFile* FindSceneFile(const KeyValues3& mesh) const {
        return dynamic_cast<CCopyRename_SceneFile*>(m_Model.m_Handlers.FindHandler(mesh.GetMemberString("filename")));
    }

    void ListMesh(const KeyValues3& mesh, bool isDisabled, MaterialRemapSet remaps) {
        CollectMaterialRemaps(m_Model, mesh, isDisabled, remaps);
        const std::string searchPath = FindSearchPath(mesh);
        m_nMesh = m_MeshNumbers.at(&mesh);
        ListScene(mesh, isDisabled, remaps, searchPath);
        VisitNodesBelow(mesh, isDisabled, [&](const KeyValues3& node, bool isNodeDisabled) {
            if (!IsAppendFile(node)) return;
            MaterialRemapSet ownRemaps = remaps;
            CollectMaterialRemaps(m_Model, node, isNodeDisabled, ownRemaps);
            ListScene(node, isNodeDisabled, ownRemaps, searchPath);
        });
    }

    void ListScene(const KeyValues3& mesh, bool isDisabled, const MaterialRemapSet& remaps,
                   const std::string& searchPath) {
        const CCopyRename_SceneFile* scene = FindSceneFile(mesh);
        if (!scene) return;
        for (const SceneMaterial_t& material : *scene->GetMaterialList()) {
            MeshMaterial found = Find(material.meshName, searchPath);
            bool isNamedInDocument = false, isReplacement = false;
            if (const std::string* replacement = remaps.Map(found.names)) {
                const MeshMaterial replaced = Find(*replacement, searchPath);
                if (replaced.hasFile || m_Model.FindAsset(*replacement)) {
                    NoteName(found), found = replaced, isReplacement = true;
                    isNamedInDocument = IsSameAssetName(found.file, *replacement);
                }
            }
            if (found.names.empty()) found.file = material.name; // it stands for a name that no file can have
            const std::string name = found.names.empty() ? ""
                                     : found.hasFile     ? found.names.back()
                                                         : found.names.front();
            AddMaterial({.names = found.names,
                         .name = name,
                         .file = found.file,
                         .alternateName = material.alternateName,
                         .isOptional = isDisabled || remaps.partialAssign,
                         .isNamedInDocument = isNamedInDocument,
                         .isReplacement = isReplacement,
                         .meshes = {m_nMesh}});
        }
    }

    MeshMaterial Find(TextView name, const std::string& searchPath) {
        MeshMaterial found =
            FindMeshMaterial(name, searchPath, [&](const std::string& file) { return m_Model.FindContentFile(file); });
        EndAtDefaultReplacement(found.names, m_Out.defaultRemap);
        return found;
    }

    void NoteName(const MeshMaterial& material) {
        Record({.names = material.names, .file = material.file, .isNamedInDocument = true});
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
                const std::string* replacement = remaps.Map(material.names);
                if (!material.isNamedInDocument && !(replacement && m_Model.FindAsset(*replacement)))
                    AddMaterial(material);
            }
        });
    }

    void AddMaterial(MeshMaterial_t material) {
        if (const std::string* replacement = m_Out.defaultRemap.Map(material.names))
            return Record({.names = material.names, .file = *replacement, .isNamedInDocument = true});
        if (const std::string* replacement = m_Out.defaultRemap.Map(material.file)) {
            material.replacement = *replacement; // which is only known by the file
            material.isOptional = true;
        }
        if (m_Model.IsMaterialOrModel() && !material.file.empty())
            m_Model.AddChildReference(material.file,
                                      material.isOptional ? EReferenceKind::Optional : EReferenceKind::Required);
        if (!material.name.empty()) Record(material);
    }

    void Record(const MeshMaterial_t& material) {
        const auto known = std::ranges::find_if(m_Out.materials, [&](const MeshMaterial_t& other) {
            return other.names == material.names && other.file == material.file &&
                   other.isNamedInDocument == material.isNamedInDocument &&
                   other.isReplacement == material.isReplacement;
        });
        if (known == m_Out.materials.end()) return m_Out.materials.push_back(material);
        if (known->alternateName.empty()) known->alternateName = material.alternateName;
        known->isOptional &= material.isOptional;
        for (const int mesh : material.meshes)
            if (std::ranges::find(known->meshes, mesh) == known->meshes.end()) known->meshes.push_back(mesh);
    }

    // Such a mesh has no replacements: its scene file itself must follow when a material moves.
    void TakeOverMaterials(const KeyValues3& piece) {
        VisitChildren(piece, false, [&](const KeyValues3& mesh, bool) {
            CCopyRename_SceneFile* scene = IsMesh(mesh) ? FindSceneFile(mesh) : nullptr;
            if (scene && !scene->m_bMaterialsListed) scene->TakeOverMaterials(FindSearchPath(mesh));
        });
    }

    CCopyRename_Base& m_Model;
    ModelMaterials_t& m_Out;
    std::unordered_map<const KeyValues3*, int> m_MeshNumbers;
    int m_nMesh = 0; // that is listed
};

// --- Naming them in the document ---

// Calls `visit` for all nodes below this one, which may change.
template <class Visit> void EditNodesBelow(KeyValues3& node, const Visit& visit) {
    KeyValues3* children = node.FindMember("children");
    for (int i = 0; children && i < children->GetArrayElementCount(); ++i) {
        visit(*children->GetArrayElement(i));
        EditNodesBelow(*children->GetArrayElement(i), visit);
    }
}

// The first enabled node of the class below this one, or null.
KeyValues3* FindNode(KeyValues3& node, TextView nodeClass) {
    KeyValues3* children = node.FindMember("children");
    for (int i = 0; children && i < children->GetArrayElementCount(); ++i) {
        KeyValues3& child = *children->GetArrayElement(i);
        if (child.GetMemberBool("disabled")) continue;
        if (IsClass(child, {nodeClass})) return &child;
        if (KeyValues3* found = FindNode(child, nodeClass)) return found;
    }
    return nullptr;
}

// Behind the other children, or before them.
KeyValues3& AddNode(KeyValues3& parent, TextView nodeClass, bool isFirst = false) {
    KeyValues3& children = *parent.FindOrCreateMember("children");
    if (!children.IsArray()) children.SetToEmptyArray();
    const int place = isFirst ? 0 : children.GetArrayElementCount();
    children.ArrayInsertElements(place, 1);
    KeyValues3& node = *children.GetArrayElement(place);
    node.SetMemberString("_class", nodeClass);
    return node;
}

// The node that lists the groups. Those of a disabled list have no effect, and must not get one now.
KeyValues3& EnableGroupList(KeyValues3& root) {
    EditNodesBelow(root, [](KeyValues3& list) {
        if (!IsClass(list, {"MaterialGroupList"}) || !list.GetMemberBool("disabled")) return;
        list.SetMemberBool("disabled", false);
        EditNodesBelow(list, [](KeyValues3& group) { group.SetMemberBool("disabled", true); });
    });
    KeyValues3* list = FindNode(root, "MaterialGroupList"); // left out of files while it is empty
    return list ? *list : AddNode(root, "MaterialGroupList");
}

void AddRemap(KeyValues3& group, const CUtlString& from, const CUtlString& to, bool replace) {
    KeyValues3& remaps = *group.FindOrCreateMember("remaps");
    for (int i = 0; i < remaps.GetArrayElementCount(); ++i) {
        KeyValues3& remap = *remaps.GetArrayElement(i);
        if (!IsSameAssetName(GetReplacedName(remap), from)) continue;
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
    out.defaultRemap.Add(ListDefaultRemaps(document));
    if (const KeyValues3* root = document.FindMember("rootNode")) MaterialLister(model, *root, out).List(*root);
}

MaterialRemapSet ListDefaultRemaps(const KeyValues3& document) {
    MaterialRemapSet remaps;
    if (const KeyValues3* root = document.FindMember("rootNode"))
        VisitNodesBelow(*root, false, [&](const KeyValues3& node, bool isDisabled) {
            if (IsClass(node, {"MaterialGroupList"})) ReadMaterialGroups(node, isDisabled, remaps);
        });
    return remaps;
}

namespace {

// A moved material whose name in a mesh changes, too.
struct RenamedMaterial {
    std::vector<std::string> names;
    CUtlString newName;
};

void RepeatRemaps(KeyValues3& node, const std::vector<RenamedMaterial>& renamed) {
    MaterialRemapSet known;
    AddRemaps(node, known);
    // The old names stay, since other meshes may have them. After a move back, one of them is the new name.
    for (const RenamedMaterial& material : renamed)
        if (const std::string* to = known.Map(material.names); to && !IsSameAssetName(*to, material.names.front()))
            AddRemap(node, material.newName, *to, true);
}

} // namespace

static void RemoveRemap(KeyValues3& group, const std::string& from) {
    KeyValues3* remaps = group.FindMember("remaps");
    for (int i = remaps ? remaps->GetArrayElementCount() : 0; i-- > 0;)
        if (IsSameAssetName(GetReplacedName(*remaps->GetArrayElement(i)), from)) remaps->ArrayRemoveElements(i, 1);
}

void NameFilesInSkins(CReferenceVisitor& visit, KeyValues3& document, const MaterialRemapSet& defaultRemaps,
                      const CUtlVector<MeshMaterial_t>& materials) {
    KeyValues3* root = document.FindMember("rootNode");
    if (!root) return;
    std::vector<std::string> newNames, newNamesOfSkin; // of files that the model shows, and that the skin replaces
    const auto contains = [](const std::vector<std::string>& names, const std::string& name) {
        return std::ranges::any_of(names, [&](const std::string& other) { return IsSameAssetName(other, name); });
    };
    const auto add = [&](std::vector<std::string>& names, const std::string& file) {
        const CopyRenameFileEntry_t* move = visit.FindMovedFile(file);
        if (move && !contains(names, move->destinationName)) names.push_back(move->destinationName);
    };
    for (const MeshMaterial_t& material : materials) add(newNames, material.file);
    for (const auto& [name, file] : defaultRemaps.pairs) add(newNames, file);
    EditNodesBelow(*root, [&](KeyValues3& skin) {
        if (!IsClass(skin, {"MaterialGroup"})) return;
        MaterialRemapSet known;
        AddRemaps(skin, known);
        const auto isTaken = [&](const std::string& name) {
            return contains(newNamesOfSkin, name) || (known.Map(name) && contains(newNames, name));
        };
        const auto nameFile = [&](const std::string& file, const std::string* to) {
            if (!to) to = known.Map(file);
            for (const MeshMaterial_t& material : materials) // which may show it by other names
                if (!to && IsSameAssetName(material.file, file)) to = known.Map(material.names);
            AddRemap(skin, file, to ? *to : file, false);
        };
        newNamesOfSkin.clear();
        for (const auto& [from, to] : known.pairs) add(newNamesOfSkin, from);
        for (size_t count = SIZE_MAX; count != newNamesOfSkin.size();) { // the files named below may take further names
            count = newNamesOfSkin.size();
            for (const auto& [name, file] : defaultRemaps.pairs)
                if (isTaken(name)) add(newNamesOfSkin, file);
            for (const MeshMaterial_t& material : materials)
                if (contains(newNamesOfSkin, material.file)) add(newNamesOfSkin, material.file);
        }
        for (const auto& [name, file] : defaultRemaps.pairs) {
            if (!isTaken(name) || IsSameAssetName(name, file)) continue;
            nameFile(file, known.Map(name));
            RemoveRemap(skin, name);
        }
        for (const MeshMaterial_t& material : materials) // which move at the same time
            if (contains(newNamesOfSkin, material.file)) nameFile(material.file, nullptr);
    });
}

void ReplaceRenamedMaterials(CReferenceVisitor& visit, KeyValues3& document, const MaterialRemapSet& defaultRemaps) {
    KeyValues3* root = document.FindMember("rootNode");
    if (!root) return;
    std::vector<RenamedMaterial> renamed;
    const auto getNames = [&](TextView meshName) {
        std::vector<std::string> names = GetMeshMaterialNames(meshName);
        EndAtDefaultReplacement(names, defaultRemaps);
        return names;
    };
    const auto add = [&](std::vector<RenamedMaterial>& out, TextView file, TextView meshName) {
        if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(file))
            out.push_back({getNames(meshName), move->destinationName});
    };
    const auto addReplacements = [&](std::vector<RenamedMaterial>& out, const KeyValues3& node) {
        const KeyValues3* remaps = node.FindMember("remaps");
        for (int i = 0; remaps && i < remaps->GetArrayElementCount(); ++i) {
            const char* to = remaps->GetArrayElement(i)->GetMemberString("to");
            add(out, to, to);
        }
    };
    VisitNodesBelow(*root, false, [&](const KeyValues3& node, bool) {
        const char* own = node.GetMemberString("material_name");
        add(renamed, own, own);
        if (IsClass(node, {"ReplaceMeshMaterials"})) addReplacements(renamed, node);
        const CCopyRename_Base* scene = visit.m_Handler.m_Handlers.FindHandler(node.GetMemberString("filename"));
        if (!scene || !scene->GetMaterialList()) return;
        for (const SceneMaterial_t& material : *scene->GetMaterialList()) {
            const std::string ownName = GetOwnMeshMaterialName(material.meshName);
            if (scene->m_bMaterialsListed)
                add(renamed, material.name, material.meshName);
            else if (ownName != material.meshName && visit.FindMovedFile(material.name)) // no texture leads there now
                renamed.push_back({getNames(material.meshName), GetBestName(ownName)});
        }
    });
    // In skins, where the old name stays only for materials that the default group replaces, too.
    std::vector<RenamedMaterial> shown = renamed;
    VisitNodesBelow(*root, false, [&](const KeyValues3& node, bool) {
        if (IsClass(node, {"DefaultMaterialGroup"})) addReplacements(shown, node);
    });
    std::erase_if(shown, [&](const RenamedMaterial& material) {
        return material.names.empty() || !defaultRemaps.IsReplaced(material.names.front());
    });
    EditNodesBelow(*root, [&](KeyValues3& node) {
        if (IsClass(node, {"DefaultMaterialGroup", "ReplaceMeshMaterials"})) RepeatRemaps(node, renamed);
        if (IsClass(node, {"MaterialGroup"})) RepeatRemaps(node, shown);
    });
}

// Meshes may have materials of one name in different folders. A default replacement would hold for all of them.
static bool IsNamedLikeOther(const MeshMaterial_t& material, const CUtlString& name,
                             const CUtlVector<MeshMaterial_t>& materials) {
    return !material.meshes.empty() && std::ranges::any_of(materials, [&](const MeshMaterial_t& other) {
        return other.file != material.file && std::ranges::find(other.names, name) != other.names.end();
    });
}

// By which the meshes may know the material from now on.
static std::vector<CUtlString> ListNamesAfterMove(const MeshMaterial_t& material, bool isMoved,
                                                  const CUtlVector<MeshMaterial_t>& materials) {
    std::vector<CUtlString> names{material.name};
    const CUtlString& other = material.alternateName;
    if (!isMoved || other.empty()) return names;
    // Its own name is all that is left when its texture has led to the file. The other way round, some importers go by
    // the texture; where that leads to the file of another material, they can't tell the two apart.
    const bool isOwnName = std::ranges::find(material.names, other) != material.names.end();
    if (isOwnName || !IsNamedLikeOther(material, other, materials)) names.push_back(other);
    return names;
}

// So it is replaced below its meshes. Skins knew it by its name there.
static void ReplaceBelowMeshes(KeyValues3& root, const MeshMaterial_t& material, const std::vector<CUtlString>& names,
                               const CUtlString& shown) {
    int mesh = 0;
    EditNodesBelow(root, [&](KeyValues3& node) {
        if (IsClass(node, {"MaterialGroup"})) {
            MaterialRemapSet known;
            AddRemaps(node, known);
            if (const std::string* to = known.Map(material.names)) AddRemap(node, shown, *to, false);
        }
        if (!IsMesh(node) || std::ranges::find(material.meshes, mesh++) == material.meshes.end()) return;
        // Before what replaces others of the mesh's names, and behind what has put the material there.
        KeyValues3& modifier = AddNode(node, "ReplaceMeshMaterials", !material.isReplacement);
        for (const CUtlString& name : names) AddRemap(modifier, name, shown, false);
    });
}

void NameFileMeshMaterials(CReferenceVisitor& visit, KeyValues3& document,
                           const CUtlVector<MeshMaterial_t>& materials) {
    CUtlString note;
    for (const MeshMaterial_t& material : materials)
        if (const auto* move = material.isNamedInDocument ? nullptr : visit.FindMovedFile(material.file)) {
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

    KeyValues3& list = EnableGroupList(*root);
    KeyValues3* group = FindNode(*root, "DefaultMaterialGroup");
    if (!group) {
        group = &AddNode(list, "DefaultMaterialGroup");
        group->SetMemberString("note", note);
        visit.m_Report.Append("<font color = yellow>&nbsp;&nbsp;&nbsp;&nbsp;Adding DefaultMaterialGroup.<br></font>\n");
    }
    for (const MeshMaterial_t& material : materials) {
        const bool isMoved = visit.FindMovedFile(material.file);
        const CUtlString& shown = material.replacement.empty() ? material.file : material.replacement;
        if (material.isNamedInDocument || (!isMoved && !material.replacement.empty())) continue;
        // A model compiles although its mesh names a material that nobody has, but not when it names one itself.
        if (!isMoved && !g_pAssetSystem->FindAsset(material.file.c_str())) continue;
        const std::vector<CUtlString> names = ListNamesAfterMove(material, isMoved, materials);
        const auto isTaken = [&](const CUtlString& name) { return IsNamedLikeOther(material, name, materials); };
        if (std::ranges::none_of(names, isTaken))
            for (const CUtlString& name : names) AddRemap(*group, name, shown, false);
        else if (isMoved)
            ReplaceBelowMeshes(*root, material, names, shown);
    }
}
