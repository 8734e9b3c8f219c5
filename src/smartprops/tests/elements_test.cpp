/*
 * Evaluates small definitions written as KV3 text and compares what they place with what is
 * expected. The helper functions wrap the members a case cares about in a complete element, so
 * that each case shows just its own difference. Places turns a result into names and positions in
 * the order of placement, which means that a change of order fails as well. Where this text isn't
 * enough, tests read the instances and stored configurations, or call the path sampling and the
 * ring distribution directly. Tests with random input check counts, bounds and averages instead of
 * exact places.
 */
#include "testprop.h"

#include "mathlib/bezierpath.h"
#include "smartprops/context.h"
#include "smartprops/elements/distributions.h"
#include "smartprops/elements/pathpositions.h"

#include <map>
#include <set>

// One row of a table: what is shown when it fails, the definition, and the expected text. An empty
// places text means that nothing is placed.
struct PlacesCase {
    const char* what;
    std::string definition;
    std::string places;
};
static void ExpectPlaces(std::initializer_list<PlacesCase> cases) {
    for (const auto& [what, definition, places] : cases)
        EXPECT_EQ(Places(TestProp(definition).Evaluate()), places) << what;
}

// --- Fit on line ----------------------------------------------------------------------------------------

static std::string Piece(const char* name, const char* lengths, const char* cap = "") {
    // The end cap criterion is added only if cap has text, so that an ordinary piece has none at
    // all instead of one with default values.
    return Model(name,
                 1,
                 "m_SelectionCriteria = [" + Modifier("SelectionCriteria_LinearLength", lengths) +
                     (*cap ? Modifier("SelectionCriteria_EndCap", cap) : "") + "]");
}
static std::string Line(const char* members, const std::string& children) {
    return Element("FitOnLine", std::string(members) + " m_Children = [" + children + "]");
}

TEST(FitOnLine, LaysPiecesEndToEnd) {
    // On a line of 250 the long piece fits twice. The 50 left over is less than the short piece
    // needs, so it stays empty.
    const std::string fixed = Piece("long", "m_flLength = 100") + Piece("short", "m_flLength = 60");
    // The piece may be stretched to 130, so two of them can cover between 160 and 260, enough to
    // fill the line of 250 exactly.
    const std::string stretchy =
        Piece("long", "m_flLength = 100, m_bAllowScale = true, m_flMinLength = 80, m_flMaxLength = 130");
    // Each cap switches off the end it isn't meant for. On a line of 90 they take 10 + 20 and
    // leave 60, which is two bodies of 30; on a line of 30 the caps alone use it up.
    const std::string caps = Piece("start", "m_flLength = 10", "m_bEnd = false") +
                             Piece("end", "m_flLength = 20", "m_bStart = false") + Piece("body", "m_flLength = 30");
    // Two pieces of 100 leave 50 to share out on the line of 250. SCALE_END_TO_FIT fills the last
    // piece up to its 130 and gives the first the remaining 120, SCALE_EQUALLY makes both 125, and
    // SCALE_MAXIMIZE starts with 130 and leaves 120. ALL_IN_ORDER doesn't look at the length, so
    // pieces of 100 and 60 are both laid on a line of 50. Points in WORLD space ignore the group's
    // move by 5, so the piece stays at height 0.
    ExpectPlaces({
        {"the largest that fits", Line("m_vEnd = [250, 0, 0]", fixed), "long 0 0 0, long 100 0 0"},
        {"the last pieces are stretched",
         Line("m_vEnd = [250, 0, 0] m_nScaleMode = \"SCALE_END_TO_FIT\"", stretchy),
         "long 0 0 0, long 120 0 0"},
        {"all pieces are stretched",
         Line("m_vEnd = [250, 0, 0] m_nScaleMode = \"SCALE_EQUALLY\"", stretchy),
         "long 0 0 0, long 125 0 0"},
        {"each gets what it can",
         Line("m_vEnd = [250, 0, 0] m_nScaleMode = \"SCALE_MAXIMIZE\"", stretchy),
         "long 0 0 0, long 130 0 0"},
        {"caps at both ends", Line("m_vEnd = [0, 90, 0]", caps), "start 0 0 0, body 0 10 0, body 0 40 0, end 0 70 0"},
        {"only the caps fit", Line("m_vEnd = [0, 30, 0]", caps), "start 0 0 0, end 0 10 0"},
        {"all in order, whether they fit or not",
         Line("m_vEnd = [50, 0, 0] m_nPickMode = \"ALL_IN_ORDER\"", fixed),
         "long 0 0 0, short 100 0 0"},
        {"no line", Line("", fixed), ""},
        {"points in the world",
         Element("Group",
                 "m_Modifiers = [" + Modifier("Operation_Translate", "m_vPosition = [0, 0, 5]") + "] m_Children = [" +
                     Line("m_vStart = [1, 0, 0] m_vEnd = [101, 0, 0] m_PointSpace = \"WORLD\"", fixed) + "]"),
         "long 1 0 0"},
    });
}

