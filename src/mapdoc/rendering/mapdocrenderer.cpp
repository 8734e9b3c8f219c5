/*
 * Draws a map document with one NodeRenderer for each node it was told of, which draws the node
 * and its helpers for the visible instance paths. Callbacks from the document invalidate renderers
 * or note what has changed. UpdateRenderables then works through those notes, from moved content
 * over edit scopes to lighting origins, and lets the render world update last. OnFrameUpdate runs
 * what changes with time. Nodes are looked up by handle in several containers, which must lose a
 * node together with m_Nodes.
 */
#include "mapdoc/rendering/mapdocrenderer.h"

#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mapworld.h"

// Ties a node to its renderable. It holds plain references to the node and to the document's
// renderer, so it must not outlive either. OnNodeRemoved erases it.
class CMapDocRenderer::NodeRenderer final : public IToolRenderCallbacks {
public:
    NodeRenderer(CMapDocRenderer& renderer, CMapNode& node) : m_Renderer(renderer), m_Node(node) {
        renderable.Register(this, &renderer.m_RenderWorld);
    }

    void Invalidate() {
        // Without this record FollowEditScope returns false, until NoteDrawing has filled it
        // again.
        m_Drawn.reset();
        uint32_t worlds = m_Node.GetSceneWorlds();
        bool movesByItself = false;
        for (const auto& helper : m_Node.GetHelpers()) {
            worlds |= helper->GetSceneWorlds();
            movesByItself |= helper->MovesByItself();
        }
        // Both branches tell whether the set has changed: emplace if the node is new in it, erase
        // if it was there. Only then is the copy in m_MovingInRow dropped, for OnFrameUpdate to
        // build again.
        if (movesByItself ? m_Renderer.m_MovingByThemselves.emplace(m_Node.GetHandle(), this).second
                          : m_Renderer.m_MovingByThemselves.erase(m_Node.GetHandle()) > 0)
            m_Renderer.m_MovingInRow.clear();
        renderable.SetWorlds(worlds);
        renderable.SetVisible(m_Node.IsVisible());
        renderable.Invalidate();
    }
    void UpdateFrame(float seconds) override {
        for (const auto& helper : m_Node.GetHelpers()) helper->UpdateFrame(seconds);
    }

    CMapNode& GetNode() const { return m_Node; }

    // After the user has opened or closed instances for editing. What lies around them gets another flag then, and only
    // lines another colour. False: the node has to draw itself again.
    bool FollowEditScope(std::span<const DmElementHandle_t> openedAndClosed) {
        if (!m_Drawn || !m_Drawn->canFollow || m_Node.IsSelected()) return false;
        for (const DmElementHandle_t instance : openedAndClosed)
            if (std::ranges::count(m_Drawn->through, instance)) return false;
        // m_ActivePath is already the new one. A node seen through instances that were neither
        // opened nor closed can be edited only when nothing is open.
        const bool isEdited = m_Drawn->isDirect ? m_Node.IsInActiveEditScope() : m_Renderer.m_ActivePath.empty();
        if (isEdited == m_Drawn->isEdited) return true;
        // Giving the flag back needs the objects that had it. If they aren't known, the node has
        // to be drawn again.
        if (isEdited && !m_Drawn->editable) return false;

        std::vector<CSceneObject*> objects;
        renderable.CollectObjects(objects);
        // Keeps the objects whose flag has to flip: the remembered ones when the node can be
        // edited again, else those that have the flag now. Flipping all would make objects
        // editable that weren't before.
        std::erase_if(objects, [&](const CSceneObject* object) {
            return isEdited ? !std::ranges::count(*m_Drawn->editable, object) : !(object->flags & SCENEOBJECT_EDITABLE);
        });
        for (CSceneObject* object : objects) {
            object->flags ^= SCENEOBJECT_EDITABLE;
            if (g_pSceneSystem) g_pSceneSystem->ObjectChanged(*object, SceneObjectChange::Flags);
        }
        m_Drawn->isEdited = isEdited;
        // After the flag was taken away, this is the list that gives it back later.
        m_Drawn->editable = std::move(objects);
        return true;
    }

