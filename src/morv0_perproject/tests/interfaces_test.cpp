/*
 * Takes the interface globals through connect, reconnect and disconnect with tiny factories that
 * know one name each, then checks the order and repetition of the post-connect callbacks. Depth,
 * levels and the list of callbacks belong to the whole process, so each test has to leave no
 * connect open and no callback waiting.
 */
#include "morv0_perproject/interfaces.h"

#include "iface/globals.h"

#include <cxxabi.h>
#include <gtest/gtest.h>

namespace {

int s_Files, s_Depot, s_OtherDepot; // stand for interfaces: only their addresses matter
std::vector<std::string> s_Asked;

// Notes each name it is asked for, which lets the test check the number and order of the
// questions.
void* FileHost(const char* name, int*) {
    s_Asked.push_back(name);
    return std::string_view(name) == "KFileSystem017" ? &s_Files : nullptr;
}
void* DepotHost(const char* name, int*) { return std::string_view(name) == "KP4003" ? &s_Depot : nullptr; }
void* OtherDepotHost(const char* name, int*) { return std::string_view(name) == "KP4003" ? &s_OtherDepot : nullptr; }

void* Files() { return g_pFullFileSystem; }
void* Depot() { return g_pP4; }

TEST(InterfaceSingletons, LiveFromConnectToDisconnect) {
    DisconnectInterfaceSingletons(); // one too many changes nothing

    // The last two factories know the same name, so their order decides which answer is taken.
    const CreateInterfaceFn both[] = {FileHost, DepotHost, OtherDepotHost};
    ConnectInterfaceSingletons(both);
    // One question for each row of the table: the globals are still null at the first connect, and
    // this factory comes first in the list.
    EXPECT_EQ(s_Asked.size(), 109u);
    EXPECT_EQ(s_Asked.front(), "KApplication001");
    EXPECT_EQ(s_Asked.back(), "NavSystem001");
    EXPECT_EQ(Files(), &s_Files);
    EXPECT_EQ(Depot(), &s_Depot) << "the first factory that knows it";

    // Only the named row is asked for. The files pointer stays, although this factory wouldn't
    // know it.
    ReconnectInterfaceSingletons(OtherDepotHost, "KP4003");
    EXPECT_EQ(Depot(), &s_OtherDepot);
    EXPECT_EQ(Files(), &s_Files);

    // A nested connect and its disconnect leave what the outer one filled.
    const CreateInterfaceFn files[] = {FileHost};
    // This connect asks for all rows again at level 1. The files pointer was recorded at level 0
    // and so survives the first disconnect; the second brings the depth to 0 and clears it.
    ConnectInterfaceSingletons(files);
    DisconnectInterfaceSingletons();
    EXPECT_EQ(Files(), &s_Files);
    DisconnectInterfaceSingletons();
    EXPECT_EQ(Files(), nullptr);

    // What came by a reconnect goes too.
    ConnectInterfaceSingletons(files);
    // The depth is 1 here, so the new pointer gets level 0 and goes with the one disconnect below.
    ReconnectInterfaceSingletons(DepotHost, "KP4003");
    EXPECT_EQ(Files(), &s_Files);
    EXPECT_EQ(Depot(), &s_Depot);
    DisconnectInterfaceSingletons();
    EXPECT_EQ(Files(), nullptr);
    EXPECT_EQ(Depot(), nullptr);
}

struct Callback : CPostConnectCallback {
    Callback(int priority, char name, int answer) : CPostConnectCallback(priority), m_cName(name), m_nAnswer(answer) {}
    // The comma adds the letter first and then returns the answer, where 1 asks for another call
    // in the next run.
    int OnPostConnect() override { return s_Order += m_cName, m_nAnswer; }

    static inline std::string s_Order;
    char m_cName;
    int m_nAnswer;
};

TEST(PostConnectCallbacks, RunByPriorityUntilTheyAreDone) {
    // They are static because the list keeps their addresses. The two with priority 5 must run in
    // the order of their registration, b before c, while the others are registered against their
    // priorities.
    static Callback last(9, 'd', 0), first(1, 'a', 0), waiting(5, 'b', 1), second(5, 'c', 0);
    RunPostConnectCallbacks();
    EXPECT_EQ(Callback::s_Order, "abcd");
    RunPostConnectCallbacks();
    // The second run called only b, which asked to be kept. With the answer 0 it runs once more
    // and is dropped, so the fourth run adds nothing.
    waiting.m_nAnswer = 0;
    RunPostConnectCallbacks();
    RunPostConnectCallbacks();
    EXPECT_EQ(Callback::s_Order, "abcdbb");
}

// The C++ runtime calls this function when a pure virtual function is called. It has to end the
// program with exit code 1.
TEST(FatalEvents, ACallOfAPureFunctionEndsTheProgram) {
    EXPECT_EXIT(abi::__cxa_pure_virtual(), testing::ExitedWithCode(1), "");
}

} // namespace
