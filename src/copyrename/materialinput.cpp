/*
 * Picks what an input shows in a fixed order: its own texture, its four numbers if the settings
 * say that its kind begins as a value, the first default image that exists for its suffix, and at
 * last a common default image, which isn't checked for.
 */
#include "copyrename/materialinput.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues.h"

// Whether the settings of all material tools say that such an input begins as a value.
static bool BeginsAsValue(const CUtlString& suffix) {
    constexpr char kSettings[] = "materials/met_configuration.txt";
    KeyValues settings("");
    if (suffix.IsEmpty() || !g_pFullFileSystem->FileExists(kSettings, "CONTENT") ||
        !settings.LoadFromFile(g_pFullFileSystem, kSettings, "CONTENT") || settings.SubKeys().empty())
        return false;
    const KeyValues* section = settings.SubKeys().front().FindKey(suffix);
    // Only an explicit 0 makes it a value; without the section or the key it stays a texture.
    return section && section->GetInt("InitialInputAsTexture", 1) == 0;
}

std::string GetMaterialInputDefault(const MaterialInput_t& input) {
    if (!input.m_DefaultTexture.IsEmpty()) return input.m_DefaultTexture;
    if (BeginsAsValue(input.m_TextureSuffix)) {
        const float* value = input.m_DefaultValue;
        return CUtlString::CreateFormatted("[%f %f %f %f]", value[0], value[1], value[2], value[3]);
    }
    const std::string name =
        "materials/default/default" + (input.m_TextureSuffix.IsEmpty() ? "" : '_' + input.m_TextureSuffix) + '.';
    // For "color" this tries default_color.psd, then default_color.tga and so on.
    for (const char* extension : {"psd", "tga", "tif", "pfm", "exr"})
        if (g_pFullFileSystem->FileExists((name + extension).c_str(), "CONTENT")) return name + extension;
    return "materials/default/default.tga";
}
