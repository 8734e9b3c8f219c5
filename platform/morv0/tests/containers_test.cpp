/*
 * Tests the hash table, the text hashes, the ordered set and the linked list. The hash table takes
 * the hash from its caller and hands out slots, so the tests choose hashes that collide and then
 * check where keys end up. A slot is good only until the next change of the table, as keys move;
 * an index of the linked list stays with its element until that is removed.
 */
#include "morv0/containers.h"

#include <gtest/gtest.h>
#include <random>

// Walks over the slots themselves, so it shows where keys lie rather than when they were added.
static std::vector<int> KeysInSlotOrder(const CUtlHashtable<int, int>& table) {
    std::vector<int> keys;
    for (int slot = 0; slot < table.SlotCount(); ++slot)
        if (table.IsOccupied(slot)) keys.push_back(table.Key(slot));
    return keys;
}

TEST(Hashtable, TheNewestKeyTakesItsHomeSlotAndOthersMoveOn) {
    CUtlHashtable<int, int> table;
    bool isNew = false;
    EXPECT_EQ(table.FindOrInsert(100, 4, &isNew), 4);
    EXPECT_TRUE(isNew);
    EXPECT_EQ(table.FindOrInsert(101, 4), 4);  // 100 moves to 5
    EXPECT_EQ(table.FindOrInsert(102, 5), 5);  // and on to 6
    EXPECT_EQ(table.FindOrInsert(103, 36), 4); // 36 is 4 in 32 slots; 101 moves to 7
    // Slots 4 to 7. Key 102 sits in its own home slot 5, so 101, pushed out of 4, passes it and
    // goes to the free slot 7.
    EXPECT_EQ(KeysInSlotOrder(table), (std::vector{103, 102, 100, 101}));
    EXPECT_EQ(table.FindOrInsert(100, 4, &isNew), 6);
    EXPECT_FALSE(isNew);

    CUtlHashtable<int, int> copy = table; // filled from the last slot to the first
    // Going in as 101, 100, 102, 103, the keys push one another on anew: 101 ends in slot 6 and
    // 100 in slot 7.
    EXPECT_EQ(KeysInSlotOrder(copy), (std::vector{103, 102, 101, 100}));
}

TEST(Hashtable, GrowsWhenThreeQuartersAreFull) {
    CUtlHashtable<int, int> table;
    for (int i = 0; i < 24; ++i) table.FindOrInsert(i, HashInt(i));
    // 24 is three quarters of 32, which is still allowed; the 25th key doubles the slots.
    EXPECT_EQ(table.SlotCount(), 32);
    table.FindOrInsert(24, HashInt(24));
    EXPECT_EQ(table.SlotCount(), 64);

    CUtlHashtable<int, int> presized;
    // 1333 slots are asked for, about what 1000 keys need at three quarters full, so adding them
    // must not grow the table.
    presized.Rehash(4 * 1000 / 3);
    int slots = presized.SlotCount();
    for (int i = 0; i < 1000; ++i) presized.FindOrInsert(i, HashInt(i));
    EXPECT_EQ(presized.SlotCount(), slots);
}

TEST(Hashtable, HoldsWhatAMapHoldsAfterAnyInsertionsAndRemovals) {
    // The fixed seed gives the same steps in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (uint32_t homes : {1u, 3u, 40u, 0xffffffffu}) { // few homes make long chains that run through one another
        CUtlHashtable<int, int> table;
        std::unordered_map<int, int> expected;
        for (int step = 0; step < 4000; ++step) {
            int key = int(random() % 60);
            uint32_t hash = HashInt(uint32_t(key)) % homes;
            if (random() % 2) {
                // The slot is used at once, before another insertion can move the key.
                table.Value(table.FindOrInsert(key, hash)) = step;
                expected[key] = step;
            } else {
                EXPECT_EQ(table.Remove(key, hash), expected.erase(key) == 1);
            }
            ASSERT_EQ(table.Count(), int(expected.size()));
            // All 60 keys are looked up after each step, since moving one key may break the chain
            // that leads to another.
            for (int k = 0; k < 60; ++k) {
                int slot = table.Find(k, HashInt(uint32_t(k)) % homes);
                ASSERT_EQ(slot >= 0, expected.contains(k)) << "key " << k << " at step " << step;
                if (slot >= 0) {
                    ASSERT_EQ(table.Value(slot), expected[k]);
                }
            }
        }
    }
}

TEST(Hashtable, HashesOfTextsAndPaths) {
    // A path of no ids hashes like the empty text, and its pointer may be null.
    EXPECT_EQ(HashIdPath(nullptr, 0), 0xBA96A1CDu);
    EXPECT_EQ(HashString(""), 0xBA96A1CDu);
    uint32_t ids[] = {0x61626364}; // "abcd", its first byte being the most significant
    EXPECT_EQ(HashIdPath(ids, 1), HashString("abcd"));
    EXPECT_NE(HashString("Speed"), HashString("speed"));
}

TEST(OrderedSet, KeepsTheOrderOfAdding) {
    CUtlOrderedSet<std::string> set;
    for (const char* name : {"c", "a", "b", "a", "d"}) set.Add(name);
    EXPECT_FALSE(set.Add("c"));
    EXPECT_TRUE(set.Remove("a"));
    EXPECT_FALSE(set.Remove("a"));
    EXPECT_EQ(std::vector(set.begin(), set.end()), (std::vector<std::string>{"c", "b", "d"}));
    // "d" was at 3 until "a" was removed; those behind a gap move up.
    EXPECT_EQ(set.Find("d"), 2);
}

TEST(LinkedList, IndicesStayAndFreedOnesReturn) {
    CUtlLinkedList<std::string> list;
    int a = list.AddToTail("a"), b = list.AddToTail("b"), c = list.AddToTail("c");
    list.Remove(b);
    EXPECT_FALSE(list.IsValidIndex(b));
    // The freed index is used again, but the element goes to the tail: the walk gives "cd"
    // although the index of "d" is the lower one.
    EXPECT_EQ(list.AddToTail("d"), b);
    list.Remove(a);
    std::string walked;
    for (int i = list.Head(); i >= 0; i = list.Next(i)) walked += list[i];
    EXPECT_EQ(walked, "cd");
    EXPECT_EQ(list[c], "c");
}
