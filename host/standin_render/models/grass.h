#pragma once
// Grass as blades that stand where a tile has some.
//
//     StandInGrass grass; // is g_pWorldRendererMgr until it goes

#include "iface/worldrenderer.h"

class StandInGrass final : private IWorldRendererMgr {
public:
    StandInGrass();
    ~StandInGrass();
    StandInGrass(const StandInGrass&) = delete;

private:
    CSceneObject* CreateGrassTile(const GrassTile_t& tile, ISceneWorld* world) override;
};
