/*
 * Checks what a map stores for a smart prop: the configs of its elements and the values of its
 * parameters. SaveAgain takes stored text through loading, an optional change and saving, which
 * also shows how older layouts are converted. The tests of parameter values call Sync with the
 * parameters a smart prop has now, then look up by id which value each one ended up with. Values
 * without a parameter are set aside by Sync and can return in a later one.
 */
#include "testprop.h"

static std::string SaveAgain(const std::string& stored,
                             const std::function<void(CSmartPropInstanceData&)>& change = nullptr) {
    // Has to outlive the loading, as the context is only given a pointer to it.
    const KeyValues3 table = ParseKV3(stored);
    CSmartPropInstanceData data;
    CKV3TransferLoadContext load;
    load.PushObject(&table);
    data.Load(load);
    EXPECT_EQ(load.m_ErrorText, "");
    // An empty function, made from the nullptr default, means that the data is saved just as it
    // was loaded.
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
    // Seeds and choices that aren't stored are saved as -2147483648. The older key value stands in
    // for choiceValue only where that is missing, so the first of two elements keeps 4 and the
    // second gets 3. A transform of seven numbers has no scale, and a 1 is put in after the
    // position. The older table parameterValues turns into a list whose ids are -1, for unknown.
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
        // Cases that end in a list leave out the last brace. It is added here, and on the wanted
        // side the empty parameters go before it, as they are saved even when there are none.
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
    // Removing a, here spelled A, moves the last config into its place, so the order of locators
    // isn't kept: a, b, c becomes c, b.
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
    // The name is tried first and is enough by itself, even for a text in a float parameter. The
    // id alone, after a renaming, also needs a value that fits the type, so "text" gives way to
    // the default 1.5. Values are kept as stored: 3 doesn't become 3.0.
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
        // Sync also writes the parameter's present name and id into the value, so that the next
        // one finds both up to date.
        EXPECT_EQ(values.m_Values[0].m_ParameterName, "Height");
        ASSERT_TRUE(values.Find(7));
        EXPECT_TRUE(values.Find(7)->IsEqual(ParseKV3(c.after))) << KV3Text(*values.Find(7));
        // Set and Remove return whether anything changed, so setting an equal value gives false.
        EXPECT_FALSE(values.Set(7, ParseKV3(c.after)));
        EXPECT_TRUE(values.Set(7, ParseKV3("9.0")));
        EXPECT_TRUE(values.Remove(7));
        EXPECT_FALSE(values.Remove(7));
    }
}

