/*
 * Builds a graph of what one asset uses, and works out what it costs. Load takes the nodes in the
 * order in which they were added and gives each to the gatherer of its kind; new nodes go behind
 * those that still wait. ComputeTotals then sorts them with users before what they use. Instances
 * are passed down that order and texture totals up it, while geometry goes down to materials and
 * textures first, then up to the rest. Children and parents hold each link once, but uses has an
 * entry for each placement.
 */
#include "shiftwell/statistics/stats.h"

#include "common/resourcename.h"
#include "iface/assetsystem.h"
#include "mathlib/vector.h"
#include "morv0/text.h"
#include "polygonmesh/facepolygon.h"
#include "shiftwell/statistics/statsgather.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <unordered_set>

namespace {

std::optional<StatsKind> FindKind(const IAsset& asset) {
    const AssetType_t* type = asset.GetAssetType();
    // No type, or a type without resourceType, makes an asset Other. A resourceType outside the
    // table below gives nothing, and the asset gets no node.
    if (!type || !type->resourceType) return StatsKind::Other;
    if (type->isMap) return StatsKind::Map;
    static constexpr std::pair<uint64_t, StatsKind> kKinds[] = {{ResourceType("kmat"), StatsKind::Material},
                                                                {ResourceType("kmdl"), StatsKind::Model},
                                                                {ResourceType("kpcf"), StatsKind::Particles},
                                                                {ResourceType("ktex"), StatsKind::Texture}};
    const auto* found = std::ranges::find(kKinds, type->resourceType, &std::pair<uint64_t, StatsKind>::first);
    return found == std::end(kKinds) ? std::nullopt : std::optional(found->second);
}

void Show(CStats_Base& stats) {
    if (!std::exchange(stats.isHidden, false)) return;
    for (CStats_Base* child : stats.children) Show(*child);
}

void Link(CStats_Base& parent, CStats_Base& child) {
    // A texture has thousands of users, or a map thousands of children: the shorter list is searched.
    const auto contains = [](const std::vector<CStats_Base*>& list, const CStats_Base& stats) {
        return std::ranges::find(list, &stats) != list.end();
    };
    // Both lists grow together below, so either has the answer. With 3000 children and 2 parents,
    // the 2 are searched.
    if (parent.children.size() < child.parents.size() ? contains(parent.children, child)
                                                      : contains(child.parents, parent))
        return;
    parent.children.push_back(&child);
    child.parents.push_back(&parent);
}

} // namespace

// --- A node ---------------------------------------------------------------------------------------------

CUtlString CStats_Base::GetShortName() const {
    return sourceNodeName.empty() ? CUtlString(K_UnqualifiedFileName(name)) : sourceNodeName;
}

int64_t CStats_Base::GetTexelDensity() const {
    if (texels == 0) return 0;
    const double density = double(texels) * tiling;
    // With 1048576 texels and a tiling of 0.0005, this gives 524. A density of 0.4 is 0 for a mesh
    // but 1 for the rest, so FormatStatsSummary still shows it there.
    return int64_t(kind == StatsKind::Mesh ? density : std::max(density, 1.0));
}

void CStats_Base::AddPolygon(const CMeshFacePolygon& polygon) {
    const auto& positions = polygon.GetPositions();
    const auto& texCoords = polygon.GetTexCoords();
    const auto& corners = polygon.GetTriangles();
    for (int i = 0; i + 2 < corners.Count(); i += 3) {
        const int a = corners[i], b = corners[i + 1], c = corners[i + 2];
        ++triangles;
        // Half the cross product is the triangle: two sides of 100 at a right angle add 10000 / 2
        // * 0.01 = 50.
        area += CrossProduct(positions[b] - positions[a], positions[c] - positions[a]).Length() / 2 * 0.01;
        if (texCoords.empty()) continue;
        const Vector2D u = texCoords[b] - texCoords[a], v = texCoords[c] - texCoords[a];
        texcoordArea += std::abs(double(u.x) * v.y - double(u.y) * v.x) / 2;
    }
    // An area of 50 and a texcoordArea of 0.5 give 1 / 50 = 0.02. The lower limits keep geometry
    // without texcoords above 0, and that without area from dividing by 0.
    tiling = std::max(texcoordArea, 1.0) / std::max(area, 0.01);
}

// --- Reading --------------------------------------------------------------------------------------------

CStatsTree::CStatsTree(IAsset* asset) {
    if (const auto kind = asset ? FindKind(*asset) : std::nullopt) AddNode(*kind, asset->GetName(), asset, false);
}

