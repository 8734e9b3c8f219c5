/*
 * Each test writes one small material into a temporary workspace, then asks the compositor for its
 * parameters or has it render into a float buffer and compares the numbers. The path of the
 * material stays the same throughout, so the last test can change the file under a compositor that
 * has already tried it. The fixture builds a fresh workspace and compositor for each test.
 */
#include "standin_render/compositor/compositor.h"

#include "common/tests/logcapture.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

struct Compositor : testing::Test {
    // Members can't fail a test while they are built, so the check waits until here. A fatal
    // failure in SetUp keeps the body from running, which would otherwise use a null pointer.
    void SetUp() override { ASSERT_TRUE(compositor) << error; }
    // Both strings go in as they are, so a double quote in the value would end it early.
    void WriteMaterial(const char* value, const char* parameters) {
        workspace.Write("content/core/materials/test.kmat",
                        std::string("\"Layer0\"\n{\n\"composite_value\" \"") + value +
                            "\"\n\"composite_parameters\"\n{\n" + parameters + "}\n}\n");
    }
    // The order counts: the compositor is built last, since Create writes to error, and is
    // destroyed first, while the workspace still stands.
    const TestWorkspace workspace{{"content/core/materials/readme.txt", ""}};
    std::string error;
    const std::unique_ptr<StandInCompositor> compositor = StandInCompositor::Create(&error);
};

TEST_F(Compositor, MaterialsDescribeTheirParameters) {
    WriteMaterial("0", R"(
        "Layer"   { "type" "texture" "help" "Below" }
        "Height"  { "type" "float" "default" "0.5" "min" "0" "max" "2" }
        "Endless" { "type" "float" "min" "-1e9" "max" "2" }
        "Count"   { "type" "int" "default" "3" "min" "1" "max" "5" }
        "On"      { "type" "bool" "default" "1" }
        "Place"   { "type" "float2" "default" "1 2.5" }
        "Tint"    { "type" "color" "default" "1 0.5 0" }
        "Strange" { "type" "matrix" }
    )");
    std::vector<std::string> found;
    // The file was written as test.kmat; the capital letter checks that case doesn't matter.
    for (const CompositeParameter_t& parameter : compositor->GetParameters("materials/Test.kmat")) {
        CUtlString text;
        parameter.defaultValue.ToUtlString(&text);
        found.push_back(CUtlString::CreateFormatted("%s %d %g..%g ",
                                                    parameter.name.c_str(),
                                                    int(parameter.type),
                                                    double(parameter.minimum),
                                                    double(parameter.maximum)) +
                        (parameter.type == CompositeParameter_t::VECTOR2 ? "" : text));
    }
    // A range with an end as far out as -1e9 comes back as 0..0, as if none were given. The
    // colour's 0.5 is 127.5 of 255, cut to 127, and the unknown type "matrix" is left out.
    EXPECT_THAT(found,
                ElementsAre("Layer 0 0..0 ",
                            "Height 1 0..2 0.5",
                            "Endless 1 0..0 0",
                            "Count 5 1..5 3",
                            "On 6 0..0 true",
                            "Place 2 0..0 ",
                            "Tint 7 0..0 255 127 0"));
    EXPECT_TRUE(compositor->GetParameters("materials/none.kmat").empty());
}

TEST_F(Compositor, ValuesAreComputedForEachSample) {
    // Other is listed but null, so HasOther and Read(Other) add 0 and the first channel is just
    // the source times 2. The sample of 1e6 shows that nothing is clamped to 0..1.
    WriteMaterial("Read(Source) * Factor + vec4(HasOther, 0, HalfHeight, TerrainSize.x) + Read(Other)",
                  R"("Source" { "type" "texture" } "Other" { "type" "texture" } "Factor" { "type" "float" })");
    const TerrainSamples_t source{
        .width = 2, .height = 2, .channels = 1, .values = {1, 2, 3, 1e6f}, .terrainSize = {7, 8}};
    CompositeRequest_t request{.material = "materials/test.kmat",
                               .width = 2,
                               .height = 2,
                               .channels = 1,
                               .halfHeight = 50,
                               .terrainSize = {7, 8},
                               .textures = {{"Source", &source}, {"Other", nullptr}},
                               .values = {{"Factor", {2, 2, 2, 2}, false}}};
    std::vector<float> samples(4);
    ASSERT_TRUE(compositor->Render(request, samples));
    EXPECT_THAT(samples, ElementsAre(2, 4, 6, 2e6f)) << "rows stay in their order";

    request.height = 1;
    for (const int channels : {3, 4}) {
        request.channels = channels;
        samples.assign(size_t(channels) * 2, 0);
        ASSERT_TRUE(compositor->Render(request, samples));
        // Now one row is made of a source with two, so differences between channels are checked
        // rather than the values read. A source with one channel gives the same to red and green,
        // and blue is higher by HalfHeight.
        EXPECT_EQ(samples[size_t(channels)] - samples[0], samples[size_t(channels) + 1] - samples[1]) << "grey";
        EXPECT_EQ(samples[2] - samples[1], 50);
        if (channels == 4) {
            // Alpha of such a source reads as 1: times Factor that is 2, and TerrainSize.x adds 7.
            EXPECT_EQ(samples[3], 2 + 7);
        }
    }
}

TEST_F(Compositor, WhatCannotBeDrawnLeavesTheSamplesAlone) {
    std::vector<float> samples{5};
    const auto render = [&](const char* material) {
        CompositeRequest_t request;
        request.material = material;
        request.width = request.height = 1;
        return compositor->Render(request, samples);
    };
    LogCapture log;
    EXPECT_FALSE(render("materials/none.kmat"));
    WriteMaterial("nonsense", "");
    // Twice, so that a failure met before is still reported as one.
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(render("materials/test.kmat"));
    EXPECT_EQ(samples[0], 5);
    EXPECT_THAT(log.text, testing::HasSubstr("materials/test.kmat"));
    WriteMaterial("8", "");
    EXPECT_TRUE(render("materials/test.kmat"));
    EXPECT_EQ(samples[0], 8) << "it was mended meanwhile";
}

} // namespace
