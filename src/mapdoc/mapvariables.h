#pragma once
// The variables of a map. Properties of nodes can be bound to them; a map that uses this one as a prefab gives them
// other values.

#include "datamodel/element.h"
#include "fgdlib/types.h"

class CMapNode;
class CMapRootElement;
class CMapWorld;
class IMapResourceReplacementTable;
struct MapEntityRenaming_t;

class CMapVariableChoice : public CDmElement { // its name is the choice's
    FIELDS(CMapVariableChoice)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ChoiceValues, {}, .key = "m_ChoiceValues") // of the group's variables
    END_FIELDS
};

// Gives several variables their values at once.
class CMapVariableChoiceGroup : public CDmElement { // its name is the group's
public:
    FIELDS(CMapVariableChoiceGroup)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_ChoiceVariables, {}, .key = "m_ChoiceVariables")
    FIELD(CDmMemberElementArray<CMapVariableChoice>, m_Choices, {}, .key = "m_Choices",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ActiveValue, {}, .key = "m_ActiveValue") // the name of a choice
    END_FIELDS

    CMapVariableChoice* FindChoice(const char* name) const; // null when there is none
};

class CMapVariableSet : public CDmElement {
public:
    FIELDS(CMapVariableSet)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Names, {}, .key = "variableNames") // in any letter case
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Values, {}, .key = "variableValues", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_TypeNames, {}, .key = "variableTypeNames") // as game data names them
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_TypeParameters, {}, .key = "variableTypeParameters")
    FIELD(CDmMemberElementArray<CMapVariableChoiceGroup>, m_ChoiceGroups, {}, .key = "m_ChoiceGroups",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    int FindVariable(const char* name) const;             // -1: there is none
    const char* GetVariableValue(const char* name) const; // null: there is none
    CFGDVariableType GetVariableType(int index) const;
    CMapVariableChoiceGroup* FindChoiceGroup(const char* name) const;
    CMapVariableChoiceGroup* FindChoiceGroupOfVariable(const char* name) const;
    CMapRootElement* GetRoot() const; // of the map that has the variables; null: there is none
    CMapWorld* GetWorld() const;      // the same

    void AddVariable(const char* name, const char* type, const char* value);
    void SetVariableValue(const char* name, const char* value);
    // A value that a choice gives. False: there is no such place.
    bool SetChoiceValue(CMapVariableChoiceGroup& group, int choice, int variable, const char* value);
    void RemoveVariable(const char* name, bool withReferences);

    // Gives the bound properties of all nodes in the world their values.
    void ApplyAllVariables(CMapWorld& world);
    // The same for a node that has come from another map, and all below it.
    void ApplyToTree(CMapNode& top) const;
    // What a prefab's values for variables and choice groups come to. Later ones count more: those of the groups.
    struct Override_t {
        CUtlSymbolLarge variable, value;
        bool isChosen; // the value is one of the map's own, for a choice
    };
    std::vector<Override_t> FindOverrides(std::span<const CUtlSymbolLarge> names,
                                          std::span<const CUtlSymbolLarge> values) const;
    // Bound properties show these until the set's own values are applied again. Entities keep the names that the map
    // gives them, by which its nodes find each other.
    void ShowOverrides(CMapWorld& world, std::span<const CUtlSymbolLarge> names,
                       std::span<const CUtlSymbolLarge> values);
    bool ShowsOverrides() const { return m_Shown.has_value(); }
    bool IsOverridden(const char* variable) const;         // where the map is shown
    const char* GetShownValue(const char* variable) const; // there, or the set's own; null: there is no such variable
    // For a node that has just left the map, and all below it: it looks as it did there, also when that is done again.
    void KeepShownValues(CMapNode& top) const;

    void OnAttributeChanged(CDmAttribute* attribute) override;
    void FinishLoad(); // lists of different lengths in the file are made equal
    // What values refer to is changed as in the keys of nodes, also in those that choices would give.
    void ProcessResources(IMapResourceReplacementTable& table);
    void ReplaceTargetName(const MapEntityRenaming_t& renaming);
    void RemapReferences(const std::unordered_map<const CMapNode*, CMapNode*>& clones);

private:
    template <class Change> void ForEachValue(const Change& change);
    std::optional<std::vector<Override_t>> m_Shown; // of the prefab that shows the map; none: it has none
};

// While it lives, the nodes of a map have the map's own values, also where a prefab shows others. Whoever edits the
// variables, or what is bound to them, edits these. Who does so with many nodes holds one for all of them: each time,
// the whole map goes back to the prefab's values.
class CMapOwnValues {
public:
    explicit CMapOwnValues(const CMapRootElement* root); // null: there is no map
    CMapOwnValues(const CMapOwnValues&) = delete;
    ~CMapOwnValues();

private:
    DmElementHandle_t m_hRoot; // none: it has shown its own
};
