#pragma once
// How an object of a tool draws itself.

#include "mathlib/color.h"
#include "mathlib/matrix.h"

#include <memory>
#include <vector>

class CToolRenderContext;

// One of the ways in which an object is seen. Who shows objects through others derives from it.
struct ToolRenderInstance_t {
    virtual ~ToolRenderInstance_t() = default;
    // Through which objects a ray then hits it, the outermost first. False when one of them has gone.
    virtual bool GetHitPath(std::vector<void*>& /*path*/) const { return true; }
    matrix3x4_t transform; // from the object's world into the one that is shown
    Color tint{255, 255, 255, 255};
};
using ToolRenderInstances = std::vector<std::unique_ptr<const ToolRenderInstance_t>>;

// For each view in which the object is out of date: PreRender, then Render for each of its instances, then PostRender.
class IToolRenderCallbacks {
public:
    virtual void GetRenderInstances(ToolRenderInstances& instances) {
        instances.push_back(std::make_unique<ToolRenderInstance_t>());
    }
    virtual void PreRender(CToolRenderContext& /*context*/) {}
    virtual void Render(CToolRenderContext& /*context*/) {}
    virtual void PostRender() {}
    virtual void UpdateFrame(float /*seconds*/) {} // only of renderables that ask for it

protected:
    ~IToolRenderCallbacks() = default;
};
