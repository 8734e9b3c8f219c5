#pragma once
// A family of tiles: the group's children are the tiles, and the set says what properties and materials they have.

#include "mapdoc/events.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/tiles/tileproperties.h"
#include "morv0/random.h"

// --- What belongs to a set ------------------------------------------------------------------------------

class CTileSetProperty : public CDmElement { // its name is that of the element
public:
    FIELDS(CTileSetProperty)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Values, {}, .key = "values") // the first one is the default
    FIELD(CDmMemberVar<int>, m_nDefaultValue, 0, .key = "defaultValue")   // of older files
    FIELD(CDmMemberVar<int>, m_nComponentTypeFlags, TILE_WHOLE, .key = "componentTypeFlags")
    FIELD(CDmMemberVar<int>, m_nTargetTypeFlags, TILE_OF_GRID, .key = "targetTypeFlags")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_HelperName, {}, .key = "helperName")
    FIELD(CDmMemberVar<float>, m_flHelperOffset, 0, .key = "helperOffset")
    FIELD(CDmMemberVar<Color>, m_HelperColor, Color(128, 128, 128, 255), .key = "helperColor")
    FIELD(CDmMemberVar<bool>, m_bProcedural, false, .key = "procedural") // computed instead of painted
    END_FIELDS

    int FindValueIndex(const char* value) const; // -1: none
    const char* GetFirstValue() const { return m_Values.Count() > 0 ? m_Values[0].String() : ""; }
};

class CPerLayerGrassData : public CDmElement {
public:
    FIELDS(CPerLayerGrassData)
    FIELD(CDmMemberVar<bool>, m_bEnabled, false, .key = "enabled")
    FIELD(CDmMemberVar<float>, m_flWeight, 1, .key = "weight")
    FIELD(CDmMemberVar<float>, m_flSkewAngle, 90, .key = "skewAngle")
    FIELD(CDmMemberVar<float>, m_flSkewVariance, 20, .key = "skewVariance")
    FIELD(CDmMemberVar<float>, m_flSkewStrength, 0.5f, .key = "skewStrength")
    FIELD(CDmMemberVar<float>, m_flBlendMin, 0, .key = "blendMin")
    FIELD(CDmMemberVar<float>, m_flBlendMax, 1, .key = "blendMax")
    END_FIELDS
};

#define OWNED .elementFlags = DMATTRIBUTE_MUST_FOLLOW

class CGrassMaterialSlot : public CDmElement {
public:
    FIELDS(CGrassMaterialSlot)
    FIELD(CDmMemberElement<CPerLayerGrassData>, m_LayerData0, {}, .key = "layerData0", OWNED)
    FIELD(CDmMemberElement<CPerLayerGrassData>, m_LayerData1, {}, .key = "layerData1", OWNED)
    FIELD(CDmMemberElement<CPerLayerGrassData>, m_LayerData2, {}, .key = "layerData2", OWNED)
    FIELD(CDmMemberElement<CPerLayerGrassData>, m_LayerData3, {}, .key = "layerData3", OWNED)
    END_FIELDS
};

class CTileSetGrassParameters : public CDmElement {
public:
    FIELDS(CTileSetGrassParameters)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MaterialName0, {}, .key = "grassMaterialNames0")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MaterialName1, {}, .key = "grassMaterialNames1")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MaterialName2, {}, .key = "grassMaterialNames2")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MaterialName3, {}, .key = "grassMaterialNames3")
    FIELD(CDmMemberElement<CGrassMaterialSlot>, m_Slot0, {}, .key = "grassMaterialSlot0", OWNED)
    FIELD(CDmMemberElement<CGrassMaterialSlot>, m_Slot1, {}, .key = "grassMaterialSlot1", OWNED)
    FIELD(CDmMemberElement<CGrassMaterialSlot>, m_Slot2, {}, .key = "grassMaterialSlot2", OWNED)
    FIELD(CDmMemberElement<CGrassMaterialSlot>, m_Slot3, {}, .key = "grassMaterialSlot3", OWNED)
    END_FIELDS

    CMaterialHandle GetMaterial(int slot) const;
    const CPerLayerGrassData* GetLayerData(int slot, int layer) const; // null: there is none
};

