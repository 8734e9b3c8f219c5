/*
 * Tests modifiers one or a few at a time on a single model. Apply wraps them in a definition,
 * evaluates it and returns the model's instance, or a marked one if a filter or trace has stopped
 * it. Results that aren't part of an instance go into a variable, which a further modifier turns
 * into the model's position. Traces and surface filters get their floor and wall from
 * TestSurroundings, and Edited adds a user's edit of a locator before it evaluates.
 */
#include "testprop.h"

#include <map>

// The instance of a model whose modifiers are given.
static SmartPropOutputInstance_t Apply(const std::string& modifiers, const SmartPropEvaluationInput_t& input = {},
                                       const std::string& variables = "") {
    const SmartPropEvaluation_t evaluation = TestProp("m_Variables = [" + variables + "] m_Children = [" +
                                                      Model("a", 1, "m_Modifiers = [" + modifiers + "]") + "]")
                                                 .Evaluate(input);
    const auto& instances = evaluation.result.GetInstances();
    // Returned as a copy, because the evaluation that holds the instances ends with this function.
    if (!instances.IsEmpty()) return instances[0];
    SmartPropOutputInstance_t stopped;
    // Marks a model that was stopped. IsStopped and the trace test compare with this number, so it
    // has to change in all three places together.
    stopped.modelIndex = -2;
    return stopped;
}
static bool IsStopped(const std::string& modifiers, const SmartPropEvaluationInput_t& input = {},
                      const std::string& variables = "") {
    return Apply(modifiers, input, variables).modelIndex == -2;
}

static std::string Variable(const char* type, const char* name, const char* value) {
    // The value is inserted as it is, so a text needs quotes of its own, as in "\"apple\"".
    return Modifier(std::string("Variable_") + type,
                    std::string("m_VariableName = \"") + name + "\" m_DefaultValue = " + value);
}
// Moves the model to where the variable says.
static const std::string kToResult = Modifier("Operation_SetPosition", "m_vPosition = { m_SourceName = \"Result\" }");

TEST(TransformOperations, ChangeTheTransform) {
    SmartPropEvaluationInput_t input;
    input.objectTransform = {{100, 0, 0}, 2, AngleQuaternion({0, 90, 0})}; // its x axis is the world's y axis
    struct Case {
        const char* what;
        std::string modifiers;
        const char *position, *forward;
        float scale;
    };
    // With the object's scale of 2 and its quarter turn, 10 along x in the element's space becomes
    // 20 along the world's y. In world space the direction stays but the scale still counts, which
    // gives 120. SetPosition takes world coordinates unless told otherwise. The resets go back to
    // the object's own rotation or scale, or to none at all if that is to be ignored. With up
    // prioritized, the forward vector [1, 0, 1] is flattened to 1 0 0.
    const Case cases[] = {
        {"nothing", "", "100 0 0", "0 1 0", 2},
        {"in the element's space", Modifier("Operation_Translate", "m_vPosition = [10, 0, 0]"), "100 20 0", "0 1 0", 2},
        {"in the world's, with its scale",
         Modifier("Operation_Translate", "m_vPosition = [10, 0, 0] m_CoordinateSpace = \"WORLD\""),
         "120 0 0",
         "0 1 0",
         2},
        {"to the world's origin", Modifier("Operation_SetPosition", ""), "0 0 0", "0 1 0", 2},
        {"to a place of the object",
         Modifier("Operation_SetPosition", "m_vPosition = [1, 0, 0] m_CoordinateSpace = \"OBJECT\""),
         "100 2 0",
         "0 1 0",
         2},
        {"turned", Modifier("Operation_Rotate", "m_vRotation = [0, 90, 0]"), "100 0 0", "-1 0 0", 2},
        {"scaled", Modifier("Operation_Scale", "m_flScale = 0.5"), "100 0 0", "0 1 0", 1},
        {"disabled", Modifier("Operation_Scale", "m_flScale = 0.5 m_bEnabled = false"), "100 0 0", "0 1 0", 2},
        {"random without a range",
         Modifier("Operation_RandomOffset", "m_vRandomPositionMin = [0, 0, 1]"),
         "100 0 2",
         "0 1 0",
         2},
        {"reset",
         Modifier("Operation_Rotate", "m_vRotation = [0, 90, 0]") + Modifier("Operation_ResetRotation", "") +
             Modifier("Operation_ResetScale", "m_bIgnoreObjectScale = true"),
         "100 0 0",
         "0 1 0",
         1},
        {"reset altogether",
         Modifier("Operation_ResetRotation", "m_bIgnoreObjectRotation = true"),
         "100 0 0",
         "1 0 0",
         2},
        {"oriented",
         Modifier("Operation_SetOrientation", "m_vForwardVector = [1, 0, 1] m_bPrioritizeUp = true"),
         "100 0 0",
         "1 0 0",
         2},
        {"oriented exactly",
         Modifier("Operation_SetOrientation", "m_vForwardVector = [1, 0, 1]"),
         "100 0 0",
         "0.71 0 0.71",
         2},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        const CTransform transform = Apply(c.modifiers, input).transform;
        EXPECT_EQ(Text(transform.position), c.position);
        // Text rounds to two decimals, which hides the small errors of the quaternions; 0.71
        // stands for the root of one half.
        EXPECT_EQ(Text(QuaternionForward(transform.orientation)), c.forward);
        EXPECT_FLOAT_EQ(transform.scale, c.scale);
    }
}

