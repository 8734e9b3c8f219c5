/*
 * Implements a tile: a flat, centred rectangle of ground that carries property values and belongs
 * to the tile set above it. The set asks Matches and MatchesFilter whether the tile fits a place
 * or a filter, and both questions go on to the property values. Those look up the tile set through
 * the node's parent, so they are checked again whenever the parent or the document changes.
 * Ground, helpers and hits exist only while the tile's world has no tile objects.
 */
#include "mapdoc/tiles/tile.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/tiles/tileset.h"

CLASS(CMapTile, CMapGroup, .label = "Tile")

static constexpr struct {
    TileAlignment_t alignment;
    const char *name, *label;
} kAlignments[] = {
    {TILE_NOT_ALIGNED, "none", "None"},
    {TILE_ALIGN_X, "x", "World Space X"},
    {TILE_ALIGN_Y, "y", "World Space Y"},
    {TILE_ALIGN_Z, "z", "World Space Z"},
    {TILE_ALIGN_SLOPE, "slope", "Slope"},
};

// Offers the rows of kAlignments as choices, so a new row appears in the editor and in both
// conversions below.
const ToolAttrHooks CMapTile::s_AlignmentHooks{
    .textChoices = [](void*, const ToolAttrPath&, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        for (const auto& row : kAlignments) choices.push_back({row.name, row.label, "", 0});
        return true;
    }};

CUtlString CMapTile::GetAlignToAxis() const {
    for (const auto& row : kAlignments)
        if (row.alignment == m_nAlignToAxis) return row.name;
    // A stored number without a row is shown as the first one, "none".
    return kAlignments[0].name;
}

void CMapTile::SetAlignToAxis(const CUtlString& name) {
    // Stays in force when no row has the name, so an unknown name turns the alignment off.
    int alignment = TILE_NOT_ALIGNED;
    for (const auto& row : kAlignments)
        if (K_stricmp_fast(row.name, name) == 0) alignment = row.alignment;
    m_nAlignToAxis = alignment;
}

// The range is checked before the cast, since 300 would otherwise wrap to 44 in eight bits. Both
// -1 and 300 become NO_VARIATION.
void CMapTile::SetVariationId(int id) { m_nVariationId = uint8_t(id < 0 || id > NO_VARIATION ? NO_VARIATION : id); }

CMapTileSet* CMapTile::GetParentTileSet() const { return ElementCast<CMapTileSet>(GetParent()); }

void CMapTile::OnConstruction() {
    CMapGroup::OnConstruction();
    // The parent is looked up on each call of the function, not kept, so the values follow the
    // tile into another set.
    m_PropertyValues.Init(
        *this, "", TILE_OF_GRID, [](const CMapNode& node) { return ElementCast<CMapTileSet>(node.GetParent()); });
}

// --- For its tile set -----------------------------------------------------------------------------------

bool CMapTile::Matches(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool mirrored) const {
    return std::ranges::all_of(place, [&](const TilePropertyRecord_t& wanted) {
        // Records that aren't meant for grids are passed over, and an empty place fits any tile.
        return !(wanted.targetTypeFlags & TILE_OF_GRID) || m_PropertyValues.Matches(wanted, quarterTurns, mirrored);
    });
}

bool CMapTile::MatchesFilter(std::span<const TilePropertyPair_t> values) const {
    return std::ranges::all_of(values, [&](const TilePropertyPair_t& wanted) {
        const char* own = m_PropertyValues.GetValue(wanted.name.c_str(), 0);
        // A tile without a value for the wanted name is left out, while its own "*" satisfies
        // whatever the filter asks.
        return own && (*own == '*' || K_stricmp_fast(own, wanted.value) == 0);
    });
}

// CMapTileSet::TellChange calls this, as the helpers come from the property values.
void CMapTile::OnTileSetChanged() { RebuildHelpers(); }

// --- What is shown of it --------------------------------------------------------------------------------

CUtlString CMapTile::GetDisplayName() const {
    return CUtlString::CreateFormatted("Tile (%d objects)", GetChildNodes().Count());
}

bool CMapTile::IsShownAsTile() const {
    const CMapWorld* world = GetParentWorld();
    return world && !world->HasTileObjects();
}

bool CMapTile::IsEquivalentTo(const CMapNode& other) const {
    const auto* tile = ElementCast<CMapTile>(const_cast<CMapNode*>(&other));
    // Only the alignment and the property values count; size, scale limits, probability and
    // variation may differ.
    return tile && tile->m_nAlignToAxis == m_nAlignToAxis && m_PropertyValues.IsEqualTo(tile->m_PropertyValues);
}

void CMapTile::SetHighlight(bool on) {
    if (m_bHighlighted == on) return;
    m_bHighlighted = on;
    InvalidateRenderables();
}

void CMapTile::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    // The box has no height. With the default size of 256 by 256 it reaches from -128 to 128 on
    // both axes.
    const Vector corner(m_vBaseSize->x / 2, m_vBaseSize->y / 2, 0);
    local.AddBox(-corner, corner);
    AABB_t box;
    TransformAABB(GetTransformMatrix(), -corner, corner, box.m_vMinBounds, box.m_vMaxBounds);
    world.AddBox(box);
}

void CMapTile::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!(query.GetFlags() & HITTEST_TILE_BASES) || !IsShownAsTile()) return;
    matrix3x4_t toQuery, toLocal;
    // Leads from the tile's own space to that of the query; its inverse brings the rays to the
    // tile, where the ground lies at z = 0.
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    MatrixInverseGeneral(toQuery, toLocal);
    const float x = m_vBaseSize->x / 2, y = m_vBaseSize->y / 2;
    query.Transform(toLocal);
    // Goes over a copy of the rays, so that adding hits can't disturb the loop.
    for (const Ray_t& ray : std::vector(query.GetRays()))
        for (const float side : {-1.0f, 1.0f}) { // of the diagonal
            const float fraction =
                IntersectRayWithTriangle(ray, {-x, -y, 0}, {x, y, 0}, {side * x, -side * y, 0}, false);
            // Below 0 the ray misses the triangle, above 1 it ends before reaching it.
            if (fraction < 0 || fraction > 1) continue;
            const Vector start = ray.start + ray.startOffset, delta = ray.delta;
            query.AddHit(
                {.owner = this, .fraction = fraction, .position = start + delta * fraction, .normal = {0, 0, 1}});
            // Both triangles share the diagonal, so a ray that meets it would otherwise count
            // twice.
            break;
        }
    // Undoes the change of space above. A return between the two would leave the query in the
    // tile's space for whatever is tested next.
    query.Transform(toQuery);
}

void CMapTile::CreateHelpers() {
    if (GetMapDoc() && IsShownAsTile()) m_PropertyValues.CreateHelpers();
}

void CMapTile::OnAddedToMapDoc(CMapDoc* document) {
    CMapGroup::OnAddedToMapDoc(document);
    m_PropertyValues.ResetInvalidValues();
}

void CMapTile::OnParentChanged() {
    CMapGroup::OnParentChanged();
    // The new parent may be a set with other properties, so the values are sorted out before the
    // helpers are rebuilt from them.
    m_PropertyValues.ResetInvalidValues();
    RebuildHelpers();
}
