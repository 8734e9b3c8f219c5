/*
 * Compares the generated messages with exact bytes, so that a changed field number or type fails
 * here. It also loads the library beside them and looks up types and options in protobuf's own
 * registry.
 */
#include "demoprotocol/braskextensions.pb.h"
#include "demoprotocol/demo.pb.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

TEST(DemoProtocol, MessagesHaveTheirFormInFiles) {
    CDemoFileHeader header;
    EXPECT_FALSE(header.IsInitialized());
    header.set_demo_file_stamp("x");
    EXPECT_EQ(header.SerializeAsString(), "\x0a\x01x");
    EXPECT_FALSE(CDemoFileHeader().ParseFromString(""));

    CDemoAnimationData animation;
    // 0x08 is field 1 as a varint, and 1 is the zigzag form of -1; a plain int32 would take ten
    // bytes.
    animation.set_entity_id(-1);
    EXPECT_EQ(animation.SerializeAsString(), "\x08\x01");

    CGameInfo game;
    game.mutable_trel();
    // The length is given because the text holds a zero byte: field 4 is present, with an empty
    // message.
    EXPECT_EQ(game.SerializeAsString(), std::string("\x22\0", 2));

    EXPECT_EQ(CDemoStop().SerializeAsString(), "");
}

// An engine has messages of the same names, and protobuf takes each name once a process.
TEST(DemoProtocol, TheLibraryLoadsBesideTheMessages) {
    EXPECT_TRUE(dlopen(LIBRARY, RTLD_NOW | RTLD_LOCAL)) << dlerror();
    EXPECT_EQ(CDemoStop().SerializeAsString(), "");
}

TEST(DemoProtocol, UnknownFieldsSurvive) {
    // The bytes a0 06 make 800, which is 100 << 3 with wire type 0.
    const std::string later = "\x08\x01\xa0\x06\x07"; // an entity, and a field 100
    CDemoAnimationData animation;
    ASSERT_TRUE(animation.ParseFromString(later));
    EXPECT_EQ(animation.SerializeAsString(), later);
}

TEST(DemoProtocol, TheRuntimeKnowsAllMessagesAndOptions) {
    const google::protobuf::DescriptorPool& pool = *google::protobuf::DescriptorPool::generated_pool();
    EXPECT_EQ(pool.FindFileByName("demo.proto")->message_type_count(), 17);
    EXPECT_EQ(pool.FindEnumValueByName("DEM_AnimationData")->number(), 16);
    EXPECT_EQ(pool.FindExtensionByName("drisklearn_count")->number(), 61006);
    EXPECT_EQ(google::protobuf::FieldOptions().GetExtension(driskml_max_entries), 0u);
}
