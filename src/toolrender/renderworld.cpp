/*
 * Keeps the scene worlds of a document in step with its renderables. A change puts a binding on
 * its scene world's dirty list, and the next update clears that binding and has the owner draw
 * into it again. Worlds of the render world are shown by all views, while each view adds three of
 * its own, whose bindings are also redrawn when its camera moves and they depend on it. Hit tests
 * look through cached boxes first, refreshing just those that were reported old.
 */
#include "toolrender/renderworld.h"

#include "iface/globals.h"
#include "toolrender/rendercontext.h"
#include "toolrender/texturecache.h"

#include <algorithm>

// --- CToolSceneWorld ------------------------------------------------------------------------------------------

CToolSceneWorld::CToolSceneWorld(const std::string& name, SceneWorldKind_t kind, CToolViewWorlds* view)
    : m_pView(view), m_Kind(kind),
      m_pSceneWorld(g_pSceneSystem ? g_pSceneSystem->CreateSceneWorld(name.c_str(), kind) : nullptr) {}

CToolSceneWorld::~CToolSceneWorld() {
    if (m_pSceneWorld && g_pSceneSystem) g_pSceneSystem->ReleaseSceneWorld(m_pSceneWorld);
}

// A step of four per view leaves room for the three kinds that a view has, so two views with
// different indexes share no number.
int CToolSceneWorld::GetIndex() const { return m_pView ? m_Kind + 4 * m_pView->GetIndex() : m_Kind; }

// A binding is listed when its first reason arrives; later ones just add bits. Reasons 1 and then
// 4 give dirty 5 and one entry. One that still waits in m_Updating stays there and is drawn in the
// running update.
void CToolSceneWorld::Invalidate(RenderableWorldBinding_t& binding, uint32_t reasons) {
    if (m_bSuspended || !m_pSceneWorld || !reasons) return;
    if (!binding.dirty) {
        binding.dirtyIndex = int(m_Dirty.size());
        m_Dirty.push_back(&binding);
    }
    binding.dirty |= reasons;
}

void CToolSceneWorld::RemoveDirty(RenderableWorldBinding_t& binding) {
    const int index = binding.dirtyIndex;
    for (std::vector<RenderableWorldBinding_t*>* list : {&m_Dirty, &m_Updating}) {
        // The index alone doesn't tell which list the binding is in, as both may be long enough,
        // so the entry itself is compared. The last entry then fills the gap: A, B, C without A is
        // C, B, and C's index becomes 0.
        if (index < 0 || index >= int(list->size()) || (*list)[index] != &binding) continue;
        (*list)[index] = list->back();
        (*list)[index]->dirtyIndex = index;
        list->pop_back();
    }
    binding.dirty = 0;
    binding.dirtyIndex = -1;
}

static void Draw(RenderableWorldBinding_t& binding) {
    // What was drawn before goes first, so an owner that has become invisible ends up with nothing
    // in this world.
    binding.Clear();
    binding.dependsOnView = false;
    if (!binding.owner.IsVisible()) return;

    const CToolSceneWorld& world = binding.world;
    const CToolViewWorlds* view = world.GetView();
    IToolRenderCallbacks& callbacks = *binding.owner.GetOwner();
    CToolRenderContext::Target_t target{.world = world.GetSceneWorld(),
                                        .binding = &binding.common,
                                        .kind = world.GetKind(),
                                        .view = view ? &view->camera : nullptr,
                                        .pass = view ? view->pass : nullptr};
    {
        CToolRenderContext context(target);
        callbacks.PreRender(context);
        binding.dependsOnView |= context.UsesView();
    }
    ToolRenderInstances instances;
    callbacks.GetRenderInstances(instances);
    for (auto& instance : instances) {
        // Taken before the next line moves the instance into the binding.
        target.instance = instance.get();
        target.binding = &binding.AddInstance(std::move(instance));
        CToolRenderContext context(target);
        callbacks.Render(context);
        binding.dependsOnView |= context.UsesView();
    }
    callbacks.PostRender();
}

void CToolSceneWorld::Update() {
    // Positions stay the same in the move, so each dirtyIndex still fits. What gets dirty from
    // here on collects in m_Dirty for the next update.
    m_Updating = std::move(m_Dirty);
    m_Dirty.clear();
    while (!m_Updating.empty()) {
        RenderableWorldBinding_t& binding = *m_Updating.back();
        // Before drawing, so that a change made by the drawing itself is listed anew instead of
        // being wiped out afterwards.
        RemoveDirty(binding);
        Draw(binding);
    }
}

