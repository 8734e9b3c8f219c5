// What the keys of entities refer to: other entities, nodes, resources and places. The type of a key in the game's data
// says what it is; keys that no class declares are never changed.

#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/gamedata/scriptkeys.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "morv0/parse.h"

// Calls `visit` with each key that the class declares and the node has, and stores the texts for which it returns true.
template <class Visit> void CMapGameDataNode::ForEachKey(const Visit& visit) {
    // Without a class there are no types to tell the visitor, so nothing is visited at all.
    if (!m_pClass) return;
    for (const CFGDVariable* variable : m_pClass->m_Variables) {
        const char* value = GetKeyValue(variable->m_Name.c_str());
        // The visitor works on this copy. When it returns false the key keeps its old text, even
        // if the copy was altered.
        CUtlString text = value ? value : "";
        if (!text.IsEmpty() && visit(variable->m_Type.type, text))
            SetOwnKey(*this, variable->m_Name.c_str(), text.c_str());
    }
}

// Goes down through nested arrays and shows each text that isn't empty to the visitor, with the
// same type for all of them. The result tells whether anything below has changed, which is how the
// caller knows that it must store the keys.
template <class Visit> static bool VisitTexts(KeyValues3& value, FGDType type, const Visit& visit) {
    bool changed = false;
    // From the last element to the first, as removing one moves those behind it, which have been
    // visited by then.
    for (int i = value.IsArray() ? value.GetArrayElementCount() : 0; i-- > 0;) {
        KeyValues3& element = *value.GetArrayElement(i);
        if (!VisitTexts(element, type, visit)) continue;
        changed = true;
        // Reached only after a change, so a text that was empty from the start stays in the array.
        // One that the visitor has just emptied is taken out.
        if (element.IsString() && !*element.GetString()) value.ArrayRemoveElements(i, 1); // a node that has gone
    }
    CUtlString text = value.IsString() ? value.GetString() : "";
    if (text.IsEmpty() || !visit(type, text)) return changed;
    // The specific type is passed on, because the text alone would lose what kind of string it
    // was.
    value.SetString(text, value.GetSpecificType());
    return true;
}

// The same for the keys that assets declare, as scenes have some for their actors, and graphs for their targets.
template <class Visit> static void ForEachNestedKey(CMapGameDataNode& node, const Visit& visit) {
    // Leaves before the nested keys are copied, which makes the call cheap for entities without
    // such assets.
    if (node.GetAssetKeys().empty()) return;
    // All changes are made in a copy. The node is written, and its listeners are told, once at the
    // end and only if a text is different.
    KeyValues3 keys = node.GetNestedKeys();
    bool changed = false;
    for (const CMapGameDataNode::AssetKey_t& key : node.GetAssetKeys()) {
        KeyValues3* values = keys.FindMember(key.destination);
        const CFGDClass* assetClass = values ? key.FindAssetClass(node) : nullptr;
        if (!assetClass) continue;
        // The innermost type is that of the single texts, whatever arrays are around them, and
        // VisitTexts goes through those arrays by itself.
        for (const CFGDVariable* variable : assetClass->m_Variables)
            if (KeyValues3* value = values->FindMember(variable->m_Name))
                changed |= VisitTexts(*value, variable->m_Type.Innermost(), visit);
    }
    if (!changed) return;
    node.GetNestedKeysForModify() = keys;
    node.OnNodeChanged(MAPNODE_DATA_CHANGED);
}

// --- Entities -------------------------------------------------------------------------------------------

void CMapGameDataNode::AddNamePrefix(const char* prefix, std::span<const CUtlString> inside) {
    CMapEntityIONode::AddNamePrefix(prefix, inside);
    const auto addPrefix = [&](FGDType type, CUtlString& text) {
        // Texts that can't take a prefix stay as they are. With the prefix "a_", a "door" that can
        // take one becomes "a_door".
        if (!IsEntityNameType(type) || !CanPrefixEntityName(text.c_str())) return false;
        text = prefix + text;
        return true;
    };
    ForEachKey(addPrefix);
    ForEachNestedKey(*this, addPrefix);
}

