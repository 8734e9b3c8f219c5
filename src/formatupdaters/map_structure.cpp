// Nodes, meshes, tile grids and references of map documents.

#include "formatupdaters/editing.h"
#include "formatupdaters/map_steps.h"
#include "formatupdaters/welding.h"
#include "mathlib/color.h"

#include <algorithm>
#include <iterator>

static void SetArray(CDmElement& owner, const char* name, const std::vector<DmElementHandle_t>& values) {
    ElementArray(&owner, name, true).CopyArray(values);
}

// --- Types of nodes -------------------------------------------------------------------------------------

bool RenameMapClass(CDmElement* root) {
    // Limits the walk to attributes that hold a single element and to those called "children";
    // elements reachable solely through other arrays keep their type.
    const auto isNode = [](const CDmAttribute& attribute) {
        return attribute.GetType() == DmAttributeType_t::Element || std::string_view(attribute.GetName()) == "children";
    };
    // Collect completes the list before the first type changes, so the renaming cannot influence
    // the walk.
    for (CDmElement* element : DmWalk(root, {.follow = isNode}).Collect())
        if (K_stricmp_fast(element->GetTypeString(), "MapClass") == 0) element->SetType("MapNode");
    return true;
}

// Lifts the polygon mesh out of its wrapper: what was solid.mesh.dmemesh becomes solid.dmemesh. If
// the wrapper is of another type or holds no mesh, the solid is left entirely as it was, type
// included, because all checks come before the first change.
void TurnSolidIntoMesh(CDmElement& solid) {
    if (!IsType(&solid, "CMapSolid")) return;
    const CDmElement* editorMesh = solid.GetValueElement("mesh");
    CDmElement* mesh = IsType(editorMesh, "CTolmerMesh") ? editorMesh->GetValueElement("dmemesh") : nullptr;
    if (!mesh) return;
    solid.SetType("CMapMesh");
    // The solid refers to the inner mesh directly before it lets go of the wrapper through which
    // the mesh was reached.
    solid.SetValue("dmemesh", mesh->GetHandle());
    solid.RemoveAttribute("mesh");
    // Resets the flag just where a state already has it as a Bool; states without it don't gain
    // one.
    for (CDmElement* state : GetElements(mesh, "baseStates"))
        if (state->HasAttribute("flipVCoordinates", DmAttributeType_t::Bool))
            state->SetValue("flipVCoordinates", false);
}

// --- Which nodes are hidden -----------------------------------------------------------------------------

// The manager's nodes and their flags are side by side.
template <class Condition> static void RemoveHiddenNodes(CDmElement& manager, Condition&& condition) {
    // Nodes and flags are paired by index, so both arrays lose the same position: nodes A, B, C
    // with flags 0, 1, 0 become A, C with 0, 0 when B goes. If either array is absent, nothing is
    // removed.
    ElementArray nodes(&manager, "nodes");
    CDmArrayRef<int32_t> flags(&manager, "hiddenFlags");
    if (!nodes.IsValid() || !flags.IsValid()) return;
    // Going from the end down means a removal never moves an entry that is still to be examined.
    for (int i = nodes.Count() - 1; i >= 0; --i) {
        const CDmElement* node = g_pDataModel->GetElement(nodes[i]);
        // A handle that leads to no element keeps its place and its flag, as the condition needs
        // an element to look at.
        if (!node || !condition(*node)) continue;
        nodes.Remove(i);
        flags.Remove(i);
    }
}

// Drops hidden nodes that nothing but the manager mentions any more. The node was just read from
// the manager's own array, so that array accounts for one referring attribute; a second one means
// the node is still in use elsewhere and must stay hidden.
void RemoveUnusedHiddenNodes(CDmElement& manager) {
    if (!IsType(&manager, "CVisibilityMgr")) return;
    RemoveHiddenNodes(manager, [](const CDmElement& node) {
        int referrers = 0;
        for ([[maybe_unused]] const CDmAttribute& a : g_pDataModel->GetReferringAttributes(node.GetHandle()))
            ++referrers;
        return referrers == 1; // the manager itself
    });
}

