/*
 * Copies skinning from source meshes to a target by finding a similar source corner for each
 * target vertex. SkinningSamples first merges the sources into one bone list, one table of weights
 * and a tree of corner positions. TransferSkinning then replaces the target's bone streams and
 * fills them in parallel from Match, which searches the tree by position and settles ties by
 * texture coordinate and normal. The bone numbers written refer to the merged list, so the target
 * takes that list over at the end.
 */
#include "morv0/kdtree.h"
#include "morv0/threads.h"
#include "skinningstreams.h"

#include <cfloat>

namespace {

constexpr int kMaxTransferredSlots = 14;

struct Corner_t {
    Vector normal;
    Vector2D texcoord;
};

// Reads what corners are compared by. What a mesh hasn't got is 0.
class CornerReader {
public:
    explicit CornerReader(const CPolygonMeshData& mesh)
        : m_Mesh(mesh), m_nPositions(mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D)),
          m_nNormals(mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D)),
          m_nTexcoords(mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D)) {}

    Vector GetPosition(VertexHandle_t vertex) const { return m_Mesh.m_Vertices.GetValue<Vector>(m_nPositions, vertex); }
    Corner_t GetCorner(HalfEdgeHandle_t corner) const {
        return {VectorNormalized(m_Mesh.m_FaceVertices.GetValue<Vector>(m_nNormals, corner)),
                m_Mesh.m_FaceVertices.GetValue<Vector2D>(m_nTexcoords, corner)};
    }

private:
    const CPolygonMeshData& m_Mesh;
    const int m_nPositions, m_nNormals, m_nTexcoords;
};

// The corners of one vertex share its weights, so they are stored once and referred to by their
// start.
struct SkinningSample_t {
    Corner_t corner;
    int firstWeight; // of its vertex, in the weights of all sources
};

class SkinningSamples {
public:
    explicit SkinningSamples(std::span<const CPolygonMeshData* const> sources) {
        for (const CPolygonMeshData* source : sources) {
            const int slots = GetBoneWeights(*source).Count();
            // Takes the smallest slot count among the skinned sources, at most
            // kMaxTransferredSlots: 8 and 4 give 4. Sources without weights don't lower it. Slots
            // beyond the count are dropped and their weight isn't made up for.
            if (slots > 0) m_nSlots = std::min(m_nSlots > 0 ? m_nSlots : kMaxTransferredSlots, slots);
        }
        // The slot count must be final by now, as it is the stride of m_Weights. The tree comes
        // last, once the positions are complete.
        for (const CPolygonMeshData* source : sources) Add(*source);
        if (!m_Positions.IsEmpty()) m_Tree.BuildMidpoint(&m_Positions[0].x, m_Positions.Count());
    }

    int GetSlotCount() const { return m_nSlots; } // 0: nothing is skinned
    const CUtlVector<CUtlString>& GetBones() const { return m_Bones; }

    // The weights of the best match for a vertex with these corners; none without corners.
    std::span<const BoneWeight_t> Match(const Vector& position, std::span<const Corner_t> corners) const {
        if (corners.empty() || m_Positions.IsEmpty()) return {};
        float bestDistance = FLT_MAX, bestTexcoord = FLT_MAX, bestNormal = FLT_MAX;
        int best = -1;
        const std::vector<int> candidates = FindNearest(position);
        // All corners of the vertex compete, and the best pair decides for the whole vertex, so
        // its weights come from a single source vertex.
        for (const Corner_t& corner : corners)
            for (int i : candidates) {
                const SkinningSample_t& sample = m_Samples[i];
                const float distance = (m_Positions[i] - position).LengthSqr();
                const float texcoord = (sample.corner.texcoord - corner.texcoord).LengthSqr();
                const float normal = 1 - DotProduct(corner.normal, sample.corner.normal);
                // A later criterion counts only when the earlier ones are exactly equal: of two
                // samples at the same distance, the one with the closer texture coordinate wins
                // whatever its normal. On a full tie the first one found stays.
                if (std::tie(distance, texcoord, normal) < std::tie(bestDistance, bestTexcoord, bestNormal)) {
                    bestDistance = distance, bestTexcoord = texcoord, bestNormal = normal;
                    best = i;
                }
            }
        if (best < 0) return {};
        return std::span(m_Weights).subspan(size_t(m_Samples[best].firstWeight), size_t(m_nSlots));
    }

private:
    void Add(const CPolygonMeshData& source) {
        // Maps this source's bone numbers to the merged list by name. After a source with bones a
        // and b, one with b and c gets 1 and 2. Names are merged even if the source has no
        // weights.
        CUtlVector<int> newBones;
        for (const CUtlString& bone : source.GetStringList()) {
            const int known = m_Bones.Find(bone);
            newBones.push_back(known >= 0 ? known : m_Bones.AddToTail(bone));
        }
        const auto slots = GetBoneWeights(source);
        if (slots.IsEmpty()) return;
        const int firstWeight = m_Weights.Count();
        for (int vertex = 0; vertex < source.m_Vertices.Count(); ++vertex)
            for (int slot = 0; slot < m_nSlots; ++slot) {
                const BoneWeight_t& value = slots[slot][vertex];
                // A number without a name becomes -1 but keeps its weight.
                const bool isBone = newBones.IsValidIndex(value.bone);
                m_Weights.push_back({isBone ? newBones[value.bone] : -1, value.weight});
            }
        const CornerReader reader(source);
        for (HalfEdgeHandle_t corner : source.m_FaceVertices.GetAllHandles()) {
            const VertexHandle_t vertex = source.GetHalfEdgeVertex(corner);
            const Vector position = reader.GetPosition(vertex);
            if (!position.IsValid()) continue;
            m_Positions.push_back(position);
            // With 4 slots and this source's weights starting at 100, vertex 3 has the entries 112
            // to 115.
            m_Samples.push_back(
                {reader.GetCorner(corner), firstWeight + m_nSlots * source.m_Vertices.GetElementDataIndex(vertex)});
        }
    }

