/*
 * Keeps a hand-painted grid and publishes it as layer samples. Edits call MarkModified and then
 * change m_Painting; the samples follow only in Update, which compares the painting with
 * m_Published, copies what differs and reports boxes around it. Between updates the two can
 * therefore disagree, and code that needs the current grid has to ask the painting. For files, the
 * values are packed into attributes that exist just while saving or loading.
 */
#include "mapdoc/terrain/paintablelayer.h"

#include "mapdoc/terrain/terrain.h"
#include "morv0/buffer.h"
#include "morv0/compress.h"
#include "morv0/logging.h"

CLASS(CMapTerrainLayerPaintable, CMapTerrainLayer, .label = "Paintable Layer",
      .metadata = {{"terrain_elemment_graph_category", "Source Data Layers"}})

static constexpr int kMostSamples = 16384; // along one side
static constexpr int kMostChannels = 16;
// That is 268,435,456 values, so the largest grid fits with one channel only. Four channels still
// fit at 8192 x 8192.
static constexpr int64_t kMostValues = int64_t(kMostSamples) * kMostSamples; // in all

// --- Painting -------------------------------------------------------------------------------------------

void CMapTerrainLayerPaintable::SetForm(int width, int height, int channels) {
    width = std::clamp(width, 1, kMostSamples);
    height = std::clamp(height, 1, kMostSamples);
    channels = std::clamp(channels, 1, kMostChannels);
    // Compared after clamping, so that asking for width 0 on a painting one sample wide doesn't
    // clear it.
    if (width == GetWidth() && height == GetHeight() && channels == m_Painting.GetChannels()) return;
    if (int64_t(width) * height * channels > kMostValues)
        return Warning("Terrain layer \"%s\": %i x %i samples are too many.\n", GetName(), width, height);
    MarkModified();
    m_Painting.SetForm(width, height, channels);
    OnNodeChanged(MAPNODE_DATA_CHANGED);
}

void CMapTerrainLayerPaintable::SetCreateParameter(const char* channels) {
    SetForm(GetWidth(), GetHeight(), int(K_atoi(channels)));
}

bool CMapTerrainLayerPaintable::SetValues(std::span<const float> values) {
    if (values.size() != m_Painting.GetValueCount()) return false;
    MarkModified();
    m_Painting.SetValues(values);
    OnNodeChanged(MAPNODE_DATA_CHANGED);
    return true;
}

// Where the painting's samples lie on such a terrain.
static TerrainSamples_t GetLayout(const CTerrainPainting& painting, const Vector& size) {
    // Holds no values, only what FindNearest and GetPosition need. It is made from the painting
    // because m_Samples may still have the form of the last update.
    return {.width = painting.GetWidth(), .height = painting.GetHeight(), .terrainSize = {size.x, size.y}};
}

bool CMapTerrainLayerPaintable::SetSamplesAtPositions(std::span<const Vector> positions,
                                                      std::span<const float> values) {
    const size_t channels = m_Painting.GetChannels();
    if (values.size() != positions.size() * channels) return false;
    MarkModified();
    const TerrainSamples_t layout = GetLayout(m_Painting, GetTerrainTransform().size);
    const matrix3x4_t toLocal = GetInverseTransformMatrix();
    for (size_t i = 0; i < positions.size(); ++i) {
        const Vector position = toLocal.TransformVector(positions[i]);
        // Samples are numbered row by row: with a width of 256, sample 1000 is x 232 in row 3. If
        // several positions share a nearest sample, the last one wins.
        const int sample = layout.FindNearest(position.x, position.y);
        m_Painting.SetSample(sample % GetWidth(), sample / GetWidth(), values.subspan(i * channels, channels));
    }
    OnNodeChanged(MAPNODE_DATA_CHANGED);
    return true;
}

CUtlVector<Vector> CMapTerrainLayerPaintable::GetSamplePositions() const {
    const TerrainSamples_t layout = GetLayout(m_Painting, GetTerrainTransform().size);
    const matrix3x4_t toWorld = GetTransformMatrix();
    CUtlVector<Vector> positions;
    // Positions come in the order of the painting's values, so that an index into one fits the
    // other; KeepSamplesInPlace relies on it.
    for (int i = 0; i < layout.Count(); ++i) {
        const Vector2D position = layout.GetPosition(i);
        positions.push_back(toWorld.TransformVector({position.x, position.y, 0}));
    }
    return positions;
}

// Each sample takes what was at its place before.
void CMapTerrainLayerPaintable::KeepSamplesInPlace(const TerrainTransform_t& before) {
    // Leads from the world into the terrain's space before the change. GetSamplePositions goes the
    // other way with the present transform, so the new one must be in force when this runs.
    matrix3x4_t toOld;
    AngleMatrixWithPosition(before.angles, before.origin, toOld);
    MatrixInvertRigid(toOld, toOld);
    const TerrainSamples_t old = GetLayout(m_Painting, before.size);
    // A copy, because the loop overwrites samples that later ones may still have to read from.
    const std::vector<float> values = m_Painting.GetValues();
    const CUtlVector<Vector> positions = GetSamplePositions();
    MarkModified();
    for (int i = 0; i < positions.Count(); ++i) {
        const Vector position = toOld.TransformVector(positions[i]);
        const size_t channels = m_Painting.GetChannels(), from = size_t(old.FindNearest(position.x, position.y));
        m_Painting.SetSample(i % GetWidth(), i / GetWidth(), std::span(values).subspan(from * channels, channels));
    }
    QueueUpdate();
}

