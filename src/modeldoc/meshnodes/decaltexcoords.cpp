/*
 * Lays out the texture coordinates of all meshes anew, so that charts don't lie over one another
 * and everything fits a square from 0 to 1. Apply chooses the faces by material and has
 * AppendCharts cut them into charts. GiveEqualDensity then scales these, Pack places them and
 * WriteCoordinates stores the result. The charts of all meshes share one list and so one square.
 * Until the last step only their rectangles change, while the source coordinates are still read
 * from the meshes.
 */
#include "common/meshmaterials.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "meshprocessing/adjacency.h"
#include "meshprocessing/selection.h"
#include "meshprocessing/texcoordoverlaps.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/materialgroups.h"
#include "modeldoc/growselection.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/meshnodes/modelmodifiers.h"
#include "morv0/buffer.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>
#include <unordered_set>

MODEL_NODE(GenerateDecalUVs, CModelDocModelModifier_GenerateDecalUVs, CModelDocBaseModelModifier,
           .icon = "model_modifier_decaluv", .description = "Generate decal UVs on the specified channel")

namespace {

// Add widens the rectangle, so it must start from a real point: one left at zero would take in the
// origin as well. MoveTo keeps the size, and Scale keeps the corner at mins.
struct Rect {
    Vector2D mins, maxs;
    float Width() const { return maxs.x - mins.x; }
    float Height() const { return maxs.y - mins.y; }
    void Add(const Vector2D& p) {
        mins = {std::min(mins.x, p.x), std::min(mins.y, p.y)};
        maxs = {std::max(maxs.x, p.x), std::max(maxs.y, p.y)};
    }
    void MoveTo(float x, float y) { *this = {{x, y}, {x + Width(), y + Height()}}; }
    void Scale(float factor) { maxs = {mins.x + Width() * factor, mins.y + Height() * factor}; }
};

// A part of a mesh whose texture coordinates hang together.
struct Chart {
    // Not owned; the mesh must stay in place until the coordinates are written.
    CPolygonMeshData* mesh;
    int source, destination; // streams
    CUtlVector<HalfEdgeHandle_t> corners;
    // sourceRect bounds the chart in the source stream and stays as it is. rect is its place in
    // the atlas, which is scaled, moved and at last shrunk a little.
    Rect sourceRect, rect;
    float density = 0; // how much texture there is for each unit of the model
};

// Sums the cross products of neighbouring corners, which gives twice the signed area; starting
// from the last corner closes the outline. (0,0), (1,0), (1,1) gives 1, and the same corners the
// other way round give -1, which is mirrored. A face without area counts as not mirrored.
bool IsMirrored(const CPolygonMeshData& mesh, int stream, FaceHandle_t face) {
    const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(face);
    float area = 0;
    Vector2D from = mesh.m_FaceVertices.GetValue<Vector2D>(stream, corners.back());
    for (const HalfEdgeHandle_t corner : corners) {
        const Vector2D to = mesh.m_FaceVertices.GetValue<Vector2D>(stream, corner);
        area += from.x * to.y - from.y * to.x;
        from = to;
    }
    return area < 0;
}

// Cuts faces that hang together in the texture where they come to lie over one another: mirrored halves where they
// meet, all others wherever it happens.
std::vector<CUtlVector<FaceHandle_t>> SeparateOverlaps(const CPolygonMeshData& mesh, int stream,
                                                       const CUtlVector<FaceHandle_t>& island) {
    constexpr size_t kMaxOverlaps = 256; // of a face, on average
    // A budget of pairs for the whole island: 10 faces may have 2560 before the search gives up.
    size_t overlapsLeft = island.size() * kMaxOverlaps;
    std::unordered_map<FaceHandle_t, std::vector<FaceHandle_t>> overlaps;
    FindTexcoordOverlaps(
        mesh,
        island,
        stream,
        [](int a, int b) { return a != b; },
        [&](int a, int b) {
            // Noted for both faces, so that either one finds the other whichever joins a part
            // first.
            overlaps[island[a]].push_back(island[b]);
            overlaps[island[b]].push_back(island[a]);
            // False asks the search to stop, so a count of 0 afterwards means that the list of
            // overlaps isn't complete.
            return --overlapsLeft > 0;
        });
    if (overlaps.empty()) return {island};

    std::vector<CUtlVector<FaceHandle_t>> parts;
    if (overlapsLeft == 0) { // tiles that are mirrored again and again; to compare them all would take minutes
        // A single face can't lie over another of its part, so this needs no list of overlaps.
        for (const FaceHandle_t face : island) parts.push_back({face});
        return parts;
    }
    // Gives each face the index of its part. A part is appended only when it is finished, so until
    // then parts.size() is its index.
    std::unordered_map<FaceHandle_t, size_t> partOf;
    bool isMirrored = false; // the part that is being made
    // Takes a face into the current part, or refuses it if it is turned the other way, lies over a
    // face of this part or already has a part. A refused face isn't noted anywhere, so a later
    // part can still take it.
    const auto join = [&](FaceHandle_t face) {
        if (IsMirrored(mesh, stream, face) != isMirrored) return false;
        const auto isInPart = [&](FaceHandle_t other) {
            const auto found = partOf.find(other);
            return found != partOf.end() && found->second == parts.size();
        };
        const auto above = overlaps.find(face);
        if (above != overlaps.end() && std::ranges::any_of(above->second, isInPart)) return false;
        return partOf.try_emplace(face, parts.size()).second;
    };
    for (const FaceHandle_t first : island) {
        // Set from the first face, and the new part is still empty, so join can refuse this face
        // only when it already belongs to a part.
        isMirrored = IsMirrored(mesh, stream, first);
        if (!join(first)) continue;
        CUtlVector<FaceHandle_t> part{first};
        // Grows without a limit until a ring comes back empty. Accepted faces are noted at once,
        // so those that follow in the same ring are tested against them too. In a strip A, B, C, D
        // where D lies over A, the part from A takes B and C but not D, which then starts its own.
        GrowInRings(part, INT64_MAX, [&](auto ring) {
            CUtlVector<FaceHandle_t> next = GrowFaceSelectionByTexcoords(mesh, ring, stream);
            std::erase_if(next, [&](FaceHandle_t face) { return !join(face); });
            return next;
        });
        parts.push_back(std::move(part));
    }
    return parts;
}

// From one range to another; an empty one leads to its ends.
float Remap(float value, float fromMin, float fromMax, float toMin, float toMax) {
    // Avoids a division by zero for charts or atlases without width or height. Otherwise 0.5 from
    // the range 0 to 2 becomes 11 in the range 10 to 14.
    if (fromMin == fromMax) return value >= fromMax ? toMax : toMin;
    return toMin + (value - fromMin) / (fromMax - fromMin) * (toMax - toMin);
}
Vector2D Remap(const Vector2D& p, const Rect& from, const Rect& to) {
    return {Remap(p.x, from.mins.x, from.maxs.x, to.mins.x, to.maxs.x),
            Remap(p.y, from.mins.y, from.maxs.y, to.mins.y, to.maxs.y)};
}

// Compares distances between corners that follow each other in the list, in pairs 0-1, 2-3 and so
// on; an odd last one is left out. A pair 0.5 apart in the texture and 10 apart in the model gives
// 0.05. Pairs that coincide in either are skipped, and the result is 0 if none is left.
float MeasureDensity(const Chart& chart) {
    const CPolygonMeshData& mesh = *chart.mesh;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    float sum = 0;
    int count = 0;
    for (int i = 0; i + 1 < chart.corners.Count(); i += 2) {
        const HalfEdgeHandle_t a = chart.corners[i], b = chart.corners[i + 1];
        const Vector2D inTexture = mesh.m_FaceVertices.GetValue<Vector2D>(chart.source, a) -
                                   mesh.m_FaceVertices.GetValue<Vector2D>(chart.source, b);
        const Vector inModel = mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(a)) -
                               mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(b));
        const float textureLength = std::hypot(inTexture.x, inTexture.y), modelLength = inModel.Length();
        if (textureLength <= 0 || modelLength <= 0) continue;
        sum += textureLength / modelLength;
        ++count;
    }
    return count > 0 ? sum / float(count) : 0;
}

