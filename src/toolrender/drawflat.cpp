// Points, lines, boxes and other flat shapes.

#include "toolrender/rendercontext.h"
#include "toolrender/vertexlist.h"

namespace {

// A corner's bits 4, 2 and 1 choose the upper end of x, y and z. Faces run clockwise as seen from outside.
Vector BoxCorner(const Vector& mins, const Vector& maxs, int corner) {
    // Corner 5, for example, is 4 + 1: the upper end of x and z, and the lower end of y.
    return {corner & 4 ? maxs.x : mins.x, corner & 2 ? maxs.y : mins.y, corner & 1 ? maxs.z : mins.z};
}
// The four corners go round their face, so the first and third lie diagonally across from each
// other, and the second and fourth are neighbours of the first. The box methods build their
// triangles and normals on that order. The first row has no corner with bit 4, so it is the side
// at the lower end of x.
constexpr int kBoxFaces[6][4] = {{0, 2, 3, 1}, {0, 1, 5, 4}, {4, 5, 7, 6}, {2, 6, 7, 3}, {1, 3, 7, 5}, {0, 4, 6, 2}};
// The two corners of a pair differ in one bit, so the edge runs along one axis: {4, 6} goes along
// y at the upper x and lower z. The first eight are the rings at the lower and upper z, the last
// four join them.
constexpr int kBoxEdges[12][2] = {
    {0, 4}, {4, 6}, {6, 2}, {2, 0}, {1, 5}, {5, 7}, {7, 3}, {3, 1}, {0, 1}, {4, 5}, {6, 7}, {2, 3}};

} // namespace

void CToolRenderContext::DrawHandle(const Vector& position, bool isOnTop, bool hasBorder, bool isTranslucent) {
    DrawHandle({.size = float(m_nHandleSize),
                .shape = m_HandleShape,
                .color = m_HandleColor,
                .position = position,
                .isOnTop = isOnTop,
                .hasBorder = hasBorder,
                .isTranslucent = isTranslucent});
}

void CToolRenderContext::DrawHandle(const ToolHandle_t& handle) {
    // None and values outside the known shapes draw nothing, not even the quad for picking.
    if (handle.shape <= ToolHandleShape::None || handle.shape > ToolHandleShape::EdgedDiamond) return;
    // In the screen world there is no view to convert pixels with, so the screen offset is ignored
    // and no quad for picking is drawn.
    const ToolView_t* view = m_Target.kind == SCENEWORLD_SCREEN ? nullptr : GetView();
    matrix3x4_t toLocal;
    MatrixInverseGeneral(GetTransform(), toLocal);
    // Gives the step in the context's space that moves a position by so many pixels on screen. The
    // view answers in world space, so the step is turned back by the inverse, without its
    // translation since it is a direction and not a place. It dereferences the view, so call it
    // where there is one.
    const auto getPixelOffset = [&](const Vector& position, const Vector2D& pixels) {
        return toLocal.RotateVector(view->PixelOffsetToWorld(GetTransform().TransformVector(position), pixels));
    };

    Vector position = handle.position;
    // Less than a hundredth of a pixel counts as no offset.
    const auto isSeen = [](float offset) { return std::abs(offset) >= 0.01f; };
    if (view && (isSeen(handle.screenOffset.x) || isSeen(handle.screenOffset.y)))
        position += getPixelOffset(position, handle.screenOffset);

    // A texture takes the place of shape and border, which its render state does not get.
    const ToolRenderState_t state =
        handle.texture ? GetTexturedHandleRenderState(handle.texture, handle.isOnTop, handle.isTranslucent)
                       : GetHandleRenderState(handle.shape, handle.isOnTop, handle.hasBorder, handle.isTranslucent);
    // A point has no extent of its own, so its size travels in texcoord, doubled: a size of 8
    // gives 16, the full width of the quad below, which reaches 8 pixels to each side.
    const ToolVertex_t vertex{.position = position,
                              .texcoord = Vector(1, 1, 1) * (handle.size * 2),
                              .tangent = handle.tangent,
                              .color = handle.color};
    if (CVertexListSceneObject* batch = GetBatch(RENDER_POINTS, state)) batch->AddVertices({&vertex, 1});

    if (!view) return;
    // Set after the point is in its batch, so that it holds for the quad and not for the point.
    ToolModeScope mode(*this, TOOLMODE_PICK_ONLY); // rays hit triangles alone
    // Measured at the position that already has the screen offset, so the quad lies where the
    // point is seen.
    const Vector x = getPixelOffset(position, {handle.size, 0}), y = getPixelOffset(position, {0, handle.size});
    DrawQuad({position - x - y, position + x - y, position + x + y, position - x + y}, {0, 255, 0, 255}, true);
}

