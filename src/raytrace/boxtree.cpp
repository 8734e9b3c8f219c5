/*
 * Builds a tree of boxes over triangles for rays to search, with up to eight children per node.
 * BuildBoxTree wraps each triangle in a box, and Builder::AddNode makes nodes from the root down,
 * calling Split until a node has its children. Split only reorders one shared array, so a group is
 * a span of it, and a leaf is an offset and a count. That is why the records are copied out last,
 * in the order the splits have left.
 */
#include "boxtree.h"

#include "mathlib/lanes.h"
#include "morv0/threads.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

namespace {

using Node = RayTracingBoxNode_t;

constexpr int BRANCH = 4096;      // triangles; larger nodes have their children built side by side
constexpr int BINS = 16;          // places along each axis where a split is tried
constexpr int DEEPEST_SPLIT = 16; // below this, halves keep the tree from growing deeper than it may

struct Box {
    Float4 mins = Splat<Float4>(FLT_MAX), maxs = Splat<Float4>(-FLT_MAX); // the last lanes mean nothing

    void Add(const Float4& low, const Float4& high) { mins = _mm_min_ps(mins, low), maxs = _mm_max_ps(maxs, high); }
    void Add(const Box& box) { Add(box.mins, box.maxs); }
    Float4 Size() const { return maxs - mins; }
    float HalfArea() const {
        const Float4 size = Size();
        return size[0] * size[1] + size[1] * size[2] + size[2] * size[0];
    }
};

struct Triangle {
    Box box;
    int index;

    float Center(int axis) const { return box.mins[axis] * 0.5f + box.maxs[axis] * 0.5f; }
};

// What is known of some triangles together.
struct Bounds {
    Box box, centers;
    int count = 0;

    void Add(const Triangle& triangle) {
        const Float4 center = triangle.box.mins * 0.5f + triangle.box.maxs * 0.5f;
        box.Add(triangle.box), centers.Add(center, center), ++count;
    }
    void Add(const Bounds& other) { box.Add(other.box), centers.Add(other.centers), count += other.count; }
    // What rays lose there grows with the area and the number of triangles.
    float Cost() const { return count > 0 ? box.HalfArea() * float(count) : FLT_MAX; }
};

struct Part {
    std::span<Triangle> triangles;
    Bounds bounds;
};

Part MakePart(std::span<Triangle> triangles) {
    Part part{triangles, {}};
    for (const Triangle& triangle : triangles) part.bounds.Add(triangle);
    return part;
}

// Sorts the triangles into two groups.
std::pair<Part, Part> Split(const Part& part, int depth) {
    const Float4 size = part.bounds.centers.Size();
    const int axis = size[0] > size[1] && size[0] > size[2] ? 0 : size[1] > size[2] ? 1 : 2; // others are rarely better
    const float first = part.bounds.centers.mins[axis], scale = float(BINS) / size[axis];
    // With centers from 0 to 32, scale is 0.5: a center at 9 gives 4.5 and bin 4, and one at 32
    // gives 16, held to bin 15. A place that is not a number goes to bin 0.
    const auto binOf = [&](const Triangle& triangle) {
        const float place = (triangle.Center(axis) - first) * scale;
        return place > 0 ? int(std::min(place, float(BINS - 1))) : 0;
    };
    const std::span<Triangle> triangles = part.triangles;
    if (size[axis] > 0 && depth < DEEPEST_SPLIT) {
        std::array<Bounds, BINS> bins;
        for (const Triangle& triangle : triangles) bins[binOf(triangle)].Add(triangle);
        std::array<Bounds, BINS> above;
        // above[i] gathers bins i to 15, from the top down, so each cut is priced without another
        // pass over the triangles.
        for (int i = BINS - 1; i > 0; --i) {
            above[i] = bins[i];
            if (i + 1 < BINS) above[i].Add(above[i + 1]);
        }
        int best = -1;
        float bestCost = FLT_MAX;
        Bounds below, bestBelow;
        // Tries a cut after bin i. An empty side costs FLT_MAX, so such a cut never beats bestCost
        // and both groups get triangles.
        for (int i = 0; i + 1 < BINS; ++i) {
            below.Add(bins[i]);
            const float cost = below.Cost() + above[i + 1].Cost();
            if (cost < bestCost) bestCost = cost, best = i, bestBelow = below;
        }
        if (best >= 0) {
            // Must use the same binOf as the counting did, since bestBelow.count says where the
            // second group starts.
            std::ranges::partition(triangles, [&](const Triangle& triangle) { return binOf(triangle) <= best; });
            return {{triangles.first(size_t(bestBelow.count)), bestBelow},
                    {triangles.subspan(size_t(bestBelow.count)), above[best + 1]}};
        }
    }
    // Comes here too when the centers coincide, where bins can't part them. nth_element puts lower
    // centers first without a full sort, and five triangles become two and three.
    const size_t half = triangles.size() / 2;
    std::ranges::nth_element(triangles, triangles.begin() + long(half), {}, [axis](const Triangle& triangle) {
        return triangle.Center(axis);
    });
    return {MakePart(triangles.first(half)), MakePart(triangles.subspan(half))};
}

class Builder {
public:
    Builder(const Triangle* first, int leafSize, float padding)
        : m_pFirst(first), m_nLeafSize(leafSize), m_flPadding(padding) {}

