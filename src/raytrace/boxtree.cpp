#include "boxtree.h"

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
    Vector mins{FLT_MAX, FLT_MAX, FLT_MAX}, maxs{-FLT_MAX, -FLT_MAX, -FLT_MAX};

    void Add(const Vector& p) { mins = VectorMin(mins, p), maxs = VectorMax(maxs, p); }
    void Add(const Box& box) { mins = VectorMin(mins, box.mins), maxs = VectorMax(maxs, box.maxs); }
    Vector Center() const { return mins * 0.5f + maxs * 0.5f; }
    float HalfArea() const {
        const Vector size = maxs - mins;
        return size.x * size.y + size.y * size.z + size.z * size.x;
    }
};

struct Part {
    std::span<int> triangles;
    int first; // the place of the first triangle in the tree
    Box box;
};

class Builder {
public:
    Builder(std::span<const Box> boxes, int leafSize, float rounding)
        : m_Boxes(boxes), m_nLeafSize(leafSize), m_vPadding(rounding, rounding, rounding) {}

    Part MakePart(std::span<int> triangles, int first) const {
        Part part{triangles, first, {}};
        for (int triangle : triangles) part.box.Add(m_Boxes[triangle]);
        return part;
    }
    // Appends a node and all below it, and returns its place.
    int AddNode(std::vector<Node>& nodes, const Part& part, int depth) const;

private:
    // Sorts the triangles into two groups, and returns the size of the first one.
    size_t Split(std::span<int> triangles, int depth) const;

    std::span<const Box> m_Boxes;
    int m_nLeafSize;
    Vector m_vPadding;
};

size_t Builder::Split(std::span<int> triangles, int depth) const {
    Box centers;
    for (int triangle : triangles) centers.Add(m_Boxes[triangle].Center());
    const Vector size = centers.maxs - centers.mins;
    const int axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2; // others are rarely better
    const auto binOf = [&](int triangle) {
        const float place = (m_Boxes[triangle].Center()[axis] - centers.mins[axis]) * (float(BINS) / size[axis]);
        return place > 0 ? int(std::min(place, float(BINS - 1))) : 0;
    };
    if (size[axis] > 0 && depth < DEEPEST_SPLIT) {
        struct Bin {
            Box box;
            int count = 0;
            void Add(const Bin& other) { box.Add(other.box), count += other.count; }
            // What rays lose on a side grows with its area and the number of its triangles.
            float Cost() const { return count > 0 ? box.HalfArea() * float(count) : FLT_MAX; }
        };
        std::array<Bin, BINS> bins;
        for (int triangle : triangles) bins[binOf(triangle)].Add({m_Boxes[triangle], 1});
        std::array<float, BINS> costsAbove{};
        Bin above, below;
        for (int i = BINS - 1; i > 0; --i) {
            above.Add(bins[i]);
            costsAbove[i] = above.Cost();
        }
        int best = -1;
        float bestCost = FLT_MAX;
        for (int i = 0; i + 1 < BINS; ++i) {
            below.Add(bins[i]);
            const float cost = below.Cost() + costsAbove[i + 1];
            if (cost < bestCost) bestCost = cost, best = i;
        }
        const auto isBelow = [&](int triangle) { return binOf(triangle) <= best; };
        if (best >= 0) return size_t(std::partition(triangles.begin(), triangles.end(), isBelow) - triangles.begin());
    }
    const size_t half = triangles.size() / 2;
    std::ranges::nth_element(
        triangles, triangles.begin() + long(half), {}, [&](int triangle) { return m_Boxes[triangle].Center()[axis]; });
    return half;
}

int Builder::AddNode(std::vector<Node>& nodes, const Part& part, int depth) const {
    // Splits the child that most rays meet, until there are eight. Deep down the largest one, which ends the tree soon.
    const auto weightOf = [&](const Part& child) {
        return depth < DEEPEST_SPLIT ? child.box.HalfArea() : float(child.triangles.size());
    };
    std::array<Part, Node::CHILDREN> children{part};
    int count = 1;
    for (; count < Node::CHILDREN; ++count) {
        Part* widest = nullptr;
        for (Part& child : std::span(children).first(count))
            if (int(child.triangles.size()) > m_nLeafSize && (!widest || weightOf(child) > weightOf(*widest)))
                widest = &child;
        if (!widest) break;
        const Part whole = *widest;
        const size_t half = Split(whole.triangles, depth);
        *widest = MakePart(whole.triangles.first(half), whole.first);
        children[count] = MakePart(whole.triangles.subspan(half), whole.first + int(half));
    }

    const int index = int(nodes.size());
    Node& node = nodes.emplace_back();
    for (int i = 0; i < Node::CHILDREN; ++i) {
        const bool isThere = i < count, isLeaf = isThere && int(children[i].triangles.size()) <= m_nLeafSize;
        node.first[i] = isLeaf ? children[i].first : 0;
        node.count[i] = isLeaf ? int(children[i].triangles.size()) : isThere ? Node::NODE : Node::NOTHING;
        for (int axis = 0; axis < 3; ++axis) {
            node.sides[0][axis][i] = isThere ? children[i].box.mins[axis] - m_vPadding[axis] : INFINITY;
            node.sides[1][axis][i] = isThere ? children[i].box.maxs[axis] + m_vPadding[axis] : -INFINITY;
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
    std::array<std::vector<Node>, Node::CHILDREN> branches;
    ParallelFor(count, [&](int i) {
        if (isNode(i)) AddNode(branches[i], children[i], depth + 1);
    });
    for (int i = 0; i < count; ++i) {
        if (!isNode(i)) continue;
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

RayTracingBoxTree BuildBoxTree(std::span<const Vector> corners, int leafSize) {
    std::vector<Box> boxes(corners.size() / 3);
    RayTracingBoxTree tree;
    tree.triangles.resize(boxes.size());
    Box all;
    for (size_t i = 0; i < boxes.size(); ++i) {
        for (int corner = 0; corner < 3; ++corner) boxes[i].Add(corners[3 * i + corner]);
        all.Add(boxes[i]);
        tree.triangles[i] = int(i);
    }
    tree.mins = all.mins, tree.maxs = all.maxs;
    const Vector farthest = VectorMax(all.maxs, -all.mins);
    tree.rounding = 4 * FLT_EPSILON * std::max({farthest.x, farthest.y, farthest.z});
    const Builder builder(boxes, leafSize, tree.rounding);
    builder.AddNode(tree.nodes, {tree.triangles, 0, all}, 0);
    return tree;
}
