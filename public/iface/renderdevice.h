#pragma once
// Buffers and textures of the renderer. They last as long as somebody holds them.

#include "iface/vertexformat.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct ResourceBinding_t;
struct Vector;

enum RenderPrimitive_t : int32_t { RENDER_POINTS = 0, RENDER_LINES = 1, RENDER_TRIANGLES = 5 };

// One for each name and device, for as long as the device is there.
struct RenderInputLayout_t {
    std::string name{};
    std::vector<PackedInputLayoutField_t> fields;
};

enum class RenderBufferKind : int32_t { Vertices, Indices, Constants };

struct RenderBufferDesc_t {
    RenderBufferKind kind = RenderBufferKind::Vertices;
    int32_t count = 0;
    int32_t stride = 0; // in bytes; 4 for indices
    std::string name;   // for people
};

class IRenderBuffer {
public:
    virtual ~IRenderBuffer() = default;
    virtual const RenderBufferDesc_t& GetDesc() const = 0;
    // What doesn't fit is refused: false, and nothing is written.
    virtual bool Write(size_t offset, std::span<const std::byte> bytes) = 0;
    virtual std::span<const std::byte> GetBytes() const = 0; // empty when only the graphics card has them
};
using RenderBufferPtr = std::shared_ptr<IRenderBuffer>;

struct RenderTextureDesc_t {
    int32_t width = 0, height = 0;
    VertexFormat_t format = VERTEX_FORMAT_UNORM8X4; // of a texel
    std::string name{};
};

class IRenderTexture {
public:
    virtual ~IRenderTexture() = default;
    virtual const RenderTextureDesc_t& GetDesc() const = 0;
    // Rows from the top, one behind the other. False, and nothing is written, when the size is another one.
    virtual bool Write(std::span<const std::byte> texels) = 0;
    virtual std::vector<std::byte> Read() const = 0;
};
using RenderTexturePtr = std::shared_ptr<IRenderTexture>;

// What a device that traces rays has made of some triangles.
class IRenderRayTracing {
public:
    virtual ~IRenderRayTracing() = default;
};
using RenderRayTracingPtr = std::shared_ptr<IRenderRayTracing>;

struct RenderRayTracingDesc_t {
    RenderBufferPtr vertices; // each begins with its position, of three floats
    int32_t stride = 0, vertexCount = 0;
    RenderBufferPtr indices; // three for each triangle
    int32_t triangleCount = 0;
    std::string name{};
};

enum class RenderCapability : int32_t { RayTracing };

struct RenderMemory_t {
    int32_t buffers = 0, textures = 0;
    size_t bytes = 0;
};

class IRenderDevice {
public:
    static constexpr const char* VERSION = "RenderDevice003";

    // The linear colour that stands for a texture as a whole.
    virtual Vector GetTextureColor(const ResourceBinding_t* texture) = 0;

    // All of these return null when the device can't make it. They are called from any thread.
    virtual const RenderInputLayout_t* CreateInputLayout(const char* /*name*/,
                                                         std::span<const PackedInputLayoutField_t> /*fields*/) {
        return nullptr;
    }
    // Filled with zeros behind the data.
    virtual RenderBufferPtr CreateBuffer(const RenderBufferDesc_t& /*desc*/, std::span<const std::byte> /*data*/ = {}) {
        return nullptr;
    }
    virtual RenderTexturePtr CreateTexture(const RenderTextureDesc_t& /*desc*/,
                                           std::span<const std::byte> /*texels*/ = {}) {
        return nullptr;
    }
    virtual RenderTexturePtr FindTexture(const ResourceBinding_t* /*texture*/) { return nullptr; } // of a resource

    // Asked of devices that can trace rays, whenever the buffers have been filled.
    virtual RenderRayTracingPtr CreateRayTracing(const RenderRayTracingDesc_t& /*desc*/) { return nullptr; }

    virtual bool HasCapability(RenderCapability /*capability*/) const { return false; }
    virtual RenderMemory_t GetMemory() const { return {}; } // what somebody holds now

protected:
    ~IRenderDevice() = default;
};