static bool IsProxyInstance(const CDmElement& element) { return IsType(&element, "CMapProxyInstance"); }

// The walk then never comes to the instances themselves.
static void RemoveReferencesToProxyInstances(CDmElement& element) {
    // The next attribute is fetched up front because the current one may be deleted at the end of
    // the round.
    for (CDmAttribute *attribute = element.FirstAttribute(), *next; attribute; attribute = next) {
        next = attribute->NextAttribute();
        ElementArray array(attribute);
        for (int i = array.Count() - 1; i >= 0; --i) {
            const CDmElement* target = g_pDataModel->GetElement(array[i]);
            if (target && IsProxyInstance(*target)) array.Remove(i);
        }
        // Arrays merely lose the matching entries, but a single reference to an instance goes
        // together with its attribute.
        if (attribute->GetType() != DmAttributeType_t::Element) continue;
        const CDmElement* target = attribute->GetValueElement();
        if (target && IsProxyInstance(*target)) element.RemoveAttributeByPtr(attribute);
    }
}

// The manager has to be handled first. The general sweep would also take instances out of its
// nodes array but knows nothing of hiddenFlags: nodes P, B with flags 1, 0 would become B with 1,
// 0, and B would inherit the flag of the removed P.
bool RemoveProxyInstances(CDmElement* root) {
    // These documents spell the name like this.
    if (CDmElement* manager = root->GetValueElement("visbility")) RemoveHiddenNodes(*manager, IsProxyInstance);
    return ForEachElement<RemoveReferencesToProxyInstances>(root);
}

// --- Names, ids and connections -------------------------------------------------------------------------

void MoveSelectionSetsToRoot(CDmElement& root) {
    CDmElement* world = root.GetValueElement("world");
    if (!IsType(&root, "CMapRootElement") || !world) return;
    // The set is created even when the world has no selection sets; its children are then an empty
    // list.
    CDmElement* rootSet = CreateElement(root, "CMapSelectionSet", "RootSelectionSet");
    root.SetValue("rootSelectionSet", rootSet->GetHandle());
    std::vector<DmElementHandle_t> sets, others;
    // Both lists are filled before either array is written, and children keep their relative order
    // within each list.
    for (const DmElementHandle_t child : world->GetArray<DmElementHandle_t>("children"))
        (IsType(g_pDataModel->GetElement(child), "CMapSelectionSet") ? sets : others).push_back(child);
    SetArray(*rootSet, "children", sets);
    ElementArray(world, "children").CopyArray(others);
}

// Handles two kinds of element. For EditGameClassProps the element's name is really the targetname
// key, so "door1" moves there and the name becomes empty. For the listed node types old attributes
// are tidied and the placeholder "unnamed" is turned into an empty name. Other types are left
// alone.
void CleanUpNodeName(CDmElement& node) {
    const std::string_view name = node.GetName();
    if (IsType(&node, "EditGameClassProps")) {
        if (name.empty() || name == "unnamed") return;
        // The key is written before the name is cleared, since the name is its source.
        node.SetValue("targetname", node.m_Name.Get());
        node.SetName("");
        return;
    }
    if (!IsType(&node,
                "CImagePlaneNode",
                "CManifestInstance",
                "CMapCordon",
                "CMapEntity",
                "CMapGameDataNode",
                "CMapGroup",
                "CMapMesh",
                "CMapPrefab",
                "CMapTerrain",
                "CMapTerrainCell",
                "CMapWorld",
                "CTerrainSelection",
                "CVisibilityMgr"))
        return;
    node.RemoveAttribute("mapNodeName");
    // ReferToProxyTargetsById, a later step, looks for the id under its new name.
    if (node.HasAttribute("id", DmAttributeType_t::Int)) node.RenameAttribute("id", "nodeID");
    if (name == "unnamed") node.SetName("");
}

