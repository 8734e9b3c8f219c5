/*
 * Feeds SMD text to the parser and compares what reaches the context and the log. Notes writes
 * each handler call it overrides into one string, so a single comparison covers the calls, their
 * arguments and their order. The tests read a whole model with and without the full parse, number
 * bones that share a name, and check which errors are reported and when there are too many to go
 * on.
 */
#include "common/smdparser.h"

#include "logcapture.h"

#include <gtest/gtest.h>

namespace {

// Notes every call that a derived context may be interested in.
struct Notes : CSmdParseContext {
    std::string text;
    // The arguments go to a printf-style format, so a std::string has to be passed by its c_str().
    void Add(const char* format, auto... arguments) { text += CUtlString::CreateFormatted(format, arguments...) + ' '; }

    // The comma operator notes the call and then returns true, so no handler here reports a
    // failure of its own.
    bool HandleFrameRate(float rate) override { return Add("rate=%g", rate), true; }
    bool HandleTime(int frame) override { return Add("time=%d", frame), true; }
    bool HandleTriangleMaterial(const std::string& name) override { return Add("(%s)", name.c_str()), true; }
    // Only the x of the position and the second texture coordinate are noted, enough to tell the
    // model's three vertices apart.
    bool HandleTriangleVertex(int bone, const Vector& p, const Vector&, const Vector2D& uv) override {
        return Add("v%d:%g,%g", bone, p.x, uv.y), true;
    }
    bool HandleVertexWeight(int bone, float weight) override { return Add("w%d:%g", bone, weight), true; }
    bool HandleTriangleEnd() override { return Add("triangle"), true; }
    bool HandleParseEnd() override { return Add("end"), true; }
};

// In the first vertex both pairs, 4 0.5 and 0x7 0.5, become weights although the number before
// them is 1. The lone 9 at the end has no weight and is left out. The material's name keeps its
// space and dots.
constexpr char kModel[] = R"(// SCENE=village.ma
// SCENE=village.ma
// FRAMERATE=30
// UPAXIS=Y
version 1
nodes
  0 "Root" -1
  1 "root" 0
  2 "left arm" 1
end
skeleton
time 0
  0 1 2 3 0 0 0
  1 0 0 5 0 0 1.57079633
time 1
  1 9 9 9 0 0 0
end
TRIANGLES
walls/my plaster1.#Ice.tga
  0 1 0 0 0 0 1 0.5 0.25 1 4 0.5 0x7 0.5 9
  0 2 0 0 0 0 1 0.5 0.25
  0 3 0 0 0 0 1 0.5 0.25
end
)";

TEST(SmdParser, HandsOnAllItReads) {
    // Without the full parse the bones and weights are skipped, and so is the error about the
    // duplicate bone. Times, triangles and scene names still arrive.
    for (const bool full : {true, false}) {
        Notes notes;
        LogCapture log;
        notes.SetFileName("c:/a.smd");
        CSmdParser parser;
        parser.m_bFullParse = full;
        EXPECT_TRUE(parser.Parse(notes, (full ? "\xef\xbb\xbf" : "") + std::string(kModel))); // as some editors save it
        EXPECT_EQ(log.text, full ? "c:/a.smd(8): error: Duplicate bone 1 renamed :: \"root\" -> \"root_1\"\n" : "");
        EXPECT_EQ(notes.text,
                  std::string("rate=30 time=0 time=1 (walls/my plaster1.#Ice.tga) v0:1,0.25 ") +
                      (full ? "w4:0.5 w7:0.5 " : "") + "v0:2,0.25 v0:3,0.25 triangle end ");
        // The model names the same scene twice, and it counts once.
        EXPECT_EQ(notes.GetSceneNames().Count(), 1);

        ASSERT_EQ(notes.GetBones().size(), full ? 3 : 0);
        if (!full) continue;
        const SmdBone_t& bone = notes.GetBones()[1];
        EXPECT_EQ(bone.m_Name, "root_1");
        EXPECT_EQ(bone.m_nParent, 0);
        // The pose comes from time 0; the 9 9 9 of time 1 doesn't replace it.
        EXPECT_EQ(bone.m_Transform.Position(), Vector(0, 0, 5));
        EXPECT_NEAR(bone.m_Transform.Column(0).y, 1, 1e-6) << "yaw turns X to Y";
    }
}

