/*
 * Loads material files as key values and answers questions about them by hashed name. GetMaterial
 * reads a file when its name is first asked for and wraps the first block in a Material, which the
 * map then owns. Textures are bound while a Material is built, numbers are scanned from the text
 * at each call, and the size of the picture is looked up once, on demand.
 */
#include "standin_render/materials.h"

#include "common/resourcehandle.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/renderdevice.h"
#include "mathlib/vector.h"
#include "morv0/keyvalues.h"
#include "morv0/parse.h"

namespace {

class Material final : public IMaterial2 {
public:
    explicit Material(const KeyValues& layer) {
        for (const KeyValues& key : layer.SubKeys()) {
            if (key.IsBlock()) continue;
            // The getters only know the token of a name, so that is the key here too. Nested
            // blocks have no single text and are passed over.
            Value& value = m_Values[CUtlStringToken(key.GetName())];
            value.text = key.GetString();
            // A picture, or a colour that stands for one.
            if (g_pResourceSystem && TextView(key.GetName()).starts_with("Texture") && !value.text.starts_with('['))
                value.texture = g_pResourceSystem->GetResourceBinding(value.text.c_str());
        }
    }

    // Goes through float and cuts off the fraction: "2.7" gives 2.
    bool GetInt(CUtlStringToken name, int32_t* value) const override {
        float number = 0;
        return GetFloat(name, &number) && (*value = int32_t(number), true);
    }
    bool GetFloat(CUtlStringToken name, float* value) const override { return Scan(name, std::span(value, 1)); }
    bool GetVector(CUtlStringToken name, Vector* value) const override {
        // Scanned aside first, so the caller's vector stays as it was when there are fewer than
        // three numbers.
        float numbers[3];
        return Scan(name, numbers) && (*value = {numbers[0], numbers[1], numbers[2]}, true);
    }
    bool GetTexture(CUtlStringToken name, const ResourceBinding_t** value) const override {
        const auto found = m_Values.find(name);
        return found != m_Values.end() && found->second.texture && (*value = found->second.texture.Get(), true);
    }
    // The text belongs to the material, whose values don't change after the constructor.
    bool GetString(CUtlStringToken name, const char** value) const override {
        const auto found = m_Values.find(name);
        return found != m_Values.end() && (*value = found->second.text.c_str(), true);
    }
    bool GetTextureSize(int32_t* width, int32_t* height) const override {
        // One material serves several callers, so this const method needs the flag to fill its
        // fields once. A first call that finds no device or picture settles the answer as unknown.
        std::call_once(m_HasReadSize, [this] { // meshes ask after each change
            const ResourceBinding_t* texture = nullptr;
            if (!g_pRenderDevice || !GetTexture(CUtlStringToken("TextureColor"), &texture)) return;
            if (const RenderTexturePtr picture = g_pRenderDevice->FindTexture(texture))
                m_nWidth = picture->GetDesc().width, m_nHeight = picture->GetDesc().height;
        });
        if (m_nWidth == 0) return false;
        *width = m_nWidth, *height = m_nHeight;
        return true;
    }

private:
    struct Value {
        std::string text;
        CResourceHandle texture;
    };
    // "1 0.5 0", or in brackets.
    bool Scan(CUtlStringToken name, std::span<float> numbers) const {
        const auto found = m_Values.find(name);
        if (found == m_Values.end()) return false;
        const std::string& text = found->second.text;
        // The bool adds 1 to skip a bracket, so "[1 0.5 0]" is read from the 1 on. It counts only
        // if all the numbers asked for are there.
        return ScanFloats(text.c_str() + text.starts_with('['), numbers) == int(numbers.size());
    }
    std::unordered_map<CUtlStringToken, Value> m_Values;
    mutable std::once_flag m_HasReadSize;
    mutable int32_t m_nWidth = 0, m_nHeight = 0; // 0: unknown
};

} // namespace

// The base is private, so others reach this object only through the global pointer.
StandInMaterials::StandInMaterials() { g_pMaterialSystem2 = this; }
StandInMaterials::~StandInMaterials() { g_pMaterialSystem2 = nullptr; }

const IMaterial2* StandInMaterials::GetMaterial(const ResourceBinding_t* resource) {
    if (!resource || !g_pFullFileSystem) return nullptr;
    std::scoped_lock lock(m_Mutex);
    // A failed load leaves a null entry, which the next call finds and tries again. The lock is
    // held while loading, so two threads don't read the same file into one entry.
    std::shared_ptr<const IMaterial2>& known = m_Materials[resource->name];
    KeyValues file("");
    if (!known && file.LoadFromFile(g_pFullFileSystem, resource->name, "CONTENT") && !file.SubKeys().empty())
        known = std::make_shared<Material>(file.SubKeys().front());
    return known.get();
}