TEST(ParameterValues, BelongToOneParameterEach) {
    struct Named {
        int id;
        const char *name, *displayName;
        const char* value; // stored before, if any
    };
    struct Case {
        const char* what;
        std::vector<Named> parameters;
        std::vector<const char*> after;
    };
    // A value stays with the parameter that has its id and name, whatever another one is shown as.
    // In the second case Post has no value and is shown as Width; it must get the default 1.5 and
    // leave 333.0 to the real Width, even though Post comes first.
    const Case cases[] = {
        {"one is shown as the other is called",
         {{1, "Width", "", "200.0"}, {2, "Post", "Width", "7.0"}},
         {"200.0", "7.0"}},
        {"the other one is new", {{2, "Post", "Width", nullptr}, {1, "Width", "", "333.0"}}, {"1.5", "333.0"}},
        {"shown as each other", {{1, "color", "Tint", "2.0"}, {2, "tint", "Color", "3.0"}}, {"2.0", "3.0"}},
        {"one without a name",
         {{1, "", "", "\"a\""}, {2, "Width", "", "200.0"}, {3, "Height", "", nullptr}},
         {"\"a\"", "200.0", "1.5"}},
        {"two of one name", {{1, "Style", "", "\"a\""}, {2, "style", "", "4.0"}}, {"\"a\"", "4.0"}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        CSmartPropParameterValues values;
        std::vector<SmartPropParameterDesc_t> parameters;
        for (const Named& named : c.parameters) {
            SmartPropParameterDesc_t& parameter = parameters.emplace_back();
            parameter.parameterID = named.id;
            parameter.name = named.name;
            parameter.displayName = named.displayName;
            parameter.defaultValue = ParseKV3("1.5");
            // A parameter without a stored value adds none, so Sync has to fill it in with the
            // default.
            if (named.value) values.m_Values.push_back({named.id, named.name, ParseKV3(named.value)});
        }
        values.Sync(parameters);
        ASSERT_EQ(size_t(values.m_Values.Count()), c.after.size());
        for (size_t i = 0; i < c.after.size(); ++i)
            EXPECT_TRUE(values.Find(parameters[i].parameterID)->IsEqual(ParseKV3(c.after[i]))) << parameters[i].name;
    }
}

TEST(ParameterValues, OfAnotherSmartPropAreKnownByTheirNames) {
    struct Case {
        const char* what;
        SmartPropParameterValue_t first, second; // as a map has stored them
        const char *width, *height;
    };
    // Names go before ids, and ids serve for what is left. Top has the id 2 of Height, which no
    // name claims, so Height gets 2.0. In the last case Width takes the value stored under id 2 by
    // its name; Text has the id of Width, which is taken by then, and Height falls back to 9.0.
    const Case cases[] = {
        {"without names", {1, "", ParseKV3("1.0")}, {2, "", ParseKV3("2.0")}, "1.0", "2.0"},
        {"without ids", {-1, "height", ParseKV3("1.0")}, {-1, "Width", ParseKV3("2.0")}, "2.0", "1.0"},
        {"without either", {-1, "", ParseKV3("1.0")}, {-1, "", ParseKV3("2.0")}, "9.0", "9.0"},
        {"one got a new name", {1, "Width", ParseKV3("1.0")}, {2, "Top", ParseKV3("2.0")}, "1.0", "2.0"},
        {"another smart prop's", {1, "Text", ParseKV3("1.0")}, {2, "Width", ParseKV3("2.0")}, "2.0", "9.0"},
    };
    SmartPropParameterDesc_t parameters[2];
    for (int i = 0; i < 2; ++i) {
        parameters[i].parameterID = i + 1;
        parameters[i].name = i == 0 ? "Width" : "Height";
        parameters[i].dataType = SmartPropDataType_t::FLOAT;
        parameters[i].defaultValue = ParseKV3("9.0");
    }
    for (const Case& c : cases) {
        CSmartPropParameterValues values;
        values.m_Values = {c.first, c.second};
        values.Sync(parameters);
        EXPECT_TRUE(values.Find(1)->IsEqual(ParseKV3(c.width))) << c.what;
        EXPECT_TRUE(values.Find(2)->IsEqual(ParseKV3(c.height))) << c.what;
    }
}

// Also when the map is saved and opened in the meantime.
TEST(ParameterValues, WaitForAParameterOfTheirNameAndType) {
    using enum SmartPropDataType_t;
    struct Case {
        const char *what, *value;
        SmartPropDataType_t type;
        const char* after;
    };
    // The waiting value must fit the type of the parameter that turns up. An integer will do for a
    // float and stays an integer. Otherwise the default counts, which is null here because none is
    // set.
    const Case cases[] = {
        {"as it was", "256.0", FLOAT, "256.0"},
        {"from an older file", "256", FLOAT, "256"},
        {"a switch by now", "256.0", BOOL, "null"},
        {"a text by now", "256.0", STRING, "null"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        SmartPropParameterDesc_t width, length;
        width.parameterID = 1, width.name = "Width", width.dataType = FLOAT;
        // The new parameter has id 3 while the value was stored with id 2, so only the name can
        // bring them together, and it differs in case.
        length.parameterID = 3, length.name = "Length", length.dataType = c.type;
        const std::string whole =
            std::string("{ parameters = { values = [{ parameterID = 1, parameterName = \"Width\", "
                        "value = 7.0 }, { parameterID = 2, parameterName = \"length\", value = ") +
            c.value + " }] } }";
        const std::string part =
            SaveAgain(whole, [&](CSmartPropInstanceData& data) { data.m_ParameterValues.Sync(std::span(&width, 1)); });
        // A value that is set aside must survive loading and saving without a Sync, or it would be
        // lost when the map is opened again.
        EXPECT_EQ(SaveAgain(part), part);
        SaveAgain(part, [&](CSmartPropInstanceData& data) {
            const SmartPropParameterDesc_t parameters[] = {width, length};
            // Until a Sync assigns it, the waiting value can't be found, not even by its old id.
            EXPECT_EQ(data.m_ParameterValues.Find(2), nullptr);
            data.m_ParameterValues.Sync(parameters);
            EXPECT_TRUE(data.m_ParameterValues.Find(3)->IsEqual(ParseKV3(c.after)));
        });
    }
}

TEST(ParameterValues, OfOlderFilesOnlyNeedTheirNameAlsoWhenSavedWithoutTheirSmartProp) {
    SmartPropParameterDesc_t lit;
    lit.parameterID = 5, lit.name = "Lit", lit.dataType = SmartPropDataType_t::BOOL;
    // The inner call turns the older table into the list with id -1; the outer one loads that and
    // has just the name to go by. The integer 1 is kept as it is for the switch.
    SaveAgain(SaveAgain("{ parameterValues = { Lit = 1 } }"), [&](CSmartPropInstanceData& data) {
        data.m_ParameterValues.Sync(std::span(&lit, 1));
        EXPECT_TRUE(data.m_ParameterValues.Find(5)->IsEqual(ParseKV3("1")));
    });
}

TEST(ParameterValues, WaitForTheSmartPropThatTheyWereChosenFor) {
    SmartPropParameterDesc_t parameters[2];
    for (int i = 0; i < 2; ++i) {
        parameters[i].parameterID = i + 1;
        parameters[i].name = i == 0 ? "Width" : "Length";
        parameters[i].dataType = SmartPropDataType_t::FLOAT;
        parameters[i].defaultValue = ParseKV3("1.5");
    }
    CResourceName post, now;
    ASSERT_TRUE(post.Set("post.ksmart") && now.Set("new/post.ksmart"));
    // Length is set to 7.0 and then set aside. If the smart prop under the new name still has
    // Width, it counts as the same one, moved, and Length gets 7.0 back. If it has Height instead,
    // with the same id, it is another one; the waiting value is dropped and Length begins with
    // 1.5.
    for (const bool isMoved : {true, false}) { // else another one takes its place
        CSmartPropParameterValues values;
        values.Sync(parameters, post);
        EXPECT_TRUE(values.Set(2, ParseKV3("7.0")));
        values.Sync(std::span(parameters, 1), post);
        SmartPropParameterDesc_t other = parameters[0];
        if (!isMoved) other.name = "Height";
        values.Sync(std::span(&other, 1), now);
        values.Sync(parameters, now);
        EXPECT_TRUE(values.Find(2)->IsEqual(ParseKV3(isMoved ? "7.0" : "1.5"))) << isMoved;
    }
}

TEST(ParameterValues, AreOnlyReadAsWhatTheyCanBe) {
    using enum SmartPropDataType_t;
    // A text can be a number or a switch only if it holds a number, while a number can't be read
    // as a text. Three numbers make a vector, angles or a colour; four make a larger vector or a
    // colour with alpha. A stored null can't be read as any of the types.
    const std::tuple<const char*, std::vector<SmartPropDataType_t>> cases[] = {
        {"7", {BOOL, INTEGER, FLOAT}},
        {"\"7\"", {STRING, BOOL, INTEGER, FLOAT}},
        {"\"brick\"", {STRING}},
        {"\"a red brick\"", {STRING}},
        {"[1, 2, 3]", {VECTOR3, COLOR, ANGLES}},
        {"[1, 2, 3, 4]", {VECTOR4, COLOR}},
        {"null", {}},
    };
    for (const auto& [value, types] : cases) {
        CSmartPropParameterValues values;
        values.m_Values.push_back({1, "P", ParseKV3(value)});
        // Goes through the types by number, so it covers what the enum declares from STRING to
        // ANGLES, including types that no case lists.
        for (int type = int(STRING); type <= int(ANGLES); ++type)
            EXPECT_EQ(values.Find(1, SmartPropDataType_t(type)) != nullptr,
                      std::ranges::count(types, SmartPropDataType_t(type)) != 0)
                << value << " " << type;
    }
}