    // Samples of which one is the nearest, and all others that are as near.
    std::vector<int> FindNearest(const Vector& position) const {
        auto findWithin = [&](float reach) {
            const Vector size{reach, reach, reach}, mins = position - size, maxs = position + size;
            return m_Tree.FindVertsInBox(&mins.x, &maxs.x);
        };
        // The box grows fourfold until it holds something: 0.01, 0.04, 0.16 and so on. At 0.16 it
        // may find a sample in its corner at a distance of 0.27 and miss one straight ahead at
        // 0.2; the second search, with 0.27 as its reach, finds both. The limit ends the loop when
        // there is nothing to find.
        for (float reach = 0.01f; reach < 1e18f; reach *= 4) {
            const std::vector<int> found = findWithin(reach);
            if (found.empty()) continue;
            // Those in the box's corners are farther away than others may be that lie outside of it.
            float nearest = FLT_MAX;
            for (int i : found) nearest = std::min(nearest, (m_Positions[i] - position).Length());
            return findWithin(nearest * 1.0001f);
        }
        return {};
    }

    int m_nSlots = 0;
    CUtlVector<CUtlString> m_Bones;
    CUtlVector<BoneWeight_t> m_Weights; // of each vertex of each source, m_nSlots of them
    CUtlVector<Vector> m_Positions;
    CUtlVector<SkinningSample_t> m_Samples; // one for each position
    CVertexKDTree m_Tree;
};

} // namespace

void TransferSkinning(CPolygonMeshData& target, std::span<const CPolygonMeshData* const> sources) {
    // Holds copies of the weights and bone names, so the target's streams can be removed
    // afterwards even if it is one of the sources.
    const SkinningSamples samples(sources);
    if (samples.GetSlotCount() == 0) return;
    RemoveBoneStreams(target);
    // Vertices without a match, such as those without corners, keep this default of bone 0 with
    // weight 0.
    for (int slot = 0; slot < samples.GetSlotCount(); ++slot) AddBoneStream(target, slot, {});
    const auto slots = GetBoneWeights(target);

    const CornerReader reader(target);
    // Each call writes the slots of its own vertex i and otherwise reads, so the calls need no
    // lock. The streams must all have been added before `slots` was taken.
    ParallelFor(
        target.m_Vertices.Count(),
        [&](int i) {
            const VertexHandle_t vertex = target.m_Vertices.GetHandleByDataIndex(i);
            CUtlVector<Corner_t> corners;
            for (HalfEdgeHandle_t corner : target.GetOutgoingHalfEdges(vertex))
                corners.push_back(reader.GetCorner(corner));
            const std::span<const BoneWeight_t> weights = samples.Match(reader.GetPosition(vertex), corners);
            for (size_t slot = 0; slot < weights.size(); ++slot) slots[slot][i] = weights[slot];
        },
        "TransferSkinning");
    target.SetStringList(samples.GetBones());
}
