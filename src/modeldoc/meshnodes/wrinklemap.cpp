/*
 * Measures how far each vertex morph crowds or spreads the surface around a vertex, and stores the
 * result in a corner morph of the same name, in a stream called "wrinkle". Apply finds the
 * neighbours and the spacing at rest once, then measures the spacing again with each morph's
 * deltas added. The difference is scaled and held between -1 and 1: negative where the surface is
 * squeezed, positive where it is stretched. The morphs of the vertices are only read.
 */
#include "meshprocessing/adjacency.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/streammodifiers.h"

#include <algorithm>
#include <cmath>

MODEL_NODE(ComputeWrinkleMap, CModelDocMeshModifier_ComputeWrinkleMap, CModelDocBaseMeshModifier,
           .icon = "computewrinklemap", .description = "Computes wrinkle map values for morphs")

namespace {

using Neighbours = std::vector<CUtlVector<int>>; // of each vertex, by their places in the table

// The lists stand in the order of GetAllHandles, while their entries are data indices.
// MeasureSpacing uses both to look into the same positions, so the two orders must agree.
Neighbours FindNeighbours(const CPolygonMeshData& mesh) {
    Neighbours neighbours;
    for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        CUtlVector<int>& own = neighbours.emplace_back();
        for (const VertexHandle_t other : CollectVertexNeighbours(mesh, vertex))
            own.push_back(mesh.m_Vertices.GetElementDataIndex(other));
    }
    return neighbours;
}

// The mean distance of each vertex to its neighbours.
CUtlVector<float> MeasureSpacing(const Neighbours& neighbours, std::span<const Vector> positions) {
    CUtlVector<float> spacing;
    for (size_t i = 0; i < neighbours.size(); ++i) {
        float sum = 0;
        for (const int other : neighbours[i]) sum += (positions[other] - positions[i]).Length();
        // A vertex without neighbours has 0 at rest and 0 when deformed, so Apply sees no change
        // there.
        spacing.push_back(neighbours[i].empty() ? 0 : sum / float(neighbours[i].size()));
    }
    return spacing;
}

// Starts at 0 and not at the first value, so 0 is always inside: adding 0.3 and 0.5 gives 0 to
// 0.5.
struct Range {
    float min = 0, max = 0;
    void Add(float value) { min = std::min(min, value), max = std::max(max, value); }
    void Add(const Range& other) { Add(other.min), Add(other.max); }
};

void LogRanges(const char* what, const Range& changes, const Range& wrinkles, const char* name) {
    LoggingSystem_Log(GetModelDocLog(),
                      LogSeverity::Message,
                      "%s Min/Max :: %8.4f, %8.4f R :: %8.4f %8.4f C :: %8.4f %8.4f%s%s\n",
                      what,
                      changes.min,
                      changes.max,
                      changes.min,
                      changes.max,
                      wrinkles.min,
                      wrinkles.max,
                      *name ? " :: " : "",
                      name);
}

// The morph of the corners that goes with one of the vertices, with a new stream for the wrinkles.
CMeshMorph& PrepareCornerMorph(CPolygonMeshData& mesh, const CUtlString& name) {
    CMeshMorphList& morphs = mesh.m_FaceVertices.m_Morphs;
    int index = morphs.FindMorph(name);
    if (index < 0) index = morphs.AddMorph(name);
    CMeshStreamSet& streams = morphs[index].m_Values;
    // A stream from an earlier run has to go first, or its values would remain beside the new ones
    // under the same name.
    if (const int old = streams.FindStreamByName("wrinkle"); old >= 0) streams.RemoveStream(old);
    streams.AddStream("wrinkle", MeshStreamType::GenericFloat);
    return morphs[index];
}

} // namespace

void CModelDocMeshModifier_ComputeWrinkleMap::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const int positionStream = streams.FindStreamByType(MeshStreamType::Position3D);
    if (positionStream < 0 || mesh.m_Vertices.m_Morphs.GetCount() == 0) return;
    // This view, like the deltas below, points into the vertex table. It stays good because the
    // loop adds morphs and streams to the corners only.
    const std::span<const Vector> rest = streams.GetStream(positionStream).GetValues<Vector>();
    const Neighbours neighbours = FindNeighbours(mesh);
    const CUtlVector<float> restSpacing = MeasureSpacing(neighbours, rest);
    const CUtlVector<VertexHandle_t> vertices = mesh.m_Vertices.GetAllHandles();

    if (m_bSpewStats) {
        const char* parent = GetParent() ? GetParent()->GetName() : "";
        LoggingSystem_Log(GetModelDocLog(), LogSeverity::Message, "Wrinkle Mesh :: %s\n", parent);
        LoggingSystem_Log(
            GetModelDocLog(), LogSeverity::Message, "User  Neg/Pos :: %8.4f, %8.4f\n", m_flNegScale, m_flPosScale);
    }

    Range allChanges, allWrinkles;
    for (const CMeshMorph& morph : mesh.m_Vertices.m_Morphs) {
        const int deltaStream = morph.m_Values.FindStreamByType(MeshStreamType::Position3D);
        if (deltaStream < 0 || morph.GetElementIds().empty()) continue;
        const std::span<const Vector> deltas = morph.m_Values.GetStream(deltaStream).GetValues<Vector>();
        // Each morph starts from the rest positions again, so it is measured alone and at full
        // strength.
        CUtlVector<Vector> deformed(rest.begin(), rest.end());
        for (size_t i = 0; i < deltas.size(); ++i) {
            // The ids and the deltas run in parallel. An id without a vertex has a negative index
            // and is passed over.
            const int vertex = mesh.m_Vertices.GetElementDataIndex({morph.GetElementIds()[i]});
            if (vertex >= 0) deformed[vertex] += deltas[i];
        }

        Range changes, wrinkles;
        CMeshMorph* cornerMorph = nullptr;
        const CUtlVector<float> spacing = MeasureSpacing(neighbours, deformed);
        for (int i = 0; i < spacing.Count(); ++i) {
            const float change = spacing[i] - restSpacing[i];
            // An exact comparison is enough: where neither a vertex nor its neighbours moved, the
            // same sum is computed twice. Such vertices get no entry.
            if (change == 0) continue;
            // If the spacing falls from 2 to 1.5 and m_flNegScale is 1.5, the value is -0.75; with
            // a scale of 3 it would be -1.5 and is held at -1. The sign comes from the change
            // alone, as the scales are used without theirs.
            const float wrinkle = change > 0 ? std::min(change * std::abs(m_flPosScale), 1.0f)
                                             : std::max(change * std::abs(m_flNegScale), -1.0f);
            changes.Add(change);
            wrinkles.Add(wrinkle);
            // Waits for the first change, so a morph that alters no spacing leaves the corner
            // morphs untouched.
            if (!cornerMorph) cornerMorph = &PrepareCornerMorph(mesh, morph.GetName());
            CMeshStreamSet& values = cornerMorph->m_Values;
            const int stream = values.FindStreamByName("wrinkle");
            // The value is measured per vertex but stored per corner, so it is repeated for each
            // of these half edges.
            for (const HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(vertices[i])) {
                const int entry = cornerMorph->AddEntry(corner.id);
                values.GetStream(stream).SetValue(entry, &wrinkle);
            }
        }
        if (m_bSpewStats) LogRanges("Delta", changes, wrinkles, morph.GetName().Get());
        allChanges.Add(changes);
        allWrinkles.Add(wrinkles);
    }
    if (m_bSpewStats) LogRanges("Mesh ", allChanges, allWrinkles, "");
}
