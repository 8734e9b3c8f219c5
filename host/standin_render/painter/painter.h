#pragma once
// Makes pictures of scene worlds with OpenGL, which needs neither a window nor a graphics card.
//
//     std::string error;
//     auto painter = ScenePainter::Create(&error);
//     Picture_t picture = painter->Paint(ToolView_t::Perspective({-300, -200, 200}, {}, 60, 640, 480), worlds);
//
// The same scene gives the same pixels everywhere. One thread at a time may paint.

#include "iface/scenesystem.h"
#include "mathlib/color.h"
#include "toolrender/toolview.h"

#include <memory>
#include <string>
#include <vector>

struct Picture_t {
    int width = 0, height = 0;
    std::vector<Color> pixels; // rows from the top

    const Color& At(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
};

class ScenePainter {
public:
    // Null, and what is missing, when the machine has no OpenGL 4.5.
    static std::unique_ptr<ScenePainter> Create(std::string* error);
    ~ScenePainter();

    Picture_t Paint(const ToolView_t& view, std::span<ISceneWorld* const> worlds,
                    const Color& background = {96, 104, 112, 255});

    // Which object one sees at each pixel, in rows from the top; null where there is none. Lines are nothing.
    std::vector<const CSceneObject*> FindVisibleObjects(const ToolView_t& view, std::span<ISceneWorld* const> worlds);

private:
    ScenePainter();
    struct State;
    std::unique_ptr<State> m_pState;
};