TEST(TransformOperations, TurnTowardsAPointInPart) {
    TestSurroundings surroundings;
    auto turn = [&](const char* weight) {
        // The target lies at a right angle to the model's forward direction, so the weight is the
        // part of 90 degrees that it turns: 0.5 gives 45 degrees. With all spaces set to the
        // element's, no point depends on the world.
        const std::string elementSpaces =
            "m_OriginSpace = \"ELEMENT\" m_TargetSpace = \"ELEMENT\" m_UpSpace = \"ELEMENT\" m_vTargetPos = [0, 5, 0] ";
        return Text(
            QuaternionForward(Apply(Modifier("Operation_RotateTowards", elementSpaces + "m_flWeight = " + weight),
                                    {.evaluator = &surroundings})
                                  .transform.orientation));
    };
    EXPECT_EQ(turn("0"), "1 0 0");
    EXPECT_EQ(turn("0.5"), "0.71 0.71 0");
    EXPECT_EQ(turn("1"), "0 1 0");
}

TEST(TraceOperations, PutElementsOnSurfaces) {
    struct Case {
        const char* what;
        std::string modifier;
        const char *position, *up; // null: stopped
    };
    const std::string down = "Operation_TraceInDirection", toPoint = "Operation_TraceToPoint";
    // The model starts 20 above the floor, with a wall at x = 50. If nothing is hit, it stays
    // where it was unless m_nNoHitResult says otherwise. The origin offset moves the start along
    // the ray, to 20 - 4 = 16, while the length counts from the model itself: 20 - 10 = 10. A
    // trace to a point ends there, so the wall behind x = 40 isn't reached. The line lies below
    // the floor, so that the ray towards it hits the floor first.
    const Case cases[] = {
        {"to the floor", Modifier(down, ""), "0 0 0", "0 0 1"},
        {"to the wall", Modifier(down, "m_vTraceDirection = [1, 0, 0]"), "50 0 20", "0 0 1"},
        {"as the wall faces",
         Modifier(down, "m_vTraceDirection = [1, 0, 0] m_flSurfaceUpInfluence = 1"),
         "50 0 20",
         "-1 0 0"},
        {"too short", Modifier(down, "m_flTraceLength = 10"), "0 0 20", "0 0 1"},
        {"stops without a surface",
         Modifier(down, "m_flTraceLength = 10 m_nNoHitResult = \"DISCARD\""),
         nullptr,
         nullptr},
        {"to the end",
         Modifier(down, "m_flTraceLength = 10 m_flOriginOffset = 4 m_nNoHitResult = \"MOVE_TO_END\""),
         "0 0 10",
         "0 0 1"},
        {"to the start",
         Modifier(down, "m_flTraceLength = 10 m_flOriginOffset = 4 m_nNoHitResult = \"MOVE_TO_START\""),
         "0 0 16",
         "0 0 1"},
        {"no further than the point", Modifier(toPoint, "m_TargetPoint = [40, 0, 20]"), "0 0 20", "0 0 1"},
        {"away from a point", Modifier(toPoint, "m_TargetPoint = [-1, 0, 20] m_bTraceAway = true"), "50 0 20", "0 0 1"},
        {"to a line",
         Modifier("Operation_TraceToLine", "m_EndPointA = [-9, 0, -1] m_EndPointB = [9, 0, -1]"),
         "0 0 0",
         "0 0 1"},
    };
    TestSurroundings surroundings;
    // Shared by the cases, whose rays pile up in surroundings; a case must not depend on their
    // number.
    SmartPropEvaluationInput_t input{.evaluator = &surroundings};
    input.objectTransform.position.z = 20;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        const SmartPropOutputInstance_t instance = Apply(c.modifier, input);
        // A null position stands for a model that was stopped, and one that was stopped has no
        // transform to compare.
        ASSERT_EQ(instance.modelIndex == -2, !c.position);
        if (!c.position) continue;
        EXPECT_EQ(Text(instance.transform.position), c.position);
        EXPECT_EQ(Text(QuaternionUp(instance.transform.orientation)), c.up);
    }
    // Looks at the last ray alone, which is that of the trace to a line. Another case at the end
    // of the table would change what is checked here.
    EXPECT_EQ(surroundings.rays.back().flags, 0x27u);
}

