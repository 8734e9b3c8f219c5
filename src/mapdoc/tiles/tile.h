/*
 * Declares the tile node, which is a group on the map and at the same time an ITileOfSet that its
 * tile set can question. Its settings are stored in the fields, and the editor reaches them
 * through properties that convert or limit values on the way. Whether it fits a place is left to
 * its CTilePropertyValues, which OnConstruction must have tied to the node before anything else
 * uses them.
 */
#pragma once
// One of the tiles of a tile set: its children are placed wherever a grid or a mesh chooses it.

#include "mapdoc/groups/group.h"
#include "mapdoc/tiles/propertyvalues.h"

enum TileAlignment_t : int { // which way the tile's edges turn on a mesh
    // Lies outside 0 to 3, so that the four real alignments can start at zero.
    TILE_NOT_ALIGNED = -1,
    TILE_ALIGN_X = 0,
    TILE_ALIGN_Y = 1,
    TILE_ALIGN_Z = 2,
    TILE_ALIGN_SLOPE = 3,
};

// CMapTile::HitTestOwnContent does nothing for a query without this flag.
inline constexpr uint32_t HITTEST_TILE_BASES = 0x1000; // the ground of tiles, beside what stands on it

class CMapTile : public TilePropertyNode<CMapGroup>, public ITileOfSet {
public:
    // The fields are what gets stored. The properties after them are marked notStored because they
    // only give the editor another way to the same values, which would otherwise be written twice.
    FIELDS(CMapTile)
    FIELD(CDmMemberVar<Vector2D>, m_vBaseSize, Vector2D(256, 256), .key = "baseSize")
    FIELD(CDmMemberVar<float>, m_flMinScale, 0, .key = "minScale") // 0: any
    FIELD(CDmMemberVar<float>, m_flMaxScale, 0, .key = "maxScale")
    FIELD(CDmMemberVar<bool>, m_bPickBySize, true, .key = "pickBySize")
    FIELD(CDmMemberVar<bool>, m_bDisplayBaseFace, false, .key = "displayBaseFace")
    FIELD(CDmMemberVar<int>, m_nAlignToAxis, TILE_NOT_ALIGNED, .key = "alignToAxis")
    FIELD(CDmMemberVar<float>, m_flProbability, 1, .key = "probability")
    FIELD(CDmMemberVar<uint8_t>, m_nVariationId, NO_VARIATION, .key = "variationId")
    FIELD(CDmMemberVar<int>, m_nRotationSnapping, 0, .key = "rotationSnapping") // degrees

    PROP(float, "Base Width", GetBaseWidth, SetBaseWidth, .label = "Base Width", .notStored = true)
    PROP(float, "Base Height", GetBaseHeight, SetBaseHeight, .label = "Base Height", .notStored = true)
    PROP(bool, "Use Best Size Match", GetPickBySize, SetPickBySize, .label = "Use Best Size Match", .notStored = true)
    PROP(float, "Minimum Size Scale", GetMinScale, SetMinScale, .label = "Minimum Size Scale", .notStored = true)
    PROP(float, "Maximum Size Scale", GetMaxScale, SetMaxScale, .label = "Maximum Size Scale", .notStored = true)
    PROP(float, "Probability Weight", GetProbability, SetProbability, .label = "Probability Weight", .notStored = true)
    PROP(bool, "Display Base Face", GetDisplayBaseFace, SetDisplayBaseFace, .label = "Display Base Face",
         .notStored = true)
    PROP(CUtlString, "Align To Axis", GetAlignToAxis, SetAlignToAxis, .label = "Align To Axis", .notStored = true,
         .editor = EDIT_CHOICES, .hooks = &s_AlignmentHooks)
    PROP(int, "Rotation Snapping", GetRotationSnapping, SetRotationSnapping, .label = "Rotation Snapping",
         .notStored = true)
    PROP(int, "Variation Id", GetShownVariationId, SetShownVariationId, .label = "Variation Id", .notStored = true)
    END_FIELDS
    static const ToolAttrHooks s_AlignmentHooks;