// --- CToolViewWorlds ------------------------------------------------------------------------------------------

CToolViewWorlds::CToolViewWorlds(CToolRenderWorld& world, const std::string& name) : m_pWorld(&world) {
    while (std::ranges::find(world.m_Views, m_nIndex, &CToolViewWorlds::m_nIndex) != world.m_Views.end()) ++m_nIndex;
    const std::string prefix = world.m_Name + " " + name;
    // In the order of the kinds, since GetWorld takes the distance from SCENEWORLD_SCREEN as the
    // index.
    for (const auto& [suffix, kind] : {std::pair(" Screen", SCENEWORLD_SCREEN),
                                       {" Tools", SCENEWORLD_TOOLS},
                                       {" Highlights", SCENEWORLD_HIGHLIGHTS}})
        m_Worlds.push_back(std::make_unique<CToolSceneWorld>(prefix + suffix, kind, this));
    world.m_Views.push_back(this);
    for (CToolRenderable* renderable : world.m_Renderables) renderable->Invalidate(this);
}

// The bindings have to go while the scene worlds still exist; m_Worlds is destroyed after this
// body.
CToolViewWorlds::~CToolViewWorlds() {
    if (!m_pWorld) return;
    for (CToolRenderable* renderable : m_pWorld->m_Renderables)
        for (const auto& world : m_Worlds) renderable->DestroyBinding(*world);
    std::erase(m_pWorld->m_Views, this);
}

CToolSceneWorld& CToolViewWorlds::GetWorld(SceneWorldKind_t kind) const { return *m_Worlds[kind - SCENEWORLD_SCREEN]; }

// Worlds without a scene are left out. Once the render world has gone, just the view's own remain.
std::vector<ISceneWorld*> CToolViewWorlds::GetSceneWorlds() const {
    std::vector<ISceneWorld*> scenes;
    const auto add = [&](const CToolSceneWorld& world) {
        if (world.GetSceneWorld()) scenes.push_back(world.GetSceneWorld());
    };
    if (m_pWorld)
        for (const auto& world : m_pWorld->m_Worlds) add(*world);
    for (const auto& world : m_Worlds) add(*world);
    return scenes;
}

// --- CToolRenderWorld -----------------------------------------------------------------------------------------

CToolRenderWorld::CToolRenderWorld(std::string name)
    : m_Name(std::move(name)), m_pTextureCache(std::make_unique<CToolTextureCache>()) {
    const char* const kSuffixes[] = {
        " SceneWorld AllViews", " AllViewsDirectLight", " AllViewsIndirectLight", " AllViewsParticles"};
    for (int kind = 0; kind < int(m_Worlds.size()); ++kind)
        m_Worlds[kind] = std::make_unique<CToolSceneWorld>(m_Name + kSuffixes[kind], SceneWorldKind_t(kind));
}

// Relies on Unregister to shorten m_Renderables, or the loop would not end. Views that outlive
// this object get a null pointer, by which their destructor knows that there is nothing to leave.
CToolRenderWorld::~CToolRenderWorld() {
    while (!m_Renderables.empty()) m_Renderables.back()->Unregister();
    for (CToolViewWorlds* view : m_Views) view->m_pWorld = nullptr;
}

// The slot is the index into both m_Renderables and m_HitBoxes, so the two must grow and shrink
// together.
void CToolRenderWorld::Add(CToolRenderable& renderable) {
    renderable.m_nSlot = int(m_Renderables.size());
    m_Renderables.push_back(&renderable);
    m_HitBoxes.emplace_back();
    for (const auto flag :
         {CToolRenderable::IN_FIRST_LIST, CToolRenderable::IN_SECOND_LIST, CToolRenderable::UPDATES_EACH_FRAME})
        if (renderable.GetFlags() & flag) GetList(flag).push_back(&renderable);
}

// The last renderable moves into the free slot, and its box with it. If the last one is the one
// that goes, the assignments change nothing and the pops remove it. Its slot is needed until the
// boxes are done, so it is reset after them.
void CToolRenderWorld::Remove(CToolRenderable& renderable) {
    CToolRenderable* const last = m_Renderables.back();
    m_Renderables[renderable.m_nSlot] = last;
    last->m_nSlot = renderable.m_nSlot;
    m_Renderables.pop_back();
    m_HitBoxes[renderable.m_nSlot] = m_HitBoxes.back();
    m_HitBoxes.pop_back();
    renderable.m_nSlot = -1;
    if (std::scoped_lock lock(m_HitBoxMutex); renderable.m_nOldHitBox >= 0) {
        m_OldHitBoxes.back()->m_nOldHitBox = renderable.m_nOldHitBox;
        m_OldHitBoxes[size_t(renderable.m_nOldHitBox)] = m_OldHitBoxes.back();
        m_OldHitBoxes.pop_back();
        renderable.m_nOldHitBox = -1;
    }
    for (const auto flag :
         {CToolRenderable::IN_FIRST_LIST, CToolRenderable::IN_SECOND_LIST, CToolRenderable::UPDATES_EACH_FRAME})
        if (renderable.GetFlags() & flag) std::erase(GetList(flag), &renderable);
}

