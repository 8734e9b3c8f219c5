/*
 * Keeps what one object has drawn, in one binding per scene world, and has it drawn anew or moved
 * when it changes. Invalidate makes the bindings on demand and hands them to their worlds together
 * with the reasons. A binding holds what the object drew for itself and what it drew for its
 * instances; hit tests, boxes and collected objects are gathered over both. A new transform goes
 * straight to the bindings and makes none of them dirty. Without a world, Invalidate and
 * SetVisible do nothing.
 */
#include "toolrender/renderable.h"

#include "toolrender/renderworld.h"

RenderableWorldBinding_t::~RenderableWorldBinding_t() { world.RemoveDirty(*this); }

// Each instance has its own allocation, so the returned reference stays valid while the vector
// grows, until Clear or the end of the binding.
CRenderableBinding& RenderableWorldBinding_t::AddInstance(std::unique_ptr<const ToolRenderInstance_t> seen) {
    Instance_t& instance = *instances.emplace_back(new Instance_t{std::move(seen), CRenderableBinding(&owner)});
    Place(instance);
    return instance.drawn;
}

void RenderableWorldBinding_t::UpdateTransform() {
    if (world.GetKind() != SCENEWORLD_SCREEN) common.SetTransform(owner.GetTransform());
    for (const auto& instance : instances) Place(*instance);
}

// A point goes through the owner's transform first, then through the instance's. If the owner
// moves by (10, 0, 0) and the instance turns by 90 degrees around z, the origin lands at (0, 10,
// 0).
void RenderableWorldBinding_t::Place(Instance_t& instance) const {
    if (world.GetKind() == SCENEWORLD_SCREEN) return;
    matrix3x4_t placed;
    ConcatTransforms(instance.seen->transform, owner.GetTransform(), placed);
    instance.drawn.SetTransform(placed);
}

void RenderableWorldBinding_t::Clear() {
    common.Clear();
    instances.clear();
}

CToolRenderable::CToolRenderable(uint32_t worlds, uint32_t flags) : m_nWorlds(worlds), m_nFlags(flags) {}

CToolRenderable::~CToolRenderable() { Unregister(); }

// Bindings are dropped even when the world is the same as before. With a null world the owner is
// remembered, but the object counts as unregistered.
void CToolRenderable::Register(IToolRenderCallbacks* owner, CToolRenderWorld* world) {
    Unregister();
    m_pOwner = owner;
    m_pWorld = world;
    if (world) world->Add(*this);
}

void CToolRenderable::Unregister() {
    m_Bindings.clear(); // first: what moves on another thread tells the world
    if (m_pWorld) {
        m_pWorld->Remove(*this);
        for (CToolViewWorlds* view : m_pWorld->GetViews()) view->needsRedraw = true;
    }
    m_pWorld = nullptr;
    m_pOwner = nullptr;
}

// Worlds that are left lose their bindings at once, while new ones get theirs at the next
// Invalidate. From 0x30 to 0x10, `left` is 0x20, and the bindings in worlds of kind 5 go.
void CToolRenderable::SetWorlds(uint32_t worlds) {
    const uint32_t left = m_nWorlds & ~worlds;
    m_nWorlds = worlds;
    if (!left) return;
    for (auto& binding : m_Bindings)
        if (binding && left & 1u << binding->world.GetKind()) binding.reset();
}

void CToolRenderable::SetVisible(bool isVisible) {
    if (!m_pWorld || isVisible == IsVisible()) return;
    // Hidden ones don't get dirty, and this one has to once more, so that what it drew goes.
    m_nFlags |= ENABLED;
    Invalidate();
    // The bit may go only now, since Invalidate returns at once without it.
    if (!isVisible) m_nFlags &= ~ENABLED;
}

void CToolRenderable::SetInFirstWorldList(bool isIn) { SetFlag(IN_FIRST_LIST, isIn); }
void CToolRenderable::SetInSecondWorldList(bool isIn) { SetFlag(IN_SECOND_LIST, isIn); }

void CToolRenderable::SetFlag(Flags_t flag, bool isSet) {
    if (isSet == bool(m_nFlags & flag)) return;
    // The bit is known to differ here, so flipping it is enough. Without a world only the bit
    // changes, and no list.
    m_nFlags ^= flag;
    if (!m_pWorld) return;
    std::vector<CToolRenderable*>& list = m_pWorld->GetList(flag);
    if (isSet)
        list.push_back(this);
    else
        std::erase(list, this);
}

