#include "iface/globals.h"
#include "iface/schemasystem.h"
#include "shiftwell/ishiftwellsystem.h"
#include "standin/testworkspace.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

namespace {

template <class Function> Function* Export(const char* name) {
    static void* library = dlopen(LIBRARY, RTLD_NOW | RTLD_LOCAL);
    EXPECT_TRUE(library) << dlerror();
    return reinterpret_cast<Function*>(dlsym(library, name));
}

void* Create(const char* versionName, int* returnCode) {
    return Export<void*(const char*, int*)>("CreateInterface")(versionName, returnCode);
}

IShiftwellSystem& System() {
    return *static_cast<IShiftwellSystem*>(Create(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
}

TEST(Library, OffersItsInterfaceByExactName) {
    int code = -1;
    EXPECT_EQ(Create("ShiftwellSystem_001", &code), &System());
    EXPECT_EQ(code, 0);
    EXPECT_EQ(Create("shiftwellsystem_001", &code), nullptr);
    EXPECT_EQ(code, 1);
}

TEST(Library, AnswersBuildProperties) {
    struct Value {
        union {
            const char* text;
            int64_t integer;
        };
        int kind;
    };
    auto* get = Export<bool(int, Value*)>("BinaryProperties_GetValue");
    Value value{{.integer = 77}, 5};
    EXPECT_FALSE(get(8, &value));
    EXPECT_FALSE(get(-1, &value));
    EXPECT_EQ(value.integer, 77);
    EXPECT_TRUE(get(3, &value));
    EXPECT_STREQ(value.text, "shiftwell");
    EXPECT_EQ(value.kind, 0);
    EXPECT_TRUE(get(7, &value));
    EXPECT_EQ(value.integer, 2);
    EXPECT_EQ(value.kind, 1);
}

// The first connect of the process installs them, so this test runs before all others that connect.
TEST(Library, DescribesItsClassesAndResourcesToTheHost) {
    TestWorkspace workspace({});
    EXPECT_EQ(Export<int()>("GetResourceManifestCount")(), 6);
    EXPECT_FALSE(Export<bool(const char*, ISchemaSystem*)>("InstallSchemaBindings")("SchemaSystem_002", nullptr));
    System().Connect(&StandInHost::CreateInterface);
    ISchemaSystemTypeScope* scope = g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    EXPECT_TRUE(scope->FindClass("CEntityIdentity"));
    EXPECT_TRUE(scope->FindEnum("PulseValueType_t"));
    System().Disconnect();
}

TEST(ShiftwellSystem, StartsAndEndsTwice) {
    for (const char* mod : {"village", "castle"}) {
        TestWorkspace workspace{{std::string("content/") + mod + "/a.kmat", ""}};
        ASSERT_TRUE(System().Connect(&StandInHost::CreateInterface));
        EXPECT_EQ(System().Init(), 1);
        CUtlString name;
        System().GetModName(&name);
        EXPECT_EQ(name, mod);
        System().Shutdown();
        System().Disconnect();
    }
}

class Connected : public testing::Test {
protected:
    Connected() { System().Connect(&StandInHost::CreateInterface); }
    ~Connected() override { System().Disconnect(); }

    TestWorkspace m_Workspace{{"content/mymod/models/crate.kmdl", ""}, {"content/mymod/top.kmat", ""}};
};

TEST_F(Connected, ComposesDestinations) {
    const struct {
        CopyRenameRules_t rules;
        const char *source, *suffix, *name, *path;
    } cases[] = {
        {{}, "models/crate.kmdl", "", "models/crate.kmdl", "c:/content/mymod/models/crate.kmdl"},
        {{.bReplace = true, .sReplaceFrom = "CRATE", .sReplaceTo = "box"},
         "models\\crate.kmdl",
         "",
         "models/box.kmdl",
         "c:/content/mymod/models/box.kmdl"},
        {{.bReplace = true, .sReplaceTo = "x"},
         "models/crate.kmdl",
         "",
         "models/crate.kmdl",
         "c:/content/mymod/models/crate.kmdl"},
        {{.bDestinationFolder = true, .sDestinationFolder = "props/new/"},
         "models/crate.kmdl",
         "",
         "props/new/crate.kmdl",
         "c:/content/mymod/props/new/crate.kmdl"},
        {{.bGenerateNames = true, .sBaseName = "barrel"},
         "models/crate.kmdl",
         "_3",
         "models/barrel_3.kmdl",
         "c:/content/mymod/models/barrel_3.kmdl"},
        {{.bGenerateNames = true, .sBaseName = "wood"}, "top.kmat", "", "wood.kmat", "c:/content/mymod/wood.kmat"},
        {{.bDestinationFolder = true, .bOverrideContentFolder = true, .sContentFolder = "c:\\content\\other"},
         "models/crate.kmdl",
         "",
         "crate.kmdl",
         "c:/content/other/crate.kmdl"},
        {{}, "models/missing.kmdl", "", "models/missing.kmdl", ""},
        {{.bOverrideContentFolder = true, .sContentFolder = "other"}, "top.kmat", "", "top.kmat", ""},
    };
    for (const auto& c : cases) {
        CUtlString name, from, to;
        System().ComposeDestinationName(c.rules, c.source, c.suffix, &name, &from, &to);
        EXPECT_EQ(name, c.name);
        EXPECT_EQ(to, c.path) << c.name;
    }
}

TEST_F(Connected, RunsABatch) {
    CBufferString report;
    CopyRenameBatch_t batch;
    batch.bCompile = true;
    CopyRenameResult_t result{.report = &report};
    System().CopyFixupAndCompile(&batch, &result);
    EXPECT_TRUE(result.bSuccess);
    EXPECT_EQ(report, "Would compile resulting files. [PREVIEW]<br>\n");
}

} // namespace