    CToolRenderable renderable;
    DmElementHandle_t content; // what an instance showed when it last told of a change

private:
    void GetRenderInstances(ToolRenderInstances& instances) override {
        for (const CMapInstancePath& path : m_Node.GetInstancePaths(MapPaths::Visible)) {
            auto instance = std::make_unique<MapRenderInstance_t>(m_Node, path, m_Renderer.m_ActivePath);
            // While a scope is isolated, paths outside of it get no instance and so aren't drawn.
            if (instance->isEdited || !m_Renderer.m_bIsolatesScope) instances.push_back(std::move(instance));
        }
    }
    void PreRender(CToolRenderContext& context) override {
        // Notes the origin that this drawing uses. FollowLightingOrigins compares it with the
        // current one later, and the entry goes when the node no longer names an origin.
        if (m_Node.GetLightingOriginName().IsEmpty())
            m_Renderer.m_LightingOrigins.erase(m_Node.GetHandle());
        else
            m_Renderer.m_LightingOrigins[m_Node.GetHandle()] = FindLightingOrigin(m_Node);
        ForEachIn(context, [&](auto& drawn) { drawn.PreRender(context); });
    }
    void Render(CToolRenderContext& context) override {
        const ToolObjectScope object(context, GetHitOwner(m_Node));
        ForEachIn(context, [&](auto& drawn) { drawn.Render(context); });
        if (m_Renderer.m_bDrawsBounds && context.GetKind() == SCENEWORLD_TOOLS) DrawBounds(context);
        NoteDrawing(*GetMapRenderInstance(context));
    }
    void PostRender() override {
        m_Node.PostRender();
        for (const auto& helper : m_Node.GetHelpers()) helper->PostRender();
    }

    // The node and its helpers, if they draw something in the context's world.
    template <class Call> void ForEachIn(const CToolRenderContext& context, Call&& call) {
        // Worlds are a mask with one bit for each kind, so a kind of 2 is tested with 4.
        const uint32_t world = 1u << context.GetKind();
        if (m_Node.GetSceneWorlds() & world) call(m_Node);
        // A preview leaves out helpers for editors even if the node is selected, whereas the
        // option spares selected nodes.
        const bool isLikeGame = m_Renderer.m_Document.HasFlag(MAPDOC_PREVIEW) ||
                                (GetEditorOptions().m_General.m_bShowGameObjectsOnly && !m_Node.IsSelected());
        for (const auto& helper : m_Node.GetHelpers())
            if (helper->GetSceneWorlds() & world && !(isLikeGame && helper->IsOnlyForEditors())) call(*helper);
    }

    void DrawBounds(CToolRenderContext& context) const {
        const auto draw = [&](const AABB_t& box, const Color& color) {
            if (!box.IsValid()) return;
            context.SetColor(color);
            context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
        };
        const ToolModeScope mode(context, TOOLMODE_WIRE_THICK);
        draw(m_Node.GetWorldBounds(), {255, 32, 32, 255});
        // The world bounds above don't need the node's transform, but the local ones do. The scope
        // therefore starts between the two.
        const ToolTransformScope place(context, m_Node.GetTransformMatrix());
        draw(m_Node.GetLocalBounds(), {32, 32, 255, 255});
    }

    // How what was drawn since the node last changed depends on what is open for editing.
    struct Drawn_t {
        bool canFollow = true;                  // one sees it in one way, and it has no colour that depends on that
        bool isEdited = false, isDirect = true; // not through instances …
        std::vector<DmElementHandle_t> through; // … of which these are the outermost
        // Objects that could be edited before something else was opened, if they are known.
        std::optional<std::vector<CSceneObject*>> editable{std::in_place};
    };
    void NoteDrawing(const MapRenderInstance_t& seen) {
        const bool isFirst = !m_Drawn;
        // The first call makes the record and later ones, for other paths or worlds, are merged
        // into it.
        Drawn_t& drawn = isFirst ? m_Drawn.emplace() : *m_Drawn;
        const bool isSame = isFirst || (drawn.isEdited == seen.isEdited && drawn.isDirect == seen.IsDirect());
        // Can only turn false. A node seen both directly and through an instance has two states at
        // once, which a single isEdited can't describe, so it is drawn again instead.
        drawn.canFollow &= isSame && !seen.usesLineColor;
        drawn.isEdited = seen.isEdited;
        drawn.isDirect = seen.IsDirect();
        const DmElementHandle_t outermost = seen.path.empty() ? DmElementHandle_t() : seen.path.front()->GetHandle();
        if (outermost && !std::ranges::count(drawn.through, outermost)) drawn.through.push_back(outermost);
        // The list starts out as known to be empty. That no longer holds once something drawn has
        // taken its flags from the state of the instance.
        if (seen.usesStateFlags) drawn.editable.reset();
    }

