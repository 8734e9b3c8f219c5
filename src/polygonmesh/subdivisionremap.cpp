// Carries the data of subdivided faces over an edit: what was near a point before it is what the point gets after it.

#include "patchvalues.h"
#include "polygonmesh/facepolygons.h"

#include "mathlib/boxes.h"
#include "mathlib/geometry.h"
#include "morv0/logging.h"
#include "morv0/platform.h"

#include <cfloat>
#include <numeric>
#include <optional>
#include <unordered_map>

namespace {

constexpr float kSamePointSqr = 0.0001f; // points this near each other are one

struct Box {
    Vector mins, maxs;
};

// Flat boxes get some depth, so that rounding doesn't tear neighbours apart. Points that are no numbers don't count.
Box GetBounds(std::span<const Vector> points) {
    Box box{{FLT_MAX, FLT_MAX, FLT_MAX}, {-FLT_MAX, -FLT_MAX, -FLT_MAX}};
    for (const Vector& point : points) {
        box.mins = VectorMin(box.mins, point);
        box.maxs = VectorMax(box.maxs, point);
    }
    constexpr Vector kMargin(0.01f, 0.01f, 0.01f);
    return {box.mins - kMargin, box.maxs + kMargin};
}

} // namespace

class CSubdivisionRemapContext {
public:
    struct Stream {
        PolygonMeshStreamId_t id;
        CPolygonMeshValueStore samples; // a value for each position; displacements lead away from there in space
    };
    CUtlVector<Stream> streams;
    std::unordered_map<VertexHandle_t, Vector> corners; // of the faces, where they were

    const Vector& GetPosition(int sample) const { return m_Positions[sample]; }
    // Returns the first sample of the patch.
    int AddPatch(FaceHandle_t face, const SubdivisionGrid<Vector>& grid) {
        m_Patches.push_back({face, GetBounds(grid), m_Positions.Count(), grid.Count()});
        m_Positions.insert(m_Positions.end(), grid.begin(), grid.end());
        for (Stream& stream : streams) stream.samples.AddValues(grid.Count());
        return m_Patches.back().first;
    }

    // After the last patch.
    void Finalize() {
        std::ranges::sort(m_Patches, [](const Patch& a, const Patch& b) { return a.bounds.mins.x < b.bounds.mins.x; });
        for (const Patch& patch : m_Patches)
            m_flWidest = std::max(m_flWidest, patch.bounds.maxs.x - patch.bounds.mins.x);
    }

    // The faces whose patches the box touches, some of them several times.
    CUtlVector<FaceHandle_t> GetFaces(const Box& box) const {
        CUtlVector<FaceHandle_t> faces;
        VisitPatches(box, [&](const Patch& patch) { faces.push_back(patch.face); });
        return faces;
    }
    // Calls visit(position, sample) for the samples of all patches that the box touches, or only for those of a face.
    template <class Visit> void VisitSamples(const Box& box, FaceHandle_t face, Visit visit) const {
        VisitPatches(box, [&](const Patch& patch) {
            if (face && patch.face != face) return;
            for (int i = patch.first; i < patch.first + patch.count; ++i) visit(m_Positions[i], i);
        });
    }

private:
    struct Patch {
        FaceHandle_t face;
        Box bounds;
        int first, count; // among the samples
    };
    template <class Visit> void VisitPatches(const Box& box, Visit visit) const {
        auto first = std::ranges::lower_bound(
            m_Patches, box.mins.x - m_flWidest, {}, [](const Patch& patch) { return patch.bounds.mins.x; });
        for (const Patch& patch : std::ranges::subrange(first, m_Patches.end())) {
            if (patch.bounds.mins.x > box.maxs.x) break;
            if (IsBoxIntersectingBox(box.mins, box.maxs, patch.bounds.mins, patch.bounds.maxs)) visit(patch);
        }
    }

    CUtlVector<Patch> m_Patches; // in the end, from low to high x
    float m_flWidest = 0;        // along x
    CUtlVector<Vector> m_Positions;
};

namespace {

// Three samples whose weights add up to 1. Without any sample nearby, all weights are 0.
struct Blend {
    std::array<int, 3> samples{};
    std::array<float, 3> weights{};
};

// Finds the samples next to any point in a box. They lie in cells, over the two axes along which it is largest.
class SampleFinder {
public:
    // The samples of all faces, or of a single one.
    SampleFinder(const CSubdivisionRemapContext& context, const Box& box, FaceHandle_t face = {});

