/*
 * Shows a box at a node, either fixed or read from two of the node's keys. The factory makes the
 * second kind, whose box starts out empty and is filled as key values arrive. Bounds, drawing and
 * hit tests go through GetWorldBox, so they agree on where the box is.
 */
#include "mapdoc/boxes/boxhelper.h"

#include "mapdoc/helperfactory.h"
#include "mapdoc/hittest.h"
#include "mapdoc/nodedrawing.h"
#include "morv0/parse.h"

// Only "wirebox", in whatever case, reads its keys as offsets from the node; see the flag's use in
// GetWorldBox.
std::unique_ptr<CBaseHelper> CreateAlignedBoxHelper(const CFGDClassHelper& description, CMapNode&) {
    if (description.parameters.size() < 2) return nullptr;
    return std::make_unique<CAlignedBoxHelper>(
        description.parameters[0], description.parameters[1], K_stricmp_fast(description.name, "wirebox") == 0);
}

static AABB_t MoveBox(const AABB_t& box, const Vector& offset) {
    AABB_t moved;
    moved.Init(box.m_vMinBounds + offset, box.m_vMaxBounds + offset);
    return moved;
}

AABB_t CAlignedBoxHelper::GetWorldBox() const {
    return m_bInWorld ? m_Box : MoveBox(m_Box, GetOwnerNode()->GetOrigin());
}

// Numbers that the text lacks stay as they are.
void CAlignedBoxHelper::OnKeyValueChanged(const char* name, const char* value) {
    // A fixed box has an empty key name, which must not be matched against names of keys.
    if (!IsDrivenByKeys()) return;
    const bool isMins = K_stricmp_fast(name, m_MinsKey) == 0;
    if (!isMins && K_stricmp_fast(name, m_MaxsKey) != 0) return;
    // The three coordinates are written in place as one run of floats from x on.
    ScanFloats(value, std::span(isMins ? &m_Box.m_vMinBounds.x : &m_Box.m_vMaxBounds.x, 3));
    GetOwnerNode()->InvalidateBounds();
    GetOwnerNode()->InvalidateRenderables();
}

void CAlignedBoxHelper::AddBounds(AABB_t& full, AABB_t& world, AABB_t& local, AABB_t& content) const {
    const AABB_t box = GetWorldBox();
    full.AddBox(box);
    local.AddBox(MoveBox(box, -GetOwnerNode()->GetOrigin()));
    // A box from keys counts for the full and local bounds alone; a fixed one also adds to the
    // world and content bounds.
    if (IsDrivenByKeys()) return;
    world.AddBox(box);
    content.AddBox(box);
}

void CAlignedBoxHelper::Render(CToolRenderContext& context) {
    const AABB_t box = GetWorldBox();
    Color color = GetOwnerNode()->GetRenderColor();
    color.a = 255;
    if (!IsDrivenByKeys()) return DrawNodeBox(context, *GetOwnerNode(), box, color);
    {
        const ToolModeScope wire(context, TOOLMODE_WIRE);
        context.SetColor(color);
        context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
    }
    // The solid box is there for picking alone, so a click inside the edges finds the node
    // although the box looks hollow.
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    context.DrawSolidBox(box.m_vMinBounds, box.m_vMaxBounds);
}

void CAlignedBoxHelper::HitTest(CHitTestQuery& query, const matrix3x4_t& transform) {
    HitTestBox(query, GetWorldBox(), GetOwnerNode(), transform);
}
