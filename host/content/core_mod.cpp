/*
 * Generates the mod `core` in memory: pictures for the tools, materials, helper models and
 * fallback textures. Constant tables say what exists, and CoreMod turns their rows into files
 * through DrawIcon, MaterialText, PropScene, PropModel and PlainTga. Nothing is written to disk
 * here; the caller gets paths and bytes. The tables hang together by name: the boxes of the
 * markers use materials that have to be rows of kMaterials.
 */
#include "content/content.h"
#include "content/pictures.h"
#include "content/props.h"

namespace {

// One drawing for one or more files. Sharing a row keeps the large and the small form of a picture
// alike.
struct Icon {
    // Exactly one space separates two names, because CoreMod cuts at each space and would take a
    // second one for an empty name.
    const char* names; // below tools/images/, without extension; "_sm" is the small one
    uint32_t color;
    // In the notation of DrawIcon, on a grid of 16 by 16 whatever the size of the picture.
    const char* shape;
};

constexpr uint32_t kPlain = 0xc8c8c8, kBlue = 0x6fa8dc, kGreen = 0x7fc97f, kYellow = 0xf1c232, kRed = 0xe06666,
                   kDim = 0x707070, kOrange = 0xe69138, kViolet = 0xb4a7d6;

// Shared by the document icons and the one for text assets, which has another colour.
constexpr const char* kDocument = "m 4 2 l 9 2 l 12 5 l 12 14 l 4 14 z m 6 8 l 10 8 m 6 11 l 10 11";
constexpr const char* kArrow = "m 3 8 l 13 8 m 9 4 l 13 8 l 9 12";

// A '#' holds until the end of its shape, so outlines have to come before filled parts, as in
// filter_hint_dropdown: first the circle with its handle, then the solid triangle. Very short
// lines, such as "m 8 11 l 8 11.1" in the warning, come out as dots, because the pen has round
// ends and is much wider than the line is long.
constexpr Icon kIcons[] = {
    {"assetbrowser/filter_hint", kDim, "o 7 7 4 m 10 10 l 14 14"},
    {"assetbrowser/filter_hint_dropdown", kDim, "o 6 6 3.5 m 8.5 8.5 l 11 11 # m 10 13 l 15 13 l 12.5 15.5 z"},
    {"assetbrowser/reference_visualization", kBlue, "o 4 8 2 o 12 4 2 o 12 12 2 m 6 7 l 10 5 m 6 9 l 10 11"},
    {"common/arrow_right", kPlain, kArrow},
    {"common/arrow_right_disabled", kDim, kArrow},
    {"common/browse_sm", kYellow, "m 2 13 l 2 4 l 6 4 l 8 6 l 14 6 l 14 13 z"},
    {"common/curve_tangent_spline", kGreen, "m 2 13 l 5 12 l 7 9 l 9 6 l 11 4 l 14 3"},
    {"common/delete common/delete_sm", kRed, "m 4 4 l 12 12 m 12 4 l 4 12"},
    {"common/document common/document_sm", kPlain, kDocument},
    {"common/dropdown_menu", kPlain, "# m 4 6 l 12 6 l 8 11 z"},
    {"common/dropdown_menu_right", kPlain, "# m 6 4 l 11 8 l 6 12 z"},
    {"common/dropdown_menu_up", kPlain, "# m 4 11 l 12 11 l 8 6 z"},
    {"common/edit", kYellow, "m 3 13 l 4 10 l 11 3 l 13 5 l 6 12 z"},
    {"common/icon_error common/icon_error_sm", kRed, "o 8 8 6 m 6 6 l 10 10 m 10 6 l 6 10"},
    {"common/icon_error_stop_sm",
     kRed,
     "m 5.5 2 l 10.5 2 l 14 5.5 l 14 10.5 l 10.5 14 l 5.5 14 l 2 10.5 l 2 5.5 z m 5 8 l 11 8"},
    {"common/icon_info_sm", kBlue, "o 8 8 6 m 8 7.5 l 8 11 m 8 5 l 8 5.1"},
    {"common/icon_warning common/icon_warning_sm", kYellow, "m 8 2 l 14 13 l 2 13 z m 8 6 l 8 9 m 8 11 l 8 11.1"},
    {"common/lock_light_sm", kPlain, "m 4 8 l 12 8 l 12 14 l 4 14 z m 5.5 8 l 5.5 4 l 8 2.5 l 10.5 4 l 10.5 8"},
    {"common/lock_sm", kYellow, "m 4 8 l 12 8 l 12 14 l 4 14 z m 5.5 8 l 5.5 4 l 8 2.5 l 10.5 4 l 10.5 8"},
    {"common/progress", kBlue, "o 8 8 6 m 8 4.5 l 8 8 l 10.5 9.5"},
    {"common/save_sm", kBlue, "m 3 3 l 11 3 l 13 5 l 13 13 l 3 13 z m 5 3 l 5 7 l 10 7 l 10 3"},
    {"common/sort_default", kDim, "# m 5 7 l 11 7 l 8 3 z m 5 9 l 11 9 l 8 13 z"},
    {"common/sub_object_reference", kPlain, "m 4 3 l 4 11 l 12 11 m 9 8 l 12 11 l 9 14"},
    {"common/undo_sm", kBlue, "m 5 3 l 2 6 l 5 9 m 2 6 l 10 6 l 13 8 l 13 11 l 10 13 l 6 13"},
    {"common/unlock_sm", kGreen, "m 4 8 l 12 8 l 12 14 l 4 14 z m 5.5 8 l 5.5 4 l 8 2.5 l 10.5 4"},

    {"assettypes/animgraph", kViolet, "o 4 4 2 o 12 8 2 o 4 12 2 m 6 5 l 10 7 m 6 11 l 10 9"},
    {"assettypes/data", kPlain, "m 3 3 l 13 3 l 13 13 l 3 13 z m 3 6.5 l 13 6.5 m 3 10 l 13 10 m 7 3 l 7 13"},
    {"assettypes/elements", kPlain, "o 8 4 2 o 4 12 2 o 12 12 2 m 7 6 l 5 10 m 9 6 l 11 10"},
    {"assettypes/image", kGreen, "m 2 3 l 14 3 l 14 13 l 2 13 z m 2 11 l 6 7 l 9 10 l 11 8 l 14 11"},
    {"assettypes/map assettypes/map_sm",
     kGreen,
     "m 2 4 l 6 2 l 10 4 l 14 2 l 14 12 l 10 14 l 6 12 l 2 14 z m 6 2 l 6 12 m 10 4 l 10 14"},
    {"assettypes/material", kOrange, "o 8 8 6 m 5 6 l 7 4.5"},
    {"assettypes/model assettypes/model_sm",
     kBlue,
     "m 8 2 l 14 5 l 14 11 l 8 14 l 2 11 l 2 5 z m 2 5 l 8 8 l 14 5 m 8 8 l 8 14"},
    {"assettypes/text", kDim, kDocument},
    {"assettypes/particles", kYellow, "m 8 2 l 8 14 m 2 8 l 14 8 m 4 4 l 12 12 m 12 4 l 4 12"},
    {"assettypes/postprocessing", kViolet, "o 6 6 4 o 10 6 4 o 8 10 4"},
    {"assettypes/pulse", kGreen, "m 2 8 l 5 8 l 7 3 l 10 13 l 12 8 l 14 8"},
    {"assettypes/scene", kPlain, "m 2 13 l 14 13 m 4 13 l 4 7 l 8 3 l 12 7 l 12 13"},
    {"assettypes/smartprop",
     kViolet,
     "m 2 9 l 7 9 l 7 14 l 2 14 z m 9 9 l 14 9 l 14 14 l 9 14 z m 5.5 2 l 10.5 2 l 10.5 7 l 5.5 7 z"},
    {"assettypes/texture", kOrange, "m 2 2 l 14 2 l 14 14 l 2 14 z m 8 2 l 8 14 m 2 8 l 14 8"},
};

// Materials that the editors draw with: the name below materials/, and whether it lets light through.
constexpr struct {
    // Below content/core/materials/, without extension. The rows that start with editor/marker_
    // and the row props/navlink/sign serve the boxes of kMarkers, whose folder and material
    // together make such a name.
    const char* name;
    uint32_t color;
    // Makes MaterialText write half opacity and the Translucent switch; rows that leave it out are
    // opaque.
    bool translucent = false;
} kMaterials[] = {
    {"dev/gray_50", 0x808080},
    {"dev/reflectivity_30", 0x4d4d4d},
    {"dev/texture_generators/texture_generator_facevertexcolor", 0xffffff},
    {"dev/texture_generators/texture_generator_objectspacenormal", 0x8080ff},
    {"dev/texture_generators/texture_generator_positionmap", 0xffffff},
    {"editor/marker_blue", 0x4060ff},
    {"editor/marker_green", 0x40c040},
    {"editor/marker_orange", 0xffa040},
    {"editor/marker_red", 0xff4040},
    {"editor/obsolete", 0xff8000},
    {"editor/prefab_icon", 0x60a0ff},
    {"error", 0xff00ff},
    {"props/navlink/sign", 0x40c040},
    {"tools/fill_vertex_color", 0xffffff},
    {"tools/grid", 0x606060},
    {"tools/handle_circle", 0xffffff},
    {"tools/handle_circle_translucent", 0xffffff, true},
    {"tools/handle_cross", 0xffffff},
    {"tools/handle_cross_translucent", 0xffffff, true},
    {"tools/handle_diamond", 0xffffff},
    {"tools/handle_diamond_translucent", 0xffffff, true},
    {"tools/handle_edged_circle", 0xffffff},
    {"tools/handle_edged_circle_translucent", 0xffffff, true},
    {"tools/handle_edged_diamond", 0xffffff},
    {"tools/handle_edged_diamond_translucent", 0xffffff, true},
    {"tools/handle_generic", 0xffffff},
    {"tools/handle_generic_translucent", 0xffffff, true},
    {"tools/handle_ring", 0xffffff},
    {"tools/handle_ring_translucent", 0xffffff, true},
    {"tools/handle_square", 0xffffff},
    {"tools/handle_square_ring", 0xffffff},
    {"tools/handle_square_ring_translucent", 0xffffff, true},
    {"tools/handle_square_translucent", 0xffffff, true},
    {"tools/modeldoc_default_mesh", 0xb0b0b0},
    {"tools/selection_overlay", 0xffa000, true},
    {"tools/selection_overlay_nocull", 0xffa000, true},
    {"tools/static_overlay_base", 0xffffff, true},
    {"tools/static_overlay_helper", 0x80ff80, true},
    {"tools/tools_imageplane", 0xffffff},
    {"tools/tools_navarea", 0x40a0ff, true},
    {"tools/tools_tileset_skybox3d", 0x80c0ff},
    {"tools/toolsclip", 0xc02020, true},
    {"tools/vertex_color_translucent", 0xffffff, true},
    {"tools/wireframe_vertex_color", 0xffffff},
    {"tools/wireframe_vertex_color_translucent", 0xffffff, true},
};

// What stands for nodes that have no look of their own.
constexpr PropBox kAxes[] = {{"marker_red", {0, -1, -1}, {24, 1, 1}},
                             {"marker_green", {-1, 0, -1}, {1, 24, 1}},
                             {"marker_blue", {-1, -1, 0}, {1, 1, 24}}};
// Sixteen units along each edge, centred on the origin.
constexpr PropBox kBlueCube[] = {{"marker_blue", {-8, -8, -8}, {8, 8, 8}}};
constexpr PropBox kOrangeCube[] = {{"marker_orange", {-8, -8, -8}, {8, 8, 8}}};
// A post 48 units high, and a board that begins at the side of the post, x = 2, and reaches to 24,
// so the sign points along x.
constexpr PropBox kSignpost[] = {{"sign", {-2, -2, 0}, {2, 2, 48}}, {"sign", {2, -2, 32}, {24, 2, 44}}};
// The last field is the folder of the model and of its materials: kAxes with "editor" leads to
// materials/editor/marker_red.kmat. Without it, Prop's default would put the model into the
// village folder.
constexpr Prop kMarkers[] = {{"axis_helper_thick", kAxes, false, "editor"},
                             {"cordon_helper", kOrangeCube, false, "editor"},
                             {"proxy_helper", kBlueCube, false, "editor"},
                             {"nav_link_tolmer_model", kSignpost, false, "props/navlink"}};

// What a material's input gets when it names no texture: materials/default/default_<input>.tga.
constexpr struct {
    // The ending of the file name with its underscore; the empty one gives default.tga itself.
    const char* input;
    // For _normal, 0x8080ff is the direction straight out of the surface, the same value that
    // DrawNormals gives for a flat spot.
    uint32_t color;
} kDefaultTextures[] = {
    {"", 0x808080},
    {"_normal", 0x8080ff},
    {"_gloss", 0x404040},
    {"_metal", 0x000000},
    {"_ao", 0xffffff},
    {"_trans", 0xffffff},
    {"_refl", 0x202020},
    {"_blend", 0x808080},
};

// Four by four pixels of one colour.
std::string PlainTga(uint32_t color) {
    // These 18 bytes are the TGA header. Zeros mean no name field and no colour table, and serve
    // as the high bytes of the sizes, so only the fields that differ are set below.
    std::string file(18, '\0');
    file[2] = 2; // uncompressed
    // Width and height are 16-bit numbers with the low byte first, at 12 and 14.
    file[12] = file[14] = 4;
    // Bits per pixel: three bytes each, so the whole file has 18 + 16 * 3 = 66 bytes.
    file[16] = 24;
    // TGA stores blue, green, red, so the shifts run from the low byte up: 0x8080ff becomes ff 80
    // 80.
    for (int pixel = 0; pixel < 16; ++pixel)
        for (int shift : {0, 8, 16}) file += char(color >> shift & 0xff);
    return file;
}

// Writes the colour as decimal fractions, red first, with the opacity as the fourth number.
std::string MaterialText(uint32_t color, bool translucent) {
    std::string text = "\"Layer0\"\n{\n\t\"shader\"\t\"tools_generic.kfx\"\n\t\"Color\"\t\"[";
    for (int shift : {16, 8, 0}) {
        // Integer arithmetic keeps the decimal point independent of the locale, and it rounds
        // down: 0x80 is 128 * 1000 / 255 = 501, written 0.501, while 0xff is 1000, written 1.000.
        const int thousandths = int(color >> shift & 0xff) * 1000 / 255;
        // Adding 1000 and dropping the first digit keeps leading zeros: 15 becomes 1015 and then
        // 015.
        const std::string digits = std::to_string(1000 + thousandths % 1000).substr(1);
        text += std::to_string(thousandths / 1000) + '.' + digits + ' ';
    }
    text += translucent ? "0.500]\"\n\t\"Translucent\"\t\"1\"\n}\n" : "1.000]\"\n}\n";
    return text;
}

} // namespace

