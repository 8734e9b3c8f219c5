/*
 * Collects the default textures of a shader's artist variables and keeps them for each shader
 * name, whatever its case. The first request reads the shader while holding the one mutex, so a
 * shader is read once even if several threads ask together, and the others wait meanwhile.
 */
#include "copyrename/shaderdefaults.h"

#include "copyrename/materialinput.h"
#include "kfx/kfx.h"

#include <algorithm>
#include <map>
#include <mutex>

static std::vector<std::string> ReadDefaultTextures(const std::string& shaderName) {
    // The numbers by which compiled shaders know these types of inputs.
    constexpr int kTextures[] = {13, 14, 16}, kTexturesMaybeSliced[] = {15, 22, 23, 25, 26};
    const auto isOneOf = [](const auto& types, int type) { return std::ranges::find(types, type) != std::end(types); };
    CKfx shader;
    shader.CreateFromKcs(shaderName, KfxCompileTarget::PC_SM_5_0, CKfx::WITH_FALLBACK, true);
    std::vector<std::string> textures;
    for (const KfxVariableDescription_t& variable : shader.GetArtistVariables()) {
        const bool isMaybeSliced = isOneOf(kTexturesMaybeSliced, variable.m_nType);
        if (!isMaybeSliced && !isOneOf(kTextures, variable.m_nType)) continue;
        MaterialInput_t input{variable.m_DefaultInput.Get(), {}, variable.m_TextureSuffix.Get()};
        std::ranges::copy(variable.m_FloatDefault, input.m_DefaultValue);
        // A default of fog_z000.tga becomes "fog_z000." and, for a type that may be sliced, then
        // "fog_z", which is how the name of each slice begins.
        std::string texture = StripExtension(GetMaterialInputDefault(input)) + '.';
        // All slices of a volume count.
        if (isMaybeSliced && (texture.ends_with("z000.") || texture.ends_with("z00.")))
            texture.erase(texture.find_last_not_of("0.") + 1);
        if (std::ranges::find(textures, texture) == textures.end()) textures.push_back(texture);
    }
    return textures;
}

static std::mutex s_Mutex;
static std::map<std::string, std::vector<std::string>, NoCaseLess> s_Shaders;

const std::vector<std::string>& GetShaderDefaultTextures(const std::string& shaderName) {
    std::lock_guard lock(s_Mutex);
    auto [shader, isNew] = s_Shaders.try_emplace(shaderName);
    if (isNew) shader->second = ReadDefaultTextures(shaderName);
    // Map nodes don't move, so the reference outlives later insertions; only clearing the map ends
    // it.
    return shader->second;
}

void ForgetShaderDefaults() {
    std::lock_guard lock(s_Mutex);
    s_Shaders.clear();
}
