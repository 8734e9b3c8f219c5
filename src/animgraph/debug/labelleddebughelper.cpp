/*
 * Draws labelled shapes through the debug visualizer of the host's scene system, and shares one
 * renderer among the modules of the process. Each shape goes the same way: it asks for the
 * visualizer, gives up without one, takes the lock, places its label, and brings its points into
 * the world with the transform on top of the calling thread's stack. DrawLabel and DrawLine apply
 * that transform themselves, so they must get points that aren't transformed yet.
 */
#include "animgraph/debug/labelleddebughelper.h"

#include "animgraph/convars.h"
#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "iface/sharedobjects.h"

#include <algorithm>
#include <cmath>

// Belongs to the thread and not to a helper object, so pushing and popping need no lock, but both
// have to happen on the same thread.
static thread_local std::vector<CTransform> s_Transforms;

static CTransform GetTransform() { return s_Transforms.empty() ? CTransform() : s_Transforms.back(); }
// Hosts come and go, so nobody keeps it.
static IDebugVisualizer* GetVisualizer() { return g_pSceneSystem ? g_pSceneSystem->GetDebugVisualizer() : nullptr; }
// The switch is asked for at each shape and plays no part in GetSharedDebugRenderer, so drawing
// can be turned on and off while the renderer stays registered.
static IDebugVisualizer* GetShownVisualizer() {
    return labelled_debug_helper_enabled.GetOrDefault() ? GetVisualizer() : nullptr;
}
static float GetScale() { return labelled_debug_helper_scale.GetOrDefault(); }

static CLabelledDebugHelper& GetOwnHelper() {
    // Made on first use and never moved, so its address can be registered and later compared.
    static CLabelledDebugHelper helper;
    return helper;
}

IAnimationDebugRenderer* GetSharedDebugRenderer() {
    // A renderer that is already shared comes first, whichever module it is from. Our own is
    // offered only when there is a host to draw into.
    if (g_pSharedObjects)
        if (void* shared = g_pSharedObjects->FindSharedObject(ISharedObjects::DEBUG_RENDERER))
            return static_cast<IAnimationDebugRenderer*>(shared);
    if (!GetVisualizer()) return nullptr;
    // The shared pointer travels as void* and is cast back to this very interface, so it has to be
    // registered as this type and not as the helper's class.
    IAnimationDebugRenderer* own = &GetOwnHelper();
    if (g_pSharedObjects) g_pSharedObjects->RegisterSharedObject(ISharedObjects::DEBUG_RENDERER, own);
    return own;
}

void WithdrawSharedDebugRenderer() {
    const IAnimationDebugRenderer* own = &GetOwnHelper();
    // Another module's renderer stays registered.
    if (g_pSharedObjects && g_pSharedObjects->FindSharedObject(ISharedObjects::DEBUG_RENDERER) == own)
        g_pSharedObjects->WithdrawSharedObject(ISharedObjects::DEBUG_RENDERER);
}

void CLabelledDebugHelper::PushTransform(const CTransform& transform) { s_Transforms.push_back(transform); }
void CLabelledDebugHelper::PopTransform() {
    if (!s_Transforms.empty()) s_Transforms.pop_back();
}

void CLabelledDebugHelper::DrawLabel(const Vector& position, Color color, const CUtlString& label) {
    const bool showPosition = labelled_debug_helper_show_position.GetOrDefault();
    // Without show_text no positions are seen either; with show_position even an empty label is
    // drawn.
    if (!labelled_debug_helper_show_text.GetOrDefault() || (label.IsEmpty() && !showPosition)) return;
    IDebugVisualizer* const visualizer = GetVisualizer();
    if (!visualizer) return;
    // The numbers in the text are those of the world, after the transform.
    const Vector p = GetTransform().TransformPoint(position);
    const CUtlString text =
        showPosition ? CUtlString::CreateFormatted("%s (%.2f, %.2f, %.2f)", label.Get(), p.x, p.y, p.z) : label;
    visualizer->Text(p, text.Get(), color, 0);
}

