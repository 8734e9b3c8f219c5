#pragma once
// The root of the nodes of a map.

#include "mapdoc/gamedata/gamedatanode.h"

class CMapWorldRayTracing;
class IMapFileReference;
class KeyValues;

class CMapWorld : public CMapGameDataNode {
public:
    CMapWorld();
    ~CMapWorld() override;

    FIELDS(CMapWorld)
    FIELD(CDmMemberVar<int>, m_nNextDecalID, 0, .key = "nextDecalID")
    FIELD(CDmMemberVar<bool>, m_bFixupEntityNames, true, .key = "fixupEntityNames") // for new prefabs of this map
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MapUsageType, "standard", .key = "mapUsageType")
    PROP(bool, "Fixup Entity Names By Default", GetFixupEntityNames, SetFixupEntityNames,
         .label = "Fixup Entity Names By Default", .notStored = true)
    PROP(CUtlString, "Map Type", GetMapUsageType, SetMapUsageType, .label = "Map Type", .notStored = true,
         .editor = EDIT_CHOICES, .hooks = &s_MapUsageHooks)
    END_FIELDS
    static const ToolAttrHooks s_MapUsageHooks;

    bool GetFixupEntityNames() const { return m_bFixupEntityNames; }
    void SetFixupEntityNames(const bool& fixup) { m_bFixupEntityNames = fixup; }
    // "standard", "background" (behind the game's menus) or "skybox". Unknown ones are "standard".
    CUtlString GetMapUsageType() const;
    void SetMapUsageType(const CUtlString& type);

    // Set by tile objects on the world that they show.
    bool HasTileObjects() const { return m_bHasTileObjects; }
    void SetHasTileObjects(bool has) { m_bHasTileObjects = has; }

    bool IsWorld() const override { return true; }
    bool IsContainerNode() const override { return true; }
    bool WriteEntityKeyValues(KeyValues& keys) const override;
    CUtlString GetDisplayName() const override { return "World"; }
    void SetOrigin(const Vector& origin) override; // with all that it holds
    void SetAngles(const QAngle& angles) override;
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override;
    void PostLoadFromFile() override;

    // Its nodes join the holder's document. Null: they leave it.
    void SetHolder(IMapFileReference* holder);
    IMapFileReference* GetHolder() const { return m_pHolder; }

    // --- What is in it: nodes of prefabs are in worlds of their own -------------------------------------------

    CMapNode* FindNodeByReferenceID(uint64_t id) const; // null when there is none, here and below
    CMapNode* FindNodeByID(int id) const;
    CMapNode* FindNodeByName(const char* name) const; // in any letter case
    // The name, or one with a higher number at its end that no node has: "door7" after "door6".
    CUtlString MakeUniqueNodeName(const char* name) const;
    // The same for the names by which entities find each other. Without a name, it is "entity".
    CUtlString MakeUniqueEntityName(const char* name, std::span<const CUtlString> reserved = {}) const;
    // Also prefabs, and with all that refers to it in this world. Another value for the key "targetname" changes
    // nothing but that. False: a prefab around it gives it its name.
    bool RenameEntity(CMapEntityIONode& entity, const char* name);
    void FollowRenaming(MapEntityRenaming_t renaming); // what refers to an entity that has got another name
    enum Find_t : uint32_t { FIND_VISIBLE = 1, FIND_IN_PREFABS = 2 }; // only these; also there, as they are named there
    // In any letter case and with wildcards.
    CUtlVector<CMapGameDataNode*> FindEntitiesByName(const char* name, uint32_t flags = 0) const;
    CUtlVector<CMapGameDataNode*> FindEntitiesByClass(const char* gameClass, uint32_t flags = 0) const;
    // Those that have the key; with a value, only those where it is the same in any letter case.
    CUtlVector<CMapGameDataNode*> FindEntitiesByKeyValue(const char* key, const char* value = nullptr,
                                                         uint32_t flags = 0) const;
    // Of the prefabs in it, each once. A document's own world has those of its services, too.
    CUtlVector<CMapWorld*> GetSubWorlds(bool onlyVisible = false) const;
    // Nodes that come from now on don't get the numbers that the other world's have, or had.
    void AvoidNodeIDsOf(const CMapWorld& other);
    int TakeNextEntityNodeID() { return m_nNextEntityNodeID++; } // for the key "nodeid" of AI nodes

    CMapWorldRayTracing& GetRayTracing(); // worldraytrace.h

    // The map that this one is built to override; "" for none. Known once it was prepared for its build.
    const CUtlString& GetOverriddenMap() const { return m_OverriddenMap; }
    void SetOverriddenMap(const CUtlString& path) { m_OverriddenMap = path; }

    void ForgetEntityNames() { m_EntitiesByName.reset(); } // for entities that get another one

private:
    friend class CMapDoc;
    friend class CMapNode;

    void MendInstances();
    void AddTree(CMapNode* node);
    void RemoveTree(CMapNode* node);
    void AssignIdentity(CMapNode* node); // and to all below it
    void OnNodeRenamed(const CMapNode& node);
    void OnNodeChangedInWorld(const CMapNode& node);

    IMapFileReference* m_pHolder = nullptr;
    std::unordered_map<uint64_t, DmElementHandle_t> m_NodesByReferenceID;
    std::unordered_map<int, DmElementHandle_t> m_NodesByID;
    std::unordered_map<std::string, DmElementHandle_t> m_NodesByName; // in lower case
    // In lower case, in the order of the tree. Nothing: it is found out when somebody asks.
    mutable std::optional<std::unordered_map<std::string, std::vector<DmElementHandle_t>>> m_EntitiesByName;
    int m_nNextNodeID = 2, m_nNextEntityNodeID = 1;
    std::unique_ptr<CMapWorldRayTracing> m_pRayTracing; // null until somebody asks
    CUtlString m_OverriddenMap;
    bool m_bHasTileObjects = false;
};