TEST(FitOnLine, TurnsPiecesAlongTheLineAndTellsThemTheirScale) {
    // The length criterion sits on the group, but the model inside it asks for the scale. This
    // shows that the values reach nested children through the expression functions.
    const std::string scaled =
        Element("Group",
                "m_SelectionCriteria = [" +
                    Modifier("SelectionCriteria_LinearLength",
                             "m_flLength = 10, m_bAllowScale = true, m_flMinLength = 10, m_flMaxLength = 15") +
                    "] m_Children = [" +
                    Model("a",
                          2,
                          "m_vModelScale = { m_Components = [{ m_Expression = \"LinearScale()\" }, "
                          "{ m_Expression = \"PathParameter()\" }, 1] }") +
                    "]");
    const SmartPropEvaluation_t evaluation =
        TestProp(Line("m_vEnd = [0, 30, 0] m_bOrientAlongLine = true m_nScaleMode = \"SCALE_MAXIMIZE\"", scaled))
            .Evaluate();
    // SCALE_MAXIMIZE prefers two pieces of 15 to three of 10 on a line of 30. The second therefore
    // has a scale of 15 / 10 = 1.5 and begins at 15 / 30 = 0.5 of the line.
    ASSERT_EQ(evaluation.result.GetInstances().Count(), 2);
    const SmartPropOutputInstance_t& second = evaluation.result.GetInstances()[1];
    // The line runs along y, so a piece that is turned along it faces y.
    EXPECT_EQ(Text(QuaternionForward(second.transform.orientation)), "0 1 0");
    EXPECT_EQ(Text(second.scale), "1.5 0.5 1");
}

// --- Grid -----------------------------------------------------------------------------------------------

TEST(LayoutGrid, PlacesChildrenInCells) {
    auto grid = [](const char* members) {
        return Element("Layout2DGrid", std::string(members) + " m_Children = [" + Model("a") + "]");
    };
    // Divided cells spread from edge to edge: a width of 10 with two columns puts them 10 / (2 -
    // 1) = 10 apart, at -5 and 5, and the alternate shift moves the second row by half of that.
    // FILL takes as many whole spacings as fit: 90 / 20 gives 4 places, centred from -30 to 30,
    // and a width of -40 gives 2 that run to the negative side. A spacing of 0 can't be divided by
    // and yields one place. 65 * 64 = 4160 is over the limit of 4096, so the children are placed
    // once.
    ExpectPlaces({
        {"divided, centred",
         grid("m_flWidth = 10, m_flLength = 20, m_nCountW = 2, m_nCountL = 2"),
         "a -5 -10 0, a 5 -10 0, a -5 10 0, a 5 10 0"},
        {"every other row is shifted",
         grid("m_flWidth = 10, m_flLength = 20, m_nCountW = 2, m_nCountL = 2, m_bAlternateShift = true"),
         "a -5 -10 0, a 5 -10 0, a 0 10 0, a 10 10 0"},
        {"as many as fit",
         grid("m_GridArrangement = \"FILL\", m_flWidth = 90, m_flLength = 0"),
         "a -30 0 0, a -10 0 0, a 10 0 0, a 30 0 0"},
        {"to the other side",
         grid("m_GridArrangement = \"FILL\", m_GridOriginMode = \"CORNER\", m_flWidth = -40, m_flLength = 0"),
         "a 0 0 0, a -20 0 0"},
        {"upright", grid("m_bVerticalLength = true, m_nCountW = 1, m_nCountL = 2"), "a 0 0 -50, a 0 0 50"},
        {"one cell instead of no spacing",
         grid("m_GridArrangement = \"FILL\", m_flSpacingWidth = 0, m_flLength = 0"),
         "a 0 0 0"},
        {"too many cells: once", grid("m_nCountW = 65, m_nCountL = 64"), "a 0 0 0"},
        {"far too many", grid("m_nCountW = 2000000000, m_nCountL = 2000000000"), "a 0 0 0"},
    });
    // Exactly 4096 cells are still laid out, so the limit itself is allowed.
    EXPECT_EQ(TestProp(grid("m_nCountW = 64, m_nCountL = 64")).Evaluate().result.GetInstances().Count(), 4096);
}