// --- Updates --------------------------------------------------------------------------------------------

void CMapTerrainLayerPaintable::Update(TerrainUpdateRecord_t& record) {
    m_UpdateBoxes.clear();
    const auto form = [](const CTerrainPainting& painting) {
        return std::tuple(painting.GetWidth(), painting.GetHeight(), painting.GetChannels());
    };
    // FindChanges needs two paintings of the same form, so another form is published as a whole.
    // So is the first update, as m_Published starts with no samples.
    const bool isNewForm = form(m_Painting) != form(m_Published);
    std::tie(m_Samples.width, m_Samples.height, m_Samples.channels) = form(m_Painting);
    if (isNewForm) { // a blank one may be large, and needs no values
        m_Samples.values = m_Painting.IsBlank() ? std::vector<float>() : m_Painting.GetValues();
        m_UpdateBoxes = {GetWholeRegion()};
    } else {
        const std::vector<CTerrainPainting::Area> areas = m_Painting.FindChanges(m_Published);
        // Samples published blank have no values yet; this makes them all 0 before the changed
        // areas are copied in. Otherwise the size is right already and nothing happens.
        if (!areas.empty()) m_Samples.values.resize(m_Painting.GetValueCount());
        const AABB_t whole = GetWholeRegion();
        const float stepX = GetTerrainSize().x / float(GetWidth()), stepY = GetTerrainSize().y / float(GetHeight());
        for (const CTerrainPainting::Area& area : areas) {
            m_Painting.CopyArea(area, m_Samples.values);
            AABB_t box = whole; // rows begin at its far edge
            // The last column and row belong to the area, hence the + 1. On a terrain of 1024 x
            // 1024 with 256 x 256 samples a step is 4, so columns and rows 0 to 63 give x from
            // -512 to -256 and y from 256 to 512.
            box.m_vMinBounds.x = whole.m_vMinBounds.x + float(area.minX) * stepX;
            box.m_vMaxBounds.x = whole.m_vMinBounds.x + float(area.maxX + 1) * stepX;
            box.m_vMinBounds.y = whole.m_vMaxBounds.y - float(area.maxY + 1) * stepY;
            box.m_vMaxBounds.y = whole.m_vMaxBounds.y - float(area.minY) * stepY;
            m_UpdateBoxes.push_back(box);
        }
        // When every tile has changed, one box says the same as many.
        if (int(areas.size()) == m_Painting.GetTileCount() && areas.size() > 1) m_UpdateBoxes = {whole};
    }
    // Copies pointers to tiles, not values. FindChanges can then skip each tile that is still
    // shared at the next update.
    m_Published = m_Painting;
    MarkChanged(record, m_UpdateBoxes);
    if (!m_UpdateBoxes.empty() && (m_bDebugDrawValues || m_bDebugDrawUpdateBoxes)) InvalidateRenderables();
}

std::vector<TerrainPaintMark_t> CMapTerrainLayerPaintable::GetPaintMarks() const {
    const CMapTerrain* terrain = GetTerrain();
    const CMapTerrainLayer* heights = terrain ? terrain->FindGroundLayer() : nullptr;
    const TerrainSamples_t layout = GetLayout(m_Painting, GetTerrainTransform().size);
    const std::vector<float> values = m_Painting.GetValues();
    // Leaves a gap of one unit between neighbours: cells 4 wide get squares 3 wide, with a half
    // size of 1.5. Cells of 1 or less shrink to points.
    const float halfSize = std::max(0.0f, (layout.terrainSize.x / float(layout.width) - 1) * 0.5f);
    const auto toByte = [](float value) { return uint8_t(std::clamp(value, 0.0f, 255.0f)); };
    std::vector<TerrainPaintMark_t> marks;
    for (int i = 0; i < layout.Count(); ++i) {
        const Vector2D at = layout.GetPosition(i);
        const Vector position(at.x, at.y, heights ? heights->GetSamples().GetHeight(at.x, at.y) : 0);
        const float* value = &values[size_t(i) * m_Painting.GetChannels()];
        // Stays blue when a sample has neither one channel nor three, since such values have no
        // plain colour.
        Color color(0, 0, 255, 255);
        if (m_Painting.GetChannels() == 1) {
            if (value[0] == 0 || std::isnan(value[0])) continue;
            // Red rises over the first half and green over the second: 0.25 gives red 128, 0.5
            // full red, 1 yellow. The box grows with the value too.
            const float part = std::clamp(value[0], 0.0f, 1.0f); // from black through red to yellow
            marks.push_back(
                {position, part * halfSize, Color(toByte(part * 512), toByte((part - 0.5f) * 512), 0, 255), true});
        } else if (m_Painting.GetChannels() == 3) {
            color = Color(toByte(value[0] * 255), toByte(value[1] * 255), toByte(value[2] * 255), 255);
        }
        marks.push_back({position, halfSize, color, false});
    }
    return marks;
}