void CToolRenderContext::DrawSimplePoint(const Vector& position, const Color& color) {
    // Unlike DrawHandle, this puts no size into texcoord.
    AddVertices(RENDER_POINTS, std::array{ToolVertex_t{.position = position, .color = color}});
}

void CToolRenderContext::DrawLine(const Vector& start, const Vector& end, const Color& startColor,
                                  const Color& endColor) {
    // Both ends carry the start in texcoord. It therefore stays the same along the whole line, and
    // position minus texcoord tells how far from the start a spot lies.
    AddVertices(RENDER_LINES,
                std::array{ToolVertex_t{.position = start, .texcoord = start, .color = startColor},
                           ToolVertex_t{.position = end, .texcoord = start, .color = endColor}});
}

void CToolRenderContext::DrawWireQuad(const Vector (&corners)[4], const Color& color) {
    // The remainder closes the ring: for i = 3 the line goes from corner 3 to corner 0.
    for (int i = 0; i < 4; ++i) DrawLine(corners[i], corners[(i + 1) % 4], color);
}

void CToolRenderContext::DrawPolyLine(std::span<const Vector> points, bool isClosed, const Vector* normal) {
    // One point makes no segment, and the index of the last point below needs at least one.
    if (points.size() < 2) return;
    std::vector<ToolVertex_t> vertices;
    // Enough for a closed line, which has as many segments as points; an open one has one fewer.
    vertices.reserve(points.size() * 2);
    // A closed line begins with the segment from the last point to the first. Four points give
    // 3-0, 0-1, 1-2, 2-3, which is 8 vertices; left open they start at 0-1 and give 6.
    for (size_t i = isClosed ? 0 : 1; i < points.size(); ++i) {
        const Vector& start = points[i ? i - 1 : points.size() - 1];
        for (const Vector& point : {start, points[i]})
            vertices.push_back(
                {.position = point, .normal = normal ? *normal : Vector(0, 0, 1), .texcoord = start, .color = m_Color});
    }
    AddVertices(RENDER_LINES, vertices);
}

void CToolRenderContext::DrawWireBox(const Vector& mins, const Vector& maxs) {
    std::array<ToolVertex_t, 24> vertices;
    for (int i = 0; i < 24; ++i) {
        const auto& edge = kBoxEdges[i / 2];
        // Two vertices in a row share an edge: i = 5 is the second end of edge 2, {6, 2}, and so
        // corner 2.
        vertices[i].position = BoxCorner(mins, maxs, edge[i % 2]);
        // A depth bias takes the place of the edge's start in texcoord, so with one set the
        // vertices no longer tell where their edge begins.
        vertices[i].texcoord = m_flDepthBias != 0 ? Vector(m_flDepthBias, 0, 0) : BoxCorner(mins, maxs, edge[0]);
        vertices[i].color = m_Color;
    }
    AddVertices(RENDER_LINES, vertices);
}

void CToolRenderContext::DrawTriangle(const Vector& a, const Vector& b, const Vector& c, const Color& color) {
    DrawTriangleVertices(
        {.position = a, .color = color}, {.position = b, .color = color}, {.position = c, .color = color});
}

void CToolRenderContext::DrawTriangleVertices(const ToolVertex_t& a, const ToolVertex_t& b, const ToolVertex_t& c,
                                              bool isTwoSided) {
    // The last three are the same triangle in reverse order, which faces the other way. One-sided
    // triangles leave them off. The copies keep the normals of the front.
    const ToolVertex_t vertices[] = {a, b, c, c, b, a};
    AddVertices(RENDER_TRIANGLES, std::span(vertices, isTwoSided ? 6 : 3));
}