// --- Pick one -------------------------------------------------------------------------------------------

static std::string Choice(const char* name, int id, const std::string& criteria = "") {
    // Without criteria the list is empty and nothing keeps the option from being picked.
    return Model(name, id, "m_SelectionCriteria = [" + criteria + "]");
}

TEST(PickOne, KeepsTheChoiceAndFollowsTheUser) {
    const TestProp prop(Element("PickOne",
                                "m_nElementID = 9 m_SelectionMode = \"FIRST\" m_bConfigurable = false m_Children = [" +
                                    Choice("never", 1, Modifier("SelectionCriteria_IsValid", "m_Expression = \"0\"")) +
                                    Choice("a", 2) + Choice("b", 3) + Choice("c", 4) + "]"));
    using enum SmartPropChoiceCommand_t;
    // The steps build on each other. The option "never" fails its criterion, so Previous goes from
    // a round to c, passing over it. Without a command the last choice stays, and this holds for a
    // cleared one too: it shows nothing until Next starts again at a.
    const std::pair<SmartPropChoiceCommand_t, const char*> steps[] = {{None, "a 0 0 0"},
                                                                      {Previous, "c 0 0 0"},
                                                                      {None, "c 0 0 0"},
                                                                      {Reroll, "a 0 0 0"}, // the first one again
                                                                      {Next, "b 0 0 0"},
                                                                      {Clear, ""},
                                                                      {None, ""},
                                                                      {Next, "a 0 0 0"}};
    CSmartPropElementConfigs configs;
    for (auto [command, places] : steps) {
        // The command finds its element by path, here just the ID 9.
        const SmartPropConfigurationCommand_t commands[] = {{{9}, command}};
        SmartPropEvaluationInput_t input;
        input.elementConfigs = &configs;
        input.commands = commands;
        const SmartPropEvaluation_t evaluation = prop.Evaluate(input);
        EXPECT_EQ(Places(evaluation), places) << int(command);
        // The evaluation returns the new choices separately. Without handing them on, each step
        // would begin with no choice made.
        configs = evaluation.elementConfigs;
    }
}

TEST(PickOne, FollowsWhatIsValidUnlessUsersChoose) {
    const auto members = [](const char* isConfigurable) {
        const auto when = [](const char* expression) {
            return Modifier("SelectionCriteria_IsValid", std::string("m_Expression = \"") + expression + "\"");
        };
        // With Style 0 only barrel is valid, with 1 both are, and with 2 neither. As crate comes
        // first, a fresh choice at Style 1 is crate, so a barrel there shows that an earlier
        // choice was kept.
        return "m_Variables = [" +
               Modifier("Variable_Int",
                        "m_nElementID = 1 m_VariableName = \"Style\" m_bExposeAsParameter = true m_DefaultValue = 0") +
               "] m_Children = [" +
               Element("PickOne",
                       std::string("m_nElementID = 9 m_vHandleOfffset = [0, 0, 9] m_SelectionMode = \"FIRST\" "
                                   "m_bConfigurable = ") +
                           isConfigurable + " m_Children = [" + Choice("crate", 2, when("Style == 1")) +
                           Choice("barrel", 3, when("Style != 2")) + "]") +
               "]";
    };
    // Runs one prop through five styles in a row, beginning with the stored choice and passing the
    // configurations on, so that each result depends on those before it.
    const auto showEach = [](const TestProp& prop, int32_t stored) {
        CSmartPropElementConfigs configs;
        configs.FindOrAdd({9}).m_nChoiceValue = stored;
        std::string shown;
        for (const char* style : {"0", "1", "0", "2", "1"}) {
            CSmartPropParameterValues values;
            values.m_Values = {{1, "Style", ParseKV3(style)}};
            const SmartPropEvaluation_t evaluation =
                prop.Evaluate({.parameterValues = &values, .elementConfigs = &configs});
            shown += Places(evaluation) + "; ";
            configs = evaluation.elementConfigs;
        }
        return shown;
    };
    constexpr int32_t unset = SmartPropElementConfig_t::UNSET;
    const TestProp fixed(members("false")), configurable(members("true"));
    // Nothing was chosen by a user, so each evaluation takes the first valid option and returns to
    // crate as soon as Style is 1.
    EXPECT_EQ(showEach(fixed, unset), "barrel 0 0 0; crate 0 0 0; barrel 0 0 0; ; crate 0 0 0; ");
    // 3 is the ID of barrel. It survives the first Style 1, where crate would otherwise win, but
    // is given up at Style 2, so the last Style 1 shows crate.
    EXPECT_EQ(showEach(fixed, 3), "barrel 0 0 0; barrel 0 0 0; barrel 0 0 0; ; crate 0 0 0; ")
        << "what a map has stored counts until it isn't valid";
    // If users can configure it, the barrel from the first evaluation stays the choice. It
    // disappears while Style is 2 but comes back afterwards, although crate is valid and comes
    // first. The star is the handle, which is offered even when no option can be shown.
    EXPECT_EQ(showEach(configurable, unset),
              "* 0 0 9, barrel 0 0 0; * 0 0 9, barrel 0 0 0; * 0 0 9, barrel 0 0 0; * 0 0 9; * 0 0 9, barrel 0 0 0; ");
}