    std::optional<Blend> FindAround(const Vector& point) const; // nothing where no samples lie all around it
    Blend FindNearest(const Vector& point) const;

private:
    struct Sample {
        Vector position;
        int index;
    };
    struct Candidate {
        float distanceSqr = FLT_MAX;
        const Sample* sample = nullptr;
    };
    using Candidates = std::array<Candidate, 5>; // nearest first
    static void Consider(const Vector& point, const Sample& sample, Candidates& nearest);
    static std::optional<Blend> BlendAround(const Vector& point, const Candidates& nearest);
    Candidates FindCandidates(const Vector& point) const;

    // Samples beyond the face lie in the cells at its border.
    int CellAlong(int axis, const Vector& point) const {
        const float cell = (point[m_Axes[axis]] - m_Mins[axis]) / m_CellSize[axis];
        return int(std::min(std::max(0.0f, cell), float(m_nWidth - 1))); // 0 for what is no number
    }
    int CellOf(const Vector& point) const { return CellAlong(0, point) * m_nWidth + CellAlong(1, point); }

    std::array<int, 2> m_Axes;
    std::array<float, 2> m_Mins, m_CellSize;
    int m_nWidth;                 // in cells, along both axes
    CUtlVector<Sample> m_Samples; // cell by cell
    CUtlVector<int> m_CellStarts; // and the end of the last one
};

SampleFinder::SampleFinder(const CSubdivisionRemapContext& context, const Box& box, FaceHandle_t face) {
    const Vector size = box.maxs - box.mins;
    const int smallest = size.x <= size.y && size.x <= size.z ? 0 : size.y <= size.z ? 1 : 2;
    m_Axes = {smallest == 0 ? 1 : 0, smallest == 2 ? 1 : 2};

    int count = 0;
    context.VisitSamples(box, face, [&](const Vector&, int) { ++count; });
    m_nWidth = std::max(int(std::sqrt(float(count) / 2)), 1);
    for (int axis : {0, 1}) {
        m_Mins[axis] = box.mins[m_Axes[axis]];
        m_CellSize[axis] = size[m_Axes[axis]] / float(m_nWidth);
    }

    m_CellStarts.resize(size_t(m_nWidth) * m_nWidth + 1);
    context.VisitSamples(box, face, [&](const Vector& position, int) { ++m_CellStarts[CellOf(position)]; });
    std::exclusive_scan(m_CellStarts.begin(), m_CellStarts.end(), m_CellStarts.begin(), 0);
    CUtlVector<int> next = m_CellStarts;
    m_Samples.resize(size_t(count));
    context.VisitSamples(box, face, [&](const Vector& position, int index) {
        m_Samples[next[CellOf(position)]++] = {position, index};
    });
}

void SampleFinder::Consider(const Vector& point, const Sample& sample, Candidates& nearest) {
    const float distanceSqr = (point - sample.position).LengthSqr();
    if (!(distanceSqr < nearest.back().distanceSqr)) return;
    // Patches share the points between them.
    for (const Candidate& c : nearest)
        if (c.sample && (c.sample->position - sample.position).LengthSqr() < kSamePointSqr) return;
    auto place = std::ranges::find_if(nearest, [&](const Candidate& c) { return c.distanceSqr > distanceSqr; });
    std::move_backward(place, nearest.end() - 1, nearest.end());
    *place = {distanceSqr, &sample};
}

std::optional<Blend> SampleFinder::BlendAround(const Vector& point, const Candidates& nearest) {
    if (!nearest[0].sample) return {};
    if (nearest[0].distanceSqr < kSamePointSqr) return Blend{{nearest[0].sample->index, 0, 0}, {1, 0, 0}};

    static constexpr int kTriangles[][3] = {{0, 1, 2}, {0, 1, 3}, {0, 2, 3}, {0, 1, 4}, {0, 2, 4}, {0, 3, 4}};
    for (const auto& corners : kTriangles) {
        const Sample *a = nearest[corners[0]].sample, *b = nearest[corners[1]].sample, *c = nearest[corners[2]].sample;
        float u, v, w;
        if (!b || !c || !BarycentricCoordinates(a->position, b->position, c->position, point, u, v, w)) continue;
        const float sum = u + v + w;
        return Blend{{a->index, b->index, c->index}, {u / sum, v / sum, w / sum}};
    }
    return {};
}

std::optional<Blend> SampleFinder::FindAround(const Vector& point) const {
    return BlendAround(point, FindCandidates(point));
}

Blend SampleFinder::FindNearest(const Vector& point) const {
    const Candidates nearest = FindCandidates(point);
    if (!nearest[0].sample) return {};
    if (const std::optional<Blend> around = BlendAround(point, nearest)) return *around;
    const int first = nearest[0].sample->index;
    if (!nearest[1].sample) return {{first, 0, 0}, {1, 0, 0}};
    const float toFirst = std::sqrt(nearest[0].distanceSqr), toSecond = std::sqrt(nearest[1].distanceSqr);
    const float sum = toFirst + toSecond;
    return {{first, nearest[1].sample->index, 0}, {toSecond / sum, toFirst / sum, 0}};
}

SampleFinder::Candidates SampleFinder::FindCandidates(const Vector& point) const {
    // Around the point's cell, in squares that grow until nothing there can be nearer than what was found.
    Candidates nearest;
    const int row = CellAlong(0, point), column = CellAlong(1, point);
    const float cellSize = std::min(m_CellSize[0], m_CellSize[1]);
    for (int reach = 0; reach < m_nWidth; ++reach) {
        const float distance = float(reach - 1) * cellSize; // at least, from the point to the square
        if (distance > 0 && distance * distance > nearest.back().distanceSqr) break;
        for (int i = std::max(row - reach, 0); i <= std::min(row + reach, m_nWidth - 1); ++i) {
            const bool isWholeRow = std::abs(i - row) == reach;
            for (int j = column - reach; j <= column + reach; j += isWholeRow ? 1 : 2 * reach) {
                if (j < 0 || j >= m_nWidth) continue;
                const int cell = i * m_nWidth + j;
                for (int k = m_CellStarts[cell]; k < m_CellStarts[cell + 1]; ++k)
                    Consider(point, m_Samples[k], nearest);
            }
        }
    }
    return nearest;
}

// Neighbours have values of their own on the border that they share. So a face takes what lies in the face that it was,
// or was a part of, and only beyond that what others have.
class FaceSampler {
public:
    FaceSampler(const CSubdivisionRemapContext& context, FaceHandle_t face, std::span<const Vector> corners)
        : m_Context(context), m_Box(GetBounds(corners)) {
        const CUtlVector<FaceHandle_t> faces = context.GetFaces(m_Box);
        if (faces.HasElement(face)) {
            m_Own.emplace(context, m_Box, face);
            return;
        }
        const Vector middle = std::reduce(corners.begin(), corners.end(), Vector()) / float(corners.size());
        for (size_t i = 0; i < faces.size(); ++i) {
            if (std::find(faces.begin(), faces.begin() + i, faces[i]) != faces.begin() + i) continue;
            m_Own.emplace(context, m_Box, faces[i]);
            if (m_Own->FindAround(middle)) return;
        }
        m_Own.reset();
    }