void CLabelledDebugHelper::DrawLine(const Vector& from, const Vector& to, Color color, const CUtlString& label) {
    IDebugVisualizer* const visualizer = GetShownVisualizer();
    if (!visualizer) return;
    const std::lock_guard lock(m_Mutex);
    // Comes before the test for equal ends, since a line without length is a way to show just a
    // text.
    DrawLabel(to, color, label);
    if (from == to) return; // only the label
    const CTransform transform = GetTransform();
    visualizer->Line(transform.TransformPoint(from), transform.TransformPoint(to), color, 0);
}

void CLabelledDebugHelper::DrawSphere(const Vector& center, float radius, Color color, const CUtlString& label) {
    IDebugVisualizer* const visualizer = GetShownVisualizer();
    if (!visualizer) return;
    const std::lock_guard lock(m_Mutex);
    // The label sits at the unscaled radius: with radius 4 and a scale of 0.5 the sphere is drawn
    // with 2, but its label stays 4 above the center.
    DrawLabel(center + Vector(0, 0, radius), color, label);
    visualizer->Sphere(GetTransform().TransformPoint(center), radius * GetScale(), color, 0);
}

void CLabelledDebugHelper::DrawAxis(const CTransform& axis, float size, const CUtlString& label) {
    IDebugVisualizer* const visualizer = GetShownVisualizer();
    if (!visualizer) return;
    const std::lock_guard lock(m_Mutex);
    // At the tip of the z axis, before scaling.
    DrawLabel(axis.position + QuaternionRotate(axis.orientation, {0, 0, size}), {255, 255, 255, 255}, label);
    const CTransform seen = ConcatCTransforms(GetTransform(), axis);
    visualizer->Axis(QuaternionMatrix(seen.orientation, seen.position), size * GetScale(), 0);
}

void CLabelledDebugHelper::DrawBox(const Vector& center, const Quaternion& orientation, const Vector& size, Color color,
                                   const CUtlString& label) {
    IDebugVisualizer* const visualizer = GetShownVisualizer();
    if (!visualizer) return;
    const std::lock_guard lock(m_Mutex);
    DrawLabel(center, color, label);
    const CTransform seen = ConcatCTransforms(GetTransform(), {center, 1, orientation});
    // The corners are relative to the center: a size of (2, 4, 6) at scale 1 gives (-1, -2, -3)
    // and (1, 2, 3). GetScale is left out, so a box keeps its real size.
    const Vector half = size * (0.5f * seen.scale);
    visualizer->Box(seen.position, half * -1.0f, half, seen.orientation, color, 0);
}

// A slice of a pie. The arrow shows which way the angle goes.
void CLabelledDebugHelper::DrawArc(const Vector& center, const Vector& startDirection, const Vector& axis,
                                   float radians, float radius, Color color, const CUtlString& label) {
    IDebugVisualizer* const visualizer = GetShownVisualizer();
    if (!visualizer) return;
    const std::lock_guard lock(m_Mutex);
    // Across is a quarter turn on from start when the axis has length 1 and is perpendicular to
    // it. Then at(0) is start, and at gives across for 90 degrees.
    const Vector start = VectorNormalized(startDirection), across = CrossProduct(axis, start);
    const auto at = [&](float angle) { return start * std::cos(angle) + across * std::sin(angle); };
    const float arcRadius = radius * GetScale();
    // DrawLine locks again on this thread, which is why the mutex is recursive.
    DrawLine(center, center + start * radius, color, "");
    DrawLine(center + at(radians) * radius, center, color, "");
    // Halfway between the two edges: for 90 degrees and an arc radius of 10 that is 5 along start
    // and 5 along across.
    DrawLabel(center + (start + at(radians)) * (arcRadius / 2), color, label);

    // At least three pieces, so the loop below runs and from has a value for the arrow.
    const int segments = std::max(3, labelled_debug_helper_arc_segments.GetOrDefault());
    const float step = radians / float(segments);
    const CTransform transform = GetTransform();
    Vector from, to = transform.TransformPoint(center + start * arcRadius);
    for (int i = 1; i <= segments; ++i) {
        from = to;
        to = transform.TransformPoint(center + at(step * float(i)) * arcRadius);
        visualizer->Line(from, to, color, 0);
    }
    // Lies over the last piece of the arc, whose ends from and to still hold. A quarter turn in
    // three pieces has a step of about 0.52, which gives 5.2 here; small or negative steps give 1.
    visualizer->Arrow(from, to, transform.TransformPoint(across), std::clamp(10 * step, 1.0f, 10.0f), color, 0);
}