TEST(PickOne, ChoosesByWeight) {
    auto weight = [](int weight) {
        return Modifier("SelectionCriteria_ChoiceWeight", "m_flWeight = " + std::to_string(weight));
    };
    // Not being configurable matters here: there is no handle, so the first instance is the model
    // that was picked.
    const TestProp prop(Element("PickOne",
                                "m_bConfigurable = false m_Children = [" + Choice("one", 1, weight(1)) +
                                    Choice("none", 2, weight(0)) + Choice("three", 3, weight(3)) + "]"));
    std::map<std::string, int> counts;
    for (int i = 0; i < 1000; ++i) {
        const SmartPropEvaluation_t evaluation = prop.Evaluate({.startSeed = i});
        ++counts[evaluation.result.GetInstanceModel(evaluation.result.GetInstances()[0]).Get()];
    }
    // Two names, not three: a weight of 0 is not drawn in any of the thousand runs.
    EXPECT_EQ(counts.size(), 2u);
    // A weight of 1 out of 4 gives 250 of 1000. The standard deviation is about 14, so 50 leaves
    // ample room for chance.
    EXPECT_NEAR(counts["one.kmdl"], 250, 50);
}

TEST(PickOne, OffersAHandle) {
    // There are no children, yet the handle appears. Its offset goes through the modifiers, so 10
    // becomes 20 at a scale of 2.
    const SmartPropEvaluation_t evaluation =
        TestProp(Element("PickOne",
                         "m_nElementID = 5 m_vHandleOfffset = [0, 0, 10] m_HandleShape = \"DIAMOND\" m_Modifiers = [" +
                             Modifier("Operation_Scale", "m_flScale = 2") + "]"))
            .Evaluate();
    EXPECT_EQ(Places(evaluation), "* 0 0 20");
    const SmartPropOutputInstance_t& handle = evaluation.result.GetInstances()[0];
    EXPECT_EQ(handle.elementPath, SmartPropElementPath_t{5});
    // The shape is passed on as a number, 3 for DIAMOND. No size is given, so 9 is the default.
    EXPECT_EQ(handle.attributes.GetMemberInt("handleType"), 3);
    EXPECT_EQ(handle.attributes.GetMemberInt("handleSize"), 9);
}

// --- Paths ----------------------------------------------------------------------------------------------

static std::string OnPath(const std::string& members, const std::string& criterion = "") {
    // With no criterion the child is placed at each position the path offers. Unless a case sets
    // m_DefaultPath, the path runs from -100 to 100 along x.
    return Element("PlaceOnPath",
                   "m_PathName = \"Road\" " + members + " m_Children = [" +
                       Choice("a", 1, criterion.empty() ? "" : Modifier("SelectionCriteria_PathPosition", criterion)) +
                       "]");
}