Chart MakeChart(CPolygonMeshData& mesh, int source, int destination, const CUtlVector<FaceHandle_t>& faces) {
    Chart chart{&mesh, source, destination, CollectFaceVertices(mesh, faces), {}, {}};
    const auto getCoordinate = [&](HalfEdgeHandle_t corner) {
        return mesh.m_FaceVertices.GetValue<Vector2D>(source, corner);
    };
    // Starts from the first corner, so the list of faces mustn't be empty.
    chart.sourceRect = {getCoordinate(chart.corners[0]), getCoordinate(chart.corners[0])};
    for (const HalfEdgeHandle_t corner : chart.corners) chart.sourceRect.Add(getCoordinate(corner));
    // Starts at the origin in the size that the chart has in the source.
    chart.rect = {{}, {chart.sourceRect.Width(), chart.sourceRect.Height()}};
    // Reads the mesh, the source stream and the corners of the chart, so these must be set by now.
    chart.density = MeasureDensity(chart);
    return chart;
}

void AppendCharts(CPolygonMeshData& mesh, int source, int destination, std::span<const FaceHandle_t> faces,
                  std::vector<Chart>& charts) {
    std::unordered_set<FaceHandle_t> done;
    for (const FaceHandle_t first : faces) {
        if (done.contains(first)) continue;
        CUtlVector<FaceHandle_t> island{first};
        GrowInRings(island, INT64_MAX, [&](auto ring) { return GrowFaceSelectionByTexcoords(mesh, ring, source); });
        // The whole island is done, however it is cut below, so no other face of it starts the
        // same island again.
        done.insert(island.begin(), island.end());
        for (const CUtlVector<FaceHandle_t>& part : SeparateOverlaps(mesh, source, island))
            charts.push_back(MakeChart(mesh, source, destination, part));
    }
}