std::vector<ContentFile> CoreMod() {
    std::vector<ContentFile> files;
    for (const Icon& icon : kIcons) {
        std::string names = icon.names;
        // Takes names off the front until none is left. At the last name `end` is npos and must
        // reach erase as it is: npos + 1 is 0, which would erase nothing and loop forever. In
        // "common/delete common/delete_sm" the first `end` is 13, and erasing 14 characters leaves
        // the second name.
        for (size_t end; !names.empty(); names.erase(0, end == std::string::npos ? end : end + 1)) {
            end = names.find(' ');
            const std::string name = names.substr(0, end);
            // The shape is drawn anew for each size instead of being scaled as a picture: 16
            // pixels for a name that ends in _sm, otherwise 32.
            files.push_back({"game/core/tools/images/" + name + ".png",
                             DrawIcon(icon.shape, icon.color, name.ends_with("_sm") ? 16 : 32)});
        }
    }
    for (const auto& material : kMaterials)
        files.push_back({std::string("content/core/materials/") + material.name + ".kmat",
                         MaterialText(material.color, material.translucent)});
    // Two files with one stem. PropModel builds the path of the .dmx from the same folder and
    // name, so a change of this path has to be made there too.
    for (const Prop& marker : kMarkers) {
        const std::string path = "content/core/models/" + std::string(marker.folder) + "/" + marker.name;
        files.push_back({path + ".dmx", PropScene(marker)});
        files.push_back({path + ".kmdl", PropModel(marker)});
    }
    for (const auto& texture : kDefaultTextures)
        files.push_back(
            {std::string("content/core/materials/default/default") + texture.input + ".tga", PlainTga(texture.color)});
    return files;
}
