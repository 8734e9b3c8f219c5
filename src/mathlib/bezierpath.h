#pragma once
// Curves through any number of nodes, measured by their length.

#include "mathlib/vector.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <span>

// Both tangents are relative to the position.
struct BezierPathNode_t {
    Vector position;
    Vector inTangent;  // towards the node before
    Vector outTangent; // towards the next node
    bool operator==(const BezierPathNode_t&) const = default;
};

// Where the handle of a node points that lies between two neighbours.
enum class BezierTangent_t : int32_t {
    Linear,     // to the neighbour on its side
    Spline,     // along the line through both neighbours
    Unweighted, // as given, with a fitting length
    Weighted,   // as given
};
// The handle on the neighbour's side.
Vector ComputePathTangent(BezierTangent_t mode, const Vector& otherNeighbor, const Vector& node, const Vector& neighbor,
                          const Vector& given);

class CBezierPath {
public:
    void Clear() { *this = {}; }
    // With the distances of the nodes, from 0 to 1; without them the path is measured.
    void SetNodes(std::span<const BezierPathNode_t> nodes, const float* distances = nullptr);
    // Linear or Spline. False, with an empty path, for fewer than 2 points.
    bool BuildFromPoints(std::span<const Vector> points, BezierTangent_t mode);

    // The place and direction, of length 1, at a part of the path's length from 0 to 1; both may be null. False where
    // there is no path.
    bool Evaluate(float t, Vector* position, Vector* direction) const;

    const CUtlVector<BezierPathNode_t>& Nodes() const { return m_Nodes; }
    const CUtlVector<float>& Distances() const { return m_Distances; } // of the nodes, from 0 to 1
    const CUtlVector<float>& SegmentLengths() const { return m_SegmentLengths; }
    float TotalLength() const { return m_flTotalLength; }

private:
    void UpdateLengths();

    CUtlVector<BezierPathNode_t> m_Nodes;
    CUtlVector<float> m_Distances;
    CUtlVector<float> m_SegmentLengths;
    float m_flTotalLength = 0;
};

// Points along the path: with a spacing at least 4 a segment, or, when adaptive, as many as it takes to measure the
// length within `spacing` percent. nodeIndices, which may be null, receives the point of each node.
void TessellateBezierPath(std::span<const BezierPathNode_t> nodes, bool adaptive, float spacing,
                          CUtlVector<Vector>& points, CUtlVector<int>* nodeIndices = nullptr);

// Directions along a polyline of at least 2 points, and normals that turn no more than the line bends.
void ComputePathFrames(const Vector& initialUp, std::span<const Vector> points, Vector* normals, Vector* tangents);

// An array of nine numbers for each node.
CUtlString SaveBezierPathNodesText(std::span<const BezierPathNode_t> nodes);
