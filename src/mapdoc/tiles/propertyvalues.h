#pragma once
// The values that a node has, or asks for, of the properties of a tile set: for the tile as a whole, its four corners
// and its four edges.
//
// They are properties of the node: "ground#edge2" is the value of "ground" at the top edge. What the node doesn't say
// is the first value that the tile set lists. A node has such values when it derives from TilePropertyNode, holds a
// CTilePropertyValues, and calls Init in OnConstruction.

#include "mapdoc/mapnode.h"
#include "mapdoc/tiles/tileproperties.h"

class CMapTileSet;

class CTilePropertyValues {
public:
    using FindTileSet = CMapTileSet* (*)(const CMapNode& node); // null: there is none

    // Adds the attributes that keep the values. A prefix tells several sets of one node apart. Only those properties of
    // the tile set count that are for all these targets.
    void Init(CMapNode& node, const char* prefix, uint32_t targets, FindTileSet findTileSet);

    const char* GetValue(const char* property, int component) const; // null: there is no such property
    bool SetValue(const char* property, int component, const char* value);
    // Gives properties whose value the tile set no longer has its default, with a warning.
    void ResetInvalidValues();

    // Of all properties that count, as a place would ask for them.
    std::vector<TilePropertyRecord_t> GetRecords() const;
    // Whether a tile with these values fits the place after some quarter turns, and mirrored before them.
    bool Matches(const TilePropertyRecord_t& place, int quarterTurns, bool mirrored) const;
    bool IsEqualTo(const CTilePropertyValues& other) const;

    // What the viewport shows of them, as the tile set says. Helpers are told which of the node's sets of values it is.
    void CreateHelpers(int valueSet = 0) const;

    // --- As properties of the node: see CMapNode ------------------------------------------------------------

    bool HasProperty(const char* name) const;
    void GetPropertyNames(CUtlVector<CUtlString>& names) const;
    bool GetPropertyValue(const char* name, CUtlString& value) const;
    bool SetPropertyValue(const char* name, const char* value);
    bool GetPropertyType(const char* name, CFGDVariableType& type) const;
    bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info) const;
    bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) const;

private:
    CMapTileSet* GetTileSet() const { return m_pNode ? m_FindTileSet(*m_pNode) : nullptr; }
    int FindStored(const char* property) const; // -1: it isn't
    std::optional<std::array<const char*, kTileComponents>> GetValues(const char* property) const;
    CUtlString MakePropertyName(const char* property, int component) const;
    struct Part_t {
        const class CTileSetProperty* property = nullptr; // null: the tile set has none of that name
        int component = 0;
    };
    Part_t ParsePropertyName(const char* name) const;

    CMapNode* m_pNode = nullptr;
    FindTileSet m_FindTileSet = nullptr;
    uint32_t m_nTargets = 0;
    CUtlString m_Prefix;
    CDmMemberArray<CUtlSymbolLarge> m_Names;
    std::array<CDmMemberArray<CUtlSymbolLarge>, kTileComponents> m_Values; // each with one for each name
};

// Adds the values to the properties of nodes. What the base knows comes first.
template <class Base> class TilePropertyNode : public Base {
public:
    // Those that are shown to users; null after the last one.
    virtual CTilePropertyValues* GetShownTileProperties(int index) = 0;

    bool HasProperty(const char* name) override { return Base::HasProperty(name) || FindOwner(name); }
    void GetPropertyNames(CUtlVector<CUtlString>& names) override {
        Base::GetPropertyNames(names);
        for (int i = 0; CTilePropertyValues* values = GetShownTileProperties(i); ++i) values->GetPropertyNames(names);
    }
    bool GetPropertyValue(const char* name, CUtlString& value) override {
        if (Base::GetPropertyValue(name, value)) return true;
        const CTilePropertyValues* owner = FindOwner(name);
        return owner && owner->GetPropertyValue(name, value);
    }
    bool GetPropertyType(const char* name, CFGDVariableType& type) override {
        if (Base::GetPropertyType(name, type)) return true;
        const CTilePropertyValues* owner = FindOwner(name);
        return owner && owner->GetPropertyType(name, type);
    }
    bool GetPropertyInfo(const char* name, MapPropertyInfo_t& info) override {
        if (Base::GetPropertyInfo(name, info)) return true;
        const CTilePropertyValues* owner = FindOwner(name);
        return owner && owner->GetPropertyInfo(name, info);
    }
    bool GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) override {
        if (Base::GetPropertyChoices(name, choices)) return true;
        const CTilePropertyValues* owner = FindOwner(name);
        return owner && owner->GetPropertyChoices(name, choices);
    }

protected:
    bool StoreProperty(const char* name, const char* value) override {
        if (Base::StoreProperty(name, value)) return true;
        CTilePropertyValues* owner = FindOwner(name);
        return owner && owner->SetPropertyValue(name, value);
    }

private:
    CTilePropertyValues* FindOwner(const char* name) {
        for (int i = 0; CTilePropertyValues* values = GetShownTileProperties(i); ++i)
            if (values->HasProperty(name)) return values;
        return nullptr;
    }
};