TEST(ComputeOperations, StoreTheirResult) {
    SmartPropEvaluationInput_t input;
    input.objectTransform = {{10, 0, 0}, 2, {}};
    // Result begins as 7 7 7, so a modifier that writes nothing can be told from one that writes
    // zeros. Without an output name it stays at 7. Projecting on a missing vector B gives zeros,
    // not a division by zero, and so does a surface normal where nothing was traced. With m_bPlane
    // the part along B is taken away instead of kept: 2 3 4 becomes 2 3 0.
    const std::pair<std::string, const char*> vectors[] = {
        {Modifier("Operation_ComputeCrossProduct3D",
                  "m_InputVectorA = [1, 0, 0] m_InputVectorB = [0, 1, 0] m_OutputVariableName = \"result\""),
         "0 0 1"},
        {Modifier("Operation_ComputeNormalizedVector3D", "m_InputVector = [3, 0, 4] m_OutputVariableName = \"Result\""),
         "0.6 0 0.8"},
        {Modifier("Operation_ComputeVectorBetweenPoints3D",
                  "m_InputPositionA = [1, 2, 3] m_InputPositionB = [4, 6, 3] m_OutputVariableName = \"Result\""),
         "3 4 0"},
        {Modifier("Operation_ComputeProjectVector3D",
                  "m_InputVectorA = [2, 3, 4] m_InputVectorB = [0, 0, 1] m_OutputVariableName = \"Result\""),
         "0 0 4"},
        {Modifier(
             "Operation_ComputeProjectVector3D",
             "m_InputVectorA = [2, 3, 4] m_InputVectorB = [0, 0, 1] m_bPlane = true m_OutputVariableName = \"Result\""),
         "2 3 0"},
        {Modifier("Operation_ComputeProjectVector3D", "m_InputVectorA = [2, 3, 4] m_OutputVariableName = \"Result\""),
         "0 0 0"},
        {Modifier("Operation_ComputeNormalizedVector3D", "m_InputVector = [3, 0, 4]"), "7 7 7"},
        {Modifier("Operation_SavePosition", "m_CoordinateSpace = \"OBJECT\" m_VariableName = \"Result\""), "0 0 0"},
        {Modifier("Operation_SavePosition", "m_VariableName = \"Result\""), "10 0 0"},
        {Modifier("Operation_SaveDirection", "m_DirectionVector = \"LEFT\" m_VariableName = \"Result\""), "0 1 0"},
        {Modifier("Operation_SaveSurfaceNormal", "m_VariableName = \"Result\""), "0 0 0"},
    };
    for (const auto& [modifier, result] : vectors)
        EXPECT_EQ(
            Text(Apply(modifier + kToResult, input, Variable("Vector3D", "Result", "[7, 7, 7]")).transform.position),
            result)
            << modifier;

    // The missing point A counts as the origin, so the distance is 5. In the object's space it is
    // divided by the scale of 2, which gives 2.5. SetVariable reads the old value before it
    // writes: 7 + 1 = 8.
    const std::pair<std::string, float> numbers[] = {
        {Modifier("Operation_ComputeDotProduct3D",
                  "m_InputVectorA = [1, 2, 0] m_InputVectorB = [3, 4, 0] m_OutputVariableName = \"Result\""),
         11},
        {Modifier("Operation_ComputeDistance3D", "m_InputPositionB = [3, 4, 0] m_OutputVariableName = \"Result\""), 5},
        {Modifier(
             "Operation_ComputeDistance3D",
             "m_InputPositionB = [3, 4, 0] m_OutputCoordinateSpace = \"OBJECT\" m_OutputVariableName = \"Result\""),
         2.5f},
        {Modifier("Operation_SaveScale", "m_VariableName = \"Result\""), 2},
        {Modifier("Operation_SetVariable",
                  "m_VariableValue = { m_TargetName = \"Result\", m_DataType = \"float\", m_Value = { m_Expression = "
                  "\"Result + 1\" } }"),
         8},
    };
    // Puts the number into x, since a position can't be taken from a float variable as a whole.
    const std::string toNumber =
        Modifier("Operation_SetPosition", "m_vPosition = { m_Components = [{ m_SourceName = \"Result\" }, 0, 0] }");
    for (const auto& [modifier, result] : numbers)
        EXPECT_FLOAT_EQ(Apply(modifier + toNumber, input, Variable("Float", "Result", "7")).transform.position.x,
                        result)
            << modifier;
}