    Blend Locate(const Vector& point) {
        if (m_Own)
            if (const std::optional<Blend> own = m_Own->FindAround(point)) return *own;
        if (!m_All) m_All.emplace(m_Context, m_Box);
        return m_All->FindNearest(point);
    }

private:
    const CSubdivisionRemapContext& m_Context;
    const Box m_Box;
    std::optional<SampleFinder> m_Own, m_All;
};

} // namespace

// --- Before the change ---

std::shared_ptr<CSubdivisionRemapContext> CreateSubdivisionRemapContext(const CPolygonMesh& mesh) {
    auto context = std::make_shared<CSubdivisionRemapContext>();
    for (PolygonMeshStreamId_t id : mesh.m_FaceVertexData.GetSubdivisionLayout().GetUsedStreamIds())
        context->streams.push_back({id, CPolygonMeshValueStore(GetMeshValueType(MeshValueKind(id.kind)))});
    return context;
}

void CaptureSubdivisionFace(const CPolygonMesh& mesh, FaceHandle_t face, CSubdivisionRemapContext& context) {
    const int level = mesh.GetFaceSubdivisionLevel(face);
    if (level == 0) return;
    for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
        const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
        if (!patch || GetSubdivisionLevel(mesh, corner) != level) continue;
        const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(corner);
        context.corners[vertex] = mesh.GetPosition(vertex);
        const int first = context.AddPatch(face, GetSubdivisionPatchGrid(*patch, level));
        for (CSubdivisionRemapContext::Stream& stream : context.streams)
            VisitMeshValueKind(stream.id.kind, [&]<class T>() {
                const std::span<const T> values =
                    mesh.m_FaceVertexData.GetPatch<T>(stream.id, mesh.GetFaceVertexDataIndex(corner));
                const std::span<T> samples = stream.samples.GetValues<T>().subspan(size_t(first), values.size());
                std::ranges::copy(values, samples.begin());
                if constexpr (std::is_same_v<T, Vector>)
                    if (stream.id == GetDisplacementStream(mesh))
                        for (Vector& offset : samples) offset = patch->frame.RotateVector(offset);
            });
    }
}