// What a prefab overrides had its names on the node and its values among the entity's keys.
static void MovePrefabOverrides(CDmElement& prefab, const CDmElement* keys) {
    // Names and values are appended in pairs, so index i in one array belongs to index i in the
    // other; anything that adds to one must add to the other. Blank keys are skipped in both.
    CDmArrayRef<CUtlSymbolLarge> names(&prefab, "variableOverrideNames", true);
    CDmArrayRef<CUtlSymbolLarge> values(&prefab, "variableOverrideValues", true);
    if (keys) {
        for (const CUtlSymbolLarge key : prefab.GetArray<CUtlSymbolLarge>("variableOverrideKeys")) {
            if (!*key.String()) continue;
            names.AddToTail(key);
            values.AddToTail(g_pDataModel->GetSymbol(GetText(*keys, key.String())));
        }
        if (const char* targetName = GetText(*keys, "targetname"); *targetName)
            prefab.SetValue("targetName", targetName);
    }
    // Removal comes last because the values are read from the entity's keys. It also happens when
    // there were no keys, in which case no overrides are carried over.
    RemoveAttributes(prefab, {"variableOverrideKeys", "entity_properties"});
}

void MoveConnectionsToNode(CDmElement& node) {
    if (!IsType(&node, "CMapEntity", "CMapWorld", "CMapPrefab")) return;
    CDmElement* keys = node.GetValueElement("entity_properties");
    if (keys && keys->HasAttribute("connections")) {
        std::vector<DmElementHandle_t> connections;
        // A connection whose element can't be found becomes a default handle instead of being left
        // out, so the others keep their positions.
        for (const DmElementHandle_t connection : keys->GetArray<DmElementHandle_t>("connections"))
            connections.push_back(g_pDataModel->GetElement(connection) ? connection : DmElementHandle_t());
        SetArray(node, "connectionsData", connections);
        keys->RemoveAttribute("connections");
    }
    // Must follow the transfer of connections: for prefabs this call removes entity_properties,
    // the very element the connections are taken from.
    if (IsType(&node, "CMapPrefab")) MovePrefabOverrides(node, keys);
}

// Works on the connectionsData that MoveConnectionsToNode put on the node. An integer targetType
// is overwritten whatever its old value was; connections without one are not given one.
void UpdateConnectionTargets(CDmElement& node) {
    if (!IsType(&node, "CMapEntity", "CMapWorld", "CMapPrefab")) return;
    constexpr int kEntityNameOrClass = 7;
    for (CDmElement* connection : GetElements(&node, "connectionsData"))
        if (connection->HasAttribute("targetType", DmAttributeType_t::Int))
            connection->SetValue("targetType", kEntityNameOrClass);
}

// Replaces a direct reference by the number of the node it points to: a group proxy whose
// targetGroup has nodeID 42 ends up with targetGroupNodeID 42 and no targetGroup. Depends on
// CleanUpNodeName having renamed "id" to "nodeID" beforehand.
void ReferToProxyTargetsById(CDmElement& proxy) {
    static constexpr struct {
        const char *type, *target, *targetId;
    } kProxies[] = {
        {"CMapGroupProxy", "targetGroup", "targetGroupNodeID"},
        {"CMapTileProxy", "targetTileSet", "targetTileSetNodeID"},
    };
    for (const auto& [type, targetName, targetId] : kProxies) {
        if (!IsType(&proxy, type)) continue;
        const CDmElement* target = proxy.GetValueElement(targetName);
        // An integer id that is already present wins over the reference. With no target, or a
        // target without nodeID, the result is -1.
        if (!proxy.HasAttribute(targetId, DmAttributeType_t::Int))
            proxy.SetValue(targetId, target ? target->GetValue<int32_t>("nodeID", -1) : -1);
        proxy.RemoveAttribute(targetName);
    }
}

// --- Variables of maps ----------------------------------------------------------------------------------

