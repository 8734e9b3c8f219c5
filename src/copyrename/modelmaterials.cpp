/*
 * Works out which materials a model or prefab document shows through its scenes, prefabs and
 * replacements. Default replacements are gathered first, the document's own before those of its
 * prefabs, since every later name lookup ends at them. MaterialLister then walks the nodes,
 * gathers the replacements that hold for each mesh, resolves the scene's names to files, and
 * merges the results into one ModelMaterials_t. For a model it also adds the files as child
 * references, while a prefab only keeps its list for the models that show it. The scenes and the
 * list of prefabs must be filled in before.
 */
#include "copyrename/modelmaterials.h"

#include "common/meshmaterials.h"
#include "copyrename/handlermap.h"
#include "copyrename/modelnodes.h"
#include "copyrename/names.h"
#include "copyrename/scenefile.h"

#include <unordered_map>

void MaterialRemapSet::AddRemapPair(const std::string& from, const std::string& to) {
    // The first pair for a name wins, so callers add what takes precedence first. Once assignToAll
    // is set, further pairs are dropped, as Map would not look at them.
    if (!assignToAll && !Map(from)) pairs.emplace_back(from, to);
}

void MaterialRemapSet::Add(const MaterialRemapSet& others) {
    // Pairs go in before assignToAll is taken over, because AddRemapPair would otherwise refuse
    // them all, and skins are later edited by these pairs.
    for (const auto& [from, to] : others.pairs) AddRemapPair(from, to);
    if (!assignToAll) assignToAll = others.assignToAll;
}

bool MaterialRemapSet::IsReplaced(const std::string& name) const {
    const std::string* to = Map(name);
    // A pair that maps a name to itself doesn't count as a replacement.
    return to && !IsSameAssetName(*to, name);
}

const std::string* MaterialRemapSet::Map(std::span<const std::string> names) const {
    if (assignToAll) return &*assignToAll;
    // The order of names decides, not that of pairs: for names {a, b} and pairs b->x, a->y the
    // result is y. The pointer leads into this set, so it must not be kept while pairs are added.
    for (const std::string& name : names)
        for (const auto& [from, to] : pairs)
            if (IsSameAssetName(from, name)) return &to;
    return nullptr;
}

namespace {

// Those that hold for all meshes below the node. Each mesh has more of its own.
void CollectMaterialRemaps(CCopyRename_Base& model, const KeyValues3& node, bool isDisabled, MaterialRemapSet& out) {
    VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
        // Replacements below a mesh or an appended file hold only there. ListMesh gathers them
        // into copies of the set.
        if (isChildDisabled || IsMesh(child) || IsAppendFile(child)) return;
        if (IsClass(child, {"ReplaceMeshMaterials"})) AddRemaps(child, out);
        const char* material = child.GetMemberString("material_name");
        // An assignment to a material that isn't a known asset is ignored, so the mesh keeps its
        // own.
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
        // Other nodes are searched with their disabled state handed down, so a default group below
        // a disabled one is skipped, too.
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
        // The first path that isn't empty wins, even one from a disabled node.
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
            // Counts disabled meshes as well, depth first from 0. ReplaceBelowMeshes counts in the
            // same order when it looks for these numbers, so the two must stay in step. The keys
            // are node addresses, so the document must not change meanwhile.
            if (IsMesh(node)) m_MeshNumbers.emplace(&node, int(m_MeshNumbers.size()));
        });
        if (!model.IsMaterialOrModel()) return;
        VisitPrefabs(model.m_Handlers, out.prefabs, [&](const CCopyRename_Base& prefab, bool isDisabled) {
            const ModelMaterials_t* shown = isDisabled ? nullptr : prefab.GetModelMaterials();
            // Comes after the document's own replacements, which therefore win for the same name.
            // Disabled prefabs add none.
            if (shown) out.defaultRemap.Add(shown->defaultRemap);
        });
    }

    void List(const KeyValues3& root) {
        ListBelow(root, false);
        VisitNodesBelow(root, false, [&](const KeyValues3& node, bool) {
            // Only noted, without a child reference, so that later checks for materials of the
            // same name can see it.
            if (const char* own = node.GetMemberString("material_name"); *own && !IsMesh(node)) NoteName(Find(own, ""));
        });
    }

