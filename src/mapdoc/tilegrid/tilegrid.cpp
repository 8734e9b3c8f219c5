/*
 * Keeps a tile in each cell of a grid and holds the separate world of these tiles in line with the
 * node. Entering a document opens that world and gives it to the cells as their parent; leaving it
 * goes the other way round. The dimensions in m_Grid call back into this class when cells have to
 * be created or copied. Paths of tile set maps are stored twice, as attributes of the grid and in
 * child tile objects, and SetTileSetMap keeps both the same.
 */
#include "mapdoc/tilegrid/tilegrid.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "mapdoc/tilegrid/layer.h"
#include "mapdoc/tiles/tile.h"

CLASS(CMapTileGrid, CMapNode)

CMapTileGrid::CMapTileGrid() : m_Grid(0, 0, {kCellSize, kCellSize}) { m_Grid.SetGridData(this); }
CMapTileGrid::~CMapTileGrid() = default;

// The origin is a corner of the grid, so half of the size is taken off. Z is used as it is given.
void CMapTileGrid::CenterOn(const Vector& point) {
    const Vector2D size = m_Grid.GetCellSize();
    SetOrigin(point - Vector(float(m_Grid.GetWidth()) * size.x / 2, float(m_Grid.GetHeight()) * size.y / 2, 0));
}

// --- The world of its tiles -----------------------------------------------------------------------------

void CMapTileGrid::OnAddedToMapDoc(CMapDoc* document) {
    CMapNode::OnAddedToMapDoc(document);
    if (document->HasFlag(MAPDOC_NO_PREFABS)) return; // there are no tiles
    // The order matters: UpdateTileWorld does nothing without an open world, and the cells need
    // that world as the parent of their tiles.
    m_TileWorld.Open(document);
    UpdateTileWorld();
    InitCells(GetTileWorld());
}

void CMapTileGrid::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapNode::OnRemovedFromMapDoc(document);
    CloseTiles();
}

// The tiles are removed while their world is still open, then the cells forget it, and only then
// is it closed. ClearInstances is called by class name, so an override doesn't run here.
void CMapTileGrid::CloseTiles() {
    CMapTileGrid::ClearInstances();
    InitCells(nullptr);
    m_TileWorld.Close();
}

// Also tells each set the index of its cell, so this has to run again whenever m_Cells is filled
// anew.
void CMapTileGrid::InitCells(CMapNode* parent) {
    for (size_t i = 0; i < m_Cells.size(); ++i) m_Cells[i].instances.Init(parent, *this, int(i));
}

void CMapTileGrid::OnDestruction() {
    CMapNode::OnDestruction(); // which takes it out of its document
    // Not earlier, since leaving the document goes through CloseTiles, which still walks over the
    // cells.
    m_Cells.clear();
}

void CMapTileGrid::UpdateTileWorld() {
    CMapWorld* world = GetTileWorld();
    if (!world) return;
    // The tile world only mirrors the grid, whose own changes are what undo records.
    const CDisableUndo disableUndo;
    world->SetOriginAndAngles(GetOrigin(), GetAngles());
    world->SetSelectionState(GetSelectionState());
    // Place and selection are set each time, but going over all cells is needed only when the
    // visibility has changed.
    if (world->IsVisible() == IsVisible()) return;
    world->SetVisible(IsVisible());
    UpdateVisibility();
    InvalidateBounds();
}

void CMapTileGrid::InvalidateRenderables() {
    CMapNode::InvalidateRenderables();
    UpdateTileWorld();
}

void CMapTileGrid::DoTransform(const KMatrix& matrix, bool withChildren) {
    SetAngles(GetTransformedAngles(matrix));
    CMapNode::DoTransform(matrix, withChildren);
}

void CMapTileGrid::ComputeOwnBounds(AABB_t& world, AABB_t& local) const { m_TileWorld.AddBounds(*this, world, local); }
void CMapTileGrid::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    m_TileWorld.HitTest(*this, query, transform);
}

// A cell shows its tile only if the grid is visible too. Its own flag isn't touched, so cells
// hidden one by one stay hidden when the grid is shown again.
void CMapTileGrid::UpdateVisibility() {
    for (Cell_t& cell : m_Cells) cell.instances.SetVisible(IsVisible() && cell.isVisible);
}

// --- Maps with tile sets --------------------------------------------------------------------------------

static constexpr CDmMemberVar<CUtlSymbolLarge> CMapTileGrid::*kPaths[CMapTileGrid::TILE_SET_MAPS] = {
    &CMapTileGrid::m_TargetMapPath0,
    &CMapTileGrid::m_TargetMapPath1,
    &CMapTileGrid::m_TargetMapPath2,
    &CMapTileGrid::m_TargetMapPath3,
};

