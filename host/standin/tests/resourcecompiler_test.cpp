/*
 * Checks that compiling a content file writes a resource file under game, with its data and the
 * list of files it refers to, and that a failure is logged and writes nothing. The tests compile
 * through g_pResourceCompilerSystem, read the result from the workspace and take it apart with
 * FindBlock. The last test gives FindBlock damaged files.
 */
#include "iface/resourcecompiler.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "standin/resourcefile.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Listens for as long as it lives: the destructor pops the state that the constructor pushed, and
// the registration goes with it.
struct LogCapture : ILoggingListener {
    LogCapture() {
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~LogCapture() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

constexpr char kMaterial[] = "\"Layer0\" { \"TextureColor\" \"Materials/wood.png\" }";

TEST(ResourceCompiler, WritesTheDataAndItsReferences) {
    TestWorkspace workspace{{"content/village/materials/wood.kmat", kMaterial},
                            {"content/village/materials/wood.png", ""}};
    EXPECT_TRUE(g_pResourceCompilerSystem->CompileFile("c:/content/village/materials/wood.kmat", {}));
    const std::string file = workspace.Read("game/village/materials/wood.kmat_c");
    EXPECT_EQ(FindBlock(file, RESOURCE_DATA), kMaterial);
    // References are stored in lower case, each with a null at the end: 18 letters and the null
    // make 19. The length is given because a view made from the literal alone would stop before
    // the null.
    EXPECT_EQ(FindBlock(file, RESOURCE_REFERENCES), std::string_view("materials/wood.png\0", 19));
}

TEST(ResourceCompiler, NeedsNothingThatIsOnlyNoted) {
    // The notes name wall.kmat inside longer text, in escaped quotes and over several lines. No
    // such file exists, so compiling would fail if those names counted. A value that is a file
    // name as a whole, like wood.png, does count.
    constexpr char kModel[] =
        "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
        "format:modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e} -->\n"
        "{\n\trootNode =\n\t{\n\t\t_class = \"RootNode\"\n\t\tnote = \"was \\\"old wall.kmat\\\", then new "
        "wall.kmat\"\n"
        "\t\tmaterial = \"wood.png\"\n\t\tchild = { note = \"\"\"\nonce my wall.kmat\n\"\"\" }\n\t}\n}\n";
    TestWorkspace workspace{{"content/village/wall.kmdl", kModel}, {"content/village/wood.png", ""}};
    LogCapture log;
    EXPECT_TRUE(g_pResourceCompilerSystem->CompileFile("c:/content/village/wall.kmdl", {})) << log.text;
    EXPECT_EQ(FindBlock(workspace.Read("game/village/wall.kmdl_c"), RESOURCE_REFERENCES),
              std::string_view("wood.png\0", 9));
}

TEST(ResourceCompiler, CompilesForAModThatIsNotOpenYet) {
    TestWorkspace workspace{{"content/village/wood.png", ""}};
    // These files are written after the host has opened, so castle isn't among its mods. The image
    // must still be found in castle, as village has no materials/wood.png.
    workspace.Write("content/castle/materials/wood.kmat", kMaterial);
    workspace.Write("content/castle/materials/wood.png", "");
    EXPECT_TRUE(g_pResourceCompilerSystem->CompileFile("c:/content/castle/materials/wood.kmat", {}));
    EXPECT_EQ(FindBlock(workspace.Read("game/castle/materials/wood.kmat_c"), RESOURCE_DATA), kMaterial);
}

TEST(ResourceCompiler, LogsWhatIsWrongAndKeepsTheOldFile) {
    const struct {
        const char *name, *text, *problem;
    } cases[] = {
        {"a.kmat", kMaterial, "a.kmat: refers to Materials/wood.png, which doesn't exist"},
        {"a.kmat", "\"Layer0\" {", "a.kmat"},
        {"a.kdata", "{ no = header }", "a.kdata"},
        {"a.ktex", "nothing", "a.ktex: this is no element file"},
        {"a.dmx", "", "nothing is compiled from this kind of file"},
    };
    for (const auto& c : cases) {
        const std::string name = c.name, path = "content/village/" + name, compiled = "game/village/" + name + "_c";
        // The compiled file is there beforehand, so a compiler that cleared it before finding the
        // problem would be noticed.
        TestWorkspace workspace{{path, c.text}, {compiled, "old"}};
        LogCapture log;
        EXPECT_FALSE(g_pResourceCompilerSystem->CompileFile(("c:/" + path).c_str(), {})) << c.text;
        EXPECT_NE(log.text.find(c.problem), std::string::npos) << log.text;
        EXPECT_EQ(workspace.Read(compiled), "old");
    }
}

TEST(ResourceFile, DamagedFilesHaveNoBlocks) {
    const ResourceBlock blocks[] = {{RESOURCE_REFERENCES, "a"}, {RESOURCE_DATA, "some data"}};
    const std::string file = WriteResourceFile(blocks);
    EXPECT_EQ(FindBlock(file, RESOURCE_DATA), "some data");
    EXPECT_EQ(FindBlock(file, "NONE"), "");
    // Tries every shorter length from 0 up. Even with one byte missing, the block must come back
    // empty rather than cut short.
    for (size_t size = 0; size < file.size(); ++size) EXPECT_EQ(FindBlock(file.substr(0, size), RESOURCE_DATA), "");
    std::string otherVersion = file;
    // One changed byte near the start is enough for the whole file to be refused, though its
    // blocks are intact.
    otherVersion[4] = 11;
    EXPECT_EQ(FindBlock(otherVersion, RESOURCE_DATA), "");
}

} // namespace