    CMapTileSet* GetParentTileSet() const; // null when it belongs to none
    // Can be changed by the caller. The tile set is found through the tile's parent, so the values
    // have no properties to go by while the tile is outside a set.
    CTilePropertyValues& GetPropertyValues() { return m_PropertyValues; }
    // Drawn as the one that the mouse points at.
    void SetHighlight(bool on);
    bool IsHighlighted() const { return m_bHighlighted; }
    // Maps that only use tiles don't draw them at the place where they were made.
    bool IsShownAsTile() const;

    float GetBaseWidth() const { return m_vBaseSize->x; }
    // Width and height share one stored field, so the whole vector is written again with the other
    // half kept.
    void SetBaseWidth(const float& width) { m_vBaseSize = Vector2D(width, m_vBaseSize->y); }
    float GetBaseHeight() const { return m_vBaseSize->y; }
    void SetBaseHeight(const float& height) { m_vBaseSize = Vector2D(m_vBaseSize->x, height); }
    bool GetPickBySize() const { return m_bPickBySize; }
    void SetPickBySize(const bool& pick) { m_bPickBySize = pick; }
    float GetMinScale() const { return m_flMinScale; }
    void SetMinScale(const float& scale) { m_flMinScale = scale; }
    float GetMaxScale() const { return m_flMaxScale; }
    void SetMaxScale(const float& scale) { m_flMaxScale = scale; }
    // Negative weights become 0. PickTileIndex adds the weights up and then subtracts them one by
    // one from a draw, which works only if none is below zero.
    void SetProbability(const float& weight) { m_flProbability = std::max(weight, 0.0f); }
    bool GetDisplayBaseFace() const { return m_bDisplayBaseFace; }
    void SetDisplayBaseFace(const bool& display) { m_bDisplayBaseFace = display; }
    CUtlString GetAlignToAxis() const; // "none", "x", "y", "z" or "slope"
    // Takes names in any letter case; one that isn't known means "none".
    void SetAlignToAxis(const CUtlString& name);
    int GetRotationSnapping() const { return m_nRotationSnapping; }
    void SetRotationSnapping(const int& degrees) { m_nRotationSnapping = degrees; }
    // The stored 255 for "no variation" is shown as -1. Entering -1 leads back to 255 through
    // SetVariationId, so the value survives the round trip.
    int GetShownVariationId() const { return m_nVariationId == NO_VARIATION ? -1 : int(m_nVariationId); }
    void SetShownVariationId(const int& id) { SetVariationId(id); }

    // --- For its tile set -----------------------------------------------------------------------------------

    bool Matches(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool mirrored) const override;
    bool MatchesFilter(std::span<const TilePropertyPair_t> values) const override;
    // AssignTileVariationId searches the set with these records to find the tiles that compete for
    // the same place.
    std::vector<TilePropertyRecord_t> GetPropertyRecords() const override { return m_PropertyValues.GetRecords(); }
    float GetProbability() const override { return m_flProbability; }
    // Gives the raw number, 255 included, which is how the set recognizes a tile that still needs
    // one.
    int GetVariationId() const override { return m_nVariationId; }
    void SetVariationId(int id) override; // NO_VARIATION for what is none
    void OnTileSetChanged() override;

    // --- Of all nodes ---------------------------------------------------------------------------------------

    void OnConstruction() override;
    CUtlString GetDisplayName() const override;
    bool IsEquivalentTo(const CMapNode& other) const override;
    // Adds the flat ground alone; the boxes are extended, not replaced.
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void CreateHelpers() override;
    // Lives in tiledrawing.cpp, apart from the tile's other methods.
    void Render(CToolRenderContext& context) override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnParentChanged() override;
    // A tile has a single set of values, so each index but 0 gives null.
    CTilePropertyValues* GetShownTileProperties(int index) override { return index == 0 ? &m_PropertyValues : nullptr; }

private:
    // Not usable before OnConstruction has called Init.
    CTilePropertyValues m_PropertyValues;
    // A plain member and not a field, so it is never stored with the map.
    bool m_bHighlighted = false;
};
