/*
 * Builds the files of the village sample in memory: pictures, materials, textures, models and two
 * maps. Constant tables hold the surfaces, the boxes of the props, the walls and the placements,
 * and small functions turn their rows into document text. VillageMod runs through the tables and
 * returns paths with their data, writing nothing to disk itself. The tables are tied together by
 * plain strings, so a surface or prop that is renamed must be renamed wherever a box or placement
 * spells it.
 */
#include "content/content.h"
#include "content/element_text.h"
#include "content/pictures.h"
#include "content/props.h"

namespace {

// What the village is built of. Materials of one relief share its normal picture.
constexpr struct {
    // Becomes part of the file names: plaster gives plaster.kmat and plaster_color.png. The boxes
    // below pick their surface by the same word.
    const char* name;
    Relief relief;
    uint32_t color;
} kSurfaces[] = {
    {"wood_light", Relief::Planks, 0xb58a58},
    {"wood_dark", Relief::Planks, 0x6b4a2f},
    {"plaster", Relief::Plaster, 0xe6dcc3},
    {"stone_wall", Relief::Bricks, 0x9a958c},
    {"cobblestone", Relief::Bricks, 0x77736b},
    {"roof_tiles", Relief::Shingles, 0xa8492f},
    {"grass", Relief::Grass, 0x6f9a3d},
    {"cloth_red", Relief::Weave, 0xb23a3a},
    {"cloth_blue", Relief::Weave, 0x3c5f9e},
    {"lamp_glass", Relief::Plaster, 0xffd27a},
};

// Indexed by the value of Relief. VillageMod casts an index to Relief to draw a normal picture,
// and a Relief to an index to name it, so the order must be that of the enumerators, or materials
// get the normals of another relief.
constexpr const char* kReliefNames[] = {"planks", "bricks", "shingles", "plaster", "grass", "weave"};

// The paving reaches from -8 to 1, so its top lies one unit above the grass at 0. With both tops
// at one height the faces would coincide and flicker.
constexpr PropBox kGround[] = {{"grass", {-512, -512, -16}, {512, 512, 0}},
                               {"cobblestone", {-160, -160, -8}, {160, 160, 1}}};
constexpr PropBox kHouseSmall[] = {
    {"stone_wall", {-80, -64, 0}, {80, 64, 20}},
    {"plaster", {-76, -60, 20}, {76, 60, 110}},
    {"wood_dark", {-16, -62, 0}, {16, -59, 76}},
    {"roof_tiles", {-88, -74, 110}, {88, 74, 170}, 0.05f},
};
// The last box is the chimney, with the centre of its top at 42 0 310. The house stands at 300 220
// 0, turned by 180 degrees, which brings that point to 300 - 42 = 258, 220, 310. There kVillage
// has chimney_smoke, so moving the house or the chimney means moving the smoke.
constexpr PropBox kHouseTall[] = {
    {"stone_wall", {-72, -72, 0}, {72, 72, 110}},
    {"plaster", {-78, -78, 110}, {78, 78, 210}},
    {"wood_dark", {-16, -74, 0}, {16, -71, 80}},
    {"roof_tiles", {-90, -90, 210}, {90, 90, 290}, 0.05f},
    {"stone_wall", {30, -12, 220}, {54, 12, 310}},
};
constexpr PropBox kWell[] = {
    {"stone_wall", {-30, -30, 0}, {30, 30, 32}},
    {"wood_dark", {-30, -3, 32}, {-24, 3, 90}},
    {"wood_dark", {24, -3, 32}, {30, 3, 90}},
    {"roof_tiles", {-38, -34, 90}, {38, 34, 116}, 0.05f},
};
constexpr PropBox kCrate[] = {{"wood_light", {-20, -20, 0}, {20, 20, 40}}};
constexpr PropBox kBarrel[] = {{"wood_dark", {-14, -14, 0}, {14, 14, 44}}};
// The origin is at one end, not in the middle: posts from 0 to 6 and from 58 to 64 make a section
// 64 long, so sections placed 64 apart join.
constexpr PropBox kFence[] = {
    {"wood_light", {0, -3, 0}, {6, 3, 48}},
    {"wood_light", {58, -3, 0}, {64, 3, 48}},
    {"wood_light", {6, -1, 18}, {58, 1, 24}},
    {"wood_light", {6, -1, 36}, {58, 1, 42}},
};
// The glass spans the heights 100 to 118, and kMarketSquare puts torch_fire at 112 over the same
// spot, inside it.
constexpr PropBox kLantern[] = {{"wood_dark", {-3, -3, 0}, {3, 3, 100}}, {"lamp_glass", {-7, -7, 100}, {7, 7, 118}}};
constexpr PropBox kMarketStall[] = {
    {"wood_light", {-60, -24, 0}, {60, 24, 38}},
    {"wood_dark", {-60, -24, 38}, {-56, -20, 96}},
    {"wood_dark", {56, -24, 38}, {60, -20, 96}},
    {"cloth_red", {-68, -36, 96}, {0, 30, 108}, 0.4f},
    {"cloth_blue", {0, -36, 96}, {68, 30, 108}, 0.4f},
};
constexpr PropBox kCart[] = {{"wood_light", {-44, -26, 24}, {44, 26, 48}}, {"wood_dark", {-18, -32, 0}, {18, 32, 36}}};

// The name makes the paths of both model files, so house_small must be placed as
// models/village/house_small.kmdl.
constexpr Prop kProps[] = {
    {"ground", kGround},
    {"house_small", kHouseSmall},
    {"house_tall", kHouseTall},
    {"well", kWell},
    {"crate", kCrate, true},
    {"barrel", kBarrel, true},
    {"fence", kFence},
    {"lantern", kLantern},
    {"market_stall", kMarketStall},
    {"cart", kCart},
};

// Built in the map itself, around the village. Each box is a mesh.
constexpr PropBox kWalls[] = {
    {"stone_wall", {-512, 496, 0}, {512, 512, 56}},
    {"stone_wall", {-512, -496, 0}, {-496, 496, 56}},
    {"stone_wall", {496, -496, 0}, {512, 496, 56}},
    {"stone_wall", {-512, -512, 0}, {-90, -496, 56}},
    {"stone_wall", {90, -512, 0}, {512, -496, 56}},
    {"wood_dark", {-90, -516, 0}, {-74, -492, 130}},
    {"wood_dark", {74, -516, 0}, {90, -492, 130}},
    {"roof_tiles", {-100, -528, 130}, {100, -480, 160}, 0.05f},
};

// What stands in a map: the entity's class, the key that names its asset, and where it is.
struct Placement {
    const char* entityClass;
    const char* key;
    // Goes out as a string under the key above, so it needn't be an asset: for the lights it is a
    // colour such as 255 170 80.
    const char* asset;
    const char* origin;
    const char* angles = "0 0 0";
};

// Heights follow the boxes: the first crate stands on the paving at 1 and is 40 high, so its top
// is at 41, and the tilted second one has its origin at 43. The last light hangs at 110, under the
// gate roof that begins at 130 in kWalls.
constexpr Placement kVillage[] = {
    {"prop_static", "model", "models/village/ground.kmdl", "0 0 0"},
    {"prop_static", "model", "models/village/house_small.kmdl", "-320 240 0"},
    {"prop_static", "model", "models/village/house_small.kmdl", "-320 -200 0", "0 90 0"},
    {"prop_static", "model", "models/village/house_tall.kmdl", "300 220 0", "0 180 0"},
    {"prop_static", "model", "models/village/well.kmdl", "0 0 0"},
    {"prop_static", "model", "models/village/crate.kmdl", "110 -70 1", "0 15 0"},
    {"prop_static", "model", "models/village/crate.kmdl", "134 -86 43", "20 40 0"},
    {"prop_static", "model", "models/village/barrel.kmdl", "70 -100 6", "-15 0 0"},
    {"effect_particles", "effect", "particles/village/chimney_smoke.kpcf", "258 220 310"},
    {"effect_particles", "effect", "particles/village/falling_leaves.kpcf", "0 0 260"},
    {"env_postprocessing", "postprocessing", "postprocessing/village/evening.kpost", "0 0 64"},
    {"npc_cart", "class_data", "scripts/delivery_cart.kdata", "180 -260 0"},
    {"light_environment", "color", "255 244 220", "0 0 400", "50 60 0"},
    {"light_omni", "color", "255 170 80", "0 -505 110"},
};
// Positions count from the origin of the prefab, which VillageMod sets to 0 -180 0 in the village.
// So the lantern at 90 40 0 ends up at 90 -140 0, on the paving.
constexpr Placement kMarketSquare[] = {
    {"prop_static", "model", "models/village/lantern.kmdl", "90 40 0"},
    {"effect_particles", "effect", "particles/village/torch_fire.kpcf", "90 40 112"},
};

std::string Entity(const Placement& placement) {
    return Element("CMapEntity",
                   {Value("origin", "vector3", placement.origin),
                    Value("angles", "qangle", placement.angles),
                    Child("entity_properties",
                          Element("EditGameClassProps",
                                  {Value("classname", "string", placement.entityClass),
                                   Value(placement.key, "string", placement.asset)}))});
}

// Wraps the box as a prop of a single box, so that walls go through the same mesh builder as
// models. No origin is written, because the corners in kWalls are map coordinates already.
std::string MeshNode(const PropBox& box) {
    return Element("CMapMesh", {Child("dmemesh", PropMesh({"wall", {&box, 1}}))});
}

// `nodes` stand in it beside the entities.
std::string MapText(std::vector<std::string> nodes, std::span<const Placement> entities, bool isPrefab) {
    for (const Placement& entity : entities) nodes.push_back(Entity(entity));
    const std::string world = Element("CMapWorld", {Children("children", nodes)});
    return ElementDocument(
        "kmap",
        35,
        Element("CMapRootElement", {Value("isprefab", "bool", isPrefab ? "1" : "0"), Child("world", world)}));
}

// A texture made from one picture, or from a sheet of them.
std::string TextureText(const std::string& source) {
    // The name "color" ties the two halves together: the output channel lists its input by it, so
    // both strings must change together.
    return ElementDocument("ktex",
                           1,
                           Element("CDmeKtex",
                                   {Children("m_inputTextureArray",
                                             {Element("CDmeInputTexture",
                                                      {Value("m_name", "string", "color"),
                                                       Value("m_fileName", "string", source),
                                                       Value("m_colorSpace", "string", "srgb"),
                                                       Value("m_typeString", "string", "2D")})}),
                                    Value("m_outputTypeString", "string", "2D"),
                                    Value("m_outputFormat", "string", "RGBA8888"),
                                    Children("m_textureOutputChannelArray",
                                             {Element("CDmeTextureOutputChannel",
                                                      {Values("m_inputTextureArray", "string", {"color"}),
                                                       Value("m_srcChannels", "string", "rgba"),
                                                       Value("m_dstChannels", "string", "rgba"),
                                                       Value("m_outputColorSpace", "string", "srgb")})})}));
}

// Both arguments are paths below the mod's content folder. They are put between quotation marks
// unescaped, so they must not contain any.
std::string MaterialText(const std::string& color, const std::string& normal) {
    return "\"Layer0\"\n{\n\t\"shader\"\t\"village_surface.kfx\"\n\t\"TextureColor\"\t\"" + color +
           "\"\n\t\"TextureNormal\"\t\"" + normal + "\"\n}\n";
}

} // namespace