    // Appends a node and all below it, and returns its place.
    int AddNode(std::vector<Node>& nodes, const Part& part, int depth) const;

private:
    // Leaves are numbered by their distance from here, so the array must not move while nodes are
    // made.
    const Triangle* const m_pFirst; // of all
    const int m_nLeafSize;
    const float m_flPadding;
};

int Builder::AddNode(std::vector<Node>& nodes, const Part& part, int depth) const {
    // Splits the child that most rays meet, until there are eight. Deep down the largest one, which ends the tree soon.
    const auto weightOf = [&](const Part& child) {
        // Halving the largest of 4096 triangles seven times gives eight children of 512.
        return depth < DEEPEST_SPLIT ? child.bounds.box.HalfArea() : float(child.triangles.size());
    };
    // Starts with the whole part as the only child. A root that already fits in a leaf gets just
    // that one; a larger part is split at least once, so each level has less to do.
    std::array<Part, Node::CHILDREN> children{part};
    int count = 1;
    for (; count < Node::CHILDREN; ++count) {
        Part* widest = nullptr;
        for (Part& child : std::span(children).first(count))
            if (int(child.triangles.size()) > m_nLeafSize && (!widest || weightOf(child) > weightOf(*widest)))
                widest = &child;
        if (!widest) break;
        std::tie(*widest, children[count]) = Split(*widest, depth);
    }

    // Kept as a place, because the reference below dies once a deeper call grows the vector.
    const int index = int(nodes.size());
    Node& node = nodes.emplace_back();
    for (int i = 0; i < Node::CHILDREN; ++i) {
        const bool isThere = i < count, isLeaf = isThere && int(children[i].triangles.size()) <= m_nLeafSize;
        node.first[i] = isLeaf ? int(children[i].triangles.data() - m_pFirst) : 0;
        node.count[i] = isLeaf ? int(children[i].triangles.size()) : isThere ? Node::NODE : Node::NOTHING;
        for (int axis = 0; axis < 3; ++axis) {
            node.sides[0][axis][i] = isThere ? children[i].bounds.box.mins[axis] - m_flPadding : INFINITY;
            node.sides[1][axis][i] = isThere ? children[i].bounds.box.maxs[axis] + m_flPadding : -INFINITY;
        }
    }

    const auto isNode = [&](int i) { return int(children[i].triangles.size()) > m_nLeafSize; };
    if (part.triangles.size() <= BRANCH) {
        for (int i = 0; i < count; ++i) {
            if (!isNode(i)) continue;
            const int child = AddNode(nodes, children[i], depth + 1);
            nodes[index].first[i] = child;
        }
        return index;
    }
    // Each branch gets its own vector and reorders its own stretch of the triangles, so no two
    // threads write to the same place.
    std::array<std::vector<Node>, Node::CHILDREN> branches;
    ParallelFor(count, [&](int i) {
        if (isNode(i)) AddNode(branches[i], children[i], depth + 1);
    });
    for (int i = 0; i < count; ++i) {
        if (!isNode(i)) continue;
        // The branch's root lands at the end of nodes, and its inner links, counted from 0, move
        // by as much: with 10 nodes here, a link to 3 becomes 13. Leaves keep theirs, as they
        // count triangles.
        const int moved = nodes[index].first[i] = int(nodes.size());
        for (Node& inner : branches[i]) {
            for (int child = 0; child < Node::CHILDREN; ++child)
                if (inner.count[child] == Node::NODE) inner.first[child] += moved;
            nodes.push_back(inner);
        }
    }
    return index;
}

} // namespace

RayTracingBoxTree BuildBoxTree(std::span<const RayTracingTriangle_t> records, std::span<const Vector> corners,
                               int leafSize) {
    std::vector<Triangle> triangles(records.size());
    for (size_t i = 0; i < triangles.size(); ++i) {
        triangles[i].index = int(i);
        for (const Vector& p : corners.subspan(3 * i, 3)) {
            const Float4 corner{p.x, p.y, p.z, 0};
            triangles[i].box.Add(corner, corner);
        }
    }
    const Part all = MakePart(triangles);
    const Box& box = all.bounds.box;
    RayTracingBoxTree tree;
    tree.mins = {box.mins[0], box.mins[1], box.mins[2]}, tree.maxs = {box.maxs[0], box.maxs[1], box.maxs[2]};
    // The largest distance from zero on each axis: a box from -300 to 100 gives 300, and if no
    // axis has more, the padding is about 0.00014.
    const Vector farthest = VectorMax(tree.maxs, -tree.mins);
    tree.rounding = 4 * FLT_EPSILON * std::max({farthest.x, farthest.y, farthest.z});
    Builder(triangles.data(), leafSize, tree.rounding).AddNode(tree.nodes, all, 0);
    tree.triangles.reserve(triangles.size());
    for (const Triangle& triangle : triangles)
        tree.triangles.emplace_back(records[size_t(triangle.index)]).id = triangle.index;
    return tree;
}
