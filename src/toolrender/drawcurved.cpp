// Discs, cones, spheres, tubes, lines that are as thick as one likes, and texts.

#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "toolrender/rendercontext.h"

namespace {

constexpr float kPi = 3.14159265f;

// Two directions at right angles to one another and to the axis, which has length 1.
std::pair<Vector, Vector> MakeBasis(const Vector& axis) {
    // The cross product shrinks to nothing when both directions are parallel, so an axis within
    // about 26 degrees of z is crossed with x instead. The axis (1, 0, 0) gives (0, 1, 0) and (0,
    // 0, 1).
    const Vector side =
        VectorNormalized(CrossProduct(std::abs(axis.z) > 0.9f ? Vector(1, 0, 0) : Vector(0, 0, 1), axis));
    return {side, CrossProduct(axis, side)};
}

// Both angles are in radians. A fromPole of 0 points along +z and pi along -z, while around turns
// from x towards y. The length is 1, so the result also serves as a normal.
Vector PolarDirection(float fromPole, float around) {
    return {std::sin(fromPole) * std::cos(around), std::sin(fromPole) * std::sin(around), std::cos(fromPole)};
}

Color Darken(Color color, float factor) {
    // Alpha keeps its value. The factor has to stay within 0 to 1, since a product beyond 255
    // doesn't fit the byte; fractions are dropped.
    for (int channel = 0; channel < 3; ++channel) color[channel] = uint8_t(float(color[channel]) * factor);
    return color;
}

// Cuts off what lies outside the planes; false when nothing is left.
bool ClipSegment(std::span<const Plane_t> planes, Vector* start, Vector* end) {
    // Each plane cuts what the ones before it left. Distances of -1 and 3 give -1 / -4 = 0.25, so
    // the start moves a quarter of the way to the end.
    for (const Plane_t& plane : planes) {
        const float a = plane.DistanceTo(*start), b = plane.DistanceTo(*end);
        if (a < 0 && b < 0) return false;
        // Nearly equal distances would make the division below blow up; such a segment runs almost
        // along the plane and stays as it is.
        if ((a >= 0 && b >= 0) || std::abs(a - b) < 0.001f) continue;
        (a < 0 ? *start : *end) = VectorLerp(*start, *end, a / (a - b));
    }
    return true;
}

} // namespace

void CToolRenderContext::DrawWireSphere(const Vector& center, float radius, int segments, int rings,
                                        const Color* color) {
    DrawWireSpherePart(center, radius, segments, rings, 0, kPi, color);
}

void CToolRenderContext::DrawWireSpherePart(const Vector& center, float radius, int segments, int rings,
                                            float firstAngle, float lastAngle, const Color* color) {
    // One ring would divide by zero in getPoint, which spreads the rings from the first angle to
    // the last inclusive: three rings over a whole sphere lie at 0, 90 and 180 degrees.
    if (segments < 1 || rings < 2) return;
    const auto getPoint = [&](int ring, int segment) {
        const float fromPole = firstAngle + (lastAngle - firstAngle) * float(ring) / float(rings - 1);
        // Here segments counts the steps around, so the point at index segments has come full
        // circle and closes the ring.
        return center + PolarDirection(fromPole, 2 * kPi * float(segment) / float(segments)) * radius;
    };
    for (int ring = 0; ring + 1 < rings; ++ring)
        for (int segment = 0; segment < segments; ++segment) {
            const Vector start = getPoint(ring, segment);
            DrawLine(start, getPoint(ring + 1, segment), color ? *color : m_Color);
            DrawLine(start, getPoint(ring, segment + 1), color ? *color : m_Color);
        }
}

void CToolRenderContext::DrawSolidSphere(const Vector& center, float radius, int segments, int rings,
                                         const Color& color) {
    // Unlike in the wire sphere, segments counts the points around with the first and last at the
    // same place: 5 give four faces. Both counts lose one in a divisor, hence the minimum of 2.
    if (segments < 2 || rings < 2) return;
    const auto getVertex = [&](int ring, int segment) {
        const Vector direction =
            PolarDirection(kPi * float(ring) / float(rings - 1), 2 * kPi * float(segment) / float(segments - 1));
        return ToolVertex_t{.position = center + direction * radius, .normal = direction, .color = color};
    };
    // Next to a pole two corners of each quad fall together, which leaves a triangle.
    for (int ring = 0; ring + 1 < rings; ++ring)
        for (int segment = 0; segment + 1 < segments; ++segment)
            DrawQuadVertices({getVertex(ring, segment),
                              getVertex(ring + 1, segment),
                              getVertex(ring + 1, segment + 1),
                              getVertex(ring, segment + 1)});
}

