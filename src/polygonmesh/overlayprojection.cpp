/*
 * Cuts the surface triangles below an overlay to its outline and gives the pieces texture
 * coordinates and attributes. One mean normal sets the direction for all polygons. The projector
 * picks the triangles that face the overlay once, then clips them against a prism for each convex
 * polygon, or for each triangle of a concave one. A polygon's new points get their values right
 * after it is projected, which keeps the lists in step.
 */
#include "polygonmesh/overlayprojection.h"

#include "mathlib/plane.h"

namespace {

struct SurfacePoint {
    Vector position, weights; // the weights of the source triangle's corners
};

// Keeps what lies behind the plane. Points on it stay as they are.
void ClipPolygon(const std::vector<SurfacePoint>& polygon, const Plane_t& plane, std::vector<SurfacePoint>& clipped) {
    clipped.clear();
    for (size_t i = 0; i < polygon.size(); ++i) {
        const SurfacePoint &from = polygon[(i + polygon.size() - 1) % polygon.size()], &to = polygon[i];
        float fromDistance = plane.DistanceTo(from.position), toDistance = plane.DistanceTo(to.position);
        if (fromDistance <= 0) clipped.push_back(from);
        // Both tests are strict, so a corner on the plane is added once, as a point, and not again
        // as a crossing.
        if ((fromDistance < 0 && toDistance > 0) || (fromDistance > 0 && toDistance < 0)) {
            // Distances of -1 and 3 give t = 0.25. The weights take the same t, so they still
            // describe the point within the source triangle.
            float t = fromDistance / (fromDistance - toDistance);
            clipped.push_back({VectorLerp(from.position, to.position, t), VectorLerp(from.weights, to.weights, t)});
        }
    }
}

// The space below a convex polygon.
std::vector<Plane_t> MakePrism(std::span<const Vector> polygon, const Vector& direction, float depth) {
    std::vector<Plane_t> planes;
    // With direction (0,0,-1), the polygon at z = 10 and depth 64, top is -10 and the two caps
    // keep z from -54 to 10. Without a depth the sides alone bound the prism.
    if (depth > 0) {
        float top = DotProduct(direction, polygon[0]);
        planes.push_back({-direction, -top});
        planes.push_back({direction, top + depth});
    }
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vector& previous = polygon[(i + polygon.size() - 1) % polygon.size()];
        // Points outwards when the polygon runs counter-clockwise to a viewer looking along the
        // direction. The other way round, the planes would cut away the inside.
        Vector normal = VectorNormalized(CrossProduct(direction, VectorNormalized(polygon[i] - previous)));
        planes.push_back({normal, DotProduct(normal, previous)});
    }
    return planes;
}

// Holds a view of the surface, which must outlive it, and buffers that each call to Project uses
// again.
class OverlayProjector {
public:
    OverlayProjector(std::span<const Vector> surface, const Vector& direction, const OverlayProjection& projection)
        : m_Surface(surface), m_vDirection(direction), m_flDepth(projection.depth) {
        float angle = std::clamp(projection.maxAngleDegrees, 0.0f, 180.0f) * 0.017453292f;
        // At 90 degrees the limit is about 0.00001, which drops triangles seen edge-on. At 0 the
        // upper bound of 0.99999 still lets through those that face the overlay squarely.
        float minCosine = std::clamp(std::cos(angle) + 1e-5f, -1.0f, 0.99999f);
        for (uint32_t i = 0; i + 3 <= surface.size(); i += 3) {
            Vector normal = VectorNormalized(CrossProduct(surface[i + 1] - surface[i], surface[i + 2] - surface[i]));
            if (projection.projectOnBackfaces || -DotProduct(normal, direction) > minCosine) m_Facing.push_back(i / 3);
        }
    }

