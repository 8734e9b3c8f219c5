// Which materials a loaded model shows, and that it still does when their files have moved.

#include "common/meshmaterials.h"
#include "copyrename/tests/moves.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modelimport/tests/fbxtext.h"
#include "testmodel.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <random>
#include <set>

namespace {

// The names are chosen to be mistaken for one another: the same base name with a number or an
// image extension in it, and in several folders. Each test model has only some of them, so which
// file a mesh name leads to differs from seed to seed. They also serve as both sides of
// replacements and as the material of the box.
constexpr const char* kFiles[] = {"wood.kmat",
                                  "wood.001.kmat",
                                  "wood.png.kmat",
                                  "bricks.kmat",
                                  "bricks.tga.kmat",
                                  "materials/wood.kmat",
                                  "materials/bricks.kmat",
                                  "materials/village/wood.kmat",
                                  "materials/village/wood.001.kmat",
                                  "materials/village/oak.kmat",
                                  "red.kmat",
                                  "blue.kmat",
                                  "green.kmat"};
// Names as they may stand in scenes: with capitals, numbers of copies, image extensions, full
// paths and a prefix. Some have no file of exactly that name, such as Wood.002, so finding their
// material takes more than adding .kmat.
constexpr const char* kMeshNames[] = {"Wood",
                                      "wood.kmat",
                                      "Wood.001",
                                      "Wood.002",
                                      "Wood.png.001",
                                      "bricks.tga",
                                      "art/Bricks.bmp",
                                      "/oak",
                                      "materials/wood",
                                      "d:/game/content/village/materials/wood.tga",
                                      "c:/art/oak.tga",
                                      "hero::Wood",
                                      "red"};

constexpr const char* kTextures[] = {
    "materials/oak.tga", "materials/wood_color.tga", "red.png", "bricks.tga", "art/none.tga"};

// Makes random documents and scenes from a seed. All choices come from one generator, so a seed
// that fails can be run again with the same result. It also means that the order of calls matters:
// one more draw anywhere changes everything that is made after it.
class ModelMaker {
public:
    explicit ModelMaker(int seed) : m_Random(unsigned(seed)) {}

    unsigned Random() { return unsigned(m_Random()); }
    // The remainder is 0 to 99, so Chance(30) is true for 0 to 29, Chance(0) for none and
    // Chance(100) for all.
    bool Chance(int percent) { return int(m_Random() % 100) < percent; }
    // Taking the array by reference keeps its length in the type, so lists can grow without a
    // count to update.
    template <size_t N> std::string Pick(const char* const (&texts)[N]) { return texts[m_Random() % N]; }

    // The scene's content, for a file of this extension.
    std::string MakeScene(std::string_view extension) {
        // The same name may be picked more than once, so a scene can have several triangles of one
        // material.
        std::vector<std::string> materials;
        for (int i = 0; i < 4; ++i) materials.push_back(Pick(kMeshNames));
        return extension == "smd" ? MakeSmd(materials) : extension == "dmx" ? MakeDmx(materials) : MakeFbx(materials);
    }

    // Writes the mesh list and the material groups of a document. Entries end with a comma, also
    // the last one in a list, which the parser accepts and which spares a special case.
    std::string MakeNodes() {
        std::string nodes;
        for (const char* extension : {"smd", "dmx", "fbx"}) {
            if (Chance(50)) continue;
            std::string children;
            if (Chance(40))
                children += R"({ _class = "RenderMeshMarkup" material_search_path = "materials/village" }, )";
            if (Chance(30)) children += R"({ _class = "ReplaceMeshMaterials" remaps = [ )" + MakeRemaps() + "] }, ";
            nodes += std::string(R"({ _class = "RenderMeshFile" name = ")") + extension + R"(" filename = "models/a.)" +
                     extension + '"' + (children.empty() ? "" : " children = [ " + children + "]") + " }, ";
        }
        // Each of the three files is left out half the time, so in one of eight documents none is
        // left. The box then has to be there, or the model would have no material to follow.
        if (nodes.empty() || Chance(30))
            nodes += R"({ _class = "RenderPrimitiveBox" name = "box" material_name = ")" + Pick(kFiles) + "\" }, ";
        nodes = R"({ _class = "RenderMeshList" children = [ )" + nodes + "] }, ";
        // Disabled lists and groups are made on purpose: what they replace doesn't count for the
        // look, and a move has to respect that.
        nodes += std::string(R"({ _class = "MaterialGroupList" disabled = )") + (Chance(10) ? "true" : "false") +
                 " children = [ ";
        if (Chance(50))
            nodes += std::string(R"({ _class = "DefaultMaterialGroup" disabled = )") + (Chance(30) ? "true" : "false") +
                     " remaps = [ " + MakeRemaps() + "] }, ";
        for (const char* skin : {"summer", "winter"})
            if (Chance(50))
                nodes += std::string(R"({ _class = "MaterialGroup" name = ")") + skin + "\" remaps = [ " +
                         MakeRemaps() + "] }, ";
        return nodes + "] }";
    }