TEST(PlaceOnPath, PlacesChildrenAtTheirSpacing) {
    const char* at60 = "m_flSpacing = 60";
    // A spacing of 60 on a length of 200 gives four places and leaves 20 at the end. START_AND_END
    // and m_bAllowAtEnd go by the last place, 80, not by the end of the path, whereas
    // CONTROL_POINTS uses the nodes and so reaches 100. An offset of 90 starts at -10; one of 500
    // is longer than the path and counts as none. Projected distance measures the level part
    // alone, so on a slope of 45 degrees a spacing of 60 also climbs 60.
    ExpectPlaces({
        {"all", OnPath(at60), "a -100 0 0, a -40 0 0, a 20 0 0, a 80 0 0"},
        {"every second", OnPath(at60, "m_PlaceAtPositions = \"NTH\""), "a -100 0 0, a 20 0 0"},
        {"every second but the first",
         OnPath(at60, "m_PlaceAtPositions = \"NTH\" m_nNthPositionIndexOffset = 1"),
         "a -40 0 0, a 80 0 0"},
        {"the ends", OnPath(at60, "m_PlaceAtPositions = \"START_AND_END\""), "a -100 0 0, a 80 0 0"},
        {"not at the ends", OnPath(at60, "m_bAllowAtStart = false m_bAllowAtEnd = false"), "a -40 0 0, a 20 0 0"},
        {"nodes", OnPath(at60, "m_PlaceAtPositions = \"CONTROL_POINTS\""), "a -100 0 0, a 100 0 0"},
        {"from an offset", OnPath("m_flSpacing = 60 m_flOffsetAlongPath = 90"), "a -10 0 0, a 50 0 0"},
        {"an offset beyond the end", OnPath("m_flSpacing = 150 m_flOffsetAlongPath = 500"), "a -100 0 0, a 50 0 0"},
        {"beside the path", OnPath("m_flSpacing = 150 m_vPathOffset = [5, 2]"), "a -100 5 2, a 50 5 2"},
        {"no spacing", OnPath("m_flSpacing = 0"), ""},
        {"a path of one point", OnPath("m_DefaultPath = [[1, 2, 3]]"), ""},
        {"level distance",
         OnPath("m_DefaultPath = [[0, 0, 0], [100, 0, 100]] m_flSpacing = 60 m_bUseProjectedDistance = true"),
         "a 0 0 0, a 60 0 60"},
    });
}

TEST(PlaceOnPath, TakesThePathOfTheMap) {
    struct Road : ISmartPropShape {
        Road() { path.BuildFromPoints(std::vector<Vector>{{0, 0, 0}, {0, 10, 0}}, BezierTangent_t::Linear); }
        SmartPropShapeType_t GetShapeType() const override { return SmartPropShapeType_t::Path; }
        const CBezierPath& GetPath() const override { return path; }
        CBezierPath path;
    } road;
    // The shape is called "road" and the element asks for "Road", so names must match without
    // regard to case. The shape holds a pointer to the local object, which has to outlive the
    // evaluations.
    SmartPropInputShape_t shape{"road", {}, &road};
    shape.transform.position.z = 7;
    SmartPropEvaluationInput_t input;
    input.objectTransform.position = {100, 0, 0};
    input.shapes = {&shape, 1};
    // The same path read in two spaces. In the world the shape's own transform counts, which lifts
    // the places to 7, and the object's position doesn't. In OBJECT space it is the other way
    // round: they move by 100 and the 7 is gone.
    const TestProp inWorld(OnPath("m_flSpacing = 8")), inObject(OnPath("m_flSpacing = 8 m_PathSpace = \"OBJECT\""));
    const SmartPropEvaluation_t evaluation = inWorld.Evaluate(input);
    EXPECT_EQ(Places(evaluation), "a 0 0 7, a 0 8 7");
    EXPECT_EQ(Text(QuaternionForward(evaluation.result.GetInstances()[1].transform.orientation)), "0 1 0");
    EXPECT_EQ(Places(inObject.Evaluate(input)), "a 100 0 0, a 100 8 0");
    // The name is returned as the definition spells it, not as the map does.
    EXPECT_EQ(inWorld.Definition().GetRoot().CollectPathInputs(), CUtlVector<CUtlString>{"Road"});
}

// A fence has its last post in the editor and in the game, where the path may have been moved.
TEST(PlaceOnPath, EndsWithAPlaceWhereverThePathStands) {
    CUniformRandomStreamImpl random;
    PathSampling_t sampling;
    sampling.spacing = 55;
    for (int i = 0; i < 1000; ++i) {
        const Vector start(random.RandomFloat(-9000, 9000), random.RandomFloat(-9000, 9000), 0);
        const float angle = random.RandomFloat(0, 6);
        // 550 is ten times the spacing, so there must be 11 places. Far from the origin, rounding
        // can make the path measure slightly less than 550, and a strict comparison would then
        // lose the last place.
        const Vector ends[] = {start, start + Vector(std::cos(angle), std::sin(angle), 0) * 550};
        CBezierPath path;
        path.BuildFromPoints(ends, BezierTangent_t::Linear);
        EXPECT_EQ(SamplePathPositions(path, sampling).size(), 11u) << Text(ends[0]) << " to " << Text(ends[1]);
    }
}