// --- Copies and files -----------------------------------------------------------------------------------

void CMapTerrainLayerPaintable::CopyFrom(const CMapNode& source, uint32_t flags) {
    // Before the base tells everybody of the change.
    if (const auto* other = ElementCast<CMapTerrainLayerPaintable>(const_cast<CMapNode*>(&source))) {
        if (!(flags & MAPCOPY_STATE)) MarkModified();
        // The tiles are shared until either layer paints; SetSample then copies the one it writes
        // to, so the other layer keeps its own values.
        m_Painting = other->m_Painting;
    }
    CMapTerrainLayer::CopyFrom(source, flags);
}

static constexpr const char *kChannels = "numFloatsPerSample", *kWidth = "numSamplePointsX",
                            *kHeight = "numSamplePointsY", *kValues = "compressedValues";

// In files, rows begin at the other edge.
static void TurnRows(std::vector<float>& values, int height) {
    // A row counts all channels of its samples. With 5 rows, 0 and 4 change places, then 1 and 3,
    // and row 2 stays.
    const size_t row = height > 0 ? values.size() / height : 0;
    for (int y = 0; y < height / 2; ++y)
        std::swap_ranges(values.begin() + ptrdiff_t(y * row),
                         values.begin() + ptrdiff_t((y + 1) * row),
                         values.begin() + ptrdiff_t((height - 1 - y) * row));
}

void CMapTerrainLayerPaintable::PreSaveToFile() {
    CMapTerrainLayer::PreSaveToFile();
    std::vector<float> values = m_Painting.GetValues();
    TurnRows(values, GetHeight());
    const std::string packed =
        CompressLZ4({reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float)});
    CUtlBinaryBlock block;
    block.assign(packed.begin(), packed.end());
    // LoadPainting needs the form to know how many bytes to unpack, so it is stored beside the
    // block.
    SetValue(kChannels, m_Painting.GetChannels());
    SetValue(kWidth, GetWidth());
    SetValue(kHeight, GetHeight());
    SetValue(kValues, block);
}

void CMapTerrainLayerPaintable::PostSaveToFile() {
    CMapTerrainLayer::PostSaveToFile();
    // The painting itself remains the source; these attributes would go stale with the next
    // stroke.
    for (const char* name : {kChannels, kWidth, kHeight, kValues}) RemoveAttribute(name);
}

void CMapTerrainLayerPaintable::PostLoadFromFile() {
    CMapTerrainLayer::PostLoadFromFile();
    // Must come before the attributes are removed, as it reads the painting out of them.
    LoadPainting();
    for (const char* name : {kChannels, kWidth, kHeight, kValues}) RemoveAttribute(name);
}

void CMapTerrainLayerPaintable::LoadPainting() {
    const auto getCount = [&](const char* name, int most) {
        const CDmAttribute* attribute = GetAttribute(name);
        const bool isCount = attribute && attribute->GetType() == DmAttributeType_t::Int;
        // A missing attribute, or one that isn't an integer, counts as 1.
        return std::clamp(isCount ? attribute->GetValue<int>() : 1, 1, most);
    };
    const int width = getCount(kWidth, kMostSamples), height = getCount(kHeight, kMostSamples);
    const int channels = getCount(kChannels, kMostChannels);
    const bool isTooLarge = int64_t(width) * height * channels > kMostValues;
    // Sets the painting directly, not through the layer's SetForm, so loading doesn't mark the
    // layer as modified. Without a stored block the painting keeps this form and there is no
    // warning.
    m_Painting.SetForm(isTooLarge ? 1 : width, isTooLarge ? 1 : height, channels);
    const CDmAttribute* stored = GetAttribute(kValues);
    if (!stored || stored->GetType() != DmAttributeType_t::Binary) return;
    const CUtlBinaryBlock& block = stored->GetValue<CUtlBinaryBlock>();
    const size_t size = m_Painting.GetValueCount() * sizeof(float);
    // LZ4 can't pack much tighter than 255 to 1, so a block too short for its claimed form is
    // refused before unpacking. A form of 256 x 256 with one channel is 262,144 bytes and needs a
    // block of at least 1024.
    constexpr size_t kBestRatio = 256; // that such blocks can have
    const std::string_view packed(reinterpret_cast<const char*>(block.data()), block.size());
    const std::optional<std::string> bytes =
        size / kBestRatio <= block.size() ? DecompressLZ4(packed, size) : std::nullopt;
    if (!bytes) return Warning("Terrain layer \"%s\": its painting is damaged and was left out.\n", GetName());
    std::vector<float> values(m_Painting.GetValueCount());
    std::memcpy(values.data(), bytes->data(), size);
    // Turning the rows twice restores them, so the same call serves saving and loading.
    TurnRows(values, GetHeight());
    m_Painting.SetValues(values);
}
