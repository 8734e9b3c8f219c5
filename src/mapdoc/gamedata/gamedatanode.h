#pragma once
// A node that the game's data describes: an entity, or the world.
//
// Its keys are texts in an element of their own. The class that "classname" names says what keys there are, what they
// mean and what they are at first; keys that it doesn't know are kept. Names of keys are the same in any letter case.

#include "common/resourcename.h"
#include "fgdlib/gamedata.h"
#include "mapdoc/connections/entityionode.h"

class EntityKeyValueStore;

class CEditGameClassProps : public CDmElement {
public:
    FIELDS(CEditGameClassProps)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ClassName, {}, .key = "classname", .elementFlags = DMATTRIBUTE_NOTIFY)
    END_FIELDS

    // The attribute of a key; null when there is none.
    CDmAttribute* FindKey(const char* key) const;
    void RemoveKey(const char* key);
    // Keys that differ only in letter case: the one that the class declares stays, or the first.
    void RemoveCaseDuplicates(const CFGDClass* fgdClass);
    // For some keys, what type their values have in the game; text for all others.
    DmAttributeType_t GetStoredType(const char* key) const;
    CDmElement* GetTypesElement() const;
    static constexpr const char* TYPES = "ELEM_NAME__ENT_ATTR_TYPES"; // refers to the element with these

    void OnElementUnserialized() override;
    // The node hears of every change of a key.
    void OnAttributeChanged(CDmAttribute* attribute) override { NotifyReferringElements(GetHandle(), attribute); }
    void OnAttributeAdded(CDmAttribute* attribute) override;
    void OnAttributeRemoved(CDmAttribute* attribute) override { OnAttributeChanged(attribute); }
};

class CMapGameDataNode : public CMapEntityIONode {
public:
    FIELDS(CMapGameDataNode)
    FIELD(CDmMemberElement<CEditGameClassProps>, m_EntityProperties, {}, .key = "entity_properties",
          .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW | DMATTRIBUTE_NOTIFY)
    END_FIELDS

    // --- The class --------------------------------------------------------------------------------------

    const char* GetGameClassName() const;                      // "" when there is none
    const CFGDClass* GetGameClass() const { return m_pClass; } // null when the game has no such class
    // New keys get their defaults. `fixKeys` is for keys that come from a file.
    virtual void SetGameClassName(const char* name, bool fixKeys = false);
    // The same for the user: keys that the new class lacks go, unless somebody has changed them. False: it is the same
    // class already.
    bool ChangeGameClass(const char* name, bool force = false);
    // With wildcards: "light_*".
    bool GameClassMatches(const char* pattern, bool orBase = false) const;

    // --- Keys -------------------------------------------------------------------------------------------

    const char* GetKeyValue(const char* key) const; // null when there is none
    int GetKeyValueInt(const char* key, int defaultValue = 0) const;
    float GetKeyValueFloat(const char* key, float defaultValue = 0) const;
    bool GetKeyValueBool(const char* key, bool defaultValue = false) const;
    Vector GetKeyValueVector(const char* key, const Vector& defaultValue = {}) const;
    Color GetKeyValueColor(const char* key, const Color& defaultValue = {}) const;
    CUtlVector<CUtlString> GetKeyTags(const char* key) const;
    bool HasKeyTag(const char* key, const char* tag) const;
    uint32_t GetKeyFlags(const char* key = "spawnflags") const; // the class's default when there is no key

    void SetKeyValue(const char* key, const char* value);
    void SetKeyValueInt(const char* key, int value);
    void SetKeyValueVector(const char* key, const Vector& value);
    void SetKeyValueColor(const char* key, const Color& value);
    void SetKeyFlags(const char* key, uint32_t bits, bool on);
    void SetKeyTag(const char* key, const char* tag, bool on);
    void RemoveKey(const char* key);
    // In the order of the file.
    std::vector<std::pair<const char*, const char*>> GetAllKeyValues() const;
    // The same as entities get them: with the node's position and angles as numbers.
    void WriteEntityKeyValues(EntityKeyValueStore& keys) const;

    const char* GetTargetName() const override;
    void SetTargetName(const char* name) override { SetKeyValue("targetname", name); }
    virtual void OnKeyValueChanged(const char* /*key*/, const char* /*value*/) {}
    // For keys that are enabled by a function of their name.
    virtual bool EvaluateEnableFunction(const char* /*function*/) { return false; }
    virtual bool EnableFunctionUses(const char* /*function*/, const char* /*key*/) { return false; }

    // --- What keys refer to -------------------------------------------------------------------------------

    void AddNamePrefix(const char* prefix, std::span<const CUtlString> inside = {}) override;
    void TransformPositionKeys(const matrix3x4_t& matrix);
    std::vector<std::pair<CUtlString, CUtlString>> GetPositionKeys() const; // with their values
    bool AssignResourceToKeys(const CResourceName& resource); // false: no key takes resources of that type

    // --- Inputs and outputs, with those of the assets that its keys name ------------------------------------

    std::optional<int> GetInputType(const char* name) const override;
    std::vector<const CClassInput*> GetInputs() const;
    std::vector<const CClassOutput*> GetOutputs() const;

    // --- Values that assets declare -------------------------------------------------------------------------

    // A table for each such asset, and for what nobody declares any more.
    const KeyValues3& GetNestedKeys() const { return m_NestedKeys; }
    void WriteNestedKeys(KeyValues& keys) const; // each as text, for the map's build
    KeyValues3& GetNestedKeysForModify() { return MarkModified(), m_NestedKeys; }
    struct AssetKey_t {
        const CFGDVariable* variable; // its value names the asset
        CUtlString destination;       // the member of the nested keys that has the values
        const CFGDClass* FindAssetClass(const CMapGameDataNode& node) const; // null when there is none
    };
    const std::vector<AssetKey_t>& GetAssetKeys() const { return m_AssetKeys; }

    CUtlString GetDisplayName() const override;
    bool HasProperty(const char* name) override;
    void GetPropertyNames(CUtlVector<CUtlString>& names) override;
    bool GetPropertyValue(const char* name, CUtlString& value) override;
    bool GetPropertyType(const char* name, CFGDVariableType& type) override;
    bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info) override;
    bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) override;
    bool IsControllingProperty(const char* name) override;
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void RefreshAfterLoadOrUndo() override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void ReplaceTargetName(const MapEntityRenaming_t& renaming) override;

protected:
    bool StoreProperty(const char* name, const char* value) override;

private:
    void FindGameClass();
    template <class Visit> void ForEachKey(const Visit& visit);

    const CFGDClass* m_pClass = nullptr;
    std::vector<AssetKey_t> m_AssetKeys;
    KeyValues3 m_NestedKeys{KV3BasicType::Table};
    bool m_bHasNewClass = false; // helpers and meshes don't know yet
    bool m_bKeepsQuiet = false;  // only the letter case of a key changes
};

// The nodes that a text of such a type names are the copies from now on. True when the text has changed.
bool RemapNodeIDs(FGDType type, CUtlString& text, const CMapNode::CloneMap& clones, bool dropOthers);
bool IsPositionType(FGDType type); // of keys that are places in the world