// Scales each chart by the average density divided by its own. Densities of 1 and 3 average 2, so
// the factors are 2 and 2/3, and both end at 2. A chart whose density couldn't be measured keeps
// its size but still counts in the average.
void GiveEqualDensity(std::span<Chart> charts) {
    float total = 0;
    for (const Chart& chart : charts) total += chart.density;
    for (Chart& chart : charts)
        if (chart.density > 0) chart.rect.Scale(total / (float(charts.size()) * chart.density));
}

// In rows that run to and fro, the highest charts first; then each falls down as far as it can.
void Pack(std::span<Chart> charts) {
    // The order of equally high charts is kept, so the same input gives the same layout. This
    // reorders the caller's charts.
    std::ranges::stable_sort(charts, std::greater(), [](const Chart& chart) { return chart.rect.Height(); });
    float area = 0;
    for (const Chart& chart : charts) area += chart.rect.Width() * chart.rect.Height();
    // The side of a square with 1.2 times the area of all charts, to leave room for gaps. An area
    // of 100 gives about 10.95.
    const float rowWidth = std::sqrt(area * 1.2f);

    // Needs at least one chart. The first is the highest, so it sets the height of the first row.
    float x = 0, y = 0, rowHeight = charts[0].rect.Height();
    bool runsBack = false;
    const auto startRow = [&](float height) {
        y += rowHeight;
        rowHeight = height;
        runsBack = !runsBack;
    };
    // With a row width of 10 and charts 6, 6, 5 and 7 wide, the first two go to x = 0 and 6. The
    // second passes the end, so the next row runs back from 10 and puts the third at 5. The fourth
    // would begin at -2, so it opens another row at 0. A forward row may thus stick out by part of
    // its last chart.
    for (Chart& chart : charts) {
        const float width = chart.rect.Width(), height = chart.rect.Height();
        if (!runsBack) {
            chart.rect.MoveTo(x, y);
            x += width;
            if (x > rowWidth) startRow(height), x = rowWidth;
        } else if (x -= width; x >= 0) {
            chart.rect.MoveTo(x, y);
        } else {
            startRow(height);
            chart.rect.MoveTo(0, y);
            x = width;
        }
    }

    // Keeps the x from the rows but finds y anew. Each chart starts at 0 and rises to the top of
    // any earlier chart it cuts into, until a pass finds none. Over charts with tops at 3 and 5 it
    // may go to 3 first and then to 5. Every move goes up and there are only so many tops, so the
    // loop ends. Charts that merely touch don't count as overlapping.
    for (size_t i = 0; i < charts.size(); ++i) {
        Rect& rect = charts[i].rect;
        rect.MoveTo(rect.mins.x, 0);
        for (bool moved = true; moved;) {
            moved = false;
            for (const Chart& below : charts.first(i)) {
                const Rect& other = below.rect;
                if (other.mins.x >= rect.maxs.x || other.maxs.x <= rect.mins.x || other.mins.y >= rect.maxs.y ||
                    other.maxs.y <= rect.mins.y)
                    continue;
                rect.MoveTo(rect.mins.x, other.maxs.y);
                moved = true;
            }
        }
    }
}

void WriteCoordinates(std::span<Chart> charts) {
    Rect atlas = charts[0].rect;
    // Must be finished before the loop below shrinks the rectangles, so that all charts are
    // measured against the same bounds.
    for (const Chart& chart : charts) atlas.Add(chart.rect.mins), atlas.Add(chart.rect.maxs);
    const Rect unit{{0, 0}, {1, 1}};
    for (Chart& chart : charts) {
        chart.rect.Scale(0.98f); // so that neighbours don't touch
        auto& corners = chart.mesh->m_FaceVertices;
        // Goes from the source to the chart's place, then to the unit square. For a chart from 0
        // to 2 placed at 4 to 6 in an atlas 8 wide, 1 becomes 4.98 after shrinking and then
        // 0.6225. Width and height are each brought to 1, so an atlas that isn't square is
        // stretched.
        for (const HalfEdgeHandle_t corner : chart.corners) {
            const Vector2D coordinate = corners.GetValue<Vector2D>(chart.source, corner);
            corners.SetValue(
                chart.destination, corner, Remap(Remap(coordinate, chart.sourceRect, chart.rect), atlas, unit));
        }
    }
}

