/*
 * Runs shader sources through the preparation that precedes their checksum and compares the text
 * that is left: comments gone, white space reduced, blocks of other programs cut out and included
 * files appended at the end. The last test puts the MD5 of such a text into a compiled file and
 * looks whether CKfx keeps the program. Sources that are read by path lie in a TestWorkspace, so a
 * test has to write them before it calls Prepare.
 */
#include "common/tests/logcapture.h"
#include "kfx/kfx.h"
#include "kfx/shadersource.h"
#include "kfx/sourcemask.h"
#include "morv0/buffer.h"
#include "shader_file.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

constexpr char kWall[] = "shaders/village/wall.kfx";
// Each block holds a word of its own, so that the prepared text shows which blocks were kept.
constexpr char kWallSource[] = R"(#line 1
HEADER
{
	Version = 5; // the last one
	Description = "A wall";
}
FEATURES
{
	F_SNOW
}
MODES
{
	Depth
}
COMMON
{
	#include "common.h"
}
struct VS_INPUT
{
	vsin
};
struct PS_INPUT
{
	psin
};
struct GS_INPUT
{
	gsin
};
VS
{
	vs /* and
	so on */ { }
}
VS_RTX
{
	vsrtx
}
PS_RENDER_STATE
{
	state
}
PS_RTX
{
	psrtx
}
PS
{
	ps
}
GS
{
	gs
}
CS
{
	cs
}
RTX
{
	rtx
}
)";

// What the preparation leaves of it, or "failed".
std::string Prepare(int section = KFX_PROGRAM_FEATURES, const char* path = "wall.kfx") {
    CUtlBuffer out;
    if (!KfxReadAndPrepForCrc(out, path, section)) return "failed";
    // The terminating zero counts as part of the size, so it is checked and then cut off.
    EXPECT_EQ(out.View().back(), '\0');
    return std::string(out.View().substr(0, out.Size() - 1));
}

TEST(ShaderSource, EachProgramSeesOnlyItsOwnBlocks) {
    TestWorkspace workspace{{"content/village/readme.txt", ""},
                            {kWall, kWallSource},
                            {"shaders/village/common.h", "\n common /* all */ code\r\n\r\n"}};
    const std::string common = "#line 1 FEATURES { F_SNOW } #include \"common.h\" ", tail = "common code ";
    const std::string vs = "struct VS_INPUT { vsin }; ", ps = "struct PS_INPUT { psin }; ",
                      gs = "struct GS_INPUT { gsin }; ";
    // VS takes the structs of PS and GS too, while PS takes only PS_INPUT. RTX gets the VS_RTX and
    // PS_RTX blocks but not VS and PS themselves. The last four cases lose even COMMON, and with
    // it the text of common.h.
    const std::pair<int, std::string> cases[] = {
        {KFX_PROGRAM_VS, common + vs + ps + gs + "vs { } vsrtx " + tail},
        {KFX_PROGRAM_PS, common + ps + "psrtx ps " + tail},
        {KFX_PROGRAM_GS, common + ps + gs + "gs " + tail},
        {KFX_PROGRAM_CS, common + "cs " + tail},
        {KFX_PROGRAM_PSRS, common + "state " + tail},
        {KFX_PROGRAM_RTX, common + vs + ps + "vsrtx psrtx rtx " + tail},
        {KFX_PROGRAM_MAX, "FEATURES { F_SNOW } "},
        {KFX_SECTION_MODES, "FEATURES { F_SNOW } Depth "},
        {KFX_SECTION_VERSION, "5 FEATURES { F_SNOW } "},
        {KFX_SECTION_DESCRIPTION, "\"A wall\" FEATURES { F_SNOW } "},
    };
    for (const auto& [section, prepared] : cases) EXPECT_EQ(Prepare(section), prepared) << section;
    const std::string whole = Prepare();
    EXPECT_TRUE(whole.starts_with("#line 1 HEADER { Version = 5; Description = \"A wall\"; } FEATURES {")) << whole;
    EXPECT_TRUE(whole.ends_with("RTX { rtx } common code ")) << whole;
}