void CToolRenderContext::DrawQuad(const Vector (&corners)[4], const Color& color, bool isTwoSided) {
    ToolVertex_t vertices[4];
    for (int i = 0; i < 4; ++i) vertices[i].position = corners[i], vertices[i].color = color;
    // Splits the quad along the diagonal from corner 0 to corner 2, so the corners must go round
    // it in order.
    DrawTriangleVertices(vertices[0], vertices[1], vertices[2], isTwoSided);
    DrawTriangleVertices(vertices[0], vertices[2], vertices[3], isTwoSided);
}

void CToolRenderContext::DrawQuadVertices(const ToolVertex_t (&corners)[4]) {
    DrawTriangleVertices(corners[0], corners[1], corners[2]);
    DrawTriangleVertices(corners[0], corners[2], corners[3]);
}

void CToolRenderContext::DrawFilledRect(const Vector2D& a, const Vector2D& b, const Color& color) {
    // The two triangles share the diagonal from a to b and wind the same way. Swapping a and b
    // keeps that winding, but swapping them in one coordinate alone reverses it.
    DrawTriangle({b.x, b.y, 0}, {b.x, a.y, 0}, {a.x, a.y, 0}, color);
    DrawTriangle({a.x, b.y, 0}, {b.x, b.y, 0}, {a.x, a.y, 0}, color);
}

void CToolRenderContext::DrawVertexBatch(std::span<const ToolVertex_t> vertices) {
    // Rounds down to whole triangles: of 8 vertices, 6 are drawn.
    AddVertices(RENDER_TRIANGLES, vertices.first(vertices.size() / 3 * 3));
}

void CToolRenderContext::DrawSolidBox(const Vector& mins, const Vector& maxs, bool isTwoSided) {
    for (const auto& face : kBoxFaces) {
        ToolVertex_t vertices[4];
        for (int i = 0; i < 4; ++i) vertices[i].position = BoxCorner(mins, maxs, face[i]);
        // The edge from corner 0 to corner 3, crossed with the one to corner 1, points out of the
        // box. For the first face that is +z cross +y, which gives -x.
        const Vector side = VectorNormalized(vertices[3].position - vertices[0].position);
        const Vector normal = VectorNormalized(CrossProduct(side, vertices[1].position - vertices[0].position));
        for (int i = 0; i < 4; ++i) {
            vertices[i].normal = normal;
            // Spreads the unit square over each face: corners 0 to 3 get (0, 0), (1, 0), (1, 1)
            // and (0, 1).
            vertices[i].texcoord = {i == 1 || i == 2 ? 1.0f : 0.0f, i >= 2 ? 1.0f : 0.0f, 0};
            vertices[i].tangent = {side.x, side.y, side.z, 1};
            vertices[i].color = m_Color;
        }
        // Swapping the last two corners turns the table's clockwise order round, so the triangles
        // run counterclockwise as seen from outside, in agreement with the normal.
        DrawTriangleVertices(vertices[0], vertices[2], vertices[1], isTwoSided);
        DrawTriangleVertices(vertices[0], vertices[3], vertices[2], isTwoSided);
    }
}

void CToolRenderContext::DrawSolidBoxShaded(const Vector& mins, const Vector& maxs, const Color& color) {
    // In other modes all six faces get the plain colour.
    const bool isShaded = GetRenderMode() == TOOLMODE_SHADED || GetRenderMode() == TOOLMODE_SHADED_ON_TOP;
    for (const auto& face : kBoxFaces) {
        Vector corners[4];
        for (int i = 0; i < 4; ++i) corners[i] = BoxCorner(mins, maxs, face[i]);
        // Starts each face from the given colour again, since the face before may have left its
        // own shade here.
        m_Color = color;
        if (isShaded) {
            const Vector normal = VectorNormalized(CrossProduct(corners[3] - corners[0], corners[1] - corners[0]));
            // One factor for red, green and blue; alpha stays as given. The cast cuts off the
            // fraction: 255 at a factor of 0.5 becomes 127.
            for (int channel = 0; channel < 3; ++channel)
                m_Color[channel] = uint8_t(float(color[channel]) * GetShadingFactor(normal));
        }
        DrawTriangle(corners[0], corners[2], corners[1], m_Color);
        DrawTriangle(corners[0], corners[3], corners[2], m_Color);
    }
}
