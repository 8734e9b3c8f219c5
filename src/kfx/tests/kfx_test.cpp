/*
 * Loads shaders with CKfx from files that each test builds byte by byte and puts into a temporary
 * workspace. The tests cover finding the files by name and target, reading programs and static
 * combos, listing an artist's variables, and refusing bad names and damaged files. Most of them
 * ask for a newer target than the files have, and so depend on the fallback.
 */
#include "kfx/kfx.h"

#include "morv0/buffer.h"
#include "shader_file.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// The files are named "pc_40", so this target is found only with WITH_FALLBACK.
constexpr KfxCompileTarget kTarget = KfxCompileTarget::PC_SM_5_0;
const TestWorkspace::File kMod{"content/village/readme.txt", ""};
constexpr char kFeatures[] = "game/village/shaders/kfx/wall_pc_40_features.kcs";

// The pixel program, with three switches and the given digest.
std::string PixelFile(char digest = 0) {
    // The digest byte is the last of 16, after 15 zeros. A value other than 0 makes the file look
    // like part of another compilation.
    ShaderFile file;
    file.Text("kcs2", 4).Int(68).Int(0).Zeros(15).Put(digest).Zeros(16).Int(18).Int(3);
    // The values begin at 0, so the switches have 2, 3 and 4 values. Their strides are 1, 2 and 2
    // * 3 = 6.
    for (const int maximum : {1, 2, 3}) {
        file.Text("S_SWITCH", 64).Zeros(64).Int(0).Int(0).Int(maximum).Int(10).Int(-1);
        file.Int(1).Text("a", 2).Int(5);
    }
    // The zeros are the rest of a KfxComboRule_t: 16 combos, three rows of 16 numbers with 4 bytes
    // each, and the text.
    file.Int(1).Int(7).Int(2).Zeros(16 + 3 * 64 + 256);     // a rule
    file.Int(0).Int(0).Int(0);                              // dynamic switches and variables
    file.Int(1).Int(0x04030201).Zeros(20).Text("mix", 256); // a channel processor
    file.Int(1).Text("Globals", 64).Int(16).Int(0).Int(1).Text("g_Time", 64).Zeros(16).Int(0);
    // Two numbers of programs, but three offsets, the last being the end. These offsets are the
    // final 12 bytes, which another test replaces.
    return file.Int(2).Put(uint64_t(4)).Put(uint64_t(9)).Int(100).Int(200).Int(300).bytes;
}

TEST(Kfx, FindsTheTargetThatIsThereAndReadsAllPrograms) {
    TestWorkspace workspace{kMod,
                            {kFeatures, FeaturesFile({{"g_tColor", 15, "a.tga"}}, true)},
                            {"game/village/shaders/kfx/wall_pc_40_ps.kcs", PixelFile()},
                            {"game/village/shaders/kfx/wall.ini", ""}};
    // The shader must be found with and without its folder, and in another case.
    for (const char* name : {"wall.kfx", "village/Wall.kfx"}) {
        CKfx shader;
        ASSERT_TRUE(shader.CreateFromKcs(name, kTarget, CKfx::WITH_FALLBACK)) << name;
        EXPECT_EQ(shader.GetCompileTarget(), KfxCompileTarget::PC_SM_4_0);
        EXPECT_EQ(shader.GetLocation(), "village");
        EXPECT_EQ(shader.GetFeatures().m_Entries[0].m_Values[0].m_Name.Get(), "on");
        EXPECT_FALSE(shader.HasProgram(KFX_PROGRAM_VS));

        const KfxProgramData_t& pixels = shader.GetProgram(KFX_PROGRAM_PS);
        ASSERT_EQ(pixels.m_staticComboArray.size(), 3u);
        EXPECT_EQ(pixels.m_staticComboArray[2].m_nStride, 6u);
        // This number stands behind the switch's texts, so it is right only if they were read with
        // their proper length.
        EXPECT_EQ(pixels.m_staticComboArray[2].m_nCode2, 5);
        EXPECT_EQ(pixels.m_textureChannelProcessorArray[0].m_Text.Get(), "mix");
        EXPECT_EQ(pixels.m_extConstantBufferDescriptionArray[0].m_Members[0].m_Name.Get(), "g_Time");
        EXPECT_EQ(pixels.m_StaticComboIds, (std::vector<uint64_t>{4, 9}));
        EXPECT_EQ(pixels.m_StaticComboOffsets.back(), 300u);
    }
    CKfx shader;
    // The fallback doesn't lead from this target to the files that are there.
    EXPECT_FALSE(shader.CreateFromKcs("wall.kfx", KfxCompileTarget::PC_SM_6_0_VULKAN, CKfx::WITH_FALLBACK));

    workspace.Write("game/village/shaders/kfx/wall_pc_40_ps.kcs", PixelFile(1));
    EXPECT_FALSE(shader.CreateFromKcs("wall.kfx", kTarget, CKfx::WITH_FALLBACK)) << "another compilation's program";
    // The same pixel file does no harm when only the features are asked for.
    EXPECT_TRUE(shader.CreateFromKcs("wall.kfx", kTarget, CKfx::WITH_FALLBACK | CKfx::FEATURES_ONLY));
}

