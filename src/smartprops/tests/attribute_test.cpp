/*
 * Checks that attributes read from KV3 text evaluate to the right value and are saved in the right
 * form, and that markup attributes merge by name. Load turns stored text into an attribute, the
 * test context supplies variables and expression results, and tables of cases compare the
 * evaluated and the saved value with expected KV3. Expressions are read as plain numbers here, so
 * the cases cover the attributes and not an expression language.
 */
#include "testprop.h"

#include "smartprops/markup.h"

#include <map>

namespace {

struct TestContext : IAttributeEvaluationContext {
    // The iterator is dereferenced without a check, so each variable a case names must be a key of
    // the map below. Keys differ by case: "Shape" and "shape" are two variables.
    const KeyValues3& FindVariableValue(const char* name) const override { return variables.find(name)->second; }
    float EvaluateFloatExpression(const char* text) override { return K_atofloat32(text); }
    std::map<std::string, KeyValues3> variables = {{"", KeyValues3()},
                                                   {"Speed", ParseKV3("2.5")},
                                                   {"Where", ParseKV3("[1, 2, 3]")},
                                                   {"Shape", ParseKV3("\"CIRCLE\"")},
                                                   {"shape", ParseKV3("\"circle\"")}};
};

template <class Attribute> Attribute Load(const std::string& stored) {
    Attribute attribute;
    attribute.LoadValueKV3(ParseKV3(stored));
    return attribute;
}

} // namespace

TEST(Attributes, ReadEveryFormAndSaveItAgain) {
    struct Case {
        std::string stored, value;
        std::string saved = {}; // where it differs
    };
    TestContext context;
    // The pointer argument carries nothing but the attribute type for template deduction, which is
    // why callers pass a cast nullptr.
    auto expect = [&]<class Attribute>(Attribute*, std::initializer_list<Case> cases) {
        for (const auto& [stored, value, saved] : cases) {
            const Attribute attribute = Load<Attribute>(stored);
            KeyValues3 result;
            attribute.EvaluateToKV3(context, result);
            EXPECT_TRUE(result.IsEqual(ParseKV3(value))) << stored << " is " << KV3Text(result);
            KeyValues3 again;
            attribute.SaveValueKV3(again);
            // An empty saved text means that the stored form must come back unchanged.
            EXPECT_TRUE(again.IsEqual(ParseKV3(saved.empty() ? stored : saved))) << KV3Text(again);
        }
    };
    // A number in quotes is saved as a plain number. Of several components a float uses the first,
    // and the two 9s are gone after saving.
    expect((CSmartPropAttributeFloat*)nullptr,
           {{"1.5", "1.5"},
            {"\"1.5\"", "1.5", "1.5"},
            {"{ m_SourceName = \"Speed\" }", "2.5"},
            {"{ m_Expression = \"3\" }", "3.0"},
            {"{ m_Components = [{ m_Expression = \"3\" }, 9, 9] }",
             "3.0",
             "{ m_Components = [{ m_Expression = \"3\" }] }"}});
    // -2.7 is cut towards zero, giving -2 and not -3. An array is no integer and reads as 0.
    expect((CSmartPropAttributeInt*)nullptr, {{"7", "7"}, {"{ m_Expression = \"-2.7\" }", "-2"}, {"[1]", "0", "0"}});
    // Nearness to zero decides, not the sign: 0.00005 is false, -0.5 is true.
    expect((CSmartPropAttributeBool*)nullptr,
           {{"true", "true"}, {"{ m_Expression = \"0.00005\" }", "false"}, {"{ m_Expression = \"-0.5\" }", "true"}});
    // A plain array of the wrong length is dropped as a whole, while a short component list keeps
    // its 4.0 and is filled up with zeros.
    expect((CSmartPropAttributeVector*)nullptr,
           {{"[1.0, 2.0, 3.0]", "[1.0, 2.0, 3.0]"},
            {"[1.0, 2.0]", "[0.0, 0.0, 0.0]", "[0.0, 0.0, 0.0]"},
            {"{ m_SourceName = \"Where\" }", "[1.0, 2.0, 3.0]"},
            {"{ m_Components = [4.0, { m_SourceName = \"Speed\" }, { m_Expression = \"6\" }] }", "[4.0, 2.5, 6.0]"},
            {"{ m_Components = [4.0] }", "[4.0, 0.0, 0.0]", "{ m_Components = [4.0, 0.0, 0.0] }"}});
    // Evaluation wraps a component to a byte, 300 - 256 = 44, but the component list is saved with
    // its 300.
    expect((CSmartPropAttributeColor*)nullptr,
           {{"[1, 2, 3, 4]", "[1, 2, 3, 4]"},
            {"{ m_Components = [300, 0, 0, 4] }", "[44, 0, 0, 4]"},
            {"\"red\"", "[0, 0, 0]", "[0, 0, 0]"}});
    expect((CSmartPropAttributeString*)nullptr, {{"\"a\"", "\"a\""}, {"{ m_Expression = \"a\" }", "\"\""}});
    // A number in place of a direction name falls back to FORWARD, and that is also what gets
    // saved.
    expect((CSmartPropAttributeDirection*)nullptr, {{"\"LEFT\"", "\"LEFT\""}, {"1", "\"FORWARD\"", "\"FORWARD\""}});
    // Type names are matched without regard to case and saved in capitals. An unknown one becomes
    // INVALID, yet its value is kept whole.
    expect((CSmartPropAttributeVariableValue*)nullptr,
           {{"{ m_TargetName = \"a\", m_DataType = \"vector2\", m_Value = [1.0, 2.0] }",
             "[1.0, 2.0]",
             "{ m_TargetName = \"a\", m_DataType = \"VECTOR2\", m_Value = [1.0, 2.0] }"},
            {"{ m_TargetName = \"a\", m_DataType = \"Vec2\", m_Value = { b = 1 } }",
             "{ b = 1 }",
             "{ m_TargetName = \"a\", m_DataType = \"INVALID\", m_Value = { b = 1 } }"}});
    KeyValues3 model;
    Load<CSmartPropAttributeModelName>("\"a.kmdl\"").SaveValueKV3(model);
    EXPECT_EQ(model.GetSpecificType(), KV3SpecificType::ResourceName);
}