    // One triangle for each material, in the order given, so a test knows which part is which. The
    // triangles have the same corners, and each vertex begins with the number of its bone, 1. The
    // first "end" closes the section that kBones leaves open.
    static std::string MakeSmd(const std::vector<std::string>& materials) {
        std::string text = kBones + "end\ntriangles\n";
        for (const std::string& material : materials)
            text += material + "\n1 0 0 0 0 0 1 0 0\n1 10 0 0 0 0 1 1 0\n1 10 20 0 0 0 1 1 1\n";
        return text + "end\n";
    }

private:
    // Both sides are drawn independently. A material may be replaced by itself, two entries may
    // have the same source, and one may lead to the source of the other.
    std::string MakeRemaps() {
        std::string remaps;
        for (int i = 0; i < 2; ++i) remaps += "{ from = \"" + Pick(kFiles) + "\" to = \"" + Pick(kFiles) + "\" }, ";
        return remaps;
    }

    static std::string MakeDmx(const std::vector<std::string>& materials) {
        std::string faceSets;
        // All face sets use the same three vertices and differ in the material; the -1 ends a
        // face. This format gets its commas between the entries, so the first one has none.
        for (const std::string& material : materials)
            faceSets += std::string(faceSets.empty() ? "" : ", ") +
                        R"("DmeFaceSet" { "faces" "int_array" [ "0", "1", "2", "-1" ]
                        "material" "DmeMaterial" { "mtlName" "string" ")" +
                        material + "\" } }";
        return R"(<!-- dmx encoding keyvalues2 1 format model 18 -->
"DmElement" { "model" "DmeModel" { "children" "element_array" [ "DmeDag" { "name" "string" "dag"
"shape" "DmeMesh" { "name" "string" "dag" "baseStates" "element_array" [ "DmeVertexData" { "name" "string" "bind"
"position$0" "vector3_array" [ "0 0 0", "10 0 0", "10 10 0" ] "position$0Indices" "int_array" [ "0", "1", "2" ]
} ] "faceSets" "element_array" [ )" +
               faceSets + " ] } } ] } }\n";
    }
    std::string MakeFbx(const std::vector<std::string>& materials) {
        FbxText text;
        int id = 0;
        std::set<std::string> taken; // a scene has each name once
        for (const std::string& material : materials) {
            // Different spellings can come down to the same first name, and only one of them gets
            // into the scene. Names that yield nothing count as one name, the empty one.
            const std::vector<std::string> names = GetMeshMaterialNames(material);
            if (!taken.insert(names.empty() ? "" : names.front()).second) continue;
            // The numbers are given in the order written: object 1, face 2 and material 3 for the
            // first part. They must differ within the scene, because the connections refer to
            // them.
            const int object = ++id, face = ++id, own = ++id;
            text.AddObject(object, 0, "part" + std::to_string(id), {{"A", "1"}, {"B", "1"}, {"C", "1"}});
            text.AddTriangle(face, object);
            text.Add("Material", own, "Material::" + material, "", "");
            text.Connect(own, object);
            if (names.empty() || !Chance(30)) continue;
            // Some materials also have a texture, whose path can lead to a material other than the
            // one their name leads to. The number is raised in this call, and the next line
            // connects the texture by it.
            text.Add("Texture", ++id, "Texture::", "", "FileName: \"c:/content/village/" + Pick(kTextures) + "\"\n");
            text.Connect(id, own, "DiffuseColor");
        }
        return text.GetText();
    }

    std::mt19937 m_Random;
};

// By default and in both skins, for each part of each mesh. What has no file is left out of the names.
using Moves = std::vector<std::pair<std::string, std::string>>;
// Loads a.kmdl and writes a line for each part, with one name for each material group. If moves
// are given, the names are those the files will have afterwards, so a look taken before a move can
// be compared with one taken after it. The moves are applied one after another: a move that frees
// a name has to stand before the one that takes it, or a material would be renamed twice.
std::vector<std::string> DescribeLook(const TestWorkspace& workspace, const Moves& moves = {}) {
    CModelDoc document;
    CUtlString error;
    EXPECT_TRUE(document.LoadFromText(workspace.Read("content/village/a.kmdl"), &error)) << error;
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "a.kmdl", GetMeshFileLoader(), errors);
    // The error takes the place of the parts, so a model that stops loading after a move also
    // shows up as a difference.
    if (!loaded) return {errors.m_Errors.empty() ? "nothing" : errors.m_Errors[0].m_Text};
    const CModel& model = loaded->m_Model;
    std::vector<std::string> parts;
    for (const auto& mesh : model.m_Meshes)
        for (const CMaterialDrawDescriptor& draw : mesh.m_pMesh->m_sceneObjects[0].m_drawCalls) {
            std::string& part = parts.emplace_back();
            for (int group = 0; group < model.m_MaterialGroups.Count(); ++group) {
                const CModel::Material shown = model.GetMaterialGroupMaterial(group, draw.m_material);
                std::string name = shown ? shown.GetName() : "";
                // This has to come before the renaming below, because the files still lie in their
                // old places when moves are given. A dash matches no move and so stays as it is.
                if (!g_pFullFileSystem->FileExists(name.c_str(), "CONTENT")) name = "-";
                for (const auto& [from, to] : moves)
                    if (name == from) name = to;
                part += name + ' ';
            }
        }
    return parts;
}

// Leaves out order and repetition, for comparisons where parts with the same look may have been
// joined.
std::set<std::string> ToSet(const std::vector<std::string>& parts) { return {parts.begin(), parts.end()}; }

using Materials = ModelDocTest;
using testing::ElementsAre;

TEST_F(Materials, AreReplacedByDefaultInSkinsAndBelowTheMesh) {
    TestWorkspace workspace{
        {"content/village/a.kmdl", ModelText(R"(
        { _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" children = [
            { _class = "RenderMeshMarkup" material_search_path = "village" },
            { _class = "ReplaceMeshMaterials" remaps = [ { from = "Wood.002" to = "white.kmat" } ] } ] } ] },
        { _class = "MaterialGroupList" children = [
            { _class = "DefaultMaterialGroup" remaps = [ { from = "Wood.001" to = "red.kmat" } ] },
            { _class = "MaterialGroup" name = "summer" remaps = [
                { from = "wood.kmat" to = "blue.kmat" }, { from = "village/bricks.kmat" to = "green.kmat" } ] } ] })")},
        {"content/village/a.smd", ModelMaker::MakeSmd({"Wood", "Wood.001", "Wood.002", "Wood.003", "art/bricks.tga"})}};
    for (const char* file : {"wood", "village/bricks", "red", "blue", "green", "white"})
        workspace.Write(std::string("content/village/") + file + ".kmat", "{}");
    // Each line has the default and then the skin summer. Wood.001 is replaced by default and
    // Wood.002 below the mesh, and the skin leaves both alone. Wood.003 has no file of its own and
    // falls back to wood.kmat, which the skin turns blue. The bricks are found through the search
    // path village, and only then does the skin's village/bricks.kmat apply to them.
    EXPECT_THAT(DescribeLook(workspace),
                ElementsAre("wood.kmat blue.kmat ",
                            "red.kmat red.kmat ",
                            "white.kmat white.kmat ",
                            "wood.kmat blue.kmat ",
                            "village/bricks.kmat green.kmat "));
}

// Some of the files, into a folder of their own.
Moves MoveSome(const TestWorkspace& workspace, std::vector<std::string>& files, size_t first, size_t count,
               const std::string& folder) {
    // Only plans the moves; the files stay where they are until Apply. The folder is made now,
    // since renaming a file doesn't create one.
    Moves moves;
    std::filesystem::create_directories(workspace.NativePath("content/village/" + folder));
    // Starts anywhere and wraps around. With 2 files, first 5 and count 3, it takes index 1 and
    // then 0: the limit keeps a file from being moved twice.
    for (size_t i = 0; i < std::min(count, files.size()); ++i) {
        std::string& file = files[(first + i) % files.size()];
        moves.emplace_back(file, folder + "/moved" + std::to_string(i) + ".kmat");
        // The list is kept up to date, so the next round moves the file from where it is by then.
        // The new names have nothing in common with those in the scenes, so they can't be found by
        // likeness.
        file = moves.back().second;
    }
    return moves;
}

// Goes through a rename as a whole: load what a.kmdl refers to, work out the request, rename the
// files on disk and then rewrite the document. Loading has to be finished before the handler is
// cloned.
void Apply(const TestWorkspace& workspace, const Moves& moves) {
    CCopyRename_LoadContext context("a.kmdl"), copies("");
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
    context.FinishLoading();
    copies.CloneHandler(*context.GetRootHandler());
    // Holds pointers into the strings of moves, which has to stay unchanged while this is used.
    std::vector<std::pair<const char*, const char*>> moved;
    for (const auto& [from, to] : moves) moved.emplace_back(from.c_str(), to.c_str());
    const CopyRenameRequest_t request = MoveFiles(copies, moved);
    // Files are renamed in the order of the list. An existing target would be replaced, so a name
    // has to be freed before another file takes it.
    for (const auto& [from, to] : moves)
        std::filesystem::rename(workspace.NativePath("content/village/" + from),
                                workspace.NativePath("content/village/" + to));
    EXPECT_TRUE(RewriteReferences(copies, "a.kmdl", request).success);
}

TEST_F(Materials, StayOnTheModelWhenFilesMove) {
    constexpr int kModels = 100;
    for (int seed = 0; seed < kModels; ++seed) {
        ModelMaker maker(seed);
        TestWorkspace workspace{{"content/village/a.kmdl", ModelText(maker.MakeNodes())}};
        for (const char* extension : {"smd", "dmx", "fbx"})
            workspace.Write(std::string("content/village/models/a.") + extension, maker.MakeScene(extension));
        std::vector<std::string> files;
        for (const char* file : kFiles)
            if (maker.Chance(60)) {
                workspace.Write(std::string("content/village/") + file, "{}");
                files.emplace_back(file);
            }
        // With no files there is nothing to move, and moves[0] below needs at least one.
        if (files.empty()) continue;
        // The second round begins with the document that the first one rewrote. Replacements added
        // by a move must therefore survive being moved themselves.
        for (const char* folder : {"first", "second"}) {
            workspace.Reopen();
            const Moves moves = MoveSome(workspace, files, size_t(maker.Random()), maker.Chance(40) ? 3 : 1, folder);
            const std::string before = workspace.Read("content/village/a.kmdl");
            // Taken before Apply, while the old document and files still fit together, but already
            // with the new names.
            const std::vector<std::string> look = DescribeLook(workspace, moves);

            Apply(workspace, moves);
            // Parts with the same materials may have become one.
            EXPECT_EQ(ToSet(DescribeLook(workspace)), ToSet(look))
                << seed << ": " << moves[0].first << before << workspace.Read("content/village/a.kmdl");
        }
    }
}

TEST_F(Materials, SkinsReplaceWhatTheyDidWhenAnotherMaterialTakesAnOldName) {
    // The dark material leaves its name and the light one takes it, in two steps or in one. The
    // mesh still says "dark", which would now find the former light material, so the rewritten
    // document has to tell the two apart. The text file in old is there so that the folder exists.
    const std::vector<Moves> oneByOne{{{"dark.kmat", "old/dark.kmat"}}, {{"light.kmat", "dark.kmat"}}},
        atOnce{{{"dark.kmat", "old/dark.kmat"}, {"light.kmat", "dark.kmat"}}};
    for (const auto& [replaced, steps] : {std::pair<std::string, std::vector<Moves>>("light", oneByOne),
                                          {"light", atOnce},
                                          {"dark", oneByOne},
                                          {"dark", atOnce}}) {
        SCOPED_TRACE(replaced);
        TestWorkspace workspace{{"content/village/a.kmdl", ModelText(R"(
            { _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "MaterialGroup" name = "red" remaps = [
                { from = ")" + replaced + R"(.kmat" to = "red.kmat" } ] } ] })")},
                                {"content/village/a.smd", ModelMaker::MakeSmd({"light", "dark"})},
                                {"content/village/old/keep.txt", ""}};
        for (const char* file : {"light", "dark", "red"})
            workspace.Write(std::string("content/village/") + file + ".kmat", "{}");
        for (const Moves& moves : steps) {
            workspace.Reopen();
            Apply(workspace, moves);
        }
        const bool isLight = replaced == "light";
        // The first part was light and is now dark.kmat, the second was dark and is now
        // old/dark.kmat. The skin must still turn red the part it did before, whatever its
        // material is called now.
        EXPECT_THAT(DescribeLook(workspace),
                    ElementsAre(isLight ? "dark.kmat red.kmat " : "dark.kmat dark.kmat ",
                                isLight ? "old/dark.kmat old/dark.kmat " : "old/dark.kmat red.kmat "));
    }
}

TEST_F(Materials, SkinsReplaceWhatTheyDidWhenMaterialsTakeTheNamesOfOneAnother) {
    // In the first case a.kmat becomes b.kmat, although the default group already turns b.kmat
    // into e.kmat. The part a has to show b.kmat and must not be led on to e.kmat, while the part
    // b keeps e.kmat. In the second case c.kmat, to which a replacement leads, moves away and
    // b.kmat takes its name.
    const struct {
        const char *defaults, *skin;
        Moves moves;
    } cases[] = {
        {R"({ from = "b.kmat" to = "e.kmat" })",
         R"({ from = "c.kmat" to = "red.kmat" })",
         {{"a.kmat", "b.kmat"}, {"c.kmat", "a.kmat"}}},
        {R"({ from = "a.kmat" to = "c.kmat" })",
         R"({ from = "b.kmat" to = "red.kmat" }, { from = "a.kmat" to = "red.kmat" })",
         {{"c.kmat", "e.kmat"}, {"b.kmat", "c.kmat"}}},
    };
    for (const auto& [defaults, skin, moves] : cases) {
        TestWorkspace workspace{{"content/village/a.kmdl",
                                 ModelText(std::string(R"(
            { _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] },
            { _class = "MaterialGroupList" children = [
                { _class = "DefaultMaterialGroup" remaps = [ )") +
                                           defaults + R"( ] },
                { _class = "MaterialGroup" name = "red" remaps = [ )" +
                                           skin + " ] } ] }")},
                                {"content/village/a.smd", ModelMaker::MakeSmd({"a", "b", "c"})}};
        // The target of the first move isn't written, since that name has to be free. The target
        // of the second is freed by the first move.
        for (const std::string file : {"a.kmat", "b.kmat", "c.kmat", "e.kmat", "red.kmat"})
            if (file != moves[0].second) workspace.Write("content/village/" + file, "{}");
        workspace.Reopen();
        const std::vector<std::string> look = DescribeLook(workspace, moves);
        Apply(workspace, moves);
        EXPECT_EQ(ToSet(DescribeLook(workspace)), ToSet(look)) << workspace.Read("content/village/a.kmdl");
    }
}

} // namespace