    CMapDocRenderer& m_Renderer;
    CMapNode& m_Node;
    std::optional<Drawn_t> m_Drawn; // nothing: it wasn't
};

// The node and all below it, with the tiles that they place.
static CUtlVector<CMapNode*> CollectDrawnNodes(CMapNode& top) {
    CUtlVector<CMapNode*> nodes = top.GetAllChildren();
    nodes.push_back(&top);
    // Tiles may place tiles of their own, so what is appended gets its turn as well. An index is
    // used because push_back may move the elements.
    for (int i = 0; i < nodes.Count(); ++i) { // grows
        CMapWorld* tiles = nodes[i]->GetTileWorld();
        if (!tiles) continue;
        for (CMapNode* node : tiles->GetAllChildren()) nodes.push_back(node);
        nodes.push_back(tiles);
    }
    return nodes;
}

static ISceneWorld* GetParticleWorld(const CToolRenderWorld& world) {
    return world.GetWorld(SCENEWORLD_PARTICLES)->GetSceneWorld();
}

// m_Particles and m_RayTracing are built from m_RenderWorld, so the class has to declare it before
// them.
CMapDocRenderer::CMapDocRenderer(CMapDoc& document)
    : m_Document(document), m_Particles(GetParticleWorld(m_RenderWorld)), m_RayTracing(document, m_RenderWorld) {
    document.SetView(this);
    for (CMapWorld* world : document.GetAllWorlds())
        for (CMapNode* node : CollectDrawnNodes(*world)) OnNodeAdded(node);
    for (const auto& [handle, renderer] : m_Nodes)
        for (const auto& helper : renderer->GetNode().GetHelpers())
            helper->OnVisibilityChanged(); // their particles are seen now
}

CMapDocRenderer::~CMapDocRenderer() {
    // Comes first, so that helpers find the document without a view when they are told below.
    m_Document.SetView(nullptr);
    for (const auto& [handle, renderer] : m_Nodes)
        for (const auto& helper : renderer->GetNode().GetHelpers()) helper->OnVisibilityChanged();
}

void CMapDocRenderer::OnNodeAdded(CMapNode* node) {
    // A node that is added twice keeps its renderer and is only invalidated again.
    std::unique_ptr<NodeRenderer>& renderer = m_Nodes[node->GetHandle()];
    if (!renderer) renderer = std::make_unique<NodeRenderer>(*this, *node);
    OnRenderablesChanged(node);
}

void CMapDocRenderer::OnNodeRemoved(CMapNode* node) {
    // Ray tracing and light overlaps are told even if the node has no renderer here.
    m_RayTracing.MarkChanged();
    if (m_LightOverlaps) m_LightOverlaps->OnNodeRemoved(node);
    const auto found = m_Nodes.find(node->GetHandle());
    if (found == m_Nodes.end()) return;
    // What a removed instance showed is now seen in one place fewer. Its handle has to be read
    // before the erase destroys the renderer.
    m_MovedContent.push_back(found->second->content);
    m_Nodes.erase(found);
    // The row holds plain pointers to renderers, among them the one just destroyed. That it is
    // empty also tells a running loop in OnFrameUpdate to look handles up.
    if (m_MovingByThemselves.erase(node->GetHandle()) > 0) m_MovingInRow.clear();
    m_LightingOrigins.erase(node->GetHandle());
    m_bNodesChanged = true;
}