void CMapGameDataNode::ReplaceTargetName(const MapEntityRenaming_t& renaming) {
    CMapEntityIONode::ReplaceTargetName(renaming);
    const CFGDGameData& gameData = GetEditorOptions().GetGameData();
    const auto rename = [&](FGDType type, CUtlString& text) {
        // Some keys take either the name of an entity or that of a class. A text that is a known
        // class is not renamed there, even if an entity has the same name; a key of type
        // FGD_TARGET_DESTINATION is always read as an entity's name.
        const bool isClass = type != FGD_TARGET_DESTINATION && gameData.FindClass(text);
        if (!IsEntityNameType(type) || isClass) return false;
        CUtlString renamed = renaming.Follow(text.c_str());
        // After the swap `renamed` holds the old text, so the comparison tells whether the name is
        // a new one.
        std::swap(text, renamed);
        return text != renamed;
    };
    ForEachKey(rename);
    ForEachNestedKey(*this, rename);
}

// --- Nodes ----------------------------------------------------------------------------------------------

bool RemapNodeIDs(FGDType type, CUtlString& text, const CMapNode::CloneMap& clones, bool dropOthers) {
    // Puts the ids of the clones in place of those of their sources. Numbers of nodes that weren't
    // cloned stay, or go if dropOthers is set. Keys of other types are left alone.
    if (type != FGD_NODE_ID && type != FGD_NODE_ID_LIST) return false;
    // The sources' world knows them by their ids. Only those that stand in none are gone through.
    const CMapWorld* world = clones.empty() ? nullptr : clones.begin()->first->GetParentWorld();
    // The world of the first source is asked for all of them, so the sources in one map of clones
    // must share it.
    const auto findClone = [&](int id) -> const CMapNode* {
        if (world) {
            const auto found = clones.find(world->FindNodeByID(id));
            return found == clones.end() ? nullptr : found->second;
        }
        const auto found =
            std::ranges::find_if(clones, [id](const auto& entry) { return entry.first->m_nNodeID == id; });
        return found == clones.end() ? nullptr : found->second;
    };
    CUtlString changed;
    for (const CUtlString& word : K_SplitString(text, " ,")) {
        // If only node 4 was cloned, and its clone is 12, "4 7" becomes "12 7", or "12" with
        // dropOthers.
        const CMapNode* clone = findClone(K_atoi(word));
        if (!clone && dropOthers) continue;
        if (!changed.IsEmpty()) changed += " ";
        changed += clone ? std::to_string(clone->m_nNodeID) : std::string(word);
    }
    // A key for a single node gets -1 when its node is dropped. A list becomes empty instead, and
    // VisitTexts then removes such a text from the array that holds it.
    if (type == FGD_NODE_ID && changed.IsEmpty()) changed = "-1";
    // The words were joined with single blanks, so "4,7" counts as changed to "4 7" even if
    // neither node has a clone.
    std::swap(text, changed);
    return text != changed;
}

bool IsInfoNode(const CMapGameDataNode& entity) {
    // The beginning of the class name decides, in upper or lower case, so names with something
    // after "info_node" count too. A link only joins nodes and isn't one.
    return StartsWithNoCase(entity.GetGameClassName(), "info_node") &&
           K_stricmp_fast(entity.GetGameClassName(), "info_node_link") != 0;
}

// The numbers of the entity's own keys come first, then those of its assets' keys. A number that
// is named twice is in the result twice. FGD_NODE_DEST counts here, though RemapNodeIDs leaves
// such keys alone.
std::vector<int> GetNamedNumbers(CMapGameDataNode& entity) {
    std::vector<int> numbers;
    const auto add = [&](FGDType type, const CUtlString& text) {
        if (type == FGD_NODE_ID || type == FGD_NODE_ID_LIST || type == FGD_NODE_DEST)
            for (const CUtlString& word : K_SplitString(text, " ,")) numbers.push_back(K_atoi(word));
        return false; // the text stays
    };
    if (const CFGDClass* gameClass = entity.GetGameClass())
        for (const CFGDVariable* variable : gameClass->m_Variables)
            if (const char* value = entity.GetKeyValue(variable->m_Name.c_str())) add(variable->m_Type.type, value);
    ForEachNestedKey(entity, add);
    return numbers;
}

