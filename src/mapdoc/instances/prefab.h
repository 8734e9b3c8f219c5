#pragma once
// Another map inside of this one. Each prefab has a copy of the map's nodes, with values of its own for its variables.

#include "mapdoc/instances/instance.h"
#include "mapdoc/instances/shownmap.h"

// "maps/room.kmap", however the user has written it.
std::string GetContentPathOfMap(TextView path);

class CMapPrefab : public CMapInstance, public IShowsMap {
public:
    FIELDS(CMapPrefab)
    // The values that this prefab gives to variables and choice groups of its map.
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_VariableOverrideNames, {}, .key = "variableOverrideNames",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_VariableOverrideValues, {}, .key = "variableOverrideValues",
          .elementFlags = DMATTRIBUTE_NOTIFY)

    FIELD(CUtlString, m_TargetMapPath, {}, .key = "Map File", .label = "Map File",
          .help = "Specifies the map file whose contents will be referenced by this prefab.", .editor = EDIT_RESOURCE,
          .editorArgument = "kmap", .set = SETTER(SetTargetMapPath),
          .metadata = {{"serialization_name", "targetMapPath"}, {"allow_linking"}})
    FIELD(CUtlString, m_TargetName, {}, .key = "targetName", .label = "Target Name",
          .help =
              "Specifies the name by which the prefab can be referenced by entity i/o. The set of inputs the prefab "
              "has is defined by the map relays in the target map.",
          .metadata = {{"fgd_type", int(FGD_TARGET_SOURCE)}})
    FIELD(bool, m_bFixupEntityNames, true, .key = "fixupEntityNames", .label = "Fixup entity names",
          .help = "If enabled, any entity target names within the prefab will have a prefix applied to ensure they are "
                  "unique. This prevents any issues with entities in two different prefabs having name collisions.")
    FIELD(bool, m_bUseTargetNameAsPrefix, false, .key = "useTargetNameAsPrefix", .label = "Prefix with Target Name",
          .help =
              "If this is enabled and name fixup is enabled, the prefix used for name fixup will be the prefab "
              "target name instead of the unique id. If the target name is empty then the prefab the unique id will "
              "still be used as the prefix. Note that if two prefabs use the same target name for their prefix it "
              "will be possible to have entities inside the prefabs end up with name collisions.",
          .state = STATE(self.m_bFixupEntityNames && !self.m_TargetName.IsEmpty() ? Editable : ReadOnly),
          .metadata = {{"readonly_expr", "fixupEntityNames == false || targetName == \"\""}})
    FIELD(bool, m_bLoadIfNested, true, .key = "loadIfNested", .label = "Load if nested",
          .help = "If enabled the prefab will be loaded when it is the child of another prefab, if disabled, this "
                  "prefab will not be loaded if it is the child of another prefab.",
          .set = SETTER(SetLoadIfNested))
    FIELD(bool, m_bVisExclude, false, .key = "visexclude", .label = "Not a Vis Contributor",
          .help = "If set, the contents of the prefab will not be included in visibility calculations.")
    FIELD(Color, m_DisplayColor, Color(255, 255, 255, 255), .key = "displayColor", .label = "Display Color",
          .help = "A color which will be used to identify the prefab within Tolmer, does not have any affect on the "
                  "compiled map")
    FIELD(bool, m_bLoadAtRuntime, false, .key = "loadAtRuntime", .label = "Load at runtime",
          .help = "If enabled the prefab will not be baked into the parent map during map compile, but instead will be "
                  "dynamically loaded in the game. This requires the target map to be compiled separately. "
                  "Additionally this requires support for dynamic loading of maps by the game, which may not be "
                  "supported by all games and game systems. Do not use without checking to see if this is fully "
                  "supported by the game you are working on.",
          .flags = TOOLATTR_HIDDEN_IN_BASIC_VIEW, .set = SETTER(SetLoadAtRuntime))
    END_FIELDS

    // Below the content folder. Setting another one loads that map.
    const char* GetTargetMapPath() const { return m_TargetMapPath.Get(); }
    void SetTargetMapPath(const CUtlString& path);
    void SetLoadIfNested(const bool& load);
    void SetLoadAtRuntime(const bool& load);
    // Only then does the flag mean something.
    bool GetUseTargetNameAsPrefix() const {
        return m_bUseTargetNameAsPrefix && m_bFixupEntityNames && !m_TargetName.IsEmpty();
    }
    CMapRootElement* GetTargetRoot() const { return m_Map.GetRoot(); } // null while it isn't shown
    bool IsNested() const;                                             // in the map of another prefab

    const char* GetVariableOverride(const char* name) const; // null when there is none
    void SetVariableOverride(const char* name, const char* value);
    void RemoveVariableOverride(const char* name);

    // An edit of its map, which is saved with the outer one.
    bool AddChild(CMapNode* child) override;
    bool CanOpen() const override { return !m_Map.IsErrorMap() && CMapInstance::CanOpen(); }
    bool IsEquivalentTo(const CMapNode& other) const override; // it shows the same map
    bool CanSetPivot() const override { return false; }        // elsewhere, its map would be seen to move
    // Turns the prefab into a group with copies of its nodes. Null when its map isn't loaded.
    CMapNode* CollapseToGroup() override;
    // What entity names inside the prefab begin with.
    CUtlString GetEntityNamePrefix() const;

    const char* GetTargetName() const override { return m_TargetName.Get(); }
    void SetTargetName(const char* name) override { Set(&CMapPrefab::m_TargetName, name); }
    const CDmePlugList* GetRelayPlugs() const override;                      // those of its map
    void CollectTargetNames(std::vector<const char*>& names) const override; // with those that its values give
    bool IsTargetNamePrefix() const override { return GetUseTargetNameAsPrefix(); }
    void AddNamePrefix(const char* prefix, std::span<const CUtlString> inside = {}) override;
    void ReplaceTargetName(const MapEntityRenaming_t& renaming) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    CMapRootElement* GetScopeRootElement() const override { return GetTargetRoot(); }
    CUtlString GetScopeName() const override;
    const char* GetScopeIcon() const override { return "game:tools/images/tolmer/instance_path_prefab.png"; }
    bool IsNodeValid() const override { return true; } // its map may not be loaded
    CUtlString GetDisplayName() const override;
    bool WriteEntityKeyValues(KeyValues& keys) const override; // false: it becomes a part of the map
    bool MustExistAtRuntime() const;                           // else it is baked into the map
    MapBuildInfo_t GetBuildInfo() const override;
    void CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const override;
    bool IsVisOccluder() const override { return !m_bVisExclude; }
    std::optional<Color> GetGroupColor() const override; // if the user wants to see it
    bool LoadsIfNested() const override;                 // nor is one there that would show itself
    void OnConstruction() override;                      // a new one gets a colour of its own
    void OnDestruction() override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PostCloneFixup(CMapNode& clone, const CloneMap& clones) const override; // a copy has a colour of its own
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void RefreshAfterLoadOrUndo() override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    bool HasProperty(const char* name) override;
    void GetPropertyNames(CUtlVector<CUtlString>& names) override;
    bool GetPropertyValue(const char* name, CUtlString& value) override;
    bool ResetPropertyToDefault(const char* name) override; // variables follow the map again
    bool GetPropertyType(const char* name, CFGDVariableType& type) override;
    bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info) override;
    bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) override;