void CMapDocRenderer::OnRenderablesChanged(CMapNode* node) {
    m_bNodesChanged = true;
    m_RayTracing.MarkChanged();
    if (m_LightOverlaps) m_LightOverlaps->OnNodesChanged();
    const auto found = m_Nodes.find(node->GetHandle());
    if (found == m_Nodes.end()) return;
    found->second->Invalidate();
    if (!node->IsInstance()) return;
    const CMapNode* content = static_cast<CMapInstance*>(node)->GetTarget();
    // Both the old and the new content are noted, as one loses a place where it is seen and the
    // other gains one. Null handles are skipped in InvalidateMovedContent.
    m_MovedContent.push_back(
        std::exchange(found->second->content, content ? content->GetHandle() : DmElementHandle_t()));
    m_MovedContent.push_back(found->second->content);
}

// With what instances in it show.
void CMapDocRenderer::InvalidateMovedContent() {
    std::vector<DmElementHandle_t> open = std::exchange(m_MovedContent, {});
    std::unordered_set<const CMapNode*> known;
    for (size_t i = 0; i < open.size(); ++i) { // grows
        // The content may have been deleted since its handle was noted, and then there is nothing
        // to invalidate. The set of known ones ends the loop when content is noted twice or
        // reached in several ways.
        auto* content = g_pDataModel->GetElement<CMapNode>(open[i]);
        if (!content || !known.insert(content).second) continue;
        for (const CMapNode* node : CollectDrawnNodes(*content)) {
            const auto found = m_Nodes.find(node->GetHandle());
            if (found == m_Nodes.end()) continue;
            found->second->Invalidate();
            // If A was moved and holds an instance of B, the nodes of B are seen elsewhere too,
            // and so on down.
            if (found->second->content) open.push_back(found->second->content);
        }
    }
}

void CMapDocRenderer::InvalidateAll() {
    for (const auto& [handle, renderer] : m_Nodes) renderer->Invalidate();
}

void CMapDocRenderer::FollowEditScope(const CMapInstancePath& active) {
    // The new path has to be in place before the renderers are asked, since they read
    // m_ActivePath.
    const bool hasOtherPath = std::exchange(m_ActivePath, active) != active;
    const DmElementHandle_t opened = active.empty() ? DmElementHandle_t() : active.front()->GetHandle();
    // The outermost instance that is open now and the one from before. Both entries are the same
    // if only something deeper was opened, and null if nothing is open; NoteDrawing doesn't record
    // null handles, so those match nothing.
    const DmElementHandle_t instances[] = {opened, std::exchange(m_hOpenInstance, opened)};
    const auto follow = [&](NodeRenderer& renderer) {
        // Isolation decides which instances of a node exist at all, for which another flag isn't
        // enough.
        if (m_bIsolatesScope || !renderer.FollowEditScope(instances)) renderer.Invalidate();
    };
    const std::vector<DmElementHandle_t> changed = std::exchange(m_EditScopeChanges, {});
    // Another active path can concern each node, otherwise only the noted ones are looked at.
    if (hasOtherPath) {
        for (const auto& [handle, renderer] : m_Nodes) follow(*renderer);
    } else {
        for (const DmElementHandle_t handle : changed)
            if (const auto found = m_Nodes.find(handle); found != m_Nodes.end()) follow(*found->second);
    }
    // A node that could follow has only changed flags and its renderable wasn't invalidated, so
    // the views are told here to draw again.
    if (hasOtherPath || !changed.empty())
        for (CToolViewWorlds* view : m_RenderWorld.GetViews()) view->needsRedraw = true;
}

// The entity that a node takes its light from may have moved, or have another name.
void CMapDocRenderer::FollowLightingOrigins() {
    if (!std::exchange(m_bNodesChanged, false)) return;
    for (const auto& [handle, origin] : m_LightingOrigins) {
        // at would throw for a handle without a renderer, which is why OnNodeRemoved erases from
        // both maps. Invalidate leaves the origins alone during this loop; PreRender writes the
        // new one.
        NodeRenderer& renderer = *m_Nodes.at(handle);
        if (FindLightingOrigin(renderer.GetNode()) != origin) renderer.Invalidate();
    }
}

