#include "kdtree.h"

#include "mathlib/lanes.h"
#include "morv0/threads.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

namespace {

constexpr int BRANCH = 3500; // triangles; a thread builds such a branch on its own
constexpr int SAMPLE = 1000; // triangles of a node that are looked at to find its best split
constexpr int ATTEMPTS = 10; // triangles of a node whose ends are tried as splits, along each axis

// What it costs a ray to pass a node, and to meet a triangle.
constexpr float NODE_COST = 75, TRIANGLE_COST = 167;

struct Box {
    Vector mins{FLT_MAX, FLT_MAX, FLT_MAX}, maxs{-FLT_MAX, -FLT_MAX, -FLT_MAX};

    void Add(const Vector& p) { mins = VectorMin(mins, p), maxs = VectorMax(maxs, p); }
    Box Below(int axis, float split) const {
        Box box = *this;
        box.maxs[axis] = split;
        return box;
    }
    Box Above(int axis, float split) const {
        Box box = *this;
        box.mins[axis] = split;
        return box;
    }
    float HalfArea() const {
        Vector size = maxs - mins;
        return size.x * size.y + size.y * size.z + size.z * size.x;
    }
};

struct Split {
    int axis;
    float value;
};

// Where triangles begin and end along one axis, laid out so that a split is tried in one quick pass.
class Extents {
public:
    void Measure(std::span<const int> triangles, int step, std::span<const Box> boxes, int axis) {
        m_nCount = 0;
        m_Lowest = FLT_MAX;
        m_Lows.assign(triangles.size() / step / 4 + 1, Splat<Float4>(NAN));
        m_Highs.assign(m_Lows.size(), Splat<Float4>(NAN));
        for (size_t i = 0; i < triangles.size(); i += step, ++m_nCount) {
            const Box& box = boxes[triangles[i]];
            m_Lows[m_nCount / 4][m_nCount % 4] = box.mins[axis];
            m_Highs[m_nCount / 4][m_nCount % 4] = box.maxs[axis];
            m_Lowest = std::min(m_Lowest, box.mins[axis]);
        }
    }
    int Count() const { return m_nCount; }
    float Lowest() const { return m_Lowest; }
    float Low(int i) const { return m_Lows[i / 4][i % 4]; }
    float High(int i) const { return m_Highs[i / 4][i % 4]; }

    // Triangles on one side alone. Flat ones within the plane are above.
    void CountSides(float split, int& below, int& above) const {
        decltype(Float4{} < Float4{}) belows{}, aboves{}; // a comparison gives -1 where it holds
        for (size_t i = 0; i < m_Lows.size(); ++i) {
            auto isAbove = m_Lows[i] >= split;
            aboves -= isAbove;
            belows -= (m_Highs[i] <= split) & ~isAbove;
        }
        below = belows[0] + belows[1] + belows[2] + belows[3];
        above = aboves[0] + aboves[1] + aboves[2] + aboves[3];
    }

private:
    int m_nCount = 0;
    float m_Lowest = 0;
    std::vector<Float4> m_Lows, m_Highs;
};

struct OpenNode {
    int node;
    std::vector<int> triangles;
    Box box;
    int depth;
};

class Builder {
public:
    Builder(std::span<const Box> boxes, int leafSize) : m_Boxes(boxes), m_nLeafSize(leafSize) {}

    // Makes a node and all below it. With `later`, leaves the smaller branches to others.
    void Refine(OpenNode node, std::vector<OpenNode>* later = nullptr);
    // Puts a tree that someone else has made in the place of a node.
    void Graft(int node, const RayTracingKDTree& branch);

    RayTracingKDTree tree{std::vector<RayTracingKDNode_t>(1), {}, {}, {}, 0};

private:
    std::optional<Split> FindSplit(std::span<const int> triangles, const Box& box);