TEST(PlaceOnPath, KeepsTheSpacingOnEveryStraightPath) {
    CUniformRandomStreamImpl random;
    PathSampling_t sampling;
    sampling.spacing = 55;
    for (int i = 0; i < 1000; ++i) {
        const auto draw = [&] { return float(random.RandomInt(-500, 500)); };
        // Both ends are drawn at random and may lie closer together than the spacing, or even
        // coincide. Counting from 1 then compares nothing, with fewer than two places.
        const Vector ends[] = {{draw(), draw(), 0}, {draw(), draw(), 0}};
        CBezierPath path;
        path.BuildFromPoints(ends, BezierTangent_t::Linear);
        const std::vector<PathPlacement_t> places = SamplePathPositions(path, sampling);
        for (size_t place = 1; place < places.size(); ++place)
            EXPECT_NEAR((places[place].transform.position - places[place - 1].transform.position).Length(), 55, 0.01)
                << Text(ends[0]) << " to " << Text(ends[1]);
    }
}

// --- Within a radius ------------------------------------------------------------------------------------

static std::string InRadius(const std::string& members, const char* element = "PlaceInSphere") {
    return Element(element, members + " m_Children = [" + Model("a") + "]");
}

TEST(PlaceInRadius, StaysBetweenTheRadii) {
    // The inner radius is larger than the outer one on purpose: their order must not matter.
    // Minimum and maximum are equal, which fixes the count at 200.
    const std::string common = "m_nCountMin = 200, m_nCountMax = 200, m_flPositionRadiusInner = 50, "
                               "m_flPositionRadiusOuter = 20, m_flRandomness = 1";
    for (const char* placement : {"SPHERE", "CIRCLE"})
        for (const char* distribution : {"RANDOM", "REGULAR"}) {
            SCOPED_TRACE(placement + std::string(distribution));
            // The up direction has a length of 2, so it has to be normalised before use. It points
            // along x, which is why circle placements must keep x at 0.
            const SmartPropEvaluation_t evaluation =
                TestProp(InRadius(common + ", m_PlacementMode = \"" + placement + "\", m_DistributionMode = \"" +
                                  distribution + "\", m_vPlaneUpDirection = [2, 0, 0]"))
                    .Evaluate();
            EXPECT_EQ(evaluation.result.GetInstances().Count(), 200);
            Vector sum;
            for (const auto& instance : evaluation.result.GetInstances()) {
                const Vector& position = instance.transform.position;
                EXPECT_GE(position.Length(), 17) << "less than the radius between two rings";
                EXPECT_LE(position.Length(), 50.01f);
                EXPECT_TRUE(placement == std::string("SPHERE") || std::abs(position.x) < 0.01f);
                sum += position;
            }
            // The mean of evenly spread positions is near the centre. This catches a distribution
            // that covers one half alone, which the radius checks would let through.
            EXPECT_LT((sum / 200).Length(), 8) << "they lie to one side";
        }
}

TEST(PlaceInRadius, SpreadsRegularly) {
    // Equal radii leave a single ring or shell. Four places on the ring are a quarter turn apart,
    // beginning on x, and two on the shell take the poles. Without a radius they coincide at the
    // centre but are still both placed.
    ExpectPlaces({
        {"on a ring",
         InRadius("m_PlacementMode = \"CIRCLE\", m_DistributionMode = \"REGULAR\", m_nCountMin = 4, "
                  "m_flPositionRadiusInner = 10, m_flPositionRadiusOuter = 10"),
         "a 10 0 0, a 0 10 0, a -10 0 0, a 0 -10 0"},
        {"on a shell",
         InRadius("m_DistributionMode = \"REGULAR\", m_nCountMin = 2, m_flPositionRadiusInner = 10, "
                  "m_flPositionRadiusOuter = 10"),
         "a 0 0 10, a 0 0 -10"},
        {"without a radius", InRadius("m_DistributionMode = \"REGULAR\", m_nCountMin = 2"), "a 0 0 0, a 0 0 0"},
        {"none", InRadius("m_nCountMin = 0, m_nCountMax = -1"), ""},
    });
    const SmartPropEvaluationInput_t input;
    CSmartPropEvaluationContext context(input);
    // Calls the distribution without an element around it and groups positions by rounded
    // distance, which shows the rings that a list of places would hide.
    const auto countRings = [&](float radius, int count) {
        const RadialDistribution_t distribution{.radiusB = radius, .count = count};
        std::map<int, int> rings;
        for (const Vector& position : DistributeRegularInCircle(distribution, {}, context.m_RandomStream))
            ++rings[int(std::lround(position.Length()))];
        return rings;
    };
    // One place is in the middle, and the other 38 are shared out in proportion to the radii, 1 :
    // 2 : 3. That is 6.33, 12.67 and 19, rounded to 6, 13 and 19, and 39 in total.
    EXPECT_EQ(countRings(100, 39), (std::map<int, int>{{0, 1}, {33, 6}, {67, 13}, {100, 19}}));
    EXPECT_EQ(countRings(7, 9).size(), 3u) << "rounding decides between two rings and three";
}

