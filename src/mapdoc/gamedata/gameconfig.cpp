/*
 * Builds the settings that the editor takes from a game, and decides which features that game is
 * offered. Read starts with the declared defaults, overwrites them from the editor's section,
 * repairs what can't be used and then adds keys from elsewhere in the file. One configuration is
 * made at first use and is assigned anew on reload, so references to it stay good, while pointers
 * to its texts may not.
 */
#include "mapdoc/gamedata/gameconfig.h"

#include "fgdlib/parser.h"
#include "iface/application.h"
#include "iface/globals.h"
#include "mapdoc/gamedata/fieldtext.h"
#include "morv0/parse.h"
#include "morv0/platform.h"

#include <cmath>

CLASS(CEditorGameConfig, void)

static constexpr struct {
    const char* name;
    bool byDefault;
} kMapBuilders[] = {
    {"world", true},
    {"phys", true},
    {"vis", true},
    {"lod", false},
    {"gridnav", false},
    {"nav", false},
    {"bakedlighting", false},
    {"sareverb", false},
    {"sapaths", false},
};

// The place of a name is its bit number in IsFeatureAvailable, so the order must stay as it is.
static constexpr const char* kGames[] = {
    "Generic", "Generic Internal", "Trel", "Lumbrik", "Morwen4", "Ostwyn", "Brekhold", "Pellwick"};

// Some games write paths as Windows does.
static void CleanPath(CUtlString& path) {
    // "\maps\a" becomes "maps/a". A text of nothing but slashes becomes empty.
    std::string clean = path.Get();
    std::ranges::replace(clean, '\\', '/');
    clean.erase(0, clean.find_first_not_of('/'));
    clean.erase(0, clean.find_first_not_of(" \t"));
    path = clean;
}

CEditorGameConfig CEditorGameConfig::Read(const KeyValues* gameInfo) {
    CEditorGameConfig config;
    if (const std::optional<KeyValues> section = ReadEditorSection(gameInfo)) {
        for (const KeyValues& key : section->SubKeys())
            SetFieldFromText(s_classInfo, &config, key.GetName(), key.GetString());
        if (!section->FindKey("UsesBakedLightingPerVertex"))
            config.m_bUsesBakedLightingPerVertex = config.m_bUsesBakedLighting;
    }
    // GetDefaultTextureWorldSize divides by this. The fallback gives 128 / 0.25 = 512 units.
    if (!std::isfinite(config.m_flDefaultTextureScale) || config.m_flDefaultTextureScale == 0)
        config.m_flDefaultTextureScale = 0.25f;
    CleanPath(config.m_DefaultGridTileSet);
    CleanPath(config.m_DefaultGridTileSet2);

    const KeyValues* builders = nullptr;
    if (gameInfo) {
        config.m_bVolumetricFog = gameInfo->GetInt("SceneSystem/VolumetricFog") != 0;
        config.m_bGradientFog = gameInfo->GetInt("SceneSystem/GradientFog") != 0;
        config.m_bEnvironmentMapUseCubeArray = gameInfo->GetInt("WorldRenderer/EnvironmentMapUseCubeArray") != 0;
        config.m_flDefaultMeshSimplification =
            gameInfo->GetFloat("ResourceCompiler/PhysicsBuilder/DefaultTolmerMeshSimplification");
        builders = gameInfo->FindKey("ResourceCompiler/DefaultMapBuilders");
    }
    // A builder that the game doesn't mention keeps its default. The list holds pointers to the
    // literals above, which never end.
    for (const auto& [name, byDefault] : kMapBuilders)
        if (builders ? builders->GetInt(name, byDefault) != 0 : byDefault) config.m_DefaultMapBuilders.push_back(name);
    return config;
}

bool CEditorGameConfig::IsFeatureAvailable(uint32_t games) const {
    if (games == 1) return true;
    if (games == 2) return !Plat_IsRunningOnCustomerMachine();
    // A name that isn't in the list counts as the first one, "Generic".
    uint32_t game = 0;
    for (uint32_t i = 0; i < std::size(kGames); ++i)
        if (K_stricmp_fast(kGames[i], m_GameFeatureSet) == 0) game = i;
    // "Trel" has index 2, so bit 2 offers it something and bit 10 denies it, and denial goes
    // first. With the low eight bits empty, all that aren't denied have it: 1024 excludes "Trel"
    // but not "Lumbrik".
    if (game >= 2 && games >> (8 + game) & 1) return false;
    return (games & 0xff) == 0 || games >> game & 1;
}

static CEditorGameConfig& GetStoredConfig() {
    static auto& config =
        *new CEditorGameConfig(CEditorGameConfig::Read(g_pApplication ? g_pApplication->GetGameConfig() : nullptr));
    return config;
}

const CEditorGameConfig& GetEditorGameConfig() { return GetStoredConfig(); }

void ReloadEditorGameConfig() {
    GetStoredConfig() = CEditorGameConfig::Read(g_pApplication ? g_pApplication->GetGameConfig() : nullptr);
}