TEST(Kfx, ReadsStaticCombosOnRequest) {
    // An empty variant, stored as it is, and one of no known kind.
    std::string pixels = PixelFile();
    // Three new offsets replace the three old ones, so the file keeps its size up to the first
    // block, which begins here.
    const auto offset = int32_t(pixels.size());
    pixels.resize(pixels.size() - 12);
    // The first block has a header of 12 bytes and 24 of content, so the second begins at 36 and
    // ends at 48. For a pixel program 24 zero bytes are exactly an empty entry: 12 for the head,
    // three counts of 2, 4 for the flags and two bools. The second block is a header of zeros, and
    // 0 is no method.
    pixels += ShaderFile().Int(offset).Int(offset + 36).Int(offset + 48).Int(-1).Int(24).Int(24).Zeros(24 + 12).bytes;
    TestWorkspace workspace{
        kMod, {kFeatures, FeaturesFile({}, true)}, {"game/village/shaders/kfx/wall_pc_40_ps.kcs", pixels}};
    CKfx shader;
    ASSERT_TRUE(shader.CreateFromKcs("wall", KfxCompileTarget::PC_SM_4_0));
    EXPECT_TRUE(shader.GetStaticCombos(KFX_PROGRAM_PS).empty());
    ASSERT_TRUE(shader.CreateFromKcs("wall", KfxCompileTarget::PC_SM_4_0, CKfx::WITH_STATIC_COMBOS));
    const auto combos = shader.GetStaticCombos(KFX_PROGRAM_PS);
    ASSERT_EQ(combos.size(), 2u);
    EXPECT_TRUE(combos[0].m_bIsRead);
    EXPECT_FALSE(combos[1].m_bIsRead);

    // Without its last byte the second block's header is incomplete. That is an error of the file,
    // so the whole shader fails and not just one entry.
    workspace.Write("game/village/shaders/kfx/wall_pc_40_ps.kcs", pixels.substr(0, pixels.size() - 1));
    EXPECT_FALSE(shader.CreateFromKcs("wall", KfxCompileTarget::PC_SM_4_0, CKfx::WITH_STATIC_COMBOS)) << "cut off";
}