// An index outside of 0 to 3 gives the same empty text as a map that isn't set, never null.
const char* CMapTileGrid::GetTileSetMap(int index) const {
    return index >= 0 && index < TILE_SET_MAPS ? (this->*kPaths[index]).Get().String() : "";
}

CMapTileObject* CMapTileGrid::GetTileObject(int index) const {
    CMapTileObject* found = nullptr;
    if (index < 0 || index >= TILE_SET_MAPS) return nullptr;
    ForEachChildNode([&](CMapNode& child) {
        // The walk over the children goes on after a match, so this check makes the first one win
        // if two have the same index.
        auto* object = found ? nullptr : ElementCast<CMapTileObject>(&child);
        if (object && object->m_nTileSetMapIndex == index) found = object;
    });
    return found;
}

CMapTileSet* CMapTileGrid::FindTileSet(int index, const char* name) const {
    const CMapTileObject* object = GetTileObject(index);
    return object ? object->FindTileSet(name) : nullptr;
}

void CMapTileGrid::SetTileSetMap(int index, const char* path) {
    // Nothing is stored while the grid has no parent. OnAddedToWorld calls this again for paths
    // that are set by then.
    if (index < 0 || index >= TILE_SET_MAPS || !GetParent()) return;
    CMapTileObject* object = GetTileObject(index);
    // An empty path creates no child. If there is one already, it stays and its path is emptied.
    if (!object && *path) {
        object = g_pDataModel->CreateElement<CMapTileObject>("", GetFileId());
        object->m_nTileSetMapIndex = index;
        AddChild(object);
    }
    // Case doesn't count, so a path that differs only in that is neither set nor announced.
    const bool isChanged = object && K_stricmp_fast(object->GetTargetMapPath(), path) != 0;
    if (isChanged) object->SetTargetMapPath(path);
    // Reads the path back from the child, so that the attribute has what the child really uses.
    const CUtlSymbolLarge stored = g_pDataModel->GetSymbol(object ? object->GetTargetMapPath() : "");
    if ((this->*kPaths[index]).Get() != stored) this->*kPaths[index] = stored;
    const EventTileGridTileSetMapChanged_t event{this, index};
    if (const CMapDoc* document = isChanged ? GetMapDoc() : nullptr)
        document->FireEvent(kTileGridTileSetMapChanged, &event);
}

// Tools may have changed the paths in the file without knowing what these children are.
void CMapTileGrid::OnAddedToWorld(CMapWorld* world) {
    CMapNode::OnAddedToWorld(world);
    if (g_pDataModel->IsUndoing()) return; // which brings them back by itself
    // The attributes win over the children: a child whose attribute is empty gets its path
    // emptied. The text is copied first, because the call may write the attribute it comes from.
    for (int i = 0; i < TILE_SET_MAPS; ++i)
        if (*GetTileSetMap(i) || GetTileObject(i)) CMapTileGrid::SetTileSetMap(i, CUtlString(GetTileSetMap(i)).c_str());
}

void CMapTileGrid::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    for (const auto path : kPaths) {
        CUtlString text = (this->*path).Get().String();
        // The replacement is made in a copy, which is written back only if ProcessResourceText
        // reports a change.
        if (!text.IsEmpty() && ProcessResourceText(table, MAPRESOURCE_NEEDED_FIRST, text))
            (this->*path).Set(text.c_str());
    }
}

// --- Places ---------------------------------------------------------------------------------------------

std::vector<Vector> CMapTileGrid::GetVertexPositions(std::span<const int> vertices, bool withHeights) const {
    const matrix3x4_t toWorld = GetTransformMatrix();
    std::vector<Vector> positions;
    for (const int vertex : vertices) {
        const Vector2D place = m_Grid.IsValidVertex(vertex) ? m_Grid.GetVertexPosition(vertex) : Vector2D();
        // This is also asked for invalid vertices, so overrides of GetVertexHeight have to accept
        // -1.
        const float height = withHeights ? GetVertexHeight(vertex) : 0;
        positions.push_back(m_Grid.IsValidVertex(vertex) ? toWorld.TransformVector({place.x, place.y, height})
                                                         : Vector());
    }
    return positions;
}

std::vector<Vector> CMapTileGrid::GetEdgeMidpoints(std::span<const int> edges, bool withHeights) const {
    std::vector<Vector> points;
    for (const int edge : edges) {
        // The ends are already in the world, so their mean is right for turned grids too. With
        // heights it lies halfway between both.
        const std::vector<Vector> ends = GetVertexPositions(m_Grid.GetEdgeVertices(edge), withHeights);
        points.push_back((ends[0] + ends[1]) * 0.5f);
    }
    return points;
}

// --- Cells ----------------------------------------------------------------------------------------------

CMapTile* CMapTileGrid::GetCellTile(int cell) const {
    // GetCell doesn't check its index, so that has to happen first.
    return m_Grid.IsValidCell(cell) ? GetCell(cell).instances.GetTile() : nullptr;
}