static std::string GetVariableTypeName(int type, int resourceType) {
    // The old type number is the index into this table, so the order is part of the file format: 0
    // is "angle", 4 "integer" and 31 "resource". Inserting or sorting entries would give stored
    // variables the wrong type.
    static constexpr const char* kTypes[] = {"angle",
                                             "target_destination",
                                             "target_name_or_class",
                                             "target_source",
                                             "integer",
                                             "string",
                                             "string_instanced",
                                             "choices",
                                             "flags",
                                             "color255",
                                             "color1",
                                             "color_hdr",
                                             "sound",
                                             "vector",
                                             "npcclass",
                                             "filterclass",
                                             "float",
                                             "scene",
                                             "side",
                                             "sidelist",
                                             "vecline",
                                             "axis",
                                             "pointentityclass",
                                             "node_dest",
                                             "script",
                                             "scriptlist",
                                             "instance_file",
                                             "instance_variable",
                                             "instance_parm",
                                             "boolean",
                                             "node_id",
                                             "resource",
                                             "tag_list",
                                             "tag_list_dynamic",
                                             "world_point",
                                             "local_point",
                                             "localaxis",
                                             "node_id_List",
                                             "gameunitclass",
                                             "gameitemclass",
                                             "sequence",
                                             "text_block",
                                             "model_bone",
                                             "model_attachment",
                                             "propdataname"};
    static constexpr struct {
        std::string_view extension;
        const char* name;
    } kResources[] = {{"ktex", "texture"},
                      {"kmat", "material"},
                      {"kpcf", "particle"},
                      {"kmdl", "model"},
                      {"ksky", "sky"},
                      {"kmap", "map"}};
    // Has to match the position of "resource" in kTypes.
    constexpr int kResource = 31;

    // Numbers outside the table give an empty name, so the caller still gets one name per
    // variable.
    if (type < 0 || type >= int(std::size(kTypes))) return "";
    std::string name = kTypes[type];
    if (type != kResource) return name;
    // The number is the four letters of the resource's extension.
    const std::string_view extension(reinterpret_cast<const char*>(&resourceType), sizeof(resourceType));
    // The letters are read in memory order, so on a little-endian machine 0x6C646D6B reads "kmdl"
    // and gives "resource:model". An extension not in the list, or the 0 used for a missing
    // subtype, leaves plain "resource".
    for (const auto& resource : kResources)
        if (resource.extension == extension) name.append(":").append(resource.name);
    return name;
}

// Builds one name for each old type, in the same order, so the index of a variable stays valid.
// Both old arrays must exist, otherwise nothing is converted or removed.
void NameVariableTypes(CDmElement& variables) {
    const CDmArrayRef<int32_t> types(&variables, "variableTypes"), resourceTypes(&variables, "variableSubTypes");
    if (!IsType(&variables, "CMapVariableSet") || !types.IsValid() || !resourceTypes.IsValid()) return;
    std::vector<CUtlSymbolLarge> names;
    for (int i = 0; i < types.Count(); ++i) {
        // The subtype array may be shorter than the type array; 0 then stands in and matches no
        // known extension.
        const int resourceType = i < resourceTypes.Count() ? resourceTypes[i] : 0;
        names.push_back(g_pDataModel->GetSymbol(GetVariableTypeName(types[i], resourceType)));
    }
    CDmArrayRef<CUtlSymbolLarge>(&variables, "variableTypeNames", true).CopyArray(names);
    RemoveAttributes(variables, {"variableTypes", "variableSubTypes"});
}

// Needs the whole document because a flag on a world decides a value on tile grids, which may lie
// anywhere and may be met before the world. Grids are therefore gathered during the walk and
// changed after it.
bool UpdateMapUsage(CDmElement* root) {
    bool isOverrideRefused = false;
    std::vector<CDmElement*> grids;
    DmWalk walk(root);
    while (CDmElement* element = walk.Next()) {
        if (IsType(element, "CMapTrelTileGrid")) grids.push_back(element);
        if (!IsType(element, "CMapWorld")) continue;
        element->SetValue("mapUsageType", element->GetValue<bool>("backgroundMap") ? "background" : "standard");
        // One world that disallows the override is enough to affect all grids found. The flag has
        // to be read before the removal below.
        isOverrideRefused |= element->GetValue<bool>("disallowOverride");
        RemoveAttributes(*element, {"backgroundMap", "disallowOverride", "baseMapToOverride"});
    }
    if (isOverrideRefused)
        for (CDmElement* grid : grids) grid->SetValue("compileAsOverride", false);
    return true;
}