CStats_Base& CStatsTree::AddNode(StatsKind kind, const CUtlString& name, IAsset* asset, bool isHidden) {
    // Each node has its own allocation, so references to nodes survive the growth of m_Nodes. Load
    // needs that, as it holds one while gatherers add more.
    CStats_Base& stats = *m_Nodes.emplace_back(std::make_unique<CStats_Base>(kind, name, asset));
    stats.isHidden = isHidden;
    if (asset) m_NodeOfAsset[asset] = &stats;
    return stats;
}

CStats_Base* CStatsTree::AddChild(CStats_Base& parent, IAsset* asset, bool isHidden) {
    if (!asset) return nullptr;
    CStats_Base* child = nullptr;
    if (const auto found = m_NodeOfAsset.find(asset); found != m_NodeOfAsset.end()) {
        child = found->second;
        // One shown use is enough to show the node and what lies below it. A hidden use leaves a
        // shown node as it is.
        if (!isHidden) Show(*child);
    } else if (const auto kind = FindKind(*asset)) {
        child = &AddNode(*kind, asset->GetName(), asset, isHidden);
    } else {
        return nullptr;
    }
    Link(parent, *child);
    return child;
}

CStats_Base* CStatsTree::AddUse(CStats_Base& parent, IAsset* asset, bool isHidden, StatsUseKind kind,
                                const CUtlString& nodeId) {
    CStats_Base* child = AddChild(parent, asset, isHidden);
    if (child) parent.uses.push_back({child, kind, nodeId});
    return child;
}

CStats_Base& CStatsTree::AddMesh(CStats_Base& parent, const CUtlString& name, bool isHidden, StatsUseKind kind,
                                 const CUtlString& nodeId) {
    CStats_Base& mesh = AddNode(StatsKind::Mesh, name, nullptr, isHidden);
    Link(parent, mesh);
    parent.uses.push_back({&mesh, kind, nodeId});
    return mesh;
}

bool CStatsTree::Load(double seconds) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::duration<double>(seconds);
    // In the order of StatsKind; the null is for Mesh.
    static constexpr void (*kGather[])(CStatsTree&, CStats_Base&) = {
        GatherTexture, GatherMaterial, GatherModel, nullptr, GatherMap, GatherReferences, GatherReferences};
    while (m_nGathered < m_Nodes.size()) {
        CStats_Base& stats = *m_Nodes[m_nGathered++];
        const auto gather = kGather[int(stats.kind)];
        if (!gather) continue; // whoever found the geometry has measured it
        gather(*this, stats);
        // Checked after reading, so even 0 seconds get one asset further, and a slow asset can
        // overrun the time.
        if (Clock::now() > end) break;
    }
    return m_nGathered == m_Nodes.size();
}

// --- Totals ---------------------------------------------------------------------------------------------