TEST(Attributes, ReadModesByName) {
    TestContext context;
    // The name inside a variable must match in case: "circle" isn't recognised and gives SPHERE.
    // An expression selects the mode by its number.
    const std::pair<const char*, SmartPropRadiusPlacementMode_t> cases[] = {
        {"{ m_SourceName = \"Shape\" }", SmartPropRadiusPlacementMode_t::CIRCLE},
        {"{ m_SourceName = \"shape\" }", SmartPropRadiusPlacementMode_t::SPHERE},
        {"{ m_Expression = \"1.9\" }", SmartPropRadiusPlacementMode_t::CIRCLE},
        {"\"CIRCLE\"", SmartPropRadiusPlacementMode_t::CIRCLE},
    };
    for (auto [stored, mode] : cases)
        EXPECT_EQ(Load<CSmartPropAttributeRadiusPlacementMode>(stored).GetEnumValue(context), mode) << stored;
}

TEST(Attributes, TakeOverOnlyValuesOfTheirType) {
    CSmartPropAttributeFloat speed = 1.0f;
    // A value of another attribute type is ignored, so speed stays at 1 until a float is assigned.
    speed.AssignValue(CSmartPropAttributeInt(5));
    EXPECT_TRUE(speed.IsEqual(CSmartPropAttributeFloat(1)));
    speed.AssignValue(CSmartPropAttributeFloat(2));
    EXPECT_TRUE(speed.IsEqual(CSmartPropAttributeFloat(2)));
}

TEST(MarkupAttributes, MergeByName) {
    CMarkupAttributes marks, others;
    CUtlString error;
    EXPECT_TRUE(LoadObject(marks,
                           ParseKV3("{ m_Attributes = [{ m_Name = \"Moss\", m_DataType = \"Float\", m_Data = 0.5 }, "
                                    "{ m_Name = \"Kind\", m_DataType = \"Vec3\", m_Data = \"a\" }] }"),
                           &error))
        << error;
    EXPECT_EQ(marks.GetAttribute("moss").m_DataType, SmartPropDataType_t::FLOAT);
    EXPECT_EQ(marks.GetAttribute("Kind").m_DataType, SmartPropDataType_t::STRING) << "an unknown type";
    EXPECT_EQ(marks.GetAttribute("").m_DataType, SmartPropDataType_t::INVALID);

    // The different spelling is intended: MOSS has to meet the existing Moss instead of becoming a
    // second entry.
    others.SetAttribute("MOSS", SmartPropDataType_t::INTEGER, ParseKV3("3"));
    others.SetAttribute("New", SmartPropDataType_t::INTEGER, ParseKV3("4"));
    // With true, values already present win: moss keeps 0.5, and just the missing New is added.
    // With false, moss is overwritten with 3.
    marks.MergeAttributes(others, true);
    EXPECT_EQ(marks.GetAttribute("moss").m_Data.GetFloat(), 0.5f);
    EXPECT_EQ(marks.GetAttribute("new").m_Data.GetInt(), 4);
    marks.MergeAttributes(others, false);
    EXPECT_EQ(marks.GetAttribute("moss").m_Data.GetInt(), 3);
}