bool CMapTileGrid::SetCellTiles(int cell, int tileSetMap, const TileInstanceList_t& tiles, const TilePlace_t& place,
                                CUniformRandomStreamImpl* random) {
    if (!m_Grid.IsValidCell(cell)) return false;
    Cell_t& record = m_Cells[size_t(cell)];
    // Stays recorded even if ShowList fails.
    record.tileSetMap = tileSetMap;
    return record.instances.ShowList(tiles, GetTileObject(tileSetMap), place, random);
}

void CMapTileGrid::RemoveCellTile(int cell) {
    // The cell keeps its height, yaw, visibility and tile set map for the next tile.
    if (m_Grid.IsValidCell(cell)) m_Cells[size_t(cell)].instances.RemoveNodes();
}

void CMapTileGrid::SetCellPlace(int cell, float height, float yaw, bool isVisible) {
    if (!m_Grid.IsValidCell(cell)) return;
    Cell_t& record = m_Cells[size_t(cell)];
    record.height = height;
    record.yaw = yaw;
    record.isVisible = isVisible;
    UpdateCellTransform(cell);
}

void CMapTileGrid::UpdateCellTransform(int cell) {
    if (!m_Grid.IsValidCell(cell)) return;
    Cell_t& record = m_Cells[size_t(cell)];
    const Vector2D center = m_Grid.GetCellCenter(cell);
    matrix3x4_t place;
    // First the place within the grid, at the center of the cell, then the grid's own transform in
    // front of it, which gives the place in the world.
    AngleMatrixWithPosition({0, record.yaw, 0}, {center.x, center.y, record.height}, place);
    ConcatTransforms(GetTransformMatrix(), place, place);
    // Has to be taken before the tile moves: both the area it leaves and the one it gets to are
    // marked as dirty. Cells that show nothing have no valid box and are skipped.
    const AABB_t oldBounds = record.instances.GetBounds();
    record.instances.Place(place, place);
    record.instances.SetVisible(IsVisible() && record.isVisible);
    if (CMapDoc* document = GetMapDoc())
        for (const AABB_t& box : {oldBounds, record.instances.GetBounds()})
            if (box.IsValid()) document->AddDirtyBox(box);
    InvalidateBounds();
}

CMapNode* CMapTileGrid::CollapseToGroup() {
    CMapDoc* document = GetMapDoc();
    if (!document) return nullptr;
    // The group and all copies in it become one step of undo.
    const CUndoScope undo("Collapse Tile Grid");
    CMapNode* group = document->CreateNodeOfType("CMapGroup", GetName(), GetParent());
    group->SetOriginAndAngles(GetOrigin(), GetAngles());
    for (const Cell_t& cell : m_Cells) cell.instances.CollapseToGroup(*group);
    return group;
}

// --- Grid data ------------------------------------------------------------------------------------------

void CMapTileGrid::ClearInstances() {
    for (Cell_t& cell : m_Cells) cell.instances.RemoveNodes();
}

void CMapTileGrid::SetCellCount(int count) {
    // All cells start anew, even if the count is the same, so what they showed has to be set again
    // afterwards.
    m_Cells.clear();
    if (!GetHandle()) return; // a state of undo, from which the cells follow
    m_Cells.resize(size_t(count));
    // The new cells have neither a parent nor an index until this has run.
    InitCells(GetTileWorld());
}

void CMapTileGrid::CopyGridDataFrom(IGridData* source, bool) {
    const auto* grid = dynamic_cast<const CMapTileGrid*>(source);
    if (!grid || grid == this) return;
    // Goes by index up to the smaller count, and cells beyond that keep what they have.
    for (size_t i = 0; i < std::min(m_Cells.size(), grid->m_Cells.size()); ++i) {
        const Cell_t& from = grid->m_Cells[i];
        m_Cells[i].tileSetMap = from.tileSetMap;
        if (m_Cells[i].instances.GetList() != from.instances.GetList())
            m_Cells[i].instances.SetList(from.instances.GetList(), GetTileObject(from.tileSetMap));
        // Done for each cell, also where the list was the same, since height, yaw or visibility
        // may differ. It moves the tile as well.
        SetCellPlace(int(i), from.height, from.yaw, from.isVisible);
    }
}

void CMapTileGrid::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapNode::CopyFrom(source, flags);
    if (GetHandle()) UpdateTileWorld();
    const auto* grid = dynamic_cast<const CMapTileGrid*>(&source);
    // Copies of the state alone end here, without maps and cells.
    if (!grid || grid == this || flags & MAPCOPY_STATE) return;
    // The maps go before the grid, because copying cells looks up the tile objects of their maps
    // with GetTileObject.
    for (int i = 0; i < TILE_SET_MAPS; ++i) SetTileSetMap(i, grid->GetTileSetMap(i));
    m_Grid = grid->m_Grid;
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kTileGridDataCopied, this);
}