namespace {

// Users come before what they use. Where assets use each other in circles, the way back doesn't count.
class UseOrder {
public:
    // Walks depth first, without recursion, and numbers the nodes as they are finished; 0 marks
    // those still on the path. If A uses B, and B uses C and A, then C gets 1, B 2, A 3, and the
    // order is A, B, C.
    explicit UseOrder(CStats_Base& root) {
        std::vector<std::pair<CStats_Base*, size_t>> path{{&root, 0}};
        m_Places[&root] = 0;
        while (!path.empty()) {
            auto& [stats, next] = path.back();
            if (next < stats->children.size()) {
                // next has to move on before emplace_back, which may invalidate the references
                // into path. For the same reason, pop_back comes last below.
                CStats_Base* child = stats->children[next++];
                if (m_Places.try_emplace(child, 0).second) path.emplace_back(child, 0);
            } else {
                m_Nodes.push_back(stats);
                m_Places[stats] = int(m_Nodes.size());
                path.pop_back();
            }
        }
        std::ranges::reverse(m_Nodes);
    }
    const std::vector<CStats_Base*>& GetNodes() const { return m_Nodes; }
    bool IsWayBack(const CStats_Base* user, const CStats_Base* used) const {
        // In that example, B to A is a way back, as 3 >= 2. An asset that uses itself has equal
        // places, hence >=.
        return m_Places.at(used) >= m_Places.at(user);
    }

private:
    std::vector<CStats_Base*> m_Nodes;
    std::unordered_map<const CStats_Base*, int> m_Places; // from the end
};

void CountInstances(const UseOrder& order) {
    std::unordered_map<const CStats_Base*, std::array<int64_t, 4>> arrivals; // by the kind of use
    arrivals[order.GetNodes()[0]][int(StatsUseKind::Inherited)] = 1;
    for (CStats_Base* stats : order.GetNodes()) {
        const std::array<int64_t, 4> own = arrivals[stats];
        std::copy_n(own.begin(), 3, stats->instancesOf);
        stats->instances = own[0] + own[1] + own[2] + own[3];
        // If a map places a model three times as StaticProp, and the model uses a material twice
        // as Inherited, the material gets 6, all of them under StaticProp.
        for (const CStatsUse& use : stats->uses) {
            if (order.IsWayBack(stats, use.target)) continue;
            std::array<int64_t, 4>& there = arrivals[use.target];
            if (use.kind != StatsUseKind::Inherited)
                there[int(use.kind)] += stats->instances;
            else
                for (int kind = 0; kind < 4; ++kind) there[kind] += own[kind];
        }
    }
}

// Materials and textures show the geometry that uses them. Everything else is the sum of its parts.
void SumGeometry(const UseOrder& order) {
    const auto clear = [](CStats_Base& stats) { stats.triangles = 0, stats.area = stats.tiling = 0; };
    const auto add = [](CStats_Base& stats, const CStats_Base& other) {
        stats.triangles += other.triangles;
        if (stats.kind != StatsKind::Map) stats.area += other.area;
        stats.tiling = std::max(stats.tiling, other.tiling);
    };
    std::unordered_set<const CStats_Base*> surfaces; // geometry, and all that covers it
    for (CStats_Base* stats : order.GetNodes()) {
        if (stats->kind == StatsKind::Mesh) {
            surfaces.insert(stats);
            continue;
        }
        clear(*stats);
        for (const CStats_Base* parent : stats->parents)
            if (surfaces.contains(parent)) {
                surfaces.insert(stats);
                add(*stats, *parent);
            }
    }
    // Covered materials and textures are passed over, since their triangles are those of the
    // meshes: a model with meshes of 100 and 50 triangles has 150, even if it also lists their
    // material. Each child counts once, however often it is placed.
    for (CStats_Base* stats : order.GetNodes() | std::views::reverse)
        if (!surfaces.contains(stats))
            for (const CStats_Base* child : stats->children)
                if (!order.IsWayBack(stats, child) && (child->kind == StatsKind::Mesh || !surfaces.contains(child)))
                    add(*stats, *child);
}

void SumTextures(const UseOrder& order) {
    for (CStats_Base* stats : order.GetNodes() | std::views::reverse) {
        if (stats->kind == StatsKind::Texture) continue;
        stats->texels = 0;
        for (const CStats_Base* child : stats->children)
            if (!order.IsWayBack(stats, child)) stats->texels = std::max(stats->texels, child->texels);
        // The children's sums can't be added: a texture of 4 MB that two materials share would
        // count as 8 for their model.
        stats->memory = SumTextureMemory({&stats, 1});
    }
}

} // namespace

void CStatsTree::ComputeTotals() {
    if (!GetRoot()) return;
    const UseOrder order(*GetRoot());
    // May be repeated after more loading: what was measured on meshes and read from textures
    // stays, and the sums start anew.
    CountInstances(order);
    SumGeometry(order);
    SumTextures(order);
}

int64_t SumTextureMemory(std::span<CStats_Base* const> nodes, bool withHidden) {
    std::vector<const CStats_Base*> open(nodes.begin(), nodes.end());
    // Holds the given nodes from the start, so a circle can't add them again. Each must be passed
    // only once.
    std::unordered_set<const CStats_Base*> visited(open.begin(), open.end());
    int64_t sum = 0;
    while (!open.empty()) {
        const CStats_Base* stats = open.back();
        open.pop_back();
        if (stats->kind == StatsKind::Texture && (withHidden || !stats->isHidden)) sum += stats->memory;
        for (const CStats_Base* child : stats->children)
            if (visited.insert(child).second) open.push_back(child);
    }
    return sum;
}

CUtlString FormatStatsSummary(const CStats_Base& stats) {
    std::string text;
    const auto add = [&](bool isWanted, const std::string& part) {
        // The bar depends on what is there already, so a hidden texture begins with its
        // dimensions.
        if (isWanted) text += (text.empty() ? "" : " | ") + part;
    };
    add(!stats.isHidden && stats.memory > 0, K_PrettifyMem(double(stats.memory)));
    add(stats.kind == StatsKind::Texture, stats.dimensions);
    add(!stats.format.empty(), stats.format);
    add(stats.GetTexelDensity() > 0, "TxlDen:" + K_PrettifyNum(stats.GetTexelDensity()));
    add(stats.triangles > 0, "Tris:" + K_PrettifyNum(stats.triangles));
    return text;
}