class CTileSetMaterialSet : public CDmElement {
public:
    FIELDS(CTileSetMaterialSet)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_MaterialNames, {}, .key = "materialNames")
    FIELD(CDmMemberElement<CTileSetGrassParameters>, m_GrassParams, {}, .key = "grassParams", OWNED)
    END_FIELDS

    CMaterialHandle GetMaterial(int index) const; // empty out of range
    int FindMaterial(const char* name) const;     // -1: none
};

// --- The set --------------------------------------------------------------------------------------------

// A tile that fits a place.
struct TileMatch_t {
    static constexpr int ANY_ROTATION = 5;

    CMapNode* tile = nullptr; // null: nothing fits
    int rotation = -1;        // quarter turns
    bool mirrored = false;
    bool operator==(const TileMatch_t&) const = default;
};

// How one of several is chosen, beside the current one.
enum class TilePick : int { Random = 1, KeepOrRandom = 2, Next = 3, Previous = 4 };
// -1: nothing. Without weights all others are equally likely; `chance` tells how often there is one at all. Without a
// stream of its own, chance never repeats itself.
int PickTileIndex(int count, int current, TilePick how, std::span<const float> weights = {}, float chance = 1,
                  CUniformRandomStreamImpl* random = nullptr);

class CMapTileSet : public CMapGroup {
public:
    FIELDS(CMapTileSet)
    FIELD(CDmMemberElementArray<CTileSetProperty>, m_Properties, {}, .key = "properties", OWNED)
    FIELD(CDmMemberElementArray<CTileSetMaterialSet>, m_MaterialSets, {}, .key = "materialSets", OWNED)
    FIELD(CDmMemberVar<Vector2D>, m_vDefaultTileSize, Vector2D(256, 256), .key = "defaultTileSize")
    FIELD(CDmMemberVar<float>, m_flConvexityAngle, 45, .key = "convexityAngle")
    FIELD(CDmMemberVar<int>, m_nRampRuleSet, 0, .key = "rampRuleSet") // 1: by edges, not by tiles
    PROP(float, "Convexity Angle", GetConvexityAngle, SetConvexityAngle, .label = "Convexity Angle", .notStored = true)
    PROP(int, "Ramp Rule Set", GetRampRuleSet, SetRampRuleSet, .label = "Ramp Rule Set", .notStored = true,
         .editor = EDIT_CHOICES, .hooks = &s_RampRuleHooks)
    END_FIELDS
    static const ToolAttrHooks s_RampRuleHooks;

    float GetConvexityAngle() const { return m_flConvexityAngle; }
    void SetConvexityAngle(const float& angle) { m_flConvexityAngle = angle; }
    int GetRampRuleSet() const { return m_nRampRuleSet; }
    void SetRampRuleSet(const int& rules) { m_nRampRuleSet = rules; }

    CTileSetProperty* FindProperty(const char* name) const; // null: none
    enum class Procedural { No, Yes, Any };
    CUtlVector<CTileSetProperty*> GetProperties(uint32_t components, uint32_t targets, Procedural procedural) const;
    // Also "~value", and "*" with anything behind it.
    bool IsValidPropertyValue(const char* property, const char* value) const;

    // --- Its tiles ----------------------------------------------------------------------------------------

    CUtlVector<CMapNode*> GetTiles(std::span<const TilePropertyPair_t> filter = {}) const;
    // With `allowMirror`, those that fit mirrored come last.
    std::vector<TileMatch_t> FindMatchingTiles(std::span<const TilePropertyRecord_t> place,
                                               bool allowMirror = false) const;
    // By the tiles' probabilities.
    static TileMatch_t ChooseTileMatch(std::span<const TileMatch_t> matches, const TileMatch_t& current, TilePick how,
                                       CUniformRandomStreamImpl* random = nullptr);

    CUtlString GetDisplayName() const override { return "TileSet"; }
    bool IsNodeValid() const override { return true; } // what it says about its tiles is there before them
    void OnChildAdded(CMapNode* child) override;
    void OnAddedToWorld(CMapWorld* world) override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;

private:
    void AssignTileVariationId(ITileOfSet& tile) const;
    void TellChange();
};
#undef OWNED

// Those of a document, in the order of its tree.
CUtlVector<CMapTileSet*> GetTileSets(const CMapDoc& document);
CMapTileSet* FindTileSetByName(const CMapDoc& document, const char* name); // null: none

inline constexpr ToolEventID kTileSetModified("EventTileSetModified_t"); // the CMapTileSet
