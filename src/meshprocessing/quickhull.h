#pragma once
// Convex hulls of points, or of the space between planes.
//
//   CQuickHull hull;
//   if (!hull.Construct(points)) return "the points lie in one plane";
//   for (const QuickHullFace_t& face : hull.m_Faces)
//       for (int e : hull.EdgesOf(face)) Visit(hull.m_Vertices[hull.m_HalfEdges[e].origin].position);
//
// Faces are convex polygons whose edges run counter-clockwise as seen from outside. What is nearly flat becomes one
// face, so points that stand out by less than some 0.01 % of the hull's size may be left out.

#include "mathlib/plane.h"
#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <span>

// All links are indices into the hull's arrays.
struct QuickHullVertex_t {
    Vector position;
    int edge; // one that begins here
};
struct QuickHullHalfEdge_t {
    int origin; // the vertex where it begins
    int face;
    int next, prev; // around the face
    int twin;       // runs the other way, on the neighbouring face
};
struct QuickHullFace_t {
    int edge; // the first one
    float area;
    Plane_t plane; // its normal looks outwards
};

enum class QuickHullError : int {
    None = 0,
    PointNotInside = 1, // the interior point lies outside a plane, or on it
    TooFlat = 2,        // all points lie within a plane, or the planes leave a side open
};

class CQuickHull {
public:
    CUtlVector<QuickHullVertex_t> m_Vertices;
    CUtlVector<QuickHullHalfEdge_t> m_HalfEdges;
    CUtlVector<QuickHullFace_t> m_Faces;
    Vector m_vInteriorPoint;
    QuickHullError m_nError = QuickHullError::None;

    // Both return IsConsistent(); without a hull the arrays are empty. Of points that lie closer to each other than
    // `weldRatio` times the size of the whole, along each axis, only one is kept. Plates and poles may be as thin as
    // some 0.01 % of their size, or 0.2 % without `acceptThin`.
    bool Construct(std::span<const Vector> points, float weldRatio = 0, bool acceptThin = true);
    // The normals look outwards.
    bool ConstructFromPlanes(std::span<const Plane_t> planes, float weldRatio, const Vector& interiorPoint);

    // The hull is closed, and its interior point lies behind every face.
    bool IsConsistent() const;
    // How thick it is where it is thinnest, measured from its faces; FLT_MAX without faces.
    float ComputeMinimumWidth() const;
    void Scale(float factor);
    void Translate(const Vector& offset);

    CUtlVector<int> EdgesOf(const QuickHullFace_t& face) const;
    CUtlVector<Vector> Positions() const;

private:
    bool ConstructWithin(double relativeTolerance, std::span<const Vector> points, float weldRatio);
};
