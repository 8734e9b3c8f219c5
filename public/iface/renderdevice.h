#pragma once

struct ResourceBinding_t;
struct Vector;

class IRenderDevice {
public:
    static constexpr const char* VERSION = "RenderDevice003";

    // The linear colour that stands for a texture as a whole.
    virtual Vector GetTextureColor(const ResourceBinding_t* texture) = 0;

protected:
    ~IRenderDevice() = default;
};