TEST(TintOperations, CombineColours) {
    auto tint = [](const char* mode, const char* color) {
        // With a single colour to choose from, the random choice can't affect the result.
        return Modifier("Operation_SetTintColor",
                        std::string("m_Mode = \"") + mode + "\" m_ColorChoices = [{ m_Color = " + color + " }]");
    };
    const SmartPropEvaluationInput_t input{.tint = {255, 128, 0, 255}};
    const std::string half = "[128, 128, 128, 128]";
    EXPECT_EQ(Apply(tint("REPLACE", "[10, 20, 30, 40]"), input).tint, Color(10, 20, 30, 40));
    // MULTIPLY_OBJECT starts from the object's tint and forgets the colour set before it. Channels
    // are multiplied as parts of 255: 128 * 128 / 255 is 64, and alpha is treated like the others.
    EXPECT_EQ(Apply(tint("REPLACE", "[10, 20, 30, 40]") + tint("MULTIPLY_OBJECT", half.c_str()), input).tint,
              Color(128, 64, 0, 128));
    // MULTIPLY_CURRENT builds on the modifier before it, so white is halved twice: 255, 128, 64.
    EXPECT_EQ(Apply(tint("MULTIPLY_CURRENT", half.c_str()) + tint("MULTIPLY_CURRENT", half.c_str())).tint,
              Color(64, 64, 64, 64));
    EXPECT_EQ(Apply(Modifier("Operation_SetTintColor", ""), input).tint, input.tint);
    // A gradient with one stop has the same colour everywhere, so the random position doesn't
    // matter. A colour of three numbers gets an alpha of 255.
    EXPECT_EQ(
        Apply(Modifier("Operation_RandomColorTintColor",
                       "m_Gradient = { m_Stops = [{ m_flPosition = 0.5, m_Color = [9, 8, 7] }] } m_Mode = \"REPLACE\""))
            .tint,
        Color(9, 8, 7, 255));
}

