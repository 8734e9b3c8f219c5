#pragma once
// A node whose outputs fire inputs of others.
//
// A connection says which input of which entities an output fires. A relay plug is an input by which nodes outside of a
// map or group reach the ones inside: what it gets goes on through the node's own connections from the plug's name.

#include "fgdlib/types.h"
#include "mapdoc/mapnode.h"

class CFGDGameData;

enum EntityIOTargetType_t : int { // how the target's name is understood
    ENTITY_IO_TARGET_INVALID = -1,
    ENTITY_IO_TARGET_ENTITYNAME = 2,
    ENTITY_IO_TARGET_EHANDLE = 6,
    ENTITY_IO_TARGET_ENTITYNAME_OR_CLASSNAME = 7,
};

// An entity gets another name, and what refers to it follows.
struct MapEntityRenaming_t {
    const char *oldName, *newName;
    bool isPrefix = false;             // names that begin with it, too: those inside of a prefab
    std::vector<const char*> others{}; // that entities of the same map have: who means one of these stays with it

    CUtlString Follow(const char* reference) const; // as it is afterwards; references may end in '*'
};

struct MapEntityConnection_t {
    CUtlString outputName = {}, targetName = {}, inputName = {};
    CUtlString overrideParam = {}; // "": what the output gives
    int targetType = ENTITY_IO_TARGET_ENTITYNAME_OR_CLASSNAME;
    float delay = 0;
    int timesToFire = -1; // -1: always

    // Texts are the same in any letter case. The type of the target doesn't count.
    bool DoesTheSameAs(const MapEntityConnection_t& other) const;
};

class CDmeConnectionData : public CDmElement {
public:
    FIELDS(CDmeConnectionData)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_OutputName, {}, .key = "outputName")
    FIELD(CDmMemberVar<int>, m_nTargetType, ENTITY_IO_TARGET_ENTITYNAME, .key = "targetType")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_TargetName, {}, .key = "targetName")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_InputName, {}, .key = "inputName")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_OverrideParam, {}, .key = "overrideParam")
    FIELD(CDmMemberVar<float>, m_flDelay, 0, .key = "delay")
    FIELD(CDmMemberVar<int>, m_nTimesToFire, 0, .key = "timesToFire")
    END_FIELDS

    MapEntityConnection_t Get() const;
    void Set(const MapEntityConnection_t& connection);

    // Its target has the same name wherever the map is used.
    bool m_bKeepsTargetName = false;
};

class CDmePlugList : public CDmElement { // an entry in each array for each plug
public:
    FIELDS(CDmePlugList)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Names, {}, .key = "names", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<int>, m_DataTypes, {}, .key = "dataTypes") // FGDIOType
    FIELD(CDmMemberArray<int>, m_PlugTypes, {}, .key = "plugTypes")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Descriptions, {}, .key = "descriptions",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    END_FIELDS

    int Find(const char* name) const; // in any letter case; -1: there is none
    void OnElementUnserialized() override { m_Told = GetPlugs(); }
    void OnAttributeChanged(CDmAttribute* attribute) override;

private:
    using Plugs = std::vector<std::pair<CUtlString, CUtlString>>; // names and descriptions
    Plugs GetPlugs() const;
    void TellChanges();
    Plugs m_Told; // the document's listeners know these
};

class CMapEntityIONode : public CMapNode {
public:
    FIELDS(CMapEntityIONode)
    FIELD(CDmMemberElement<CDmePlugList>, m_RelayPlugData, {}, .key = "relayPlugData", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElementArray<CDmeConnectionData>, m_ConnectionsData, {}, .key = "connectionsData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    // The name by which connections find it; "" when it has none.
    virtual const char* GetTargetName() const { return ""; }
    virtual void SetTargetName(const char* /*name*/) {}
    // The type of the input's value, which may be none; nothing when there is no such input.
    virtual std::optional<int> GetInputType(const char* name) const;

    // --- Connections, to be changed through their elements -----------------------------------------------------

    CUtlVector<CDmeConnectionData*> GetConnections() const;
    CDmeConnectionData* AddConnection(const MapEntityConnection_t& connection);
    CDmeConnectionData* FindConnection(const MapEntityConnection_t& connection) const; // that does the same
    void RemoveConnection(const CDmeConnectionData* connection);

    // --- Relay plugs ---------------------------------------------------------------------------------------------

    virtual const CDmePlugList* GetRelayPlugs() const { return m_RelayPlugData; } // null when there are none
    bool HasRelayPlug(const char* name) const {
        const CDmePlugList* plugs = GetRelayPlugs();
        return plugs && plugs->Find(name) >= 0;
    }
    // Without a name it gets one. False when there is one of that name.
    bool AddRelayPlug(const char* name = nullptr, const char* description = "");
    bool RemoveRelayPlug(const char* name);

    void AddNamePrefix(const char* prefix, std::span<const CUtlString> inside = {}) override;
    void ReplaceTargetName(const MapEntityRenaming_t& renaming) override;
    void ProcessResources(IMapResourceReplacementTable& table) override; // that inputs are given
    void OnPropertyChangedByVariable(const char* name, const char* oldValue, const char* newValue) override;
    // By which entities of its world can be found: its own, and those that it gives to others.
    virtual void CollectTargetNames(std::vector<const char*>& names) const;
    virtual bool IsTargetNamePrefix() const { return false; } // of the names of others
};

// For the nodes of another map that become a part of this one.
void AddEntityNamePrefix(CMapNode& root, const char* prefix);
// "!activator", "@lamp" and classes of the game mean the same everywhere.
bool CanPrefixEntityName(const char* name);
CUtlString WithPrefix(const char* prefix, const CUtlString& name); // if it can have one
bool IsEntityNameType(FGDType type);                               // of keys and properties that refer to one

// What the first connection does when it fires the second one.
MapEntityConnection_t JoinConnections(const MapEntityConnection_t& first, const MapEntityConnection_t& second);
// Connects everything below the root directly that was connected through relay plugs.
void CollapseRelayConnections(CMapNode& root);