// Kinds below SCENEWORLD_SCREEN exist once and are seen in all views; the others exist once for
// each view. So a call for one view that names a shared world makes all views redraw, yet leaves
// the other views' own worlds alone.
void CToolRenderable::Invalidate(CToolViewWorlds* view, uint32_t worlds, uint32_t reasons) {
    if (!m_pWorld || !IsVisible()) return;
    // Keeps the lambda from making bindings in worlds where this object isn't drawn.
    worlds &= m_nWorlds;
    const auto invalidate = [&](CToolSceneWorld& world) {
        if (worlds & 1u << world.GetKind()) world.Invalidate(GetOrCreateBinding(world), reasons);
    };
    bool isInAllViews = !view;
    for (int kind = SCENEWORLD_MAIN; kind < SCENEWORLD_SCREEN; ++kind) {
        invalidate(*m_pWorld->GetWorld(SceneWorldKind_t(kind)));
        isInAllViews |= bool(worlds & 1u << kind);
    }
    for (CToolViewWorlds* other : m_pWorld->GetViews()) {
        other->needsRedraw |= isInAllViews || other == view;
        if (view && other != view) continue;
        for (int kind = SCENEWORLD_SCREEN; kind < SCENEWORLD_KIND_COUNT; ++kind)
            invalidate(other->GetWorld(SceneWorldKind_t(kind)));
    }
}

bool CToolRenderable::IsDirty(const CToolSceneWorld& world) const {
    const RenderableWorldBinding_t* binding = FindBinding(world);
    return binding && binding->dirty;
}

void CToolRenderable::SetTransform(const matrix3x4_t& transform) {
    if (transform == m_Transform) return;
    // Stored before the bindings are updated, since they read it back through their owner.
    m_Transform = transform;
    for (const auto& binding : m_Bindings)
        if (binding) binding->UpdateTransform();
    if (m_pWorld)
        for (CToolViewWorlds* view : m_pWorld->GetViews()) view->needsRedraw = true;
}

RenderableWorldBinding_t& CToolRenderable::GetOrCreateBinding(CToolSceneWorld& world) {
    const size_t index = size_t(world.GetIndex());
    // Slots in between stay null, so loops over the bindings have to test for that: index 5 in an
    // empty vector makes six slots, all null at first.
    if (index >= m_Bindings.size()) m_Bindings.resize(index + 1);
    std::unique_ptr<RenderableWorldBinding_t>& binding = m_Bindings[index];
    if (!binding) {
        binding = std::make_unique<RenderableWorldBinding_t>(world, *this);
        // SetTransform reaches only bindings that exist, so a new one has to catch up with the
        // transform held by now.
        binding->UpdateTransform();
    }
    return *binding;
}

RenderableWorldBinding_t* CToolRenderable::FindBinding(const CToolSceneWorld& world) const {
    const size_t index = size_t(world.GetIndex());
    return index < m_Bindings.size() ? m_Bindings[index].get() : nullptr;
}

void CToolRenderable::DestroyBinding(const CToolSceneWorld& world) {
    if (FindBinding(world)) m_Bindings[size_t(world.GetIndex())].reset();
}

void CToolRenderable::ReleaseContainers() {
    for (const auto& binding : m_Bindings)
        if (binding) binding->Clear();
}

void CToolRenderable::HitTest(CHitTestQuery& query, const CToolViewWorlds* view) const {
    for (const auto& binding : m_Bindings) {
        // A world without a view is shared, so it's tested whichever view is asked for.
        if (!binding || (view && binding->world.GetView() && binding->world.GetView() != view)) continue;
        binding->common.HitTest(query);
        for (const auto& instance : binding->instances) {
            // Hits of an instance are gathered apart, since only they get its path. If GetHitPath
            // returns false, they are dropped.
            CHitTestQuery hits(query.GetRays(), query.GetFlags());
            instance->drawn.HitTest(hits);
            std::vector<void*> path;
            if (hits.GetResults().empty() || !instance->seen->GetHitPath(path)) continue;
            for (HitTestResult_t hit : hits.GetResults()) {
                // The instance's path goes in front: {A, B} and a hit with {C} give {A, B, C}.
                hit.path.insert(hit.path.begin(), path.begin(), path.end());
                query.AddHit(std::move(hit));
            }
        }
    }
}

AABB_t CToolRenderable::GetHitBox() const {
    AABB_t box;
    for (const auto& binding : m_Bindings) {
        if (!binding) continue;
        box.AddBox(binding->common.GetHitBox());
        for (const auto& instance : binding->instances) box.AddBox(instance->drawn.GetHitBox());
    }
    return box;
}

void CToolRenderable::InvalidateHitBox() {
    if (m_pWorld) m_pWorld->AddOldHitBox(*this);
}

// Takes the objects of all views, as there is no view to choose by.
void CToolRenderable::CollectObjects(std::vector<CSceneObject*>& objects) const {
    for (const auto& binding : m_Bindings) {
        if (!binding) continue;
        binding->common.CollectObjects(objects);
        for (const auto& instance : binding->instances) instance->drawn.CollectObjects(objects);
    }
}
