/*
 * Pins the hash functions to fixed results and checks when a string token is registered. Data that
 * was stored with these hashes would no longer be found if a result changed.
 */
#include "morv0/hash.h"
#include "morv0/stringtoken.h"

#include <gtest/gtest.h>

TEST(Hash, KnownValues) {
    EXPECT_EQ(MurmurHash2LowerCase("M_Manifests"), 0x05260895u);
    EXPECT_EQ(MurmurHash2LowerCase("value"), 0x25d0527cu);
    EXPECT_EQ(MurmurHash2("m_resources"), 0x9336bb70u);
    EXPECT_EQ(MurmurHash64B("maps/forest.kmap", 0xedabcdef), 0x51d7f645bd16d951u);
    EXPECT_EQ(MurmurHash64B("abc", 0xedabcdef), 0x056a077c8c78412cu);

    const std::string_view digits = "123456789";
    uint32_t crc32 = ~0u;
    uint64_t crc64 = ~uint64_t(0);
    // Parts of 4, 5 and 0 bytes must give the same sum as the whole, so the state carries over
    // between calls. The caller sets it to all ones and inverts it at the end.
    for (std::string_view part : {digits.substr(0, 4), digits.substr(4), std::string_view()}) {
        CRC32_ProcessBuffer(&crc32, part.data(), part.size());
        CRC64_ProcessBuffer(&crc64, part.data(), part.size());
    }
    EXPECT_EQ(~crc32, 0xcbf43926u);
    EXPECT_EQ(~crc64, 0x995dc9bbdf1939fau);

    EXPECT_EQ(
        MD5("abc"),
        (MD5Value_t{0x90, 0x01, 0x50, 0x98, 0x3c, 0xd2, 0x4f, 0xb0, 0xd6, 0x96, 0x3f, 0x7d, 0x28, 0xe1, 0x7f, 0x72}));
}

TEST(StringToken, IgnoresCaseAndIsRegisteredOnRequest) {
    EXPECT_EQ(CUtlStringToken("M_NAME"), CUtlStringToken("m_Name"));
    EXPECT_EQ(CUtlStringToken("m_Name").m_nHashCode, 0x898ab0d4u);
    // The flag was off until now, so "M_NAME" wasn't registered and can't take the place of
    // "m_Name" below.
    EXPECT_EQ(FindStringTokenText(0x898ab0d4), "");

    g_bUpdateStringTokenDatabase = true;
    // Null counts as the empty text, whose token 0 is never registered, even with the flag on.
    EXPECT_EQ(CUtlStringToken(nullptr).m_nHashCode, 0u);
    EXPECT_EQ(CUtlStringToken("").m_nHashCode, 0u);
    const CUtlStringToken token("m_Name");
    g_bUpdateStringTokenDatabase = false;
    EXPECT_EQ(FindStringTokenText(token.m_nHashCode), "m_Name");
    EXPECT_EQ(FindStringTokenText(0), "");
}