TEST(SmdParser, NumbersBonesOfOneName) {
    LogCapture log;
    CSmdParseContext context;
    // HandleNode changes the name in place if it is taken. The index is the current number of
    // bones, as bones must come in order.
    const auto add = [&](std::string name) {
        EXPECT_TRUE(context.HandleNode(&name, int(context.GetBones().size()), -1));
        return name;
    };
    // "ROOT_1" clashes with the name just made for "root", so it gets a number of its own.
    for (const auto& [name, unique] : {std::pair("Root", "Root"), {"root", "root_1"}, {"ROOT_1", "ROOT_1_1"}})
        EXPECT_EQ(add(name), unique);
    // Starts at 2 because root_1 is in use.
    for (int i = 2; i < 5000; ++i) ASSERT_EQ(add("root"), "root_" + std::to_string(i)); // damaged files have many
}

TEST(SmdParser, ReportsWhatItCantUseAndGoesOn) {
    const auto garbage = [](int lines) {
        std::string text;
        for (int i = 0; i < lines; ++i) text += "garbage\n";
        return text;
    };
    const std::string skeleton = "version 1\nnodes\n0 \"a\" -1\nend\nskeleton\n";
    const std::string vertex = "0 1 0 0 0 0 1 0 0\n";
    const struct {
        std::string text;
        const char* message; // "" for none
        bool parsed = true;
    } cases[] = {
        {"", ""},
        {garbage(9), "(9): error: expecting \"version\""},
        {garbage(10), "(10): error: expecting \"version\"", false},
        {garbage(12), "(11): error: too many errors", false},
        {"version 0\nnodes\nend", "malformed \"version\""},
        {"// FRAMERATE =30\nversion 1", "Invalid FRAMERATE line"},
        {"// FRAMERATE=0\nversion 1", "Invalid FRAMERATE line"},
        {"version 1\nvertices", "unexpected line \"vertices\""},
        {"version 1\nnodes\n0 \"a\" -1\n2 \"b\" 0\nend", "Bone \"b\" specified as bone 2 but should be bone 1"},
        {"version 1\nnodes\n0 \"a\" 0\nend", "parent bone 0 doesn't exist.  Only 0"},
        {"version 1\nnodes\n0 \"a -1\nend", "(3): error: unexpected line \"0 \"a -1\""},
        {skeleton + "time 0\n1 0 0 0 0 0 0\nend", "invalid bone index(1) specified, valid range[0:0]"},
        {skeleton + "0 0 0 0 0 0 0\nend", "negative frame (-1)"},
        {skeleton + "time 0\n0 0 0 0 0 0\nend", "(7): error: unexpected line \"0 0 0 0 0 0\""},
        {"version 1\ntriangles\na\n" + vertex + vertex + vertex + vertex + "end", "too many vertices"},
        {"version 1\ntriangles\na\n" + vertex + vertex + vertex + "b\n" + vertex + "end", ""},
    };
    for (const auto& [text, message, parsed] : cases) {
        LogCapture log;
        Notes notes;
        EXPECT_EQ(CSmdParser().Parse(notes, text), parsed) << text;
        // HandleParseEnd is reached only by a parse that succeeds.
        EXPECT_EQ(notes.text.ends_with("end "), parsed) << text;
        EXPECT_EQ(log.text.empty(), *message == 0) << log.text;
        EXPECT_NE(log.text.find(message), std::string::npos) << log.text;
    }
}

} // namespace