void CToolRenderContext::DrawDisc(const Disc_t& disc, const Color& color) {
    // At least one step, as the angle is divided by this. From 0 to 90 degrees in 3 segments each
    // step is 30 degrees.
    const int segments = std::max(disc.segments, 1);
    const float start = disc.startAngle * kPi / 180,
                step = (disc.endAngle - disc.startAngle) * kPi / 180 / float(segments);
    const auto getPoint = [&](int i) {
        const float angle = start + step * float(i);
        // axisX points to 0 degrees and axisY to 90. They are used with the length they have, so
        // axes that aren't of length 1 scale the radius.
        return disc.center + (disc.axisX * std::cos(angle) + disc.axisY * std::sin(angle)) * disc.radius;
    };
    for (int i = 0; i < segments; ++i) {
        if (disc.isOutline)
            DrawLine(getPoint(i), getPoint(i + 1), color);
        else
            DrawTriangleVertices({.position = disc.center, .color = color},
                                 {.position = getPoint(i + 1), .color = color},
                                 {.position = getPoint(i), .color = color},
                                 disc.isTwoSided);
    }
    // An outlined sector is closed by two spokes from the centre; over a full turn both fall on
    // the same line.
    if (!disc.isOutline) return;
    DrawLine(disc.center, getPoint(0), color);
    DrawLine(disc.center, getPoint(segments), color);
}

void CToolRenderContext::DrawSolidCone(const Vector& base, const Vector& apex, float radius, int segments,
                                       const Color& baseColor, const Color& apexColor, bool hasCap, bool isTwoSided) {
    const Vector axis = VectorNormalized(apex - base);
    // Without a distance between base and apex there is no axis to build the circle around.
    if (segments < 3 || axis == Vector()) return;
    const auto [x, y] = MakeBasis(axis);
    const auto getPoint = [&, x = x, y = y](int i) {
        // The remainder makes the point after the last exactly the first one, so rounding leaves
        // no gap in the mantle.
        const float angle = 2 * kPi * float(i % segments) / float(segments);
        return base + (x * std::cos(angle) + y * std::sin(angle)) * radius;
    };
    for (int i = 0; i < segments; ++i)
        DrawTriangleVertices({.position = getPoint(i), .color = baseColor},
                             {.position = apex, .color = apexColor},
                             {.position = getPoint(i + 1), .color = baseColor},
                             isTwoSided);
    if (!hasCap) return;
    const Vector first = getPoint(0);
    // The cap is flat, so three of its points give the normal and one shade does for all of it.
    const Vector normal = VectorNormalized(CrossProduct(getPoint(1) - first, getPoint(2) - first));
    const Color color = Darken(baseColor, GetShadingFactor(normal));
    // A fan around the first rim point: 8 segments take 6 triangles.
    for (int i = 1; i + 1 < segments; ++i)
        DrawTriangleVertices({.position = first, .color = color},
                             {.position = getPoint(i), .color = color},
                             {.position = getPoint(i + 1), .color = color},
                             isTwoSided);
}

void CToolRenderContext::DrawSolidTube(std::span<const Vector> points, float startRadius, float endRadius, int sides,
                                       const Color* color) {
    // The divisions by the number of points less one and of sides less one need these minimums.
    if (points.size() < 2 || sides < 3) return;
    std::vector<ToolVertex_t> rings;
    Vector direction, side;
    for (size_t i = 0; i < points.size(); ++i) {
        // An inner ring faces along the line from the point before to the point after, which
        // halves the bend. At both ends the index is held within the path, so only the one
        // neighbour counts.
        const Vector ahead = VectorNormalized(points[std::min(i + 1, points.size() - 1)] - points[i ? i - 1 : 0]);
        if (ahead != Vector()) direction = ahead; // points that lie on one another keep the last one's
        // Each ring turns as little as it can against the last one, so that the tube isn't twisted.
        side = VectorNormalized(side - direction * DotProduct(side, direction));
        // The first ring has no earlier side to follow, and a path that turns right into the old
        // side leaves nothing of it; both start from a fresh basis.
        if (side == Vector()) side = MakeBasis(direction).first;
        const Vector up = CrossProduct(direction, side);
        // Counts points, not distance: with three points the middle one gets the mean of both
        // radii wherever it lies.
        const float along = float(i) / float(points.size() - 1);
        const float radius = startRadius + (endRadius - startRadius) * along;
        for (int j = 0; j < sides; ++j) {
            const float angle = 2 * kPi * float(j) / float(sides);
            const Vector normal = side * std::cos(angle) + up * std::sin(angle);
            const Vector tangent = CrossProduct(direction, normal);
            rings.push_back({.position = points[i] + normal * radius,
                             .normal = normal,
                             .texcoord = {float(j) / float(sides - 1), along, 0},
                             .tangent = {tangent.x, tangent.y, tangent.z, 1},
                             .color = color ? *color : m_Color});
        }
    }
    std::vector<ToolVertex_t> vertices;
    // Two triangles for each side between two rings: 3 points and 4 sides make 6 * 2 * 4 = 48
    // vertices.
    vertices.reserve(6 * (points.size() - 1) * size_t(sides));
    for (size_t ring = 0; ring + 1 < points.size(); ++ring)
        for (int j = 0; j < sides; ++j) {
            // The rings lie one after another, so the same corner of the next ring is found
            // `sides` further on. The pointers hold because rings no longer grows.
            const ToolVertex_t* near = &rings[ring * size_t(sides)];
            const ToolVertex_t* far = near + sides;
            const int next = (j + 1) % sides;
            for (const ToolVertex_t* vertex : {&near[j], &near[next], &far[next], &near[j], &far[next], &far[j]})
                vertices.push_back(*vertex);
        }
    DrawVertexBatch(vertices);
}