void CMapGameDataNode::RemapReferences(const CloneMap& clones, bool dropOthers) {
    const auto remap = [&](FGDType type, CUtlString& text) { return RemapNodeIDs(type, text, clones, dropOthers); };
    const auto isNodeID = [](const CFGDVariable* variable) {
        return variable->m_Type.type == FGD_NODE_ID || variable->m_Type.type == FGD_NODE_ID_LIST;
    };
    // Few classes have such keys, and a map's build asks all entities once for each group that instances show.
    if (m_pClass && std::ranges::any_of(m_pClass->m_Variables, isNodeID)) ForEachKey(remap);
    // The check above knows only the keys of the entity's own class. Those of assets are visited
    // regardless, and the call returns at once if there are none.
    ForEachNestedKey(*this, remap);
}

// --- Resources ------------------------------------------------------------------------------------------

static constexpr std::string_view kScriptFolder = "scripts/kscripts/", kScriptExtension = "lua";

bool CanKeysNameScript(TextView path) {
    // The folder may stand anywhere in the path, and case doesn't matter for it or for the
    // extension.
    return K_stristr_fast(path, kScriptFolder) != std::string_view::npos &&
           K_stricmp_fast(GetFileExtension(path), kScriptExtension) == 0;
}

bool ReplaceScripts(CUtlString& text, const std::function<bool(CUtlString& path)>& replace) {
    bool changed = false;
    CUtlString result;
    for (const CUtlString& word : K_SplitString(text, " ")) {
        const bool isPath = K_stristr_fast(word, kScriptFolder) != std::string_view::npos;
        // "wave" becomes "scripts/kscripts/wave.lua", while a word that has the folder already
        // gets only the extension.
        CUtlString path = SetExtension((isPath ? "" : std::string(kScriptFolder)) + word, kScriptExtension);
        // The operator |= doesn't stop at the first true, so `replace` sees every script, which
        // matters when it also collects them.
        changed |= replace(path);
        result += path + " ";
    }
    // If nothing was replaced, the joined paths are dropped and the key keeps the short names that
    // it had.
    if (changed) text = result;
    return changed;
}

void CMapGameDataNode::ProcessResources(IMapResourceReplacementTable& table) {
    CMapEntityIONode::ProcessResources(table);
    const auto process = [&](FGDType type, CUtlString& text) {
        switch (type) {
        case FGD_INSTANCE_FILE:
        case FGD_RESOURCE:
        case FGD_ANIMGRAPH: return ProcessResourceText(table, MAPRESOURCE_USED, text);
        // Only a name, which the game may not load; but it must follow its file.
        case FGD_RESOURCE_NAME: return ProcessResourceText(table, MAPRESOURCE_NOT_NEEDED, text);
        // The table works with paths, so the base names are completed before it is asked.
        case FGD_SCRIPT:
        case FGD_SCRIPTLIST:
            return ReplaceScripts(text,
                                  [&](CUtlString& path) { return ProcessResourceText(table, MAPRESOURCE_USED, path); });
        default: return ProcessTextOfAnyKind(table, MAPRESOURCE_NOT_NEEDED, text);
        }
    };
    ForEachKey(process);
    ForEachNestedKey(*this, process);
    // Keys that the class doesn't declare have no type, so they are processed by their text alone.
    // Without a class these are all the keys.
    for (const auto& [key, value] : GetAllKeyValues()) {
        if (m_pClass && m_pClass->FindVariable(key)) continue;
        CUtlString text = value;
        // With no class to tell what a key is for, a resource in it counts as used. If there is a
        // class that doesn't know the key, it is only kept in step with its file.
        if (ProcessTextOfAnyKind(table, m_pClass ? MAPRESOURCE_NOT_NEEDED : MAPRESOURCE_USED, text))
            SetOwnKey(*this, CUtlString(key).c_str(), text.c_str());
    }
}

