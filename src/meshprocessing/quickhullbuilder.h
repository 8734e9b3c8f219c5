#pragma once
// Grows a convex hull point by point, the farthest one first.

#include "indexedheap.h"

#include <Imath/ImathVec.h>

#include <span>
#include <vector>

class CQuickHullBuilder {
public:
    using V3d = Imath::V3d;
    struct HalfEdge {
        int origin, face, next, prev, twin;
    };
    struct Face {
        int edge;
        V3d normal{0}, centroid{0};
        double d = 0, area = 0;
        int waiting = -1; // the first point outside of this face
        bool isGone = false;
        bool isFlipped = false; // looks at the inside
    };

    // The tolerance is what rounding may do to the points; the hull is built a few times coarser.
    CQuickHullBuilder(std::span<const V3d> points, double tolerance);
    bool Build(); // false when the points have no volume

    const std::vector<HalfEdge>& HalfEdges() const { return m_HalfEdges; }
    const std::vector<Face>& Faces() const { return m_Faces; } // some are gone
    const V3d& InteriorPoint() const { return m_Interior; }

private:
    static double Above(const Face& face, const V3d& p) { return face.normal.dot(p) - face.d; }
    int FaceAcross(int edge) const { return m_HalfEdges[m_HalfEdges[edge].twin].face; }

    int AddTriangle(int a, int b, int c);
    void FindUnused();
    void Link(int edge, int twin) { m_HalfEdges[edge].twin = twin, m_HalfEdges[twin].twin = edge; }
    void FitPlane(int face);
    void Wait(int face, int point);
    void Remove(int face);
    void FindFarthest(int face);
    void AssignOrphans(std::span<const int> faces);

    bool MakeTetrahedron();
    void AddPoint(int seenFrom);
    std::vector<int> FindHorizon(const V3d& eye, int face);

    bool IsConvex(int edge) const;
    template <class IsFlat> void MergeEdgesOf(int face, IsFlat isFlat);
    void MergeFlat(std::span<const int> cone);
    void MergeAcross(int edge);
    bool JoinWithNext(int edge);

    std::span<const V3d> m_Points;
    double m_flTolerance, m_flVisible, m_flOutside; // how far above a face a point sees it, and is worth adding
    V3d m_Interior{0};
    bool m_bFailed = false;

    std::vector<HalfEdge> m_HalfEdges;
    std::vector<Face> m_Faces;
    std::vector<int> m_UnusedHalfEdges, m_UnusedFaces; // new triangles take them first
    int m_nNewFaces = 0;                               // since these were looked for
    std::vector<int> m_NextWaiting;                    // by point: the next one outside of the same face
    std::vector<int> m_Orphans;                        // points whose face is gone
    std::vector<int> m_Refitted;                       // faces whose plane has changed
    CIndexedHeap<double> m_Queue;                      // faces by their farthest point, negated
    std::vector<int> m_Farthest;                       // by face
};