TEST(Filters, StopElements) {
    TestSurroundings surroundings;
    const SmartPropEvaluationInput_t onFloor{.evaluator = &surroundings};
    // Copies the pointer to the surroundings too, so both inputs trace against the same floor; at
    // a height of 500 the filters find no surface.
    SmartPropEvaluationInput_t inAir = onFloor;
    inAir.objectTransform.position.z = 500;
    const std::string variables = Variable("Int", "Count", "5") + Variable("String", "Name", "\"apple\"") +
                                  Variable("Model", "Shown", "\"a.kmdl\"");
    auto compare = [](const char* members) {
        return Modifier("Filter_VariableValue", std::string("m_VariableComparison = {") + members + "}");
    };
    struct Case {
        std::string filter;
        bool stopsOnFloor, stopsInAir;
    };
    // An expression passes unless it is about zero: -1 does, 0.00005 doesn't. Without a surface,
    // an upper limit of the slope or a list of allowed surfaces stops the model, while a lower
    // limit or a list of disallowed ones lets it pass. The floor is flat and of wood. An integer
    // variable can't be compared with 3.0, and that stops the model, but a model's name can be
    // compared with a text. Texts are ordered without regard to case, so apple comes before
    // Banana. An unknown variable is equal only to a missing value.
    const Case cases[] = {
        {Modifier("Filter_Expression", "m_Expression = \"Count - 6\""), false, false},
        {Modifier("Filter_Expression", "m_Expression = \"0.00005\""), true, true},
        {Modifier("Filter_Expression", ""), true, true},
        {Modifier("Filter_Probability", "m_flProbability = 1"), false, false},
        {Modifier("Filter_Probability", "m_flProbability = 0"), true, true},
        {Modifier("Filter_SurfaceAngle", ""), false, false},
        {Modifier("Filter_SurfaceAngle", "m_flSurfaceSlopeMax = 45"), false, true},
        {Modifier("Filter_SurfaceAngle", "m_flSurfaceSlopeMin = 45"), true, false},
        {Modifier("Filter_SurfaceProperties", "m_AllowedSurfaceProperties = [\"stone\", \"wood\"]"), false, true},
        {Modifier("Filter_SurfaceProperties", "m_DisallowedSurfaceProperties = [\"WOOD\"]"), true, false},
        {compare("m_Name = \"count\", m_Value = 3, m_Comparison = \"GREATER\""), false, false},
        {compare("m_Name = \"Count\", m_Value = 3.0, m_Comparison = \"GREATER\""), true, true},
        {compare("m_Name = \"Count\", m_Value = 5, m_Comparison = \"less_or_equal\""), false, false},
        {compare("m_Name = \"Name\", m_Value = \"Banana\", m_Comparison = \"LESS\""), false, false},
        {compare("m_Name = \"Shown\", m_Value = \"a.kmdl\""), false, false},
        {compare("m_Name = \"Shown\", m_Value = \"a.kmdl\", m_Comparison = \"NOT_EQUAL\""), true, true},
        {compare("m_Name = \"Name\", m_Value = resource:\"apple\", m_Comparison = \"LESS_OR_EQUAL\""), false, false},
        {compare("m_Name = \"Nobody\""), false, false},
        {compare("m_Name = \"Nobody\", m_Value = 1, m_Comparison = \"NOT_EQUAL\""), false, false},
        {compare("m_Name = \"Nobody\", m_Value = 1"), true, true},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(IsStopped(c.filter, onFloor, variables), c.stopsOnFloor) << c.filter;
        EXPECT_EQ(IsStopped(c.filter, inAir, variables), c.stopsInAir) << c.filter;
    }
}

// --- Manipulators ---------------------------------------------------------------------------------------

// Evaluates a model with the modifier after the user has edited its locator.
struct Edited {
    // Kept as a whole, because the tests also read the locators that the evaluation offers to the
    // editor.
    SmartPropEvaluation_t evaluation;
    CTransform transform;

    Edited(const std::string& modifiers, const SmartPropLocatorConfig_t& edit, const std::string& variables = "") {
        const TestProp prop("m_Variables = [" + variables + "] m_Children = [" +
                            Model("a", 1, "m_Modifiers = [" + modifiers + "]") + "]");
        CSmartPropElementConfigs configs;
        // The path {1} is the id of the model below. With another id the edit would belong to no
        // element and have no effect.
        configs.FindOrAdd({1}).m_LocatorConfig = {edit};
        evaluation = prop.Evaluate({.elementConfigs = &configs});
        // Takes for granted that there is an instance, so the modifiers given here must not stop
        // the model.
        transform = evaluation.result.GetInstances()[0].transform;
    }
};

TEST(Manipulators, LocatorsMoveTheElement) {
    // The name differs in case from that of the modifier, and the edit has to be found all the
    // same.
    SmartPropLocatorConfig_t edit{.m_LocatorName = "HANDLE"};
    edit.m_DeltaTransform.orientation = AngleQuaternion({0, 90, 0});
    const std::string offset = "m_LocatorName = \"Handle\" m_vOffset = [5, 0, 0] ";
    const Edited turned(Modifier("Operation_CreateLocator", offset), edit);
    // The model is 5 behind the locator in x. A quarter turn about the locator takes that offset
    // from -5 0 0 to 0 -5 0, and 5 0 0 is added back.
    EXPECT_EQ(Text(turned.transform.position), "5 -5 0") << "turned about the locator";
    EXPECT_EQ(Text(turned.evaluation.locators[0].baseTransform.position), "5 0 0");

    // Replaces the whole change, so the rotation from above is gone. Of the new one only the move
    // takes effect at first, as scaling has to be allowed by the modifier.
    edit.m_DeltaTransform = {{10, 0, 0}, 2, {}};
    EXPECT_EQ(Edited(Modifier("Operation_CreateLocator", offset), edit).transform, (CTransform{{10, 0, 0}, 1, {}}));
    EXPECT_EQ(
        Edited(Modifier("Operation_CreateLocator", offset + "m_bAllowTranslation = false m_bAllowScale = true"), edit)
            .transform.scale,
        2);
    // A locator that can't be configured ignores an edit stored earlier and isn't offered to the
    // editor either.
    const Edited fixed(Modifier("Operation_CreateLocator", offset + "m_bConfigurable = false"), edit);
    EXPECT_EQ(fixed.transform, CTransform());
    EXPECT_TRUE(fixed.evaluation.locators.IsEmpty());
    // Both modifiers find the same edit, but it moves the model by 10 once, not by 20 in all.
    const Edited twice(Modifier("Operation_CreateLocator", offset) + Modifier("Operation_CreateLocator", offset), edit);
    EXPECT_EQ(Text(twice.transform.position), "10 0 0") << "a name counts once in an element";
}

