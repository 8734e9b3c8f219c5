#include "copyrename/movedmaterials.h"

#include "common/html.h"
#include "copyrename/handlermap.h"
#include "copyrename/modelnodes.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"

namespace {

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