std::vector<ContentFile> VillageMod() {
    const std::string content = "content/village/", surfaces = "materials/village/", particles = "materials/particle/";
    std::vector<ContentFile> files;
    // Files are stored under the whole path but name each other without its first part:
    // content/village/materials/village/plaster.kmat refers to
    // materials/village/plaster_color.png.
    auto add = [&](const std::string& name, std::string data) { files.push_back({content + name, std::move(data)}); };

    for (size_t relief = 0; relief < std::size(kReliefNames); ++relief)
        add(surfaces + kReliefNames[relief] + "_normal.png", DrawNormals(Relief(relief)));
    for (const auto& surface : kSurfaces) {
        const std::string color = surfaces + surface.name + "_color.png";
        // wood_light and wood_dark both come to planks_normal.png here, which was drawn once
        // above.
        const std::string normal = surfaces + kReliefNames[size_t(surface.relief)] + "_normal.png";
        add(color, DrawSurface(surface.relief, surface.color));
        add(surfaces + surface.name + ".kmat", MaterialText(color, normal));
    }

    add(particles + "smoke_1.png", DrawPuff(0xb0b0b0, 0.3f));
    add(particles + "smoke_2.png", DrawPuff(0x909090, 0.7f));
    add(particles + "flame.png", DrawPuff(0xffa030, 0.4f));
    add(particles + "leaf.png", DrawPuff(0xc07020, 0.1f));
    add(particles + "smoke.ktex", TextureText(particles + "smoke.mks"));
    add(particles + "flame.ktex", TextureText(particles + "flame.png"));
    add(particles + "leaf.ktex", TextureText(particles + "leaf.png"));
    add("materials/postprocessing/warm.png", DrawSurface(Relief::Plaster, 0xffd9a0));
    add("materials/postprocessing/cool.png", DrawSurface(Relief::Plaster, 0xc8dcff));

    for (const Prop& prop : kProps) {
        add(std::string("models/village/") + prop.name + ".dmx", PropScene(prop));
        add(std::string("models/village/") + prop.name + ".kmdl", PropModel(prop));
    }
    std::vector<std::string> nodes;
    for (const PropBox& wall : kWalls) nodes.push_back(MeshNode(wall));
    // The prefab is referred to by its path alone, so its own file, added last, must have exactly
    // this one.
    nodes.push_back(Element(
        "CMapPrefab",
        {Value("origin", "vector3", "0 -180 0"), Value("targetMapPath", "string", "maps/prefabs/market_square.kmap")}));
    add("maps/village.kmap", MapText(nodes, kVillage, false));
    const std::string market =
        Element("CMapSmartProp", {Value("smartPropFilename", "string", "smartprops/village/market.ksmart")});
    add("maps/prefabs/market_square.kmap", MapText({market}, kMarketSquare, true));
    return files;
}