void CToolRenderContext::DrawThickLine(const Vector& start, const Vector& end, float width, bool isInPixels,
                                       const Color& color, bool isTwoSided) {
    const ToolView_t* view = GetView();
    if (!view) return DrawLine(start, end, color); // nothing to turn to
    // The view's planes and origin are in the world, so the line is clipped and turned there.
    Vector ends[2] = {GetTransform().TransformVector(start), GetTransform().TransformVector(end)};
    if (!view->is2D) {
        Plane_t planes[6];
        ExtractClipPlanes(view->viewProjection, planes, false);
        if (!ClipSegment(planes, &ends[0], &ends[1])) return;
    }
    const Vector along = VectorNormalized(ends[1] - ends[0]);
    // A 2D view looks the same way everywhere; otherwise the direction runs from the viewer to the
    // middle of what clipping left. The side at right angles to it and to the line turns the
    // quad's face to the viewer.
    const Vector look = view->is2D ? view->forward : (ends[0] + ends[1]) * 0.5f - view->origin;
    const Vector side = VectorNormalized(CrossProduct(along, look));

    // Back into the coordinates that hold here, since everything drawn is moved into the world at the end.
    matrix3x4_t toLocal;
    MatrixInverseGeneral(GetTransform(), toLocal);
    // Not normalized again: the local side keeps whatever length the inverse gives it, so that
    // half widths measured in the world come out right once the transform is applied.
    const Vector localSide = toLocal.RotateVector(side), localAlong = toLocal.RotateVector(along);
    float halfWidths[2];
    for (int i = 0; i < 2; ++i) {
        // Measured at each end while it is still in world coordinates. In pixels, the far end of a
        // line in perspective gets a larger half width than the near one, so both look equally
        // thick; a width of 4 reaches 2 pixels to either side.
        halfWidths[i] = isInPixels ? view->PixelOffsetToWorld(ends[i], {width / 2, 0}).Length() : width / 2;
        ends[i] = toLocal.TransformVector(ends[i]);
    }
    DrawQuad({ends[0] - localSide * halfWidths[0],
              ends[0] + localSide * halfWidths[0],
              ends[1] + localSide * halfWidths[1],
              ends[1] - localSide * halfWidths[1]},
             color,
             isTwoSided);
    // The discs lie in the plane of the quad and match its width at their end, which rounds the
    // line off.
    for (int i = 0; i < 2; ++i)
        if (halfWidths[i] > 0)
            DrawDisc({.center = ends[i],
                      .axisX = localSide,
                      .axisY = localAlong,
                      .radius = halfWidths[i],
                      .isTwoSided = isTwoSided},
                     color);
}

void CToolRenderContext::DrawThickWireBox(const Vector& mins, const Vector& maxs, float width, bool isInPixels,
                                          bool isTwoSided) {
    // The bits of the number choose the maximum: 4 for x, 2 for y, 1 for z. Corner 5 has the
    // largest x and z and the smallest y.
    const auto getCorner = [&](int corner) {
        return Vector(corner & 4 ? maxs.x : mins.x, corner & 2 ? maxs.y : mins.y, corner & 1 ? maxs.z : mins.z);
    };
    // Edges start only where the axis bit is still unset, so each of the 12 is drawn once: corner
    // 0 starts three, corner 7 none.
    for (int corner = 0; corner < 8; ++corner)
        for (int axis : {1, 2, 4})
            if (!(corner & axis))
                DrawThickLine(getCorner(corner), getCorner(corner | axis), width, isInPixels, m_Color, isTwoSided);
}

void CToolRenderContext::DrawText(const char* text, const Vector& position, const Vector2D& screenOffset,
                                  const Color& color) {
    // The binding is needed because the container put into it is what deletes the text later.
    if (!m_Target.view || !m_Target.world || !m_Target.binding || !g_pSceneSystem) return;
    auto object = std::make_shared<CTextSceneObject>();
    object->text = text;
    object->position = GetTransform().TransformVector(position);
    object->screenOffset = screenOffset;
    object->color = color;
    // Layer 0 counts as none chosen, and the text then goes on top.
    object->layer = GetToolLayerToken(m_nLayer ? m_nLayer : int(TOOLLAYER_OPAQUE_ON_TOP));
    if (CSceneObject* added = g_pSceneSystem->AddObject(std::move(object), m_Target.world))
        AddContainer(std::make_unique<CSimpleSceneObjectContainer>(added));
}
