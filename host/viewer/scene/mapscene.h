#pragma once
// A map as the viewer shows it.

#include "mapdoc/physicspreview/simulation.h"
#include "mapdoc/rendering/mapdocrenderer.h"
#include "mapdoc/rendering/modelinstance/modelfactory.h"
#include "standin_particles/particles.h"
#include "standin_render/animation/animation.h"
#include "standin_render/materials.h"
#include "standin_render/models/grass.h"
#include "standin_render/models/models.h"
#include "standin_render/renderer.h"

class MapScene {
public:
    bool Open(const char* name); // of a map, or of a model, which stands alone then; false, after a warning
    void Update(float seconds);  // for what moves by itself
    void LetPropsFall(bool fall);
    bool ArePropsFalling() const { return m_pSimulation && m_pSimulation->IsRunning(); }
    // What the painter shows for the camera.
    std::vector<ISceneWorld*> GetWorlds(const ToolView_t& camera);
    AABB_t GetBounds() const;
    // What is nearest below the pixel; null when nothing is there. For the flags see HitTestFlags_t.
    CMapNode* FindNodeAt(const ToolView_t& camera, const Vector2D& pixel, uint32_t flags = 0) const;
    CMapDoc& GetDocument() { return m_Document; }
    const CMapDocRenderer& GetRenderer() const { return *m_Drawn; }

private:
    struct Libraries {
        Libraries();
        ~Libraries();
    };
    const Libraries m_Libraries;
    StandInRenderer m_Renderer;
    StandInMaterials m_Materials;
    StandInModels m_Models;
    StandInGrass m_Grass;
    StandInAnimation m_Animation;
    StandInParticles m_Particles;
    CMapModelFactory m_ModelFactory;
    CMapDoc m_Document;
    std::unique_ptr<CMapPhysicsSimulation> m_pSimulation; // null until something falls
    std::optional<CMapDocRenderer> m_Drawn;               // goes before the document
    std::optional<CToolViewWorlds> m_View;
};
