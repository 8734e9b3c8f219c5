/*
 * Checks the type scopes that an open host offers through the global schema system. One test asks
 * for a class type before the class exists, installs the class and then expects the pointers
 * handed out earlier to be filled in and unchanged. The other looks up types that it never
 * installs itself. A workspace comes first in both, since its constructor opens the host and fills
 * the globals.
 */
#include "iface/globals.h"
#include "schemalib/classinfo.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

CSchemaClassInfo MakeClass(const char* name, std::span<const SchemaBaseClass_t> bases = {}) {
    CSchemaClassInfo info;
    info.m_pName = name;
    info.m_nSize = 24;
    info.m_nAlignment = 8;
    info.m_Bases = bases;
    return info;
}

TEST(SchemaSystem, FillsInTypesWhenTheirClassIsInstalled) {
    TestWorkspace workspace({});
    ISchemaSystemTypeScope* scope = g_pSchemaSystem->GetTypeScope("village.dll");
    const CSchemaType* type = scope->DeclareClass("CHouse");
    const CSchemaType* pointer = scope->GetPointerType(type);
    EXPECT_EQ(type->classInfo, nullptr);
    EXPECT_EQ(scope->FindClass("CHouse"), nullptr);

    CSchemaClassInfo base = MakeClass("CBuilding");
    const SchemaBaseClass_t bases[] = {{0, &base}};
    CSchemaClassInfo house = MakeClass("CHouse", bases);
    CSchemaClassInfo* const houses[] = {&house};
    CSchemaClassInfo* const both[] = {&base, &house};
    CBufferString error;
    // The list holds the derived class alone, so the installation has to fail and name the missing
    // base.
    EXPECT_FALSE(g_pSchemaSystem->InstallClasses("village.dll", "houses", houses, &error));
    EXPECT_EQ(error, "CHouse: its base CBuilding isn't installed\n");
    EXPECT_TRUE(g_pSchemaSystem->InstallClasses("village.dll", "houses", both, nullptr));

    // Compared by address: the type refers to this very info, which has to stay alive while the
    // type is used.
    EXPECT_EQ(type->classInfo, &house);
    EXPECT_EQ(type->size, 24);
    EXPECT_EQ(scope->DeclareClass("CHouse"), type);
    EXPECT_EQ(scope->GetPointerType(type), pointer);
    EXPECT_EQ(g_pSchemaSystem->GetTypeScope("castle.dll")->FindClass("CHouse"), &house);
}

TEST(SchemaSystem, KnowsWhatBelongsToTheHost) {
    TestWorkspace workspace({});
    ISchemaSystemTypeScope* scope = g_pSchemaSystem->GetTypeScope("village.dll");
    const CSchemaEnumInfo* shadows = scope->FindEnum("DisableShadows_t");
    ASSERT_TRUE(shadows);
    EXPECT_STREQ(shadows->m_Enumerators[3].m_pName, "Only Baked Shadows");
    EXPECT_TRUE(scope->FindClass("AABB_t"));
    EXPECT_EQ(scope->GetBuiltinType(SCHEMA_BUILTIN_FLOAT32)->size, 4);
    EXPECT_EQ(scope->GetBuiltinType(99), nullptr);
}

} // namespace
