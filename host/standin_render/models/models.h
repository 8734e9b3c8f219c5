#pragma once
// Loaded models as the stand-in renderer has them: buffers, scene objects and triangles.
//
//     StandInRenderer renderer;
//     StandInModels models; // is g_pMeshSystem until it goes

#include <memory>

class StandInModels {
public:
    StandInModels();
    ~StandInModels();
    StandInModels(const StandInModels&) = delete;

private:
    class System;
    std::unique_ptr<System> m_pSystem;
};
