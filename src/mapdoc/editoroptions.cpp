/*
 * Fills the one set of editor options from the game's files and a stored table. Init loads the
 * entity classes, has the nodes of open maps refresh against them and then hands the table, or an
 * empty one, to ApplyOptions. That reads the categories one after the other, limits the export
 * choices and derives the colors last, because their defaults depend on a 2D option.
 * GetDisplayState packs what matters for drawing into one number, so that a change shows as a
 * different number.
 */
#include "mapdoc/editoroptions.h"

#include "fgdlib/parser.h"
#include "iface/globals.h"
#include "iface/helpsystem.h"
#include "mapdoc/events.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "morv0/logging.h"
#include "schemalib/serialize.h"

CLASS(GeneralOptions_t, void)
CLASS(View2DOptions_t, void)
CLASS(View3DOptions_t, void)
CLASS(ToolOptions_t, void)
CLASS(FaceSelectionOptions_t, void)
CLASS(BuildMapOptions_t, void)
CLASS(SelectionSetOptions_t, void)
CLASS(ExportOptions_t, void)
CLASS(PrefabOptions_t, void)
CLASS(TileGridOptions_t, void)

CEditorOptions& GetEditorOptions() {
    static auto& options = *new CEditorOptions; // documents may outlive every static object
    return options;
}

EditorColorSet_t EditorColorSet_t::MakeDefault(bool onDarkBackground) {
    EditorColorSet_t colors;
// Expands to one assignment for each row of EDITOR_COLORS, so a new row gets its default here
// without further code.
#define EDITOR_COLOR(name, dark, light) colors.name = onDarkBackground ? dark : light;
    EDITOR_COLORS(EDITOR_COLOR)
#undef EDITOR_COLOR
    return colors;
}