// Which materials take part, by the text of their sources.
class MaterialFilter {
public:
    // The property is kept by reference, so the text must outlive the filter. Only the first
    // enabled group of remaps counts, and without one the materials are taken as they are.
    MaterialFilter(const CModelDoc& document, const CUtlString& property) : m_Property(property) {
        const CModelDocNode* list = document.FindSingletonNode("MaterialGroupList");
        if (!list) return;
        const auto groups = list->GetChildrenOfType<CModelDocBaseMaterialRemap>(ModelDocDepth::All, FIND_ENABLED);
        if (!groups.empty()) m_Remaps = groups[0]->m_Remaps;
    }
    bool Accepts(const char* name, const CUtlString& searchPath) {
        // Without a property every face takes part, even one without a material.
        if (m_Property.empty()) return true;
        if (!name) return false;
        // Each material is looked up once for a search path. The path is part of the key because
        // the same name may lead to another file from there.
        const auto [found, isNew] = m_Known.try_emplace({searchPath, name});
        if (isNew) {
            const MeshMaterial material = FindMeshMaterial(name, searchPath);
            const MaterialRemap_t* remap = FindMaterialRemap(m_Remaps, material.names);
            CUtlBuffer text;
            // A remapped material is judged by its replacement. A file that can't be read counts
            // as lacking the property.
            const char* path = remap ? remap->m_To.GetName().Get() : material.file.c_str();
            found->second = g_pFullFileSystem->ReadFile(path, "CONTENT", text) &&
                            K_stristr_fast(text.View(), m_Property) != std::string::npos;
        }
        return found->second;
    }

private:
    const CUtlString& m_Property;
    CUtlVector<MaterialRemap_t> m_Remaps;
    std::map<std::pair<std::string, std::string>, bool> m_Known; // by search path and name
};

} // namespace

void CModelDocModelModifier_GenerateDecalUVs::Apply(CModelDoc& document, CModelDocErrorList& errors) const {
    std::vector<Chart> charts;
    MaterialFilter materials(document, m_strMaterialProperty);
    for (CModelDocMesh* node : document.GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)) {
        // Tested on the read-only data, so an empty mesh isn't fetched for changing.
        if (node->GetMeshData()->m_Faces.Count() == 0) continue;
        CPolygonMeshData& mesh = *node->GetMeshDataForModify();
        // Found before the destination is added, which has the same type and could otherwise be
        // taken for the source.
        const int source = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D);
        if (source < 0) {
            errors.ReportWarning(this, "Mesh '%s' has no texture coordinates to make decal UVs of", node->GetName());
            continue;
        }
        CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
        int destination = streams.FindStreamByName(m_strFaceVertexStreamName);
        if (destination < 0) destination = streams.AddStream(m_strFaceVertexStreamName, MeshStreamType::Texcoord2D);
        // A stream that already had this name may be of another type. One that fits is used again
        // and its values are overwritten.
        if (streams.GetStream(destination).GetBaseDataType() != MeshValueType::Vector2D) {
            errors.ReportWarning(
                this, "Stream '%s' of mesh '%s' can't hold UVs", m_strFaceVertexStreamName.Get(), node->GetName());
            continue;
        }

        const CUtlString searchPath = GetMaterialSearchPath(*node);
        CUtlVector<FaceHandle_t> faces, others;
        for (const FaceHandle_t face : mesh.m_Faces.GetAllHandles())
            (materials.Accepts(mesh.GetFullMaterialName(mesh.GetFaceMaterial(face)), searchPath) ? faces : others)
                .push_back(face);
        // Faces that don't take part get a place outside the square from 0 to 1, where no chart
        // lies.
        for (const HalfEdgeHandle_t corner : CollectFaceVertices(mesh, others))
            mesh.m_FaceVertices.SetValue(destination, corner, Vector2D(-1, -1));
        AppendCharts(mesh, source, destination, faces, charts);
    }
    // Pack and WriteCoordinates read the first chart, so they can't run without any.
    if (charts.empty()) return;
    // Packing depends on the final sizes, and writing on the final places, so the order of these
    // three is fixed.
    GiveEqualDensity(charts);
    Pack(charts);
    WriteCoordinates(charts);
}
