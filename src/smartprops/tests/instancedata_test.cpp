#include "testprop.h"

static std::string SaveAgain(const std::string& stored, void (*change)(CSmartPropInstanceData&) = nullptr) {
    const KeyValues3 table = ParseKV3(stored);
    CSmartPropInstanceData data;
    CKV3TransferLoadContext load;
    load.PushObject(&table);
    data.Load(load);
    EXPECT_EQ(load.m_ErrorText, "");
    if (change) change(data);
    KeyValues3 saved;
    CKV3TransferSaveContext save;
    save.PushObject(&saved);
    data.Save(save);
    return KV3Text(saved);
}

TEST(InstanceData, KeepsWhatMapsHold) {
    struct Case {
        const char *stored, *saved;
    };
    const char* noParameters = ", parameters = { values = [] }";
    const Case cases[] = {
        {"{}", "{ parameters = { values = [] } }"},
        {"{ configuration = [{ elementPath = [1, 2, 3, 4, 5, 6, 7, 8] }]",
         "{ configuration = [{ elementPath = [1, 2, 3, 4, 5, 6, 7, 8], randomSeed = -2147483648, choiceValue = "
         "-2147483648, "
         "m_LocatorConfig = [] }]"},
        {"{ configuration = [{ elementPath = [1], randomSeed = 5, value = 3, choiceValue = 4 }, { elementPath = [2], "
         "value = 3 }]",
         "{ configuration = [{ elementPath = [1], randomSeed = 5, choiceValue = 4, m_LocatorConfig = [] }, "
         "{ elementPath = [2], randomSeed = -2147483648, choiceValue = 3, m_LocatorConfig = [] }]"},
        {"{ configuration = [{ elementPath = [1], randomSeed = 5, choiceValue = 4, m_LocatorConfig = ["
         "{ m_LocatorName = \"a\" }, { m_LocatorName = \"b\", m_DeltaTransform = [1.0, 2.0, 3.0, 0.0, 0.0, 0.0, 1.0], "
         "m_flDeltaValue = 2.0 }] }]",
         "{ configuration = [{ elementPath = [1], randomSeed = 5, choiceValue = 4, m_LocatorConfig = ["
         "{ m_LocatorName = \"a\" }, { m_LocatorName = \"b\", m_DeltaTransform = [1.0, 2.0, 3.0, 1.0, 0.0, 0.0, 0.0, "
         "1.0], m_flDeltaValue = 2.0 }] }]"},
        {"{ parameterValues = { Height = 3, Kind = \"a\" } }",
         "{ parameters = { values = [{ parameterID = -1, parameterName = \"Height\", value = 3 }, "
         "{ parameterID = -1, parameterName = \"Kind\", value = \"a\" }] } }"},
    };
    for (const auto& [stored, saved] : cases) {
        const std::string text(stored), wanted(saved);
        const std::string result = SaveAgain(text.ends_with('}') ? text : text + '}');
        EXPECT_TRUE(ParseKV3(result).IsEqual(ParseKV3(wanted.ends_with('}') ? wanted : wanted + noParameters + '}')))
            << result;
    }
}

TEST(InstanceData, ResetsWhatIsAskedFor) {
    CSmartPropElementConfigs configs;
    SmartPropElementConfig_t& config = configs.FindOrAdd({1, 2});
    config.m_nRandomSeed = config.m_nChoiceValue = 5;
    for (const char* name : {"a", "b", "c"}) config.FindOrAddLocatorConfig(name);
    config.RemoveLocatorConfig("A");
    EXPECT_EQ(config.m_LocatorConfig[0].m_LocatorName, "c");
    configs.Reset(CSmartPropElementConfigs::RESET_SEEDS | CSmartPropElementConfigs::RESET_CHOICES);
    EXPECT_EQ(config.m_nRandomSeed, SmartPropElementConfig_t::UNSET);
    EXPECT_EQ(config.m_nChoiceValue, SmartPropElementConfig_t::UNSET);
    EXPECT_EQ(config.m_LocatorConfig.Count(), 2);
    configs.Reset(CSmartPropElementConfigs::RESET_LOCATORS);
    EXPECT_TRUE(configs.Find({1, 2})->m_LocatorConfig.IsEmpty());
}

TEST(ParameterValues, FollowTheirParameters) {
    auto parameter = [](int id, const char* name) {
        SmartPropParameterDesc_t parameter;
        parameter.parameterID = id;
        parameter.name = name;
        parameter.dataType = SmartPropDataType_t::FLOAT;
        parameter.defaultValue = ParseKV3("1.5");
        return parameter;
    };
    struct Case {
        const char* what;
        SmartPropParameterValue_t before;
        const char* after; // value of the parameter 7
    };
    const Case cases[] = {
        {"known by name only", {-1, "height", ParseKV3("3")}, "3"},
        {"got a new id", {4, "Height", ParseKV3("\"text\"")}, "\"text\""},
        {"got a new name", {7, "Size", ParseKV3("2.0")}, "2.0"},
        {"got a new name and another type", {7, "Size", ParseKV3("\"text\"")}, "1.5"},
        {"is new", {3, "Gone", ParseKV3("2.0")}, "1.5"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        CSmartPropParameterValues values;
        values.m_Values.push_back(c.before);
        const SmartPropParameterDesc_t parameters[] = {parameter(7, "Height")};
        values.Sync(parameters);
        ASSERT_EQ(values.m_Values.Count(), 1);
        EXPECT_EQ(values.m_Values[0].m_ParameterName, "Height");
        ASSERT_TRUE(values.Find(7));
        EXPECT_TRUE(values.Find(7)->IsEqual(ParseKV3(c.after))) << KV3Text(*values.Find(7));
        EXPECT_FALSE(values.Set(7, ParseKV3(c.after)));
        EXPECT_TRUE(values.Set(7, ParseKV3("9.0")));
        EXPECT_TRUE(values.Remove(7));
        EXPECT_FALSE(values.Remove(7));
    }
}
