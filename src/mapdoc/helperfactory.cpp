#include "mapdoc/helperfactory.h"

#include "morv0/logging.h"

#include <set>

// ROW(name in the game's data, function that makes it, lowest level that shows it). What isn't linked can't be made.
#define MAP_HELPERS(ROW)                                                                                               \
    ROW("model", CreateModelHelper, ForBuilding)                                                                       \
    ROW("editormodel", CreateModelHelper, ForViewing)                                                                  \
    ROW("studio", CreateModelHelper, ForViewing)                                                                       \
    ROW("studioprop", CreateModelHelper, ForViewing)                                                                   \
    ROW("light", CreateLightHelper, ForViewing)                                                                        \
    ROW("bakeskylight", CreateBakeSkyLightHelper, ForBuilding)                                                         \
    ROW("particle", CreateParticleHelper, ForViewing)                                                                  \
    ROW("sequenceList", CreateSequenceListHelper, ForEditing)                                                          \
    ROW("bakeresource", CreateBakeResourceHelper, ForBuilding)                                                         \
    ROW("wirebox", CreateAlignedBoxHelper, ForEditing)                                                                 \
    ROW("wirebox_local", CreateAlignedBoxHelper, ForEditing)                                                           \
    ROW("box_oriented", CreateOrientedBoxHelper, ForEditing)                                                           \
    ROW("axisrotate", CreateAxisRotationHelper, ForEditing)                                                            \
    ROW("smartPropConfigurationHelper", CreateSmartPropHelper, ForEditing)                                             \
    ROW("pathTangents", CreatePathTangentHelper, ForEditing)

#define DECLARE(name, function, level)                                                                                 \
    [[gnu::weak]] std::unique_ptr<CBaseHelper> function(const CFGDClassHelper& description, CMapNode& owner);
MAP_HELPERS(DECLARE)

std::unique_ptr<CBaseHelper> CreateMapHelper(const CFGDClassHelper& description, CMapNode& owner,
                                             MapHelperLevel level) {
#define HELPER(name, function, level) {name, function, MapHelperLevel::level},
    static constexpr struct {
        const char* name;
        std::unique_ptr<CBaseHelper> (*create)(const CFGDClassHelper&, CMapNode&);
        MapHelperLevel level;
    } helpers[] = {MAP_HELPERS(HELPER)};
    for (const auto& helper : helpers) {
        if (K_stricmp_fast(helper.name, description.name) != 0) continue;
        const bool isWanted = level != MapHelperLevel::None && helper.level <= level;
        return isWanted && helper.create ? helper.create(description, owner) : nullptr;
    }
    static std::set<std::string> reported;
    if (level == MapHelperLevel::ForEditing && reported.insert(LowerText(description.name)).second)
        Warning("Can't find helper '%s' - fgd error?\n", description.name.Get());
    return nullptr;
}

void AttachEditorModel(CMapNode& owner, const char* model) {
    CFGDClassHelper description;
    description.name = "studio";
    description.parameters = {model};
    owner.AttachHelper(CreateMapHelper(description, owner, MapHelperLevel::ForEditing));
}