TEST(PlaceInRadius, WhatFacesTheMiddleStandsUpright) {
    // "above" is the direction that must stay as it is while each instance turns towards the
    // middle.
    static constexpr struct {
        const char *up, *facing;
        Vector above;
    } cases[] = {{"[0, 0, 1]", "[-1, 0, 0]", {0, 0, 1}}, // chairs around a table
                 {"[0, 0, 1]", "[0, 1, 0]", {0, 0, 1}},
                 {"[1, 0, 0]", "[0, 0, 1]", {1, 0, 0}}}; // numbers on a clock
    for (const auto& c : cases) {
        const SmartPropEvaluation_t evaluation =
            TestProp(InRadius(std::string("m_PlacementMode = \"CIRCLE\", m_DistributionMode = \"REGULAR\", "
                                          "m_nCountMin = 4, m_nCountMax = 4, m_flPositionRadiusInner = 10, "
                                          "m_flPositionRadiusOuter = 10, m_bAlignOrientation = true, "
                                          "m_vPlaneUpDirection = ") +
                              c.up + ", m_vAlignDirection = " + c.facing))
                .Evaluate();
        ASSERT_EQ(evaluation.result.GetInstances().Count(), 4);
        // A rotation that leaves "above" unchanged can only turn around it. Any tilt or roll, even
        // one that still faces the middle, would move it and fail.
        for (const auto& instance : evaluation.result.GetInstances())
            EXPECT_LT((QuaternionRotate(instance.transform.orientation, c.above) - c.above).Length(), 0.001f)
                << c.facing << " at " << Text(instance.transform.position);
    }
}

TEST(LayoutCircle, KeepsOutOfWalls) {
    TestSurroundings surroundings;
    SmartPropEvaluationInput_t input;
    input.evaluator = &surroundings;
    input.objectTransform.position = {0, 0, 10};
    // Tracing starts from the middle, with a trace origin radius of 0, and the count is fixed at
    // 100, so that enough places head for the wall.
    const TestProp prop(InRadius("m_bTraceEnabled = true, m_bTraceAccumRetroFalloff = false, m_nCountMin = 100, "
                                 "m_nCountMax = 100, m_flTraceOriginRadius = 0",
                                 "Layout2DCircle_experimental"));
    int atWall = 0;
    const SmartPropEvaluation_t evaluation = prop.Evaluate(input);
    for (const auto& instance : evaluation.result.GetInstances()) {
        EXPECT_LE(instance.transform.position.x, 50.01f);
        // Adds 1 for each place right at x = 50. Together with the upper bound this shows that
        // places beyond the wall are moved back to it and not dropped.
        atWall += instance.transform.position.x > 49.99f;
    }
    EXPECT_GT(atWall, 5);
    // This element works only where the surroundings allow experimental ones; elsewhere it places
    // nothing.
    surroundings.isExperimental = false;
    EXPECT_EQ(Places(prop.Evaluate(input)), "");
}

// --- Simple ones ----------------------------------------------------------------------------------------

