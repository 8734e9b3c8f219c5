#pragma once
// What a scene object tells its shaders, by the tokens of their names: numbers, textures and buffers.

#include "common/resourcehandle.h"
#include "mathlib/vector.h"
#include "morv0/stringtoken.h"

#include <memory>
#include <variant>
#include <vector>

class IRenderBuffer;
class IRenderTexture;

class CRenderAttributes {
public:
    using TexturePtr = std::shared_ptr<IRenderTexture>;
    using BufferPtr = std::shared_ptr<IRenderBuffer>;
    using Value = std::variant<int32_t, Vector4D, CResourceHandle, TexturePtr, BufferPtr>;

    // A name has one value, of any kind.
    void Set(CUtlStringToken name, Value value) {
        for (auto& [other, old] : m_Values)
            if (other == name) return void(old = std::move(value));
        m_Values.emplace_back(name, std::move(value));
    }
    void Remove(CUtlStringToken name) {
        std::erase_if(m_Values, [&](const auto& entry) { return entry.first == name; });
    }

    // The parent answers for what is missing here. Null: nobody has a value of that kind.
    template <class T> const T* Find(CUtlStringToken name) const {
        for (const CRenderAttributes* at = this; at; at = at->m_pParent.get())
            for (const auto& [other, value] : at->m_Values)
                if (other == name && std::holds_alternative<T>(value)) return std::get_if<T>(&value);
        return nullptr;
    }
    int32_t GetInt(CUtlStringToken name, int32_t missing = 0) const {
        const int32_t* value = Find<int32_t>(name);
        return value ? *value : missing;
    }

    // Shared, since scene objects may live longer than who made them. None of its parents may be this one.
    void SetParent(std::shared_ptr<const CRenderAttributes> parent) { m_pParent = std::move(parent); }
    const std::shared_ptr<const CRenderAttributes>& GetParent() const { return m_pParent; }

private:
    std::vector<std::pair<CUtlStringToken, Value>> m_Values; // a few
    std::shared_ptr<const CRenderAttributes> m_pParent;
};

// What renderers read of tools' objects.
namespace RenderAttribute {
inline constexpr CUtlStringToken DEPTH_BIAS{0x4D695039u}, TINT{0xAC31368Bu}, TINT_WEIGHT{0x8C52B8A9u},
    OVERLAY_COLOR{0x996C7F1Eu}, THICK_LINES{0xBA10277Bu}, LINE_WIDTH{0xB6D7EF92u}, NO_DEPTH_TEST{0xDC45DBB1u},
    IS_2D_VIEW{0x0F870C38u}, HANDLE_TEXTURE{0xC4A1F8F7u}, IMAGE_TEXTURE{0x8602F36Eu}, IMAGE_OPACITY{0xDF6DD530u},
    IS_SHADED{0x575DFE74u}, LIGHTING_ORIGIN{"lightingOrigin"}, LIGHT_COLOR{0x05A65B71u}, LIGHT_GROUP{0xCACE3A5Du},
    COMPRESSED_NORMALS{0x8A1E6B5Bu};
// The frame of a bent tile is in the buffer.
inline constexpr CUtlStringToken TILE_IS_BENT{0x98DE7FFCu}, TILE_SIZE{0x6C9DF4EEu}, TILE_FRAME{0x91C2FFC5u},
    TILE_IS_MIRRORED{0x22533EB2u}, TILE_MIRROR{0xD9386527u};
} // namespace RenderAttribute