private:
    bool StoreProperty(const char* name, const char* value) override;
    std::string GetWantedMap() const override;
    const char* GetErrorMap() const override { return "maps/error.kmap"; }
    void OnMapChanging(CMapRootElement* root) override;
    void OnMapChanged(CMapRootElement* root) override;
    void OnMapWritten() override {
        if (!GetTargetRoot() || m_Map.IsErrorMap()) ReloadTarget();
    }
    void OnMapSaving(bool begins) override;
    bool IsMapOpen() const override { return IsContentPlaced(); }
    // Also of a closed one: nodes may be put into it. While a step is undone, its map may only be shown again.
    bool IsMapEdited() const override { return IsOpen() || !g_pDataModel->IsUndoing(); }
    void OnOpening() override; // edits of others aren't lost then
    void OnClosed() override;
    bool IsInSavedMap() const; // of a prefab around this one, at whatever depth
    void ReloadTarget();
    static void ReloadWaiting();
    void HideEndlessContent() const;
    void ApplyVariables();
    class CNamesInGroup;
    void ApplyOverridesTo(const CMapNode& group, CNamesInGroup& names) const;
    void ConnectContentDirectly(const CMapNode& group, const CNamesInGroup& names) const;
    struct Variable_t {
        CFGDVariableType type;
        const char* value;                    // in its own map
        const CMapVariableChoiceGroup* group; // null: it is a single variable
    };
    std::optional<Variable_t> FindVariable(const char* name) const; // of the map that is shown
    template <class Change> void ForEachOverride(const Change& change);

    CShownMap m_Map{*this, *this};
    bool m_bSavesTarget = false;   // which has its own values for that moment
    bool m_bTakesDefaults = false; // of the map, when it is loaded: the prefab had none before
};