void CMapDocRenderer::OnFrameUpdate(float elapsed) {
    if (m_MovingInRow.empty()) m_MovingInRow.assign(m_MovingByThemselves.begin(), m_MovingByThemselves.end());
    // Runs over a copy, since a helper may remove nodes and thereby clear m_MovingInRow. As long
    // as the row isn't empty no pointer in the copy has been lost, and the lookup is spared.
    for (const auto& [handle, renderer] : std::vector(m_MovingInRow)) // helpers may change the map
        if (!m_MovingInRow.empty() || m_Nodes.contains(handle)) renderer->UpdateFrame(elapsed);
    // Null while the option is off, so that the next line drops the overlaps both then and when
    // the document has another world.
    const CMapWorld* world = GetEditorOptions().m_bShowLightOverlaps ? m_Document.GetWorld() : nullptr;
    if (m_LightOverlaps && m_LightOverlaps->GetWorld() != world) m_LightOverlaps.reset();
    if (world && !m_LightOverlaps) m_LightOverlaps.emplace(m_Document, m_RenderWorld);
    if (m_LightOverlaps) m_LightOverlaps->Update(elapsed);
    const bool showsChanges = tolmer_draw_dirty_bounds.Get();
    if (!showsChanges) m_BoundsChanges.reset();
    if (showsChanges && !m_BoundsChanges) m_BoundsChanges.emplace(m_Document, m_RenderWorld);
    m_RenderWorld.RunFrameCallbacks(elapsed);
    m_Particles.Update(elapsed);
}

void CMapDocRenderer::UpdateRenderables() {
    InvalidateMovedContent();
    const CMapInstancePath active = m_Document.GetEditScopes().GetActivePath();
    const bool drawsBounds = tolmer_draw_bounds.Get();
    const bool isolates = m_Document.IsDisplayed(CMapDoc::ISOLATE_SCOPE) && m_Document.GetEditScopes().GetInnermost();
    // Has to be set before FollowEditScope, which reads m_bIsolatesScope.
    const bool isolatesOther = std::exchange(m_bIsolatesScope, isolates) != isolates;
    FollowEditScope(active);
    // The exchange stands on the left of || so that it happens in any case. On the right it would
    // be skipped when the isolation has changed, and m_bDrawsBounds would keep its old value.
    if (std::exchange(m_bDrawsBounds, drawsBounds) != drawsBounds || isolatesOther) InvalidateAll();
    FollowLightingOrigins();
    m_RayTracing.Update();
    m_Overlay.Update();
    // Last, so that it covers all that the steps above have invalidated.
    m_RenderWorld.UpdateRenderables();
}

void CMapDocRenderer::HitTest(CHitTestQuery& query, const CToolViewWorlds* view) const {
    // Hits are gathered in a query of their own with the same rays and flags, as they have to be
    // filtered and adjusted before the caller gets them.
    CHitTestQuery drawn(query.GetRays(), query.GetFlags());
    m_RenderWorld.HitTest(drawn, view);
    for (HitTestResult_t hit : drawn.GetResults()) {
        // Exclusion is inherited: one excluded node further up is enough to drop the hit.
        const auto isExcluded = [](const CMapNode* node) {
            while (node && !node->ExcludedFromHitTest()) node = node->GetParent();
            return node != nullptr;
        };
        // The cast relies on the owner that NodeRenderer::Render sets with ToolObjectScope being a
        // node.
        if (isExcluded(static_cast<const CMapNode*>(hit.owner))) continue;
        // Unless the caller wants to enter instances, a hit on something inside a closed one is
        // changed to stop there.
        if (!query.HasFlag(HITTEST_ENTER_INSTANCES)) StopAtClosedInstance(hit);
        query.AddHit(std::move(hit));
    }
}

// The callback must not add or remove nodes, since m_Nodes is being walked while it runs.
void CMapDocRenderer::ForEachNode(const std::function<void(const CMapNode&, const CToolRenderable&)>& call) const {
    for (const auto& [handle, renderer] : m_Nodes) call(renderer->GetNode(), renderer->renderable);
}