TEST(Manipulators, RotatorsTurnTheElement) {
    const std::string variable = Variable("Float", "Angle", "7");
    // The limits are given the wrong way round and the axis isn't of unit length. The locator must
    // have them in order, and its forward direction is the axis brought to length 1.
    const std::string rotator = "m_Name = \"Turn\" m_OutputVariable = \"Angle\" m_flMinAngle = 90 m_flMaxAngle = -30 "
                                "m_vRotationAxis = [0, 0, 3] ";
    const std::string toAngle =
        Modifier("Operation_SetPosition", "m_vPosition = { m_Components = [{ m_SourceName = \"Angle\" }, 0, 0] }");
    // 180 lies beyond the limit of 90, yet it reaches the variable and the rotation in full.
    const SmartPropLocatorConfig_t edit{.m_LocatorName = "Turn", .m_flDeltaValue = 180};
    const Edited turned(Modifier("Operation_CreateRotator", rotator) + toAngle, edit, variable);
    EXPECT_EQ(Text(turned.transform.position), "180 0 0") << "limits are for the editor";
    EXPECT_EQ(Text(QuaternionForward(turned.transform.orientation)), "-1 0 0");
    const SmartPropLocator_t& locator = turned.evaluation.locators[0];
    // The two texts are joined without a space: -30 0 0 and 90 0 0.
    EXPECT_EQ(Text(locator.extentsMin) + Text(locator.extentsMax), "-30 0 090 0 0");
    EXPECT_EQ(Text(QuaternionForward(locator.baseTransform.orientation)), "0 0 1");
    // The variable can be set without turning the model. The key has to be spelled with Trasnform,
    // as that is the name that is read.
    const Edited only(
        Modifier("Operation_CreateRotator", rotator + "m_bApplyToCurrentTrasnform = false") + toAngle, edit, variable);
    EXPECT_EQ(Text(QuaternionForward(only.transform.orientation)), "1 0 0");
}

TEST(Manipulators, SizersSetVariables) {
    const std::string variables = Variable("Float", "Min", "0") + Variable("Float", "Max", "0");
    // The edit adds to the initial box: its upper end goes from 10 to 15 and the lower one stays
    // at -10. Both reach the position by way of their variables, Min as x and Max as y.
    const std::string sizer = "m_Name = \"Box\" m_flInitialMinX = -10 m_flInitialMaxX = 10 m_OutputVariableMinX = "
                              "\"Min\" m_OutputVariableMaxX = \"Max\" ";
    const std::string toBox =
        Modifier("Operation_SetPosition",
                 "m_vPosition = { m_Components = [{ m_SourceName = \"Min\" }, { m_SourceName = \"Max\" }, 0] }");
    const SmartPropLocatorConfig_t edit{.m_LocatorName = "Box", .m_vDeltaMax = {5, 0, 0}};
    const Edited sized(Modifier("Operation_CreateSizer", sizer) + toBox, edit, variables);
    EXPECT_EQ(Text(sized.transform.position), "-10 15 0");
    EXPECT_EQ(sized.evaluation.locators[0].flags, 0x90u);
    // Unlike those of a rotator, these limits also apply to the result: 15 is cut to 12, while -10
    // is already within them.
    const Edited limited(Modifier("Operation_CreateSizer", sizer + "m_flConstraintMinX = -12 m_flConstraintMaxX = 12") +
                             toBox,
                         edit,
                         variables);
    EXPECT_EQ(Text(limited.transform.position), "-10 12 0");
    // A sizer with neither sizes nor output variables offers no locator, even if there is an edit
    // for its name.
    EXPECT_TRUE(Edited(Modifier("Operation_CreateSizer", "m_Name = \"Box\""), edit).evaluation.locators.IsEmpty());
}