TEST(ShaderSource, IncludesEachFileOnceAndNoneFromOutside) {
    TestWorkspace workspace{{"content/village/readme.txt", ""},
                            {"shaders/village/parts/a.h", "a #include\n#include \"Parts/B.h\"\n"},
                            {"shaders/village/parts/b.h", "b\n#include \"parts/a.h\""},
                            {"shaders/secret.h", "secret"}};
    // Directives stay in the text and the files follow after it, once for each path, whatever its
    // case. Paths count as they are written: parts/../parts/b.h and Parts/B.h are two, which is
    // why b comes twice in the second case. They start at the shader's folder even inside
    // parts/b.h. The file behind ../secret.h does exist, so that case fails for lying outside and
    // not for being missing.
    const std::pair<std::string, std::string> cases[] = {
        {"  #include <parts/a.h>\n#include \"PARTS/A.H\"",
         "#include <parts/a.h> #include \"PARTS/A.H\"a #include #include \"Parts/B.h\" b #include \"parts/a.h\""},
        {"#include \"parts/../parts/b.h\" x",
         "#include \"parts/../parts/b.h\" xb #include \"parts/a.h\"a #include "
         "#include \"Parts/B.h\" b #include \"parts/a.h\""},
        {"// #include \"none.h\"\nx", "x"},
        {"#include \"none.h\"", "failed"},
        {"#include none.h", "failed"},
        {"#include \"../secret.h\"", "failed"},
        {"#include \"c:/shaders/secret.h\"", "failed"},
        {"#include \"/shaders/secret.h\"", "failed"},
    };
    for (const auto& [source, prepared] : cases) {
        workspace.Write(kWall, source);
        EXPECT_EQ(Prepare(), prepared) << source;
    }
}

TEST(ShaderSource, ErrorsNameTheLine) {
    const std::pair<std::string, const char*> cases[] = {
        {"/* one\n two */\n\n  float outside; // of all blocks, and rather long\n", "(line 4):\nfloat outside;"},
        {"PS\r\n{\r\n  a\r\n  }\r\n}\r\n}\r\n", "(line 6):\n}"},
        {"HEADER\n{\n\tVersion 5;\n}\n", "Equal sign not found after token \"Version\"! (line 3)"},
    };
    for (auto [source, message] : cases) {
        LogCapture log;
        EXPECT_FALSE(MaskUnusedShaderSource(source, KFX_SECTION_VERSION)) << source;
        EXPECT_NE(log.text.find(message), std::string::npos) << log.text;
    }
}

TEST(ShaderSource, VariableSourcesHaveTheCompilersDigest) {
    constexpr MD5Value_t kAll = {
        0x68, 0x5b, 0xac, 0x54, 0xc3, 0x50, 0x85, 0xbe, 0x54, 0xcd, 0xb4, 0xd6, 0x62, 0xbd, 0x37, 0xff};
    // The table has 18 sources, so 17 leaves out the last and 19 has no digest.
    EXPECT_EQ(GetKfxVariableSourceDigest(18), kAll);
    EXPECT_NE(GetKfxVariableSourceDigest(17), kAll);
    EXPECT_FALSE(GetKfxVariableSourceDigest(19)) << "a newer compiler's";
}

TEST(ShaderSource, ProgramsOfAnotherSourceAreLeftOut) {
    TestWorkspace workspace{
        {"content/village/readme.txt", ""}, {"game/village/shaders/kfx/wall.ini", ""}, {kWall, "FEATURES\n{\n}\n"}};
    // The first digest is that of the prepared source without its terminating zero, the sixth that
    // of the variable sources. The four between belong to programs that this file does not have.
    const std::array<MD5Value_t, 6> digests = {MD5("FEATURES { } "), {}, {}, {}, {}, *GetKfxVariableSourceDigest(18)};
    workspace.Write("game/village/shaders/kfx/wall_pc_50_features.kcs", FeaturesFile({{"a", 1}}, false, digests));
    const auto isLoaded = [] {
        CKfx shader;
        // Loading succeeds either way; a source that does not match costs only the program and
        // with it the artist variables.
        EXPECT_TRUE(shader.CreateFromKcs("wall.kfx", KfxCompileTarget::PC_SM_5_0, CKfx::CHECK_SOURCE));
        EXPECT_EQ(shader.GetArtistVariables().empty(), !shader.HasProgram(KFX_PROGRAM_FEATURES));
        return shader.HasProgram(KFX_PROGRAM_FEATURES);
    };
    EXPECT_TRUE(isLoaded());
    // Comments do not reach the prepared text, so its digest stays the same.
    workspace.Write(kWall, "FEATURES\n{\n\t// only a comment\n}\n");
    EXPECT_TRUE(isLoaded());
    workspace.Write(kWall, "FEATURES\n{\n\tF_SNOW\n}\n");
    EXPECT_FALSE(isLoaded());

    // Without a source, not even a digest of zeros is right.
    workspace.Write("game/village/shaders/kfx/wall_pc_50_features.kcs",
                    FeaturesFile({{"a", 1}}, false, {{{}, {}, {}, {}, {}, digests.back()}}));
    // The include cannot be found, so the preparation fails and gives nothing to compare with the
    // zeros in the file.
    workspace.Write(kWall, "#include \"none.h\"");
    EXPECT_FALSE(isLoaded());
}

} // namespace
