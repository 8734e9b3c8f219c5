/*
 * Checks that ids survive the way to text and back, that malformed texts are refused, and that new
 * ids differ.
 */
#include "morv0/uniqueid.h"

#include <gtest/gtest.h>

// The first three groups show their bytes in reverse, 3c 7f 1c e2 as e21c7f3c, and the last two in
// memory order.
TEST(UniqueId, TextOrderIsNotMemoryOrder) {
    const UniqueId_t id{
        {0x3c, 0x7f, 0x1c, 0xe2, 0x33, 0x8a, 0xc5, 0x41, 0x99, 0x77, 0xa7, 0x6d, 0x3a, 0x32, 0xaa, 0x0d}};
    EXPECT_EQ(UniqueIdToString(id), "e21c7f3c-8a33-41c5-9977-a76d3a32aa0d");
    UniqueId_t read;
    EXPECT_TRUE(UniqueIdFromString(&read, "E21C7F3C-8a33-41c5-9977-a76d3a32aa0d"));
    EXPECT_EQ(read, id);
    for (const char* text : {"",
                             "e21c7f3c",
                             "e21c7f3c-8a33-41c5-9977-a76d3a32aa0",
                             "e21c7f3c-8a33-41c5-9977-a76d3a32aa0g",
                             "e21c7f3c08a33-41c5-9977-a76d3a32aa0d",
                             "e21c7f3c-8a33-41c5-9977-a76d3a32aa0d "}) {
        EXPECT_FALSE(UniqueIdFromString(&read, text)) << text;
        // A refused text leaves the old value in place.
        EXPECT_EQ(read, id);
    }
}

TEST(UniqueId, EveryNewOneDiffers) {
    const UniqueId_t id = CreateUniqueId();
    EXPECT_TRUE(id);
    EXPECT_FALSE(UniqueId_t());
    EXPECT_NE(id, CreateUniqueId());
    // Character 14 opens the third group, where version 4 ids, the random ones, carry their
    // version.
    EXPECT_EQ(UniqueIdToString(id)[14], '4');
}