    void Project(std::span<const Vector> polygon, ProjectedOverlay& out) {
        std::vector<Plane_t> prism = MakePrism(polygon, m_vDirection, m_flDepth);
        for (uint32_t triangle : m_Facing) {
            const Vector* corners = &m_Surface[size_t(triangle) * 3];
            m_Polygon = {{corners[0], {1, 0, 0}}, {corners[1], {0, 1, 0}}, {corners[2], {0, 0, 1}}};
            for (const Plane_t& plane : prism) {
                ClipPolygon(m_Polygon, plane, m_Clipped);
                m_Polygon.swap(m_Clipped);
                if (m_Polygon.empty()) break;
            }
            AddTriangles(triangle, out);
        }
    }

private:
    // What is left of a triangle is convex, so a fan covers it. Cuts through its corners leave points that nearly fall
    // together, which TriangulatePolygon refuses.
    void AddTriangles(uint32_t source, ProjectedOverlay& out) {
        for (size_t i = 2; i < m_Polygon.size(); ++i) {
            const SurfacePoint corners[] = {m_Polygon[0], m_Polygon[i - 1], m_Polygon[i]};
            Vector normal =
                CrossProduct(corners[1].position - corners[0].position, corners[2].position - corners[0].position);
            // The length of the cross product is twice the area, so slivers are skipped by their
            // size.
            if (normal.LengthSqr() < 1e-14f) continue;
            for (const SurfacePoint& corner : corners) {
                out.positions.push_back(corner.position);
                out.sources.push_back({source, corner.weights});
            }
        }
    }

    std::span<const Vector> m_Surface;
    std::vector<uint32_t> m_Facing; // the triangles that are turned to the overlay
    Vector m_vDirection;
    float m_flDepth;
    std::vector<SurfacePoint> m_Polygon, m_Clipped;
};

} // namespace

ProjectedOverlay ProjectOverlayOntoTriangles(std::span<const CMeshFacePolygon> overlay, std::span<const Vector> surface,
                                             const OverlayProjection& projection) {
    ProjectedOverlay out;
    Vector normal, center;
    bool hasFirst = false, hasSecond = false;
    for (const CMeshFacePolygon& polygon : overlay) {
        normal += polygon.GetNormal();
        Vector sum;
        for (const Vector& position : polygon.GetPositions()) sum += position;
        center += sum / float(std::max(polygon.GetPositions().Count(), 1));
        hasFirst |= !polygon.GetFirstAttribute().empty();
        hasSecond |= !polygon.GetSecondAttribute().empty();
    }
    VectorNormalize(normal);
    float planeDistance = DotProduct(normal, center / float(std::max<size_t>(overlay.size(), 1)));

    OverlayProjector projector(surface, -normal, projection);
    for (const CMeshFacePolygon& polygon : overlay) {
        int first = out.positions.Count();
        if (polygon.IsConvex()) {
            projector.Project(polygon.GetPositions(), out);
        } else {
            // The prism needs a convex outline, so a concave polygon goes through in triangles.
            // The values below still come from the whole polygon.
            for (int i = 0; i < polygon.GetTriangles().Count(); i += 3) {
                Vector triangle[3];
                for (int k = 0; k < 3; ++k) triangle[k] = polygon.GetPositions()[polygon.GetTriangles()[i + k]];
                projector.Project(triangle, out);
            }
        }
        for (const Vector& position : std::span(out.positions).subspan(first)) {
            // Moves the point along the normal onto the mean plane: with normal (0,0,1),
            // planeDistance 10 and position (3,4,-2) it becomes (3,4,10).
            Vector onOverlay = position - normal * (DotProduct(normal, position) - planeDistance);
            out.texCoords.push_back(polygon.ComputeTexCoordAtPoint(onOverlay));
            // Decided for the whole overlay: a polygon without the attribute adds entries too, or
            // the list would fall behind the positions.
            if (hasFirst)
                out.firstAttribute.push_back(
                    polygon.InterpolateAttributeAtPoint(onOverlay, polygon.GetFirstAttribute(), {1, 1, 1, 1}));
            if (hasSecond)
                out.secondAttribute.push_back(
                    polygon.InterpolateAttributeAtPoint(onOverlay, polygon.GetSecondAttribute(), {}));
        }
    }
    return out;
}