bool CMapGameDataNode::AssignResourceToKeys(const CResourceName& resource) {
    if (!m_pClass || resource.IsEmpty()) return false;
    bool assigned = false;
    for (const CFGDVariable* variable : m_pClass->m_Variables) {
        // Keys that hold lists of resources match by the type of their elements. The type's
        // parameter says which kind of resource fits.
        const FGDType type = variable->m_Type.Innermost();
        if ((type != FGD_RESOURCE && type != FGD_RESOURCE_NAME) ||
            !resource.HasResourceType(ResourceType(variable->m_Type.parameter)))
            continue;
        // Each matching key is overwritten, not just the first. Unlike the methods above this acts
        // as the user's own input does, so it can change a variable to which the key is bound.
        SetKeyValue(variable->m_Name.c_str(), resource.Get());
        assigned = true;
    }
    return assigned;
}

// --- Places ---------------------------------------------------------------------------------------------

bool IsPositionType(FGDType type) { return type == FGD_AXIS || type == FGD_VECLINE || type == FGD_WORLD_POINT; }

std::vector<std::pair<CUtlString, CUtlString>> CMapGameDataNode::GetPositionKeys() const {
    std::vector<std::pair<CUtlString, CUtlString>> keys;
    if (m_pClass)
        for (const CFGDVariable* variable : m_pClass->m_Variables)
            if (const char* value =
                    IsPositionType(variable->m_Type.type) ? GetKeyValue(variable->m_Name.c_str()) : nullptr)
                keys.emplace_back(variable->m_Name, value);
    return keys;
}

void CMapGameDataNode::TransformPositionKeys(const matrix3x4_t& matrix) {
    ForEachKey([&](FGDType type, CUtlString& text) {
        if (!IsPositionType(type)) return false;
        const bool isAxis = type == FGD_AXIS;
        std::string numbers = text;
        std::ranges::replace(numbers, ',', ' ');
        Vector points[2];
        float values[7]; // one more than there may be
        const int count = ScanFloats(numbers, values);
        // An axis needs exactly six numbers and the other types three. The spare place in `values`
        // lets seven numbers be told from six, and a text with a wrong count is left unchanged.
        if (count != (isAxis ? 6 : 3)) return false;
        for (int i = 0; i < count / 3; ++i)
            points[i] = matrix.TransformVector({values[3 * i], values[3 * i + 1], values[3 * i + 2]});
        // %g keeps six significant digits, so 12345.678 is stored as 12345.7.
        text = CUtlString::CreateFormatted("%g %g %g", points[0].x, points[0].y, points[0].z);
        // Both ends of an axis are points and are moved alike: shifted by 10 along x, "0 0 0, 0 0
        // 1" becomes "10 0 0, 10 0 1".
        if (isAxis) text += CUtlString::CreateFormatted(", %g %g %g", points[1].x, points[1].y, points[1].z);
        return true;
    });
}

// --- Inputs and outputs ---------------------------------------------------------------------------------

template <class Port>
static std::vector<const Port*> CollectPorts(const CMapGameDataNode& node, std::vector<Port> CFGDClass::*ports) {
    // The member pointer selects inputs or outputs. The results point into the classes themselves
    // and are valid only while these stay as they are.
    std::vector<const Port*> all;
    const auto add = [&](const CFGDClass* fgdClass) {
        if (fgdClass)
            for (const Port& port : fgdClass->*ports) all.push_back(&port);
    };
    add(node.GetGameClass());
    for (const CMapGameDataNode::AssetKey_t& key : node.GetAssetKeys()) add(key.FindAssetClass(node));
    return all;
}

std::optional<int> CMapGameDataNode::GetInputType(const char* name) const {
    // The entity's class comes before its assets in the list, so its input wins if both have one
    // of that name. Case is ignored, and the base class is asked last.
    for (const CClassInput* input : GetInputs())
        if (!K_stricmp_fast(input->name, name)) return input->type;
    return CMapEntityIONode::GetInputType(name);
}
std::vector<const CClassInput*> CMapGameDataNode::GetInputs() const {
    return CollectPorts(*this, &CFGDClass::m_Inputs);
}
std::vector<const CClassOutput*> CMapGameDataNode::GetOutputs() const {
    return CollectPorts(*this, &CFGDClass::m_Outputs);
}