std::vector<CToolRenderable*>& CToolRenderWorld::GetList(CToolRenderable::Flags_t flag) {
    return m_Lists[flag == CToolRenderable::IN_FIRST_LIST ? 0 : flag == CToolRenderable::IN_SECOND_LIST ? 1 : 2];
}

void CToolRenderWorld::RunFrameCallbacks(float seconds) {
    const std::vector<CToolRenderable*>& current = m_Lists[2];
    // Goes through a copy, as callbacks may change the list. Each pointer is looked up before use,
    // so one that an earlier call removed is skipped, and one added meanwhile waits for the next
    // frame.
    for (CToolRenderable* renderable : std::vector(current)) // a call may end others
        if (std::ranges::find(current, renderable) != current.end()) renderable->GetOwner()->UpdateFrame(seconds);
}

void CToolRenderWorld::UpdateRenderables() {
    if (m_bUpdating) return; // an object that draws itself has no use for the others
    for (CToolViewWorlds* view : m_Views) {
        // Remembers the new camera and compares it with the one before. A moved camera affects
        // bindings whose drawing used the view; a change between 2D and 3D affects all in the
        // view's worlds.
        const ToolView_t drawn = std::exchange(view->m_DrawnCamera, view->camera);
        if (drawn == view->camera) continue;
        const bool isOtherKind = drawn.is2D != view->camera.is2D; // in which objects look different
        for (const CToolRenderable* renderable : m_Renderables)
            for (const auto& world : view->m_Worlds)
                if (RenderableWorldBinding_t* binding = renderable->FindBinding(*world);
                    binding && (binding->dependsOnView || isOtherKind))
                    world->Invalidate(*binding, 1);
    }
    m_bUpdating = true;
    for (const auto& world : m_Worlds) world->Update();
    for (const CToolViewWorlds* view : m_Views)
        for (const auto& world : view->m_Worlds) world->Update();
    m_bUpdating = false;
}

void CToolRenderWorld::AddOldHitBox(CToolRenderable& renderable) {
    std::scoped_lock lock(m_HitBoxMutex);
    if (renderable.m_nOldHitBox >= 0) return;
    renderable.m_nOldHitBox = int(m_OldHitBoxes.size());
    m_OldHitBoxes.push_back(&renderable);
}

// The lock covers just the taking of the list. GetHitBox runs without it, because one that led
// back to AddOldHitBox would wait for itself. The indexes are reset under the lock, so a later
// change is listed again.
void CToolRenderWorld::UpdateHitBoxes() const {
    std::vector<CToolRenderable*> old;
    {
        std::scoped_lock lock(m_HitBoxMutex);
        old.swap(m_OldHitBoxes);
        for (CToolRenderable* renderable : old) renderable->m_nOldHitBox = -1;
    }
    for (const CToolRenderable* renderable : old) m_HitBoxes[size_t(renderable->m_nSlot)] = renderable->GetHitBox();
}

void CToolRenderWorld::HitTest(CHitTestQuery& query, const CToolViewWorlds* view) const {
    UpdateHitBoxes();
    const Vector margin(1, 1, 1); // for rounding: each container looks exactly
    for (size_t i = 0; i < m_Renderables.size(); ++i) {
        const AABB_t& box = m_HitBoxes[i];
        // A box from 0 to 10 is tested as -1 to 11. Invalid boxes can't be hit.
        if (!box.IsValid() || !query.RaysIntersectBox({box.m_vMinBounds - margin, box.m_vMaxBounds + margin})) continue;
        if (m_Renderables[i]->IsVisible()) m_Renderables[i]->HitTest(query, view);
    }
}

// Null for the kinds that belong to single views.
CToolSceneWorld* CToolRenderWorld::GetWorld(SceneWorldKind_t kind) const {
    return kind >= 0 && size_t(kind) < m_Worlds.size() ? m_Worlds[kind].get() : nullptr;
}
