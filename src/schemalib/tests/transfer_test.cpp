/*
 * Tests the load and save contexts alone, without any declared class. Errors are reported straight
 * to a context, and the collected text is compared as a whole, so the order of pushes, pops and
 * reports within a test matters. Further tests cover the success flag, the service slots and the
 * values that objects are saved into.
 */
#include "schemalib/transfer.h"

#include <gtest/gtest.h>

static ErrorRecord_t Record(const char* message, int severity = SEVERITY_ERROR, const char* file = "", int line = 0,
                            int column = 0) {
    return {CBufferString(message), severity, file, line, column};
}

TEST(TransferContext, ErrorsNameTheirPlace) {
    CKV3TransferLoadContext context;
    // With no file, name or path there is no place, and so no colon in front either.
    context.ReportError(Record("nowhere"));
    context.PushMemberName("m_Manifests");
    context.PushArrayIndex(2);
    context.PushMemberName("m_nSourceLine");
    context.ReportError(Record("lost \n"));
    context.PopMemberPath();
    // A name without text shows as its hash, and one without either gets a placeholder. Both stay
    // on the path for the next report.
    context.PushMemberName(CKV3MemberName(0xbeef, ""));
    context.PushMemberName(CKV3MemberName());
    context.m_pContextName = "model";
    context.ReportError(Record("odd"));
    // A column without a line is left out. A file name also replaces the context's own name and
    // path.
    context.ReportError(Record("a", SEVERITY_ERROR, "x.kmap", 0, 3));
    context.ReportError(Record("b", SEVERITY_ERROR, "x.kmap", 7));
    context.ReportError(Record("c", SEVERITY_ERROR, "x.kmap", 7, 3));
    EXPECT_EQ(context.m_ErrorText,
              "nowhere\n"
              "m_Manifests[2].m_nSourceLine: lost\n"
              "model: m_Manifests[2]{0xbeef}.<empty member name>: odd\n"
              "x.kmap: a\nx.kmap(7): b\nx.kmap(7,3): c");
}

TEST(TransferContext, OnlyErrorsFail) {
    CKV3TransferSaveContext context;
    context.ReportError(Record("careful", SEVERITY_WARNING));
    EXPECT_TRUE(context.m_bSuccess);
    context.ReportFormattedError("no %d", 1);
    EXPECT_FALSE(context.m_bSuccess);
    EXPECT_EQ(context.m_ErrorText, "careful\nno 1");
}

TEST(TransferContext, HoldsFourServices) {
    CKV3TransferLoadContext context;
    int services[5];
    // Ids 0 to 3 fill the four slots, so the fifth service is dropped and can't be found.
    for (uint32_t id = 0; id < 5; ++id) context.AddInterface(id, &services[id]);
    EXPECT_EQ(context.FindInterface(3), &services[3]);
    EXPECT_EQ(context.FindInterface(4), nullptr);
    EXPECT_EQ(TransferInterfaceID("RESL"), 0x4C534552u);
}

TEST(TransferContext, PreparesObjectValues) {
    CKV3TransferSaveContext context;
    KeyValues3 value;
    EXPECT_TRUE(context.PrepareObjectValue(value, KV3ObjectKind::Polymorphic, "CPiece"));
    EXPECT_STREQ(value.GetMemberString("_class"), "CPiece");
    // Used again on the same value, which must lose its `_class` and end up as an empty table.
    EXPECT_TRUE(context.PrepareObjectValue(value, KV3ObjectKind::Plain));
    EXPECT_TRUE(value.IsTable() && value.GetMemberCount() == 0);
    EXPECT_FALSE(context.PrepareObjectValue(value, KV3ObjectKind(4)));
    EXPECT_TRUE(value.IsNull());
    EXPECT_EQ(context.m_ErrorText, "Failed to save unsupported class");
}
