/*
 * Runs the installation against a schema system that writes each step into a text, so that one
 * comparison checks the order of passes and libraries. A counter makes it refuse classes, which
 * tests the repetition and the fatal end. The last test uses the entry point that works once in a
 * process.
 */
#include "morv0_perproject/schemainstall.h"

#include "iface/globals.h"
#include "schemalib/classinfo.h"
#include "schemalib/decl.h"

#include <gtest/gtest.h>
#include <string>

#define GATE_STATES(ROW) ROW(Open, 0) ROW(Closed, 1)
ENUM(GateState_t, int32_t, GATE_STATES)
ENUM_ROWS(GateState_t, GATE_STATES)

struct CGate {
    FIELDS(CGate)
    FIELD(GateState_t, m_State)
    END_FIELDS
};
CLASS(CGate, void)

namespace {

// Writes down what it is asked, and refuses classes a number of times.
struct SchemaSystem final : ISchemaSystem, ISchemaSystemTypeScope {
    bool IsReady() override { return true; }
    // The same object serves as system and scope, so the work on types lands in the same log.
    ISchemaSystemTypeScope* GetTypeScope(const char*) override { return log += "types ", this; }
    void InstallAtomicTypes(const char*, const char* library, std::span<const SchemaAtomicType_t> types) override {
        // Reading the first element is allowed because a library without atomic types never makes
        // this call.
        log += std::string(library) + ":" + types[0].name + " ";
    }
    void InstallEnums(const char*, const char* library, std::span<CSchemaEnumInfo* const> enums) override {
        // An empty list does arrive here, since enumerations are installed for each library even
        // when it has none.
        log += std::string(library) + ":" + (enums.empty() ? "none " : enums[0]->m_pName + std::string(" "));
    }
    bool InstallClasses(const char*, const char* library, std::span<CSchemaClassInfo* const> classes,
                        CBufferString* error) override {
        // The reason depends on the counter, so that one test can see both a failure with a text
        // and one without.
        if (error && refusals > 5000) error->Append("no base class");
        // An exclamation mark shows that the caller passed an error buffer, which happens in the
        // last attempt only.
        log += std::string(library) + ":" + (classes.empty() ? "none" : classes[0]->m_pName) + (error ? "! " : " ");
        // Each call uses up one refusal, whichever library makes it. From 0 on, the classes are
        // accepted.
        return refusals-- <= 0;
    }
    void FinishClasses(std::span<CSchemaClassInfo* const>) override { log += "finish "; }
    void OnModuleInstalled(const char* module) override { log += module; }

    // All type requests give the address of one object, because the tests compare only the log.
    CSchemaType* GetBuiltinType(int) override { return &type; }
    CSchemaType* GetPointerType(const CSchemaType*) override { return &type; }
    CSchemaType* GetFixedArrayType(const CSchemaType*, int, int, int) override { return &type; }
    CSchemaType* DeclareAtomicType(const char*, int, int, const CSchemaType*) override { return &type; }
    CSchemaType* DeclareCollectionType(const char*, int, int, int, const CSchemaType*, SchemaCollectionFn) override {
        return &type;
    }
    CSchemaType* DeclareClass(const char*) override { return &type; }
    CSchemaType* DeclareEnum(const char*) override { return &type; }
    CSchemaClassInfo* FindClass(const char*) override { return nullptr; }
    CSchemaEnumInfo* FindEnum(const char*) override { return nullptr; }

    std::string log;
    int refusals = 0;
    CSchemaType type{};
};

// CWall has no class info and must be skipped, which makes CGate the first class that arrives.
constexpr ClassListRow kClasses[] = {{"CWall", nullptr}, {"CGate", &classInfo_CGate}};
constexpr EnumListRow kEnums[] = {{"GateState_t", &enumInfo_GateState_t}};
constexpr SchemaAtomicType_t kAtomicTypes[] = {{"CStone"}};
// The empty list shows that a library without content still takes part in each pass.
constexpr ClassList kCastle{kClasses, kEnums, kAtomicTypes}, kEmpty{};
constexpr SchemaLibrary kLibraries[] = {{"castle", &kCastle}, {"moat", &kEmpty}};

TEST(SchemaInstallation, InstallsWhatIsLinkedInInFourPasses) {
    SchemaSystem system;
    // Each pass goes through both libraries before the next starts, hence the pairs of types and
    // finish. The castle alone has atomic types, and the module is reported once at the end.
    RegisterAllSchemaData(system, kLibraries);
    EXPECT_EQ(
        system.log,
        "types types castle:CStone castle:GateState_t moat:none castle:CGate moat:none finish finish shiftwell.dll");
}

TEST(SchemaInstallation, RepeatsAPassUntilAllLibrariesAreComplete) {
    SchemaSystem system;
    // The first attempt uses two refusals, one for each library. In the second the castle gets the
    // last one and the moat is accepted, but the attempt still counts as incomplete. The third
    // succeeds, which makes three pairs in the log.
    system.refusals = 3;
    RegisterAllSchemaData(system, kLibraries);
    EXPECT_EQ(system.log,
              "types types castle:CStone castle:GateState_t moat:none castle:CGate moat:none castle:CGate moat:none "
              "castle:CGate "
              "moat:none finish finish shiftwell.dll");
}

TEST(SchemaInstallation, EndsTheProgramWhenAPassStaysIncomplete) {
    // 999 attempts with two libraries make 1998 calls, fewer than either number, so the pass never
    // completes. When the last attempt begins, 1996 refusals are used: 4000 has fallen to 2004,
    // below the limit for a reason, and 9000 to 7004, still above it.
    for (const auto& [refusals, reason] :
         {std::pair(4000, "<no failure reason set>"), std::pair(9000, "no base class")}) {
        SchemaSystem system;
        system.refusals = refusals;
        // The installation runs in a child process, so its end doesn't stop the tests.
        EXPECT_EXIT(RegisterAllSchemaData(system, kLibraries),
                    testing::ExitedWithCode(1),
                    std::string("unable to register all schema data: ") + reason);
    }
}

TEST(SchemaInstallation, HappensOnce) {
    SchemaSystem first, second;
    // Another version of the name is refused before anything is touched, so the global stays null.
    EXPECT_FALSE(InstallSchemaLibraries("SchemaSystem_002", &first, kLibraries));
    EXPECT_EQ(g_pSchemaSystem, nullptr);
    EXPECT_TRUE(InstallSchemaLibraries("SchemaSystem_001", &first, kLibraries));
    // Reports success without calling the second system, whose log stays empty, and the global
    // keeps the first one.
    EXPECT_TRUE(InstallSchemaLibraries("SchemaSystem_001", &second, kLibraries));
    EXPECT_EQ(second.log, "");
    EXPECT_EQ(g_pSchemaSystem, &first);
    // The system is a local object, so the global must not keep its address. The installed flag
    // stays set for the rest of the process.
    g_pSchemaSystem = nullptr;
}

} // namespace