TEST(Kfx, ListsWhatAnArtistCanSet) {
    const struct {
        ShaderVariable variable;
        bool isListed;
    } cases[] = {
        {{"texture", 15}, true},
        {{"inner_texture", 15, "", 0}, false},
        {{"volume", 25, "", 0}, true},
        {{"hidden", 1, "", 8}, false},
        {{"computed", 1, "", 7, 6}, false},
        {{"adjusted", 1, "", 7, 7}, true},
        {{"resource", 42}, false},
        {{"Texture", 15, "", 4}, false},
        {{"Volume", 25, "", 4}, true}, // a second one of that name is reported, and listed
    };
    std::vector<ShaderVariable> variables;
    std::vector<int> expected;
    int count = 0;
    for (const auto& c : cases) {
        variables.push_back(c.variable);
        // The place in the artist's list, or -1 for a variable that isn't in it. The listed cases
        // get 0, 1, 2 and 3, so count ends at 4.
        expected.push_back(c.isListed ? count++ : -1);
    }
    TestWorkspace workspace{kMod, {kFeatures, FeaturesFile(variables)}};
    CKfx shader;
    ASSERT_TRUE(shader.CreateFromKcs("wall", kTarget, CKfx::WITH_FALLBACK));
    std::vector<int> places;
    EXPECT_EQ(int(shader.GetArtistVariables(&places).size()), count);
    EXPECT_EQ(places, expected);
}

TEST(Kfx, NamesStayInTheGameFolders) {
    // The file at the top of the workspace is there to be missed: four steps up from
    // game/village/shaders/kfx lead to it, so a name that got out would load and fail the test.
    TestWorkspace workspace{kMod,
                            {kFeatures, FeaturesFile({})},
                            {"wall_pc_40_features.kcs", FeaturesFile({})},
                            {"game/village/shaders/kfx/sub/door_pc_40_features.kcs", FeaturesFile({})}};
    const std::pair<const char*, bool> cases[] = {
        {"wall.kfx", true},
        {"kpk:game/shaders.kpk:wall.kfx", true},
        {"kpk:game/shaders.kpk/wall.kfx", true},
        {"kpk:game/shaders.kpk:sub/door.kfx", true},
        {"kpk:game/shaders:wall.kfx", false},
        {"", false},
        {"/wall.kfx", false},
        {"c:/wall.kfx", false},
        {"..\\..\\..\\..\\wall.kfx", false},
        {"../wall.kfx", false},
        {"kpk:a.kpk:../wall.kfx", false},
    };
    for (const auto& [name, isLoaded] : cases) {
        CKfx shader;
        EXPECT_EQ(shader.CreateFromKcs(name, kTarget, CKfx::WITH_FALLBACK), isLoaded) << name;
    }
}

TEST(Kfx, BrokenFilesLeaveNoShader) {
    TestWorkspace workspace{kMod, {kFeatures, ""}};
    const std::string whole = FeaturesFile({{"a", 1, "", 7, 7}});
    // Besides the result it checks, for each content, that a failed load leaves neither a name nor
    // variables behind.
    const auto load = [&](const std::string& content) {
        workspace.Write(kFeatures, content);
        CKfx shader;
        const bool isLoaded = shader.CreateFromKcs("wall", kTarget, CKfx::WITH_FALLBACK, true);
        EXPECT_TRUE(isLoaded || (shader.GetName().empty() && shader.GetArtistVariables().empty()));
        return isLoaded;
    };
    EXPECT_TRUE(load(whole));
    // Wherever the file is cut off, loading must fail.
    for (size_t size = 0; size < whole.size(); size += 3) EXPECT_FALSE(load(whole.substr(0, size))) << size;
    // Puts 0x7fffffff over each group of 4 bytes in turn. The result is not compared, because some
    // fields may hold any number; loading just has to come back and leave nothing half read.
    for (size_t i = 0; i + 4 <= whole.size(); i += 4) {
        std::string altered = whole;
        load(altered.replace(i, 4, "\xff\xff\xff\x7f")); // counts far beyond the file
    }
    std::string otherVersion = whole;
    // The lowest byte of the number after "kcs2", which is 68 in a file that loads.
    otherVersion[4] = 67;
    EXPECT_FALSE(load(otherVersion));
}

} // namespace