    std::span<const Box> m_Boxes;
    int m_nLeafSize;
    Extents m_Extents;
};

// Nothing when a ray loses less by meeting all the triangles.
std::optional<Split> Builder::FindSplit(std::span<const int> triangles, const Box& box) {
    int step = int(triangles.size()) / SAMPLE + 1;
    std::optional<Split> best;
    float bestCost = FLT_MAX, costOfArea = TRIANGLE_COST / box.HalfArea();
    for (int axis = 0; axis < 3; ++axis) {
        m_Extents.Measure(triangles, step, m_Boxes, axis);
        int count = m_Extents.Count();
        bestCost = std::min(bestCost, TRIANGLE_COST * float(count));
        auto attempt = [&](float split) {
            if (!(split >= box.mins[axis] && split <= box.maxs[axis])) return;
            int below, above;
            m_Extents.CountSides(split, below, above);
            if (above == count) split = std::nextafter(m_Extents.Lowest(), -FLT_MAX); // cuts off all the empty space
            float cost = NODE_COST + TRIANGLE_COST * float(count - below - above) +
                         costOfArea * (box.Below(axis, split).HalfArea() * float(below) +
                                       box.Above(axis, split).HalfArea() * float(above));
            if (cost < bestCost) best = {axis, split}, bestCost = cost;
        };
        attempt((box.mins[axis] + box.maxs[axis]) * 0.5f);
        for (int i = 0; i < count; i += count / ATTEMPTS + 1) attempt(m_Extents.Low(i)), attempt(m_Extents.High(i));
    }
    return best;
}

void Builder::Refine(OpenNode open, std::vector<OpenNode>* later) {
    int count = int(open.triangles.size());
    if (later && count <= BRANCH) {
        later->push_back(std::move(open));
        return;
    }
    std::optional<Split> split;
    if (count > m_nLeafSize && open.depth < RayTracingKDTree::MAX_DEPTH) split = FindSplit(open.triangles, open.box);
    if (!split) {
        tree.nodes[open.node] = {RayTracingKDNode_t::LEAF, uint32_t(tree.triangles.size()), {.count = count}};
        tree.triangles.insert(tree.triangles.end(), open.triangles.begin(), open.triangles.end());
        return;
    }

    int first = int(tree.nodes.size());
    auto [axis, value] = *split;
    OpenNode below{first, {}, open.box.Below(axis, value), open.depth + 1};
    OpenNode above{first + 1, {}, open.box.Above(axis, value), open.depth + 1};
    for (int triangle : open.triangles) {
        bool isAbove = m_Boxes[triangle].mins[axis] >= value;
        if (!isAbove) below.triangles.push_back(triangle);
        if (isAbove || m_Boxes[triangle].maxs[axis] > value) above.triangles.push_back(triangle);
    }
    open.triangles = {};
    tree.nodes[open.node] = {uint32_t(axis), uint32_t(first), {.split = value}};
    tree.nodes.resize(first + 2);
    Refine(std::move(below), later);
    Refine(std::move(above), later);
}

void Builder::Graft(int node, const RayTracingKDTree& branch) {
    size_t nodes = tree.nodes.size() - 1, triangles = tree.triangles.size(); // the branch's root takes the given place
    auto moved = [&](RayTracingKDNode_t n) {
        n.first += uint32_t(n.axis == RayTracingKDNode_t::LEAF ? triangles : nodes);
        return n;
    };
    tree.nodes[node] = moved(branch.nodes[0]);
    for (size_t i = 1; i < branch.nodes.size(); ++i) tree.nodes.push_back(moved(branch.nodes[i]));
    tree.triangles.insert(tree.triangles.end(), branch.triangles.begin(), branch.triangles.end());
}

} // namespace

RayTracingKDTree BuildKDTree(std::span<const Vector> corners, int leafSize) {
    std::vector<Box> boxes(corners.size() / 3);
    Box all;
    OpenNode root{0, std::vector<int>(boxes.size()), {}, 0};
    for (size_t i = 0; i < boxes.size(); ++i) {
        for (int corner = 0; corner < 3; ++corner) boxes[i].Add(corners[3 * i + corner]);
        all.Add(boxes[i].mins), all.Add(boxes[i].maxs);
        root.triangles[i] = int(i);
    }
    root.box = all;

    // First the top of the tree, then its branches side by side.
    Builder top(boxes, leafSize);
    std::vector<OpenNode> branches;
    top.Refine(std::move(root), &branches);
    std::vector<RayTracingKDTree> grown(branches.size());
    ParallelFor(int(branches.size()), [&](int i) {
        Builder builder(boxes, leafSize);
        OpenNode branch = branches[i];
        branch.node = 0;
        builder.Refine(std::move(branch));
        grown[i] = std::move(builder.tree);
    });
    for (size_t i = 0; i < branches.size(); ++i) top.Graft(branches[i].node, grown[i]);
    top.tree.mins = all.mins, top.tree.maxs = all.maxs;
    Vector farthest = VectorMax(all.maxs, -all.mins);
    top.tree.rounding = 4 * FLT_EPSILON * std::max({farthest.x, farthest.y, farthest.z});
    return std::move(top.tree);
}
