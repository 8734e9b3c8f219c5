#pragma once
// A renderer without a picture: buffers, textures, scene worlds and their objects are plain memory, which tests read
// and painters draw.
//
//     StandInRenderer renderer; // is g_pRenderDevice and g_pSceneSystem until it goes
//     …
//     EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS).size(), 1u);

#include "iface/sceneobject.h"
#include "iface/scenesystem.h"

class StandInRenderer {
public:
    StandInRenderer();
    ~StandInRenderer(); // releases worlds that are left; buffers last as long as who holds them
    StandInRenderer(const StandInRenderer&) = delete;

    std::vector<ISceneWorld*> GetWorlds() const;                        // as they were created
    std::vector<CSceneObject*> GetObjects(SceneWorldKind_t kind) const; // of all worlds of the kind
    RenderMemory_t GetMemory() const;

private:
    struct Device;
    struct Scenes;
    std::unique_ptr<Device> m_pDevice;
    std::unique_ptr<Scenes> m_pScenes;
};
