/*
 * Turns a list of boxes into a mesh and the documents around it. PropMesh collects corners,
 * normals and texture coordinates as text, with index lists that join them into faces grouped by
 * material. PropScene nests that mesh in a scene document, and PropModel writes the model that
 * refers to the scene by path. Both derive names and paths from the same Prop, so they only fit
 * together when made from the same one.
 */
#include "content/props.h"

#include "content/element_text.h"

#include <array>
#include <cmath>
#include <map>
#include <vector>

namespace {

// Separates the numbers with spaces, as vector values need. Anything finer than a half is cut
// towards zero: 3.2 gives 6 halves and is written as 3.
std::string Numbers(std::initializer_list<float> values) {
    std::string text;
    for (float value : values) {
        // Whole numbers and halves, so std::to_string's digits are exact and need no locale.
        const int halves = int(value * 2);
        if (!text.empty()) text += ' ';
        // The sign is written by hand because -0.5 has the whole part 0, which would lose it: -1
        // halves become "-", "0" and ".5".
        if (halves < 0) text += '-';
        text += std::to_string(std::abs(halves) / 2) + (halves % 2 ? ".5" : "");
    }
    return text;
}

// The sides of a box: its outward direction and its corners, whose bits say low or high in x, y and z.
constexpr struct {
    // The sides come in pairs along x, y and z, so the index of a side divided by 2 is its axis;
    // PropMesh relies on this order.
    float normal[3];
    // Counterclockwise as seen from outside. The order also matches SideTexcoords: the first edge
    // runs along u, the second along v, and on upright sides the first two corners are the lower
    // ones.
    int corners[4];
} kSides[] = {
    {{1, 0, 0}, {1, 3, 7, 5}},
    {{-1, 0, 0}, {2, 0, 4, 6}},
    {{0, 1, 0}, {3, 2, 6, 7}},
    {{0, -1, 0}, {0, 1, 5, 4}},
    {{0, 0, 1}, {4, 5, 7, 6}},
    {{0, 0, -1}, {2, 3, 1, 0}},
};

// Bit 1 picks high x, bit 2 high y and bit 4 high z: 5 is high x, low y, high z.
std::string Corner(const PropBox& box, int bits) {
    const float x = bits & 1 ? box.high[0] : box.low[0];
    const float y = bits & 2 ? box.high[1] : box.low[1];
    const float z = bits & 4 ? box.high[2] : box.low[2];
    const float middle = (box.low[1] + box.high[1]) / 2;
    // Only y narrows, and only for the upper corners, towards the middle of the box. With y from
    // -8 to 8 and a top of 0.5, the upper corners lie at -4 and 4, while the ridge keeps its full
    // length along x.
    return Numbers({x, bits & 4 ? middle + (y - middle) * box.top : y, z});
}

// One for each corner of a side, whose normal is along the axis. Pictures show 64 units of a surface.
std::array<std::string, 4> SideTexcoords(const PropBox& box, size_t axis) {
    const auto repeats = [&](size_t along) {
        // Rounds to steps of 32 units, half a picture, and gives at least one step so that thin
        // boxes still show some of it: 100 units are 3 steps or 1.5 pictures, and 4 units still
        // get 0.5.
        return std::max(std::round((box.high[along] - box.low[along]) / 32), 1.0f) / 2;
    };
    // The two axes that lie in the side: y and z for x, x and z for y, x and y for z.
    const float u = repeats(axis == 0 ? 1 : 0), v = repeats(axis == 2 ? 1 : 2);
    return {Numbers({0, 0}), Numbers({u, 0}), Numbers({u, v}), Numbers({0, v})};
}

} // namespace