TEST(PlaceMultiple, EndsWhenNothingIsPlaced) {
    // Three nested repeats of 2147483647 would mean about 10^28 passes over a disabled group. The
    // test can finish only because a repeat gives up once a pass has placed nothing.
    std::string nested = Element("Group", "m_bEnabled = false");
    for (int i = 0; i < 3; ++i)
        nested = Element("PlaceMultiple", "m_nCount = 2147483647 m_Children = [" + nested + "]");
    EXPECT_EQ(Places(TestProp(nested).Evaluate()), "");

    // Each path has one place, and takes a million steps.
    const std::string path = Element(
        "PlaceOnPath", "m_flSpacing = 0.001 m_bUseProjectedDistance = true m_DefaultPath = [[0, 0, 0], [0, 0, 100]]");
    // The path rises straight up, so its level distance stays 0, and the element has no children
    // to place. Each pass is costly and still yields nothing, so the repeat has to end on that and
    // not on its count.
    EXPECT_EQ(
        Places(TestProp(Element("PlaceMultiple", "m_nCount = 2147483647 m_Children = [" + path + "]")).Evaluate()), "");
}

TEST(PlaceMultiple, RepeatsUntilTold) {
    // Puts both index and count into x. Index 1 of 3 gives 1 * 10 + 3 = 13, so a wrong value of
    // either shows in the position.
    const std::string atIndex = Model("a",
                                      1,
                                      "m_Modifiers = [" +
                                          Modifier("Operation_Translate",
                                                   "m_vPosition = { m_Components = [{ m_Expression = "
                                                   "\"InstanceIndex() * 10 + InstanceCount()\" }, 0, 0] }") +
                                          "]");
    // The condition is checked before a pass places anything: with a stop at index 2, passes 0 and
    // 1 remain. InstanceCount still says 5 there, the requested number, hence 5 and 15.
    ExpectPlaces({
        {"three",
         Element("PlaceMultiple", "m_nCount = 3 m_Children = [" + atIndex + "]"),
         "a 3 0 0, a 13 0 0, a 23 0 0"},
        {"stopped",
         Element("PlaceMultiple",
                 "m_nCount = 5 m_Expression = \"InstanceIndex() == 2\" m_Children = [" + atIndex + "]"),
         "a 5 0 0, a 15 0 0"},
        {"a broken condition doesn't stop it",
         Element("PlaceMultiple", "m_nCount = 1 m_Expression = \"InstanceIndex( ==\" m_Children = [" + atIndex + "]"),
         "a 1 0 0"},
        {"less than one", Element("PlaceMultiple", "m_nCount = 0 m_Children = [" + atIndex + "]"), ""},
    });
}

TEST(Model, IsPlacedAsTheStateSays) {
    // Each of the two passes places three models, one of them without a name, which makes six
    // instances.
    const SmartPropEvaluation_t evaluation =
        TestProp(Element("PlaceMultiple",
                         "m_nElementID = 7 m_nCount = 2 m_Children = [" +
                             Model("a", 8, "m_MaterialGroupName = \"red\" m_vModelScale = [2, 1, 1]") +
                             Model("A", 9, "m_MaterialGroupName = \"DEFAULT\"") +
                             Element("Model", "m_nElementID = 10") + "]"))
            .Evaluate({.tint = {1, 2, 3, 4}});
    const CUtlVector<SmartPropOutputInstance_t>& instances = evaluation.result.GetInstances();
    ASSERT_EQ(instances.Count(), 6);
    // Index 3 is the first instance of the second pass. Its path holds the repeat's ID 7, the pass
    // 1 and the model's ID 8, so the passes can be told apart.
    EXPECT_EQ(instances[3].elementPath, (SmartPropElementPath_t{7, 1, 8}));
    EXPECT_EQ(instances[3].tint, Color(1, 2, 3, 4));
    EXPECT_STREQ(instances[0].GetMaterialGroup(), "red");
    // The group named DEFAULT, in any case of letters used here, is reported as no group at all.
    EXPECT_STREQ(instances[1].GetMaterialGroup(), "");
    EXPECT_EQ(Text(instances[0].GetMatrix().Column(0)), "2 0 0");
    // "a" and "A" share one entry, and the model without a name adds none.
    EXPECT_EQ(evaluation.result.GetModels().Count(), 1);
}

TEST(Result, HoldsTenThousandInstances) {
    CSmartPropEvaluationResult result;
    CResourceName model;
    model.Set("a.kmdl");
    // The last call goes beyond the limit of 10000 but must still return an instance that can be
    // written to, since callers set members on it without checking.
    for (int i = 0; i < 10001; ++i) result.AddModelInstance(model).tint.r = 9;
    EXPECT_EQ(result.GetInstances().Count(), 10000);
    EXPECT_EQ(result.AddInstance().tint.r, 255) << "what is lost must not show in the next one";
}