// --- After it ---

// When the mesh is where it was, the surface is too, even if the new patch lies above or below the old ones. Otherwise
// the surface moves along.
static void RemapPatch(CPolygonMesh& mesh, HalfEdgeHandle_t corner, const CSubdivisionRemapContext& context,
                       FaceSampler& sampler, bool isInPlace) {
    const std::optional<SubdivisionPatch_t> patch = GetSubdivisionPatch(mesh, corner);
    if (!patch) return;
    const SubdivisionGrid<Vector> grid = GetSubdivisionPatchGrid(*patch, GetSubdivisionLevel(mesh, corner));
    SubdivisionGrid<Blend> blends(grid.Count());
    std::ranges::transform(grid, blends.begin(), [&](const Vector& point) { return sampler.Locate(point); });
    for (const CSubdivisionRemapContext::Stream& stream : context.streams) {
        SubdivisionStreamWriter writer(mesh, stream.id);
        if (!writer.isOpen) continue;
        VisitMeshValueKind(stream.id.kind, [&]<class T>() {
            const std::span<const T> samples = stream.samples.GetValues<T>();
            const std::span<T> values = writer.data.GetOrCreatePatch<T>(stream.id, mesh.GetFaceVertexDataIndex(corner));
            for (int i = 0; i < blends.Count(); ++i) {
                const auto& [s, w] = blends[i];
                if (w[0] == 0 && w[1] == 0 && w[2] == 0) continue; // nothing was near: what is there stays
                if constexpr (std::is_same_v<T, int>)
                    values[i] = samples[s[0]];
                else
                    values[i] = samples[s[0]] * w[0] + samples[s[1]] * w[1] + samples[s[2]] * w[2];
                if constexpr (std::is_same_v<T, Vector>)
                    if (stream.id == GetDisplacementStream(mesh)) {
                        Vector offset = values[i];
                        if (isInPlace) {
                            const Vector normal = patch->frame.Column(2);
                            Vector above = -grid[i];
                            for (int k = 0; k < 3; ++k) above += context.GetPosition(s[k]) * w[k];
                            offset += normal * DotProduct(normal, above);
                        }
                        values[i] = patch->frame.InverseRotateVector(offset);
                    }
            }
        });
    }
}

void RemapSubdivisionFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, CSubdivisionRemapContext& context) {
    const double start = Plat_FloatTime();
    context.Finalize();
    const bool isInPlace = std::ranges::all_of(context.corners, [&mesh](const auto& corner) {
        return !mesh.IsValid(corner.first) || mesh.GetPosition(corner.first) == corner.second;
    });
    for (FaceHandle_t face : faces) {
        const int level = mesh.GetFaceSubdivisionLevel(face);
        const CUtlVector<Vector> positions = GetFaceVertexPositions(mesh, face);
        if (level == 0 || positions.IsEmpty()) continue;
        FaceSampler sampler(context, face, positions);
        for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
            mesh.m_FaceVertexData.SetSubdivisionLevel(mesh.GetFaceVertexDataIndex(corner), level);
            RemapPatch(mesh, corner, context, sampler, isInPlace);
        }
    }
    if (faces.empty()) return;
    const auto microseconds = (unsigned long long)((Plat_FloatTime() - start) * 1000000);
    Msg("%lluus(%llums) to remap %i faces\n", microseconds, microseconds / 1000, int(faces.size()));
}
