/*
 * Gathers what an object draws into batches, one scene object for each combination of primitive,
 * material state, layer, flags and depth bias. Vertices pass through AddVertices to GetBatch,
 * which finds the batch that fits or makes one and hands its container to the target's binding.
 * They stay in local coordinates until a flush applies the transform that holds and lets go of the
 * batches. That's why a change of transform flushes first, while a change of mode only drops the
 * cached state and leads to another batch.
 */
#include "toolrender/rendercontext.h"

#include "iface/globals.h"
#include "iface/meshsystem.h"
#include "morv0/logging.h"
#include "toolrender/vertexlist.h"

namespace {

// As -1 has all bits set, GetMaterialState has to compare with it before it tests single flags.
constexpr int kSelectionMode = -1; // not a flag word

// Flags of ToolStateFlags_t for each mode; the unnamed bits are values for the shaders.
constexpr int kModeFlags[TOOLMODE_COUNT] = {
    0x00, 0x00, 0x00, 0x01, 0x11,           0x21,           0x03,           0x13, // 0 to 7
    0x23, 0x81, 0x91, 0x00, 0x10,           0x08,           0x20,           0x04, // 8 to 15
    0x14, 0x0c, 0x24, 0x02, 0x12,           0x0a,           0x22,           0x06, // 16 to 23
    0x16, 0x0e, 0x26, 0x00, kSelectionMode, kSelectionMode, kSelectionMode, 0x10,
};

} // namespace

// Both stacks start with the target's entry, which the pops never remove, so back() is always
// valid. It counts towards MAX_DEPTH: of 8 entries, 7 can be pushed.
CToolRenderContext::CToolRenderContext(const Target_t& target)
    : m_Target(target), m_Modes{target.mode}, m_Transforms{target.transform} {}

// Flushing reaches into batches whose containers the binding holds, so these have to live until
// then.
CToolRenderContext::~CToolRenderContext() { Flush(); }

bool CToolRenderContext::AddContainer(std::unique_ptr<IToolSceneObjectContainer> container) {
    if (!m_Target.binding || !container) return false;
    m_Target.binding->AddContainer(std::move(container));
    return true;
}

// Only the depth grows for nested objects: with B begun inside A, triangles count as A's until
// both have ended.
void CToolRenderContext::BeginObject(const ToolHitOwner_t& owner) {
    if (m_nObjectDepth++ > 0) return;
    m_Object = owner;
    // Open batches go on with a new range instead of being flushed, so one scene object can hold
    // triangles of several owners.
    for (const auto& [key, batch] : m_Batches)
        if (key.primitive == RENDER_TRIANGLES) batch->BeginHitTestRange(owner);
}

void CToolRenderContext::EndObject() {
    if (m_nObjectDepth == 0) return Warning("CToolRenderContext::EndObject - no object was begun\n");
    if (--m_nObjectDepth > 0) return;
    m_Object = {};
    // An empty owner has no find function, so triangles added after this are nobody's.
    for (const auto& [key, batch] : m_Batches)
        if (key.primitive == RENDER_TRIANGLES) batch->BeginHitTestRange({});
}

bool CToolRenderContext::PushRenderMode(int mode) {
    if (m_Modes.size() >= size_t(MAX_DEPTH)) {
        Warning("CToolRenderContext::PushRenderMode - exceeded stack depth\n");
        return false;
    }
    // Pushes a copy of the mode that holds when the new one is unknown or TOOLMODE_KEEP, so that a
    // pop is due all the same. With 3 on top, both 2 and 40 push another 3 and return true.
    const bool isKnown = mode >= 0 && mode < TOOLMODE_COUNT && mode != TOOLMODE_KEEP;
    m_Modes.push_back(isKnown ? mode : m_Modes.back());
    // The state is worked out again when somebody asks. Batches stay open, and returning to a mode
    // continues the one it had.
    m_State.reset();
    return true;
}

void CToolRenderContext::PopRenderMode() {
    if (m_Modes.size() < 2) return Warning("CToolRenderContext::PopRenderMode - stack underflow\n");
    m_Modes.pop_back();
    m_State.reset();
}

std::span<const ToolRenderMode_t> CToolRenderContext::GetCollisionModes(bool isAlone) const {
    // Static, because the returned spans point into these arrays.
    static constexpr ToolRenderMode_t kAlone[] = {TOOLMODE_COLLISION_ALONE}, kToPick[] = {TOOLMODE_WIRE},
                                      kOverSurfaces[] = {TOOLMODE_WIRE_THICK, TOOLMODE_COLLISION};
    // Decided first, so it holds in a selection pass too.
    if (isAlone) return kAlone;
    return IsSelectionPass() ? std::span<const ToolRenderMode_t>(kToPick) : kOverSurfaces;
}

bool CToolRenderContext::PushTransform(const matrix3x4_t& transform) {
    if (m_Transforms.size() >= size_t(MAX_DEPTH)) {
        Warning("CToolRenderContext::PushTransform - busted through MAX_MATRIX_STACK_DEPTH (%d)\n", MAX_DEPTH);
        return false;
    }
    Flush(); // what was drawn is in the coordinates that hold until now
    m_Transforms.push_back(transform);
    return true;
}

// The given transform is applied to a point first, then the one that holds. When this returns
// false, nothing was pushed and no pop is due.
bool CToolRenderContext::PushConcatenatedTransform(const matrix3x4_t& transform) {
    matrix3x4_t combined;
    ConcatTransforms(m_Transforms.back(), transform, combined);
    return PushTransform(combined);
}

void CToolRenderContext::PopTransform() {
    if (m_Transforms.size() < 2) return Warning("CToolRenderContext::PopTransform - matrix stack underflow\n");
    // Has to come before the pop, since Flush takes the transform from the top of the stack.
    Flush();
    m_Transforms.pop_back();
}