private:
    // The pieces of a breakable model stand deeper than other meshes, each with replacements of its own.
    void ListBelow(const KeyValues3& node, bool isDisabled) {
        // With a default for everything, no mesh shows a material of its own.
        if (m_Out.defaultRemap.assignToAll) return;
        VisitChildren(node, isDisabled, [&](const KeyValues3& child, bool isChildDisabled) {
            MaterialRemapSet remaps;
            CollectMaterialRemaps(m_Model, child, isChildDisabled, remaps);
            // Visits only what is below the child, so a child that is a prefab itself is handled
            // separately afterwards.
            VisitNodesBelow(child, isChildDisabled, [&](const KeyValues3& mesh, bool isMeshDisabled) {
                if (IsMesh(mesh)) ListMesh(mesh, isMeshDisabled, remaps);
                if (IsClass(mesh, {"Prefab"})) ListPrefab(mesh, isMeshDisabled, remaps);
            });
            if (IsClass(child, {"Prefab"})) ListPrefab(child, isChildDisabled, remaps);
            if (IsClass(child, {"BreakPieceEmbedded"})) TakeOverMaterials(child);
            // Goes deeper with a fresh set for each node. With root > A > B > mesh, the mesh is
            // listed once with the replacements below A and again with those below B; Record
            // merges equal results.
            if (!IsClass(child, {"RenderMeshList", "MaterialGroupList", "Prefab"})) ListBelow(child, isChildDisabled);
        });
    }

    CCopyRename_SceneFile* FindSceneFile(const KeyValues3& mesh) const {
        return dynamic_cast<CCopyRename_SceneFile*>(m_Model.m_Handlers.FindHandler(mesh.GetMemberString("filename")));
    }

    // The set is a copy, so what this mesh adds doesn't reach the next one. Pairs from above are
    // already in it and win over the mesh's own for the same name.
    void ListMesh(const KeyValues3& mesh, bool isDisabled, MaterialRemapSet remaps) {
        CollectMaterialRemaps(m_Model, mesh, isDisabled, remaps);
        const std::string searchPath = FindSearchPath(mesh);
        m_nMesh = m_MeshNumbers.at(&mesh);
        ListScene(mesh, isDisabled, remaps, searchPath);
        VisitNodesBelow(mesh, isDisabled, [&](const KeyValues3& node, bool isNodeDisabled) {
            // An appended file starts from the mesh's replacements and shares its search path and
            // number.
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
                // A replacement that leads to no file and no known asset is passed over, and the
                // mesh's own material stays.
                if (replaced.hasFile || m_Model.FindAsset(*replacement)) {
                    // The replaced material must be noted before it is overwritten.
                    NoteName(found), found = replaced, isReplacement = true;
                    // False when the search led from the replacement's name to another file: the
                    // document then doesn't name the file that is shown.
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
        // Cuts the names by the default replacements, so these must be complete before the first
        // call.
        EndAtDefaultReplacement(found.names, m_Out.defaultRemap);
        return found;
    }

    void NoteName(const MeshMaterial& material) {
        Record({.names = material.names, .file = material.file, .isNamedInDocument = true});
    }

    // What it replaces is named in its own document.
    void ListPrefab(const KeyValues3& node, bool isDisabled, const MaterialRemapSet& remaps) {
        if (!m_Model.IsMaterialOrModel()) return;
        // VisitPrefabs follows nested prefabs from this single entry, so each is listed once per
        // call.
        const CUtlVector<ModelMaterials_t::Prefab_t> shown{{node.GetMemberString("target_file"), isDisabled}};
        VisitPrefabs(m_Model.m_Handlers, shown, [&](const CCopyRename_Base& prefab, bool isPrefabDisabled) {
            const ModelMaterials_t* known = prefab.GetModelMaterials();
            if (!known) return;
            for (MeshMaterial_t material : known->materials) {
                material.isOptional |= isPrefabDisabled || remaps.partialAssign;
                const std::string* replacement = remaps.Map(material.names);
                // A material that the document replaces is left out, unless the replacement is no
                // known asset.
                if (!material.isNamedInDocument && !(replacement && m_Model.FindAsset(*replacement)))
                    AddMaterial(material);
            }
        });
    }

    void AddMaterial(MeshMaterial_t material) {
        // Replaced by name, the mesh's material isn't shown, so it gets an entry but no child
        // reference.
        if (const std::string* replacement = m_Out.defaultRemap.Map(material.names))
            return Record({.names = material.names, .file = *replacement, .isNamedInDocument = true});
        if (const std::string* replacement = m_Out.defaultRemap.Map(material.file)) {
            material.replacement = *replacement; // which is only known by the file
            material.isOptional = true;
        }
        if (m_Model.IsMaterialOrModel() && !material.file.empty())
            m_Model.AddChildReference(material.file,
                                      material.isOptional ? EReferenceKind::Optional : EReferenceKind::Required);
        // A material without a usable name has had its file referenced above, but gets no entry,
        // as no replacement could name it.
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
        // One required use is enough: a material optional in mesh 0 and required in mesh 2 becomes
        // a single required entry with meshes {0, 2}.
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
    // Set by ListMesh before it calls ListScene, which reads it.
    int m_nMesh = 0; // that is listed
};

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
    // Enabled prefabs are used up before any disabled one, so a file reached both ways is visited
    // as enabled. If a model shows A disabled and B enabled, and B shows A, then A is first
    // visited through B, and its disabled entry is skipped.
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
        // What a disabled prefab shows is disabled, too, so the enabled queue can't fill again
        // once it has run empty.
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
            // With several lists, the first pair for a name wins, but the last global default
            // does.
            if (IsClass(node, {"MaterialGroupList"})) ReadMaterialGroups(node, isDisabled, remaps);
        });
    return remaps;
}
