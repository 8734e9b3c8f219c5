// Paths in viewports: the curve, its nodes, and where one can click them.

#include "mapdoc/editoroptions.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/tubemesh.h"
#include "mathlib/bezier.h"

static Color WithAlpha(Color color, uint8_t alpha) {
    color.a = alpha;
    return color;
}

void CMapPathNode::Render(CToolRenderContext& context) {
    const GeneralOptions_t& options = GetEditorOptions().m_General;
    if (options.m_bShowGameObjectsOnly && !IsSelected()) return;
    // The path puts at most its collision tube into the selection pass then, so its nodes stay out
    // as well.
    if (options.m_bShowCollisionModels && context.IsSelectionPass()) return;
    const float size = (context.Is2DView() ? 4.0f : 5.0f) + float(IsSelected());
    const Color color = IsSelected() ? GetEditorOptions().m_Colors.Selection : Color(255, 255, 255, 255);
    const auto draw = [&](float radius, const Color& inside) {
        context.DrawHandle({.size = radius,
                            .shape = ToolHandleShape::Circle,
                            .color = inside,
                            .position = GetOrigin(),
                            .isOnTop = IsSelected()});
    };
    // The black disc covers all but the rim of the larger one, which leaves a ring: sizes 5 and 4
    // for an unselected node in 3D, 6 and 5 once it is selected.
    draw(size, color);
    draw(size - 1, {0, 0, 0, 255});
    constexpr float kReach = 16;
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    // Measured at the node's own origin, so the target keeps its reach of 16 pixels at any
    // distance.
    context.DrawSolidSphere(GetOrigin(), context.GetWorldSizeOfPixels(GetOrigin(), kReach), 5, 5, {255, 255, 255, 255});
}

void CMapPath::Render(CToolRenderContext& context) {
    const GeneralOptions_t& options = GetEditorOptions().m_General;
    if (options.m_bShowCollisionModels) {
        if (HasStaticCollision()) DrawCollision(context);
        if (context.IsSelectionPass()) return;
    }
    // Runs even when no line is to show, because the pick tubes and the on-top line of a selected
    // node don't depend on that.
    DrawCurve(context, IsSelected() || (!options.m_bShowGameObjectsOnly && options.m_bShowHelpers), true);
}

void CMapPath::DrawCollision(CToolRenderContext& context) const {
    constexpr Color kCollision{128, 192, 255, 128};
    const TubeMesh_t tube = BuildCollisionMesh();
    std::vector<ToolVertex_t> vertices;
    // Writes out one vertex per index, so corners shared by triangles are repeated. Where the tube
    // has too few normals, one that points up stands in.
    for (const int i : tube.indices)
        vertices.push_back({.position = tube.positions[i],
                            .normal = i < tube.normals.Count() ? tube.normals[i] : Vector(0, 0, 1),
                            .color = kCollision});
    // The tube is in the path's own space, whereas DrawCurve works with world points and needs no
    // transform.
    const ToolTransformScope place(context, GetTransformMatrix());
    for (const ToolRenderMode_t mode : context.GetCollisionModes()) {
        const ToolModeScope scope(context, mode);
        context.DrawVertexBatch(vertices);
    }
}

void CMapPath::DrawCurve(CToolRenderContext& context, bool showsLine, bool canBeClicked) const {
    const CUtlVector<CMapPathNode*> nodes = GetPathNodes();
    const CUtlVector<BezierPathNode_t> points = GetControlPoints(Space::World);
    const bool isNodeSelected = std::ranges::any_of(nodes, [](const CMapPathNode* node) { return node->IsSelected(); });
    const Color selection = GetEditorOptions().m_Colors.Selection;
    // The smaller count keeps both arrays in range; with fewer than two nodes there is no segment.
    for (int i = 0; i + 1 < std::min(nodes.Count(), points.Count()); ++i) {
        const bool isSelected = IsSelected() || nodes[i]->IsSelected() || nodes[i + 1]->IsSelected();
        const Color color = WithAlpha(isSelected ? selection : Color(255, 255, 255, 255), 192);
        const auto &start = points[i], &end = points[i + 1];
        // Tangents are offsets from their nodes, so both are added: ends at 0 and 9 with tangents
        // 3 and -3 give 0, 3, 6, 9.
        const Vector control[] = {
            start.position, start.position + start.outTangent, end.position + end.inTangent, end.position};
        std::array<Vector, 24> curve;
        SampleCubicBezier(control, curve.data(), int(curve.size()));
        const auto draw = [&](int mode, float depthBias, const Color& lineColor) {
            const ToolModeScope lines(context, mode);
            context.SetDepthBias(depthBias);
            context.SetColor(lineColor);
            context.DrawPolyLine(curve);
            context.SetDepthBias(0);
        };
        if (showsLine) {
            draw(TOOLMODE_WIRE, 4, {0, 0, 0, 255});
            draw(TOOLMODE_WIRE_TRANSLUCENT_THICK, 2, color);
        }
        // One selected node brings the whole curve on top, but only its own segments take the
        // selection colour: with C of A, B, C selected, A to B stays white.
        if (IsSelected() || isNodeSelected) draw(TOOLMODE_WIRE_TRANSLUCENT_ON_TOP, 2, WithAlpha(color, 128));
        if (!canBeClicked) continue;
        constexpr float kReach = 8;
        const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
        // Each end is sized where it stands, so a segment that recedes keeps 8 pixels of reach at
        // both.
        context.DrawSolidTube(curve,
                              context.GetWorldSizeOfPixels(curve.front(), kReach),
                              context.GetWorldSizeOfPixels(curve.back(), kReach),
                              4);
    }
}
