/*
 * Checks the list of smart prop classes, their registration with the schema system, and copying an
 * object through its class description.
 */
#include "iface/globals.h"
#include "morv0_perproject/schemainstall.h"
#include "schemalib/classinfo.h"
#include "schemalib/testing/all_classes.h"
#include "standin/testworkspace.h"
#include "testprop.h"

TEST(SmartProps, AllClasses) { TestAllClasses(g_SmartPropClasses, "classes.kv3"); }

TEST(SmartProps, TheHostKnowsEveryType) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"smartprops", &g_SmartPropClasses}};
    // Registration has to come before the FindClass calls, which look classes up by name.
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    const CSchemaClassInfo* grid = scope.FindClass("CSmartPropElement_Layout2DGrid");
    ASSERT_TRUE(grid);
    for (const SchemaClassField_t& field : grid->m_Fields) {
        // This one must be an ASSERT, as the next line dereferences classInfo.
        ASSERT_TRUE(field.m_pType && field.m_pType->classInfo) << field.m_pName;
        EXPECT_TRUE(HasSchemaMetadata(field.m_pType->classInfo->m_Metadata, "MPropertyCustomEditor"));
    }

    CSmartPropAttributeVector source, target;
    source.LoadValueKV3(ParseKV3("{ m_Expression = \"5\" }"));
    target.LoadValueKV3(ParseKV3("{ m_Components = [{ m_SourceName = \"a\" }, { m_SourceName = \"b\" }, 3] }"));
    const CSchemaClassInfo& vector = *scope.FindClass("CSmartPropAttributeVector");
    // The target starts with three components and the source with one expression, so the copy has
    // to replace one form with the other, leaving no old components behind.
    vector.m_pOperate(vector, SchemaClassOperation::Copy, &target, &source);
    EXPECT_TRUE(target.IsEqual(source));
}