std::string PropMesh(const Prop& prop) {
    std::vector<std::string> positions, normals, texcoords, positionIndices, normalIndices, texcoordIndices;
    // The map is sorted by name, so the same prop always gives its face sets in the same order.
    std::map<std::string, std::vector<std::string>> faces; // by material
    for (const auto& side : kSides) normals.push_back(Numbers({side.normal[0], side.normal[1], side.normal[2]}));

    for (const PropBox& box : prop.boxes) {
        // Each box adds its own eight corners, so the numbers in kSides count from here.
        const size_t firstPosition = positions.size();
        for (int bits = 0; bits < 8; ++bits) positions.push_back(Corner(box, bits));
        for (size_t side = 0; side < std::size(kSides); ++side) {
            const size_t firstTexcoord = texcoords.size();
            for (const std::string& texcoord : SideTexcoords(box, side / 2)) texcoords.push_back(texcoord);
            for (int i = 0; i < 4; ++i) {
                // The size is the number of the vertex about to be added, so this has to come
                // before the push to positionIndices. The first side of the first box gets 0 1 2
                // 3, the next one 4 5 6 7.
                faces[box.material].push_back(std::to_string(positionIndices.size()));
                // For the second box firstPosition is 8, so its corner 2 becomes position 10.
                positionIndices.push_back(std::to_string(firstPosition + size_t(kSides[side].corners[i])));
                // The six normals are shared by all boxes, so the number of the side is enough.
                // This list and the other two index lists must grow together, one entry for each
                // vertex.
                normalIndices.push_back(std::to_string(side));
                texcoordIndices.push_back(std::to_string(firstTexcoord + size_t(i)));
            }
            // Ends the face; without it the corners of the next side would run on in the same one.
            faces[box.material].push_back("-1");
        }
    }

    std::vector<std::string> faceSets;
    for (const auto& [material, indices] : faces) {
        const std::string path = "materials/" + std::string(prop.folder) + "/" + material + ".kmat";
        faceSets.push_back(Element(
            "DmeFaceSet",
            {Value("name", "string", material),
             Values("faces", "int", indices),
             Child("material",
                   Element("DmeMaterial", {Value("name", "string", material), Value("mtlName", "string", path)}))}));
    }
    const std::string vertices = Element("DmeVertexData",
                                         {Value("name", "string", "bind"),
                                          Values("vertexFormat", "string", {"position$0", "normal$0", "texcoord$0"}),
                                          Values("position$0", "vector3", positions),
                                          Values("position$0Indices", "int", positionIndices),
                                          Values("normal$0", "vector3", normals),
                                          Values("normal$0Indices", "int", normalIndices),
                                          Values("texcoord$0", "vector2", texcoords),
                                          Values("texcoord$0Indices", "int", texcoordIndices)});
    return Element(
        "DmeMesh",
        {Value("name", "string", prop.name), Children("baseStates", {vertices}), Children("faceSets", faceSets)});
}

std::string PropScene(const Prop& prop) {
    const std::string dag = Element("DmeDag", {Value("name", "string", prop.name), Child("shape", PropMesh(prop))});
    const std::string model = Element(
        "DmeModel", {Value("name", "string", prop.name), Value("upAxis", "string", "Z"), Children("children", {dag})});
    return ElementDocument("model", 22, Element("DmElement", {Value("name", "string", "root"), Child("model", model)}));
}

// The picture and the physics shape read the same scene file. A loose prop gets a hull as its
// shape, any other the mesh itself.
std::string PropModel(const Prop& prop) {
    const std::string name = prop.name, scene = "models/" + std::string(prop.folder) + "/" + name + ".dmx";
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e} -->\n"
           "{\n"
           "\trootNode = {\n"
           "\t\t_class = \"RootNode\"\n"
           "\t\tchildren = [\n"
           "\t\t\t{\n"
           "\t\t\t\t_class = \"RenderMeshList\"\n"
           "\t\t\t\tchildren = [\n"
           "\t\t\t\t\t{\n"
           "\t\t\t\t\t\t_class = \"RenderMeshFile\"\n"
           "\t\t\t\t\t\tname = \"" +
           name +
           "\"\n"
           "\t\t\t\t\t\tfilename = \"" +
           scene +
           "\"\n"
           "\t\t\t\t\t},\n"
           "\t\t\t\t]\n"
           "\t\t\t},\n"
           "\t\t\t{\n"
           "\t\t\t\t_class = \"PhysicsShapeList\"\n"
           "\t\t\t\tchildren = [\n"
           "\t\t\t\t\t{\n"
           "\t\t\t\t\t\t_class = \"" +
           std::string(prop.isLoose ? "PhysicsHullFile" : "PhysicsMeshFile") +
           "\"\n"
           "\t\t\t\t\t\tfilename = \"" +
           scene +
           "\"\n"
           "\t\t\t\t\t},\n"
           "\t\t\t\t]\n"
           "\t\t\t},\n"
           "\t\t]\n"
           "\t}\n"
           "}\n";
}