// Asking for the view marks the drawing as dependent on it, so it's repeated when the camera
// moves. Without a view, 6 pixels are 6 units.
float CToolRenderContext::GetWorldSizeOfPixels(const Vector& point, float pixels) const {
    const ToolView_t* view = GetView();
    return view ? view->PixelOffsetToWorld(GetTransform().TransformVector(point), {pixels, 0}).Length() : pixels;
}

void CToolRenderContext::SetDepthBias(float bias) {
    if (bias == m_flDepthBias) return;
    FlushLines(); // their material depends on whether there is one
    m_flDepthBias = bias;
    // The cached state may hold the flag for a depth bias.
    m_State.reset();
}

// Expects a normal of unit length. One that points straight up gets about 0.93, one straight down
// about 0.37.
float CToolRenderContext::GetShadingFactor(const Vector& normal) {
    static const Vector toLight = VectorNormalized({1, 2, 3});
    return DotProduct(normal, toLight) * 0.35f + 0.65f;
}

// The reference holds until the mode or the depth bias changes.
const ToolRenderState_t& CToolRenderContext::GetMaterialState() const {
    if (m_State) return *m_State;
    // The target's mode enters the stack unchecked, so the index is clamped: 40 would read entry
    // 31.
    int flags = kModeFlags[std::clamp(GetRenderMode(), 0, TOOLMODE_COUNT - 1)];
    if (flags == kSelectionMode)
        return m_State.emplace(GetSelectionOverlayState(GetRenderMode() == TOOLMODE_SELECTION_TWO_SIDED));
    if (flags & TOOLSTATE_WIRE)
        flags |= (Is2DView() * TOOLSTATE_2D_VIEW) | ((m_flDepthBias != 0) * TOOLSTATE_DEPTH_BIAS);
    return m_State.emplace(GetModeRenderState(uint32_t(flags)));
}

CToolRenderContext::ObjectState_t CToolRenderContext::GetSceneObjectState() const {
    return GetSceneObjectState(GetMaterialState());
}

// For the layer, a token comes first, then a number from SetLayer, then the screen's layer in a
// screen world, and last that of the state. Without a mesh system, sortId and the flags start at
// 0.
CToolRenderContext::ObjectState_t CToolRenderContext::GetSceneObjectState(const ToolRenderState_t& state) const {
    constexpr uint64_t kMapFlags = 0xc2100000001; // of objects that are drawn with the map itself
    ObjectState_t result{};
    result.layer = m_LayerToken;
    if (result.layer == CUtlStringToken()) {
        const int ownLayer = m_Target.kind == SCENEWORLD_SCREEN ? int(TOOLLAYER_SCREEN) : state.layer;
        result.layer = GetToolLayerToken(m_nLayer ? m_nLayer : ownLayer);
    }
    if (g_pMeshSystem) {
        result.sortId = g_pMeshSystem->GetSortId(state.material);
        if (state.layer == TOOLLAYER_NONE) result.flags = g_pMeshSystem->GetDefaultFlags(result.sortId, kMapFlags);
    }
    // Clearing wins over setting: flags 0x1 with 0x6 to set and 0x3 to clear give 0x4.
    result.flags = (result.flags | m_Target.flagsToSet) & ~m_Target.flagsToClear;
    return result;
}

CVertexListSceneObject* CToolRenderContext::GetBatch(RenderPrimitive_t primitive, const ToolRenderState_t& state) {
    if (!m_Target.binding) return nullptr; // nobody would delete it
    const ObjectState_t objectState = GetSceneObjectState(state);
    // Lines stay ordinary ones, even in TOOLMODE_PICK_ONLY.
    const bool isPickOnly = GetRenderMode() == TOOLMODE_PICK_ONLY && primitive != RENDER_LINES;
    const BatchKey_t key{primitive, state, objectState.layer, objectState.flags, isPickOnly, m_flDepthBias};
    const auto known = m_Batches.find(key);
    if (known != m_Batches.end()) return known->second;

    CVertexListSceneObject* batch = CVertexListSceneObject::Create({.primitive = primitive,
                                                                    .state = state,
                                                                    .layer = objectState.layer,
                                                                    .flags = objectState.flags,
                                                                    .depthBias = m_flDepthBias,
                                                                    .isPickOnly = isPickOnly},
                                                                   m_Target.world);
    // A failure isn't remembered, so the next call tries again.
    if (!batch) return nullptr;
    AddContainer(batch->MakeContainer());
    // A batch made while an object is open has missed the loop in BeginObject.
    if (m_nObjectDepth > 0 && primitive == RENDER_TRIANGLES) batch->BeginHitTestRange(m_Object);
    return m_Batches[key] = batch;
}

void CToolRenderContext::AddVertices(RenderPrimitive_t primitive, std::span<const ToolVertex_t> vertices) {
    // Otherwise GetBatch could make a scene object with nothing in it.
    if (vertices.empty()) return;
    if (CVertexListSceneObject* batch = GetBatch(primitive)) batch->AddVertices(vertices);
}

// One transform fits all open batches, since each push and pop flushes. The scene objects live on
// in the binding, but the same state drawn later starts a new one: lines and triangles under two
// transforms make four.
void CToolRenderContext::Flush() {
    for (const auto& [key, batch] : m_Batches) batch->TransformVertices(GetTransform());
    m_Batches.clear();
}

// Batches of other primitives stay open and keep growing.
void CToolRenderContext::FlushLines() {
    std::erase_if(m_Batches, [&](const auto& entry) {
        if (entry.first.primitive != RENDER_LINES) return false;
        entry.second->TransformVertices(GetTransform());
        return true;
    });
}
