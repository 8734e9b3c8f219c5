#pragma once
// Draws a map that is open: its nodes draw themselves when they have changed. README.md tells how they do that.
//
//     CMapDocRenderer renderer(document);
//     CToolViewWorlds view(renderer.GetRenderWorld(), "Left");
//     …
//     document.FrameUpdate(seconds);
//     renderer.UpdateRenderables(); // before each picture
//     for (ISceneWorld* scene : view.GetSceneWorlds()) … // what the picture shows

#include "mapdoc/nodedrawing.h"
#include "mapdoc/particles/mapparticles.h"
#include "mapdoc/rendering/boundsdrawing.h"
#include "mapdoc/rendering/lightoverlaps.h"
#include "mapdoc/rendering/raytracingdrawing.h"
#include "mapdoc/rendering/selectionoverlay.h"
#include "toolrender/renderworld.h"

#include <functional>
#include <set>

class CMapDocRenderer final : public IMapDocView {
public:
    explicit CMapDocRenderer(CMapDoc& document); // which has no other view, and must live longer
    ~CMapDocRenderer();
    CMapDocRenderer(const CMapDocRenderer&) = delete;

    CToolRenderWorld& GetRenderWorld() { return m_RenderWorld; }
    void UpdateRenderables();
    // The nodes that were drawn where the rays are, of one view or of all. An instance that isn't open is hit instead
    // of what it shows, unless the query says otherwise.
    void HitTest(CHitTestQuery& query, const CToolViewWorlds* view = nullptr) const;
    // All nodes of the document, with what was drawn of them.
    void ForEachNode(const std::function<void(const CMapNode&, const CToolRenderable&)>& call) const;

private:
    class NodeRenderer;

    void OnNodeAdded(CMapNode* node) override;
    void OnNodeRemoved(CMapNode* node) override;
    void OnRenderablesChanged(CMapNode* node) override;
    void OnEditScopeChanged(CMapNode* node) override { m_EditScopeChanges.push_back(node->GetHandle()); }
    void OnFrameUpdate(float elapsed) override;
    IMapParticleFactory* GetParticleFactory() override { return &m_Particles; }
    void InvalidateMovedContent();
    void InvalidateAll();
    void FollowEditScope(const CMapInstancePath& active);
    void FollowLightingOrigins();

    CMapDoc& m_Document;
    CToolRenderWorld m_RenderWorld{"Tolmer"};
    CMapParticles m_Particles;
    CDebugDrawRayTracingEnvironment m_RayTracing;
    COverlayRenderable m_Overlay{m_RenderWorld};
    std::optional<CBoundingBoxChangeRenderable> m_BoundsChanges; // while they are wanted
    std::optional<CLightOverlapRenderable> m_LightOverlaps;
    // In the order in which the nodes were made, so that pictures and the chance in effects repeat.
    std::map<DmElementHandle_t, std::unique_ptr<NodeRenderer>> m_Nodes;
    std::map<DmElementHandle_t, NodeRenderer*> m_MovingByThemselves; // those with helpers that do, in the same order
    std::vector<std::pair<DmElementHandle_t, NodeRenderer*>> m_MovingInRow; // the same; empty: they have changed
    std::vector<DmElementHandle_t> m_MovedContent; // what instances show at other places than before, or no longer
    std::map<DmElementHandle_t, std::optional<Vector>> m_LightingOrigins; // that nodes have been drawn with
    bool m_bNodesChanged = false;                                         // since the last update
    CMapInstancePath m_ActivePath;                                        // in the last update
    DmElementHandle_t m_hOpenInstance;                                    // the first one on it
    std::vector<DmElementHandle_t> m_EditScopeChanges;                    // nodes that can be edited since, or no more
    bool m_bDrawsBounds = false, m_bIsolatesScope = false;
};