// A number holds red in its lowest byte; a text may name fewer than three channels.
static Color ReadColor(const KeyValues3& table, const CKV3MemberName& name, const Color& defaultColor) {
    const KeyValues3* member = table.FindMember(name);
    if (!member) return defaultColor;
    if (member->GetType() == KV3BasicType::UInt || member->GetType() == KV3BasicType::Int) {
        const uint64_t bits = member->GetUInt64();
        // The number 0x204080 gives red 128, green 64 and blue 32. Higher bits are dropped and the
        // color is opaque.
        return {uint8_t(bits), uint8_t(bits >> 8), uint8_t(bits >> 16), 255};
    }
    if (!member->IsString()) return member->GetColor({0, 0, 0, 255});
    // Starting from the default keeps what the text leaves out: "10 20" over (0, 100, 100) gives
    // (10, 20, 100).
    int channels[3] = {defaultColor.r, defaultColor.g, defaultColor.b};
    ScanInts(member->GetString(), channels);
    return {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
}

std::vector<std::unique_ptr<CFGDGameData>> CEditorOptions::MakeFirst() {
    // An empty object in the list lets GetGameData use back() before Init has run.
    std::vector<std::unique_ptr<CFGDGameData>> all;
    all.push_back(std::make_unique<CFGDGameData>());
    return all;
}

bool CEditorOptions::Init(const KeyValues3* stored) {
    ReloadEditorGameConfig();
    CUtlString error;
    // Added behind the earlier ones instead of replacing them, because nodes may still point to
    // their classes.
    m_GameData.push_back(std::make_unique<CFGDGameData>());
    const bool hasEntities = LoadEditorFGDFiles(*m_GameData.back(), &error);
    if (!hasEntities) {
        Warning("%s\nNo game entities will be available for creation.\n", error.c_str());
        // An empty object on top hides whatever the failed load has left in the one before.
        m_GameData.push_back(std::make_unique<CFGDGameData>());
    } else if (g_pHelpSystem) {
        g_pHelpSystem->AddGameData(*m_GameData.back());
    }
    // Must wait until the last object is settled, since the nodes look up their classes in it.
    g_pDataModel->ForEachElement([](CDmElement& element) {
        if (auto* node = ElementCast<CMapGameDataNode>(&element)) node->RefreshAfterLoadOrUndo();
    });
    const KeyValues3* configured = stored ? stored->FindMember("Configured") : nullptr;
    const bool isCurrent = configured && configured->GetMemberInt("Configured") == 2; // else of an older version
    ApplyOptions(isCurrent ? *stored : KeyValues3(KV3BasicType::Table));
    return hasEntities;
}

void CEditorOptions::SetShowGameObjectsOnly(bool only) {
    m_General.m_bShowGameObjectsOnly = only;
    // Listeners get the address of the parameter, which is gone once Fire returns.
    GetMapEvents().Fire(kShowGameObjectsOnlyChange, &only);
}

uint32_t CEditorOptions::GetDisplayState() const {
    const bool options[]{m_General.m_bShowHelpers,
                         m_General.m_bShowGameObjectsOnly,
                         m_General.m_bShowNoDrawBrushes,
                         m_General.m_bShowCollisionModels,
                         m_General.m_bShowDetailObjects,
                         m_General.m_bShowGrass,
                         m_View2D.m_bUsegroupcolors,
                         m_View2D.m_bShowMeshTiles,
                         m_View2D.m_bDrawModels,
                         m_View2D.m_bShowEntityNames,
                         m_View3D.m_bShowMeshTiles,
                         m_View3D.m_bShowDisplacementMapping,
                         m_bShowVisBlockersOnly,
                         m_bShowOverlayMeshes,
                         m_bShowParticles,
                         m_bShowCollisionOnly};
    uint32_t state = 0;
    // The first option ends in the highest bit: of the sixteen, m_bShowHelpers is bit 15 and
    // m_bShowCollisionOnly bit 0.
    for (const bool option : options) state = state << 1 | uint32_t(option);
    return state;
}

void CEditorOptions::ApplyOptions(const KeyValues3& table) {
    const auto find = [&](const CKV3MemberName& category) -> const KeyValues3& {
        const KeyValues3* found = table.FindMember(category);
        // Without a table for the category, its keys are looked up at the top level, which also
        // serves an empty table.
        return found && found->IsTable() ? *found : table;
    };
    LoadObject(m_General, find("General"));
    LoadObject(m_View2D, find("2D Views"));
    LoadObject(m_View3D, find("3D Views"));
    LoadObject(m_Tools, find("Tools"));
    LoadObject(m_FaceSelection, find("FaceSelection"));
    LoadObject(m_BuildMap, find("BuildMap"));
    LoadObject(m_SelectionSet, find("SelectionSet"));
    LoadObject(m_Export, find("Export"));
    LoadObject(m_Prefabs, find("Prefabs"));
    LoadObject(m_TileGrid, find("TileGrid"));
    // A stored unit of 7 becomes 1, and -1 becomes 0.
    m_Export.m_nExportFbxUnit = std::clamp(m_Export.m_nExportFbxUnit, 0, 1);
    m_Export.m_nExportDefaultFormat = std::clamp(m_Export.m_nExportDefaultFormat, 0, 2);
    m_Export.m_nExportEncoding = std::clamp(m_Export.m_nExportEncoding, 0, 1);

    const KeyValues3& colors = find("Custom2DColors");
    // Needs m_View2D to be loaded already. m_Colors holds the plain defaults until the end, as
    // each custom value falls back on them.
    m_Colors = m_CustomColors = EditorColorSet_t::MakeDefault(m_View2D.m_bWhiteOnBlack);
    m_CustomColors.useCustom = colors.GetMemberBool("UseCustom");
    m_CustomColors.scaleGrid0 = colors.GetMemberBool("ScaleGrid0", m_Colors.scaleGrid0);
    m_CustomColors.scaleGrid = colors.GetMemberBool("ScaleGrid", m_Colors.scaleGrid);
    m_CustomColors.scaleGridDot = colors.GetMemberBool("ScaleGridDot", m_Colors.scaleGridDot);
    m_CustomColors.scaleGrid10 = colors.GetMemberBool("ScaleGrid10", m_Colors.scaleGrid10);
    m_CustomColors.scaleGrid1024 = colors.GetMemberBool("ScaleGrid1024", m_Colors.scaleGrid1024);
#define EDITOR_COLOR(name, ...) m_CustomColors.name = ReadColor(colors, #name, m_Colors.name);
    EDITOR_COLORS(EDITOR_COLOR)
#undef EDITOR_COLOR
    if (m_CustomColors.useCustom) m_Colors = m_CustomColors;
}