// --- Meshes ---------------------------------------------------------------------------------------------

void WeldBindState(CDmElement& mesh) {
    if (K_stricmp_fast(mesh.GetTypeString(), "DmeMesh") != 0) return;
    const std::vector<CDmElement*> states = GetElements(&mesh, "baseStates");
    // Takes the first state called "bind", whatever the case of its letters; other states keep
    // their positions and corners.
    const auto bind = std::ranges::find_if(
        states, [](const CDmElement* state) { return K_stricmp_fast(state->GetName(), "bind") == 0; });
    if (bind == states.end()) return;
    CDmArrayRef<Vector> positions(*bind, "position$0");
    CDmArrayRef<int32_t> corners(*bind, "position$0Indices");
    if (!positions.IsValid() || !corners.IsValid()) return;

    // newIndices maps an old position to its merged one. If the first and third of three positions
    // coincide, a map of 0, 1, 0 turns corners 0, 1, 2 into 0, 1, 0; the number of corners doesn't
    // change.
    const MergedPositions welded = WeldPositions(positions);
    CUtlVector<int32_t> newCorners = corners.Get();
    for (int32_t& corner : newCorners) // one that belongs to no position stays so
        if (corner >= 0 && corner < positions.Count()) corner = welded.newIndices[corner];
    // Written after the corners have been translated, as the range check above needs the old,
    // larger count.
    positions.CopyArray(welded.positions);
    corners.CopyArray(newCorners);
}

// The stream of a polygon mesh that holds values of that meaning, of any other element none.
static CDmArrayRef<Vector4D> GetStream(CDmElement& stream, bool isMeaning) {
    return CDmArrayRef<Vector4D>(isMeaning && IsType(&stream, "CDmePolygonMeshDataStream") ? stream.GetAttribute("data")
                                                                                           : nullptr);
}

// Changes a copy of the values and writes it back as a whole; the change sees one value at a time,
// so count and order stay the same.
template <class T, class Change> static void ChangeValues(CDmArrayRef<T> array, Change&& change) {
    CUtlVector<T> values = array.Get();
    for (T& value : values) value = change(value);
    array.CopyArray(values);
}

// Moves the components down by one and fills the last with 0: (0.1, 0.2, 0.3, 0.4) becomes (0.2,
// 0.3, 0.4, 0). The data can sit in two places: a polygon mesh stream is recognised by its
// semanticName, while an extra vertex stream has an array named after the meaning. Running this
// twice on the same values would lose a further component.
void ShiftBlendParameters(CDmElement& stream) {
    constexpr const char* kMeaning = "VertexPaintBlendParams";
    const auto shift = [](const Vector4D& v) { return Vector4D{v.y, v.z, v.w, 0}; };
    ChangeValues(GetStream(stream, std::string_view(GetText(stream, "semanticName")) == kMeaning), shift);
    if (IsType(&stream, "CDmExtraVertexStream"))
        ChangeValues(CDmArrayRef<Vector4D>(stream.GetValueElement("m_pVertexData"), kMeaning), shift);
}

// Replaces a positive error by its square root, so 4 becomes 2, and switches the override on for
// that mesh.
void UpdateSimplificationError(CDmElement& mesh) {
    if (!IsType(&mesh, "CMapMesh")) return;
    const float error = mesh.GetValue<float>("physicsSimplificationError");
    // Negated so that NaN is turned away along with zero and negative numbers; such meshes don't
    // get the override either.
    if (!(error > 0)) return;
    mesh.SetValue("physicsSimplificationError", std::sqrt(error));
    mesh.SetValue("physicsSimplificationOverride", true);
}

