#pragma once
// Shows which lights get in each other's way when shadows are baked, while the editor's option for it is on: selected
// lights and those that they touch, in the colours of their shadow slots, or else all that have got none.

#include "mapdoc/mapdoc.h"
#include "mapdoc/shadowslots/shadowslots.h"
#include "toolrender/renderworld.h"

class CLightOverlapRenderable final : IToolRenderCallbacks, IBoundingBoxChangeListener {
public:
    CLightOverlapRenderable(CMapDoc& document, CToolRenderWorld& world);
    ~CLightOverlapRenderable();

    const CMapWorld* GetWorld() const { return m_pWorld; }
    void OnNodesChanged(); // any of them, or the selection
    void OnNodeRemoved(const CMapNode* node);
    // Once a frame. Slots are assigned again when nothing has changed for half a second.
    void Update(float seconds);

private:
    void GetRegionsOfInterest(std::vector<AABB_t>& regions) override;
    void OnRegionTouched(size_t index) override;
    void Render(CToolRenderContext& context) override;
    bool IsAnyLightSelected() const;

    CMapDoc& m_Document;
    CMapWorld* const m_pWorld;
    CComputeBakedShadowAssignment m_Assignment;
    std::vector<const CMapNode*> m_WatchedLights; // of the regions; only compared
    bool m_bMayBeOutdated = true;
    bool m_bHasLostLights = false; // until the next assignment, which then may name what is no more
    float m_flRest = 0;            // seconds since the last change
    CToolRenderable m_Renderable;
};
