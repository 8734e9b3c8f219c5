#pragma once
// A map as the viewer shows it: the surfaces of its nodes, and a box for each node that has none.

#include "mapdoc/mapdoc.h"
#include "mapdoc/particles/mapparticles.h"
#include "standin_particles/particles.h"
#include "standin_render/renderer.h"
#include "toolrender/container.h"
#include "toolrender/toolview.h"

class MapScene {
public:
    ~MapScene();
    bool Open(const char* map); // false, after a warning
    void MoveParticles(float seconds);
    std::vector<ISceneWorld*> GetWorlds() const { return {m_pWorld}; }
    const AABB_t& GetBounds() const { return m_Bounds; }
    // What is nearest below the pixel, for people; "" when nothing is there.
    std::string GetNodeAt(const ToolView_t& view, const Vector2D& pixel) const;

private:
    StandInRenderer m_Renderer;
    StandInParticles m_Particles;
    std::optional<CMapParticles> m_Effects; // of the document
    CMapDoc m_Document;
    CRenderableBinding m_Drawn;
    ISceneWorld* m_pWorld = nullptr;
    AABB_t m_Bounds;
};
