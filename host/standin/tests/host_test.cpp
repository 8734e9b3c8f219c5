/*
 * Checks how a host opens a workspace and what it offers while it is open: mods from gameinfo.gi,
 * interfaces by name, processes and console variables. A TestWorkspace opens the host and its
 * destructor closes it, which also clears the global interface pointers such as g_pFullFileSystem.
 * One host can be open at a time, so tests that need a second state reopen the workspace.
 */
#include "standin/host.h"

#include "iface/application.h"
#include "iface/cvar.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/processutils.h"
#include "standin/testworkspace.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

TEST(Host, ListsTheModsOfGameInfo) {
    // The order in "mods" is the search order, and the first mod names the game. The unlisted
    // folder has content but must not become a mod.
    TestWorkspace workspace({
        {"gameinfo.gi",
         "\"GameInfo\" { \"mods\" { \"village\" \"\" \"base\" \"readonly\" } \"Tolmer\" { \"fgd\" \"a.fgd\" } }"},
        {"content/unlisted/a.kmat", ""},
    });
    CBufferString folders;
    g_pFullFileSystem->GetSearchPath("GAME", false, &folders);
    EXPECT_EQ(folders, "c:/game/village/;c:/game/base/");
    EXPECT_TRUE(g_pFullFileSystem->IsFileInReadOnlySearchPath("c:/content/base/a.kmat"));
    EXPECT_STREQ(g_pApplication->GetGameName(), "village");
    EXPECT_STREQ(g_pApplication->GetGameConfig()->GetString("Tolmer/fgd"), "a.fgd");
}

TEST(Host, SaysWhyAWorkspaceCannotBeOpened) {
    CUtlString error;
    EXPECT_FALSE(StandInHost::Open("/no/such/folder", {}, &error));
    EXPECT_EQ(error, "Can't open the workspace /no/such/folder: No such file or directory");

    TestWorkspace workspace({{"gameinfo.gi", "\"GameInfo\" { \"mods\" { \"a\" \"\" } }"}});
    EXPECT_FALSE(StandInHost::Open(workspace.NativePath(""), {}, &error));
    EXPECT_NE(error.find(" is open"), error.npos) << error;
    // The three texts have no mods, a brace that isn't closed, and a mod name that leads out of
    // the content folder.
    for (const char* text : {"\"GameInfo\" { }", "\"GameInfo\" {", "\"GameInfo\" { \"mods\" { \"../a\" \"\" } }"}) {
        workspace.Write("gameinfo.gi", text);
        EXPECT_THROW(workspace.Reopen(), std::runtime_error) << text;
    }
}

TEST(Host, AnswersInterfacesByVersionWhileItIsOpen) {
    int code = -1;
    {
        TestWorkspace workspace({});
        EXPECT_EQ(StandInHost::CreateInterface("KFileSystem017", &code), g_pFullFileSystem);
        EXPECT_EQ(code, 0);
        // Interface names are compared with their case, unlike file names.
        EXPECT_EQ(StandInHost::CreateInterface("kfilesystem017", &code), nullptr);
        EXPECT_EQ(code, 1);
    }
    EXPECT_EQ(g_pFullFileSystem, nullptr);
    EXPECT_EQ(StandInHost::CreateInterface("KFileSystem017", nullptr), nullptr);
}

TEST(Host, RunsProgramsWithoutAShell) {
    TestWorkspace workspace({});
    CUtlString output;
    // A shell would replace $HOME, end the command at the semicolon and join the two spaces. Here
    // it all arrives as one argument.
    EXPECT_EQ(g_pProcessUtils->Run({"echo", "$HOME; a  b"}, &output), 0);
    EXPECT_EQ(output, "$HOME; a  b\n");
    EXPECT_EQ(g_pProcessUtils->Run({"no-such-program"}, &output), -1);
}

TEST(Host, KeepsConsoleVariables) {
    TestWorkspace workspace({});
    // A record without a value is a reference to a variable, and one with a value defines it. The
    // default is copied as raw bytes, so for a string the caller passes the address of its
    // pointer.
    auto add = [](const char* name, EConVarType type, const void* value, size_t size) {
        ConVarRegistration_t record{name, nullptr, 0, {}, nullptr, nullptr};
        record.value.type = type;
        record.value.hasDefault = value != nullptr;
        if (value) memcpy(record.value.defaultValue, value, size);
        uint32_t handle;
        ConVarData* data = nullptr;
        g_pCVar->AddConVar(record, 0, &handle, &data);
        EXPECT_EQ(data, g_pCVar->GetConVarData(handle, type));
        return handle;
    };
    const int number = 7;
    const char* text = "hello";
    // The later definition must get the same handle, whatever the case of its name, and fill in
    // the value that this reference sees.
    const uint32_t reference = add("r_count", EConVarType_Int32, nullptr, 0); // before the definition
    EXPECT_EQ(add("r_Count", EConVarType_Int32, &number, sizeof number), reference);
    EXPECT_EQ(memcmp(g_pCVar->GetConVarData(reference, EConVarType_Int32)->values, &number, sizeof number), 0);
    EXPECT_EQ(add("r_count", EConVarType_Int32, &number, sizeof number), INVALID_CONVAR_HANDLE) << "defined twice";
    const uint32_t name = add("r_name", EConVarType_String, &text, sizeof text);
    EXPECT_EQ(*reinterpret_cast<CUtlString*>(g_pCVar->GetConVarData(name, EConVarType_String)->values), "hello");

    // The reference and the definition each count as a user, but the refused second definition
    // doesn't, so the second removal is the last.
    g_pCVar->RemoveConVar(reference);
    EXPECT_TRUE(g_pCVar->GetConVarData(reference, EConVarType_Int32)) << "one of two still uses it";
    g_pCVar->RemoveConVar(reference);
    EXPECT_FALSE(g_pCVar->GetConVarData(reference, EConVarType_Int32));
}

} // namespace
