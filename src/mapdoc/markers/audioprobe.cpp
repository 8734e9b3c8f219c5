/*
 * Gives both audio probes their bounds, hit tests and drawing. The sphere ignores rotation and
 * works in the coordinates of its origin, while the box works in local ones and applies its own
 * matrix. Changes of radius or size are passed on to the node system.
 */
#include "mapdoc/markers/audioprobe.h"

#include "mapdoc/hittest.h"
#include "mapdoc/nodedrawing.h"
#include "mathlib/matrix.h"

CLASS(CDriskAudioProbeNode, CMapNode, .label = "Audio Probe")
CLASS(CDriskAudioProbeBoxNode, CMapGroup, .label = "Audio Probe Box")

void CDriskAudioProbeNode::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const Vector extent(m_flRadius, m_flRadius, m_flRadius);
    local.AddBox(-extent, extent);
    // A radius of 32 at x = 100 reaches from 68 to 132.
    world.AddBox(GetOrigin() - extent, GetOrigin() + extent);
}

void CDriskAudioProbeNode::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    const Vector extent(m_flRadius, m_flRadius, m_flRadius);
    AABB_t box;
    // The cube around the sphere is tested, so its corners count as hits, too.
    box.Init(GetOrigin() - extent, GetOrigin() + extent);
    HitTestBox(query, box, this, transform);
}

void CDriskAudioProbeNode::Render(CToolRenderContext& context) {
    const ToolModeScope wire(context, TOOLMODE_WIRE);
    const Color color = GetLineColor(*this, context);
    context.DrawWireSphere(GetOrigin(), m_flRadius, 16, 9, &color);
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    // Drawn for picking only, so that clicks between the wires hit the probe.
    context.DrawSolidSphere(GetOrigin(), m_flRadius, 8, 5, color);
}

void CDriskAudioProbeNode::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    if (attribute == m_flRadius.GetAttribute()) OnNodeChanged(MAPNODE_CHANGED);
}

void CDriskAudioProbeBoxNode::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const Vector half = m_vSize.Get() * 0.5f;
    AABB_t placed;
    // A box 64 wide that is turned by 45 degrees needs about 90.5 in the world.
    TransformAABB(GetTransformMatrix(), -half, half, placed.m_vMinBounds, placed.m_vMaxBounds);
    local.AddBox(-half, half);
    world.AddBox(placed);
}

void CDriskAudioProbeBoxNode::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    matrix3x4_t toQuery;
    // The box's own matrix acts first, then the one of the query.
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    AABB_t box;
    box.Init(m_vSize.Get() * -0.5f, m_vSize.Get() * 0.5f);
    HitTestBoxEdges(query, box, this, toQuery);
}

void CDriskAudioProbeBoxNode::Render(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetTransformMatrix());
    // The scope above places the box, so it is drawn around zero.
    const Vector half = m_vSize.Get() * 0.5f;
    {
        const ToolModeScope wire(context, TOOLMODE_WIRE);
        context.SetColor(GetLineColor(*this, context));
        context.DrawWireBox(-half, half);
    }
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    context.DrawThickWireBox(-half, half, 8, true, true); // what is inside can be clicked
}

void CDriskAudioProbeBoxNode::OnAttributeChanged(CDmAttribute* attribute) {
    CMapGroup::OnAttributeChanged(attribute);
    if (attribute == m_vSize.GetAttribute()) OnNodeChanged(MAPNODE_CHANGED);
}