void UpdateMeshShadows(CDmElement& mesh) {
    if (!IsType(&mesh, "CMapMeshBase", "CMapMesh", "CMapTileMesh", "CMapStaticOverlay")) return;
    // An integer disableShadows2 takes precedence and assumes the plain name. Failing that, a
    // disableShadows still stored as Bool is changed to Int in place; one that is already Int
    // needs nothing.
    if (mesh.HasAttribute("disableShadows2", DmAttributeType_t::Int)) {
        mesh.RenameAttribute("disableShadows2", "disableShadows");
    } else if (CDmAttribute* attribute = mesh.GetAttribute("disableShadows");
               attribute && attribute->GetType() == DmAttributeType_t::Bool) {
        attribute->ChangeType(DmAttributeType_t::Int);
    }
}

// --- Tile grids and painted colours ---------------------------------------------------------------------

void ConfigureTileGridCells(CDmElement& grid) {
    CDmArrayRef<int32_t> cells(&grid, "cellsNodeID");
    if (!IsType(&grid, "CDmeTrelTileGrid") || !cells.IsValid()) return;
    std::vector<int32_t> configuration;
    // Every cell grows from one number to three, with the node id in the middle: ids 5, 9 become
    // 2, 5, -1, 2, 9, -1. Code that indexes the result has to step by three.
    for (const int32_t node : cells) configuration.insert(configuration.end(), {2, node, -1});
    cells.CopyArray(configuration);
    // The new name goes with the new layout, so the contents are replaced along with it; the old
    // name no longer exists afterwards and a second run would find no cells.
    grid.RenameAttribute("cellsNodeID", "cellConfiguration");
}

// Colours are stored in two forms: as floats in tint streams of polygon meshes and as bytes in the
// blendColor of tile grids. Both are encoded once here; a repeated run would brighten them again.
// The fourth component is left unchanged in both.
void EncodePaintedColors(CDmElement& element) {
    const bool isTint = K_stricmp_fast(GetText(element, "semanticName"), "VertexPaintTintColor") == 0;
    ChangeValues(GetStream(element, isTint), [](const Vector4D& v) {
        return Vector4D{SrgbLinearToGamma(v.x), SrgbLinearToGamma(v.y), SrgbLinearToGamma(v.z), v.w};
    });
    if (!IsType(&element, "CDmeTrelTileGrid")) return;
    ChangeValues(CDmArrayRef<Color>(&element, "blendColor"), [](Color color) {
        // The factor is 1/255, which brings the byte into the range 0 to 1 for the curve. The cast
        // cuts off the fraction: 55 is about 0.2157, encodes to about 0.5018 and is stored as 127.
        for (int i = 0; i < 3; ++i) color[i] = uint8_t(SrgbLinearToGamma(color[i] * 0.003921569f) * 255);
        return color;
    });
    // Reached by tile grids alone, because other elements have returned above.
    if (K_stricmp_fast(element.GetName(), "baseLayer") == 0) element.SetName("defaultLayer");
}

void CombineTileTransitions(CDmElement& grid) {
    const CDmArrayRef<int32_t> transitions(&grid, "blendTransition");
    if (!IsType(&grid, "CDmeTrelTileGrid") || !transitions.IsValid()) return;
    std::vector<Color> combined;
    // The cast keeps the low byte, so 7 gives {7, 255, 0, 0} and 300 would give 44 as first
    // component. One colour is made per transition, in the same order.
    for (const int32_t transition : transitions) combined.push_back({uint8_t(transition), 255, 0, 0});
    CDmArrayRef<Color>(&grid, "blendTransitionAndPath", true).CopyArray(combined);
    // The value of blendMaxPathOpacity is discarded unread; the combined colours hold the same
    // constants in their other components for all entries.
    RemoveAttributes(grid, {"blendTransition", "blendMaxPathOpacity"});
}
