#pragma once
// What tests of maps and of node types share.

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/tests/linkedtypes.h"
#include "morv0/kv3text.h"
#include "schemalib/testing/change_object.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

// An empty map in a workspace of its own, whose game knows a few entities.
class MapDocTest : public testing::Test {
protected:
    MapDocTest() {
        static const bool isFirst = [] {
            InitMapDocLib(GetLinkedMapTypes());
            GetEditorOptions().Init();
            return true;
        }();
        (void)isFirst;
        EXPECT_TRUE(m_Map.NewMap("maps/test.kmap"));
    }
    ~MapDocTest() override { g_pDataModel->WipeUndo(); }

    static constexpr const char* kEntities = R"(
        @BaseClass = Targetname [ targetname(target_source) : "Name" ]
        @SolidClass base(Targetname) = worldspawn : "The world" [ skyname(string) : "Sky" : "sky_day" ]
        @PointClass base(Targetname) = light_lamp : "A lamp"
        [
            radius(float) [min="1", max="9"] : "Radius" : "5"
            model(studio) : "Model"
            parent(target_destination) : "Parent"
            nextlamp(node_id) : "Next"
            place(world_point) : "Place"
            labels(tag_list) : "Labels" = [ "red" : "Red" : 1 "old" : "Old" : 0 ]
            spawnflags(flags) = [ 1 : "On" : 1  2 : "Flickers" : 0  4 : "Loud" : 0 ]
            input TurnOn(void)
            output OnTurnedOn(void)
        ])";

    std::string SaveText(CMapDoc& map, const char* path = nullptr) {
        EXPECT_TRUE(map.SaveMapFile(path, MapEncoding::Text));
        return m_Workspace.Read(std::string("content/village/") + (path ? path : "maps/test.kmap"));
    }

    const TestWorkspace m_Workspace{
        {"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" } "Tolmer" { "fgd" "village.fgd"
            "ModelStateAutoConversionEntities" { "1" "light_lamp" } } })"},
        {"game/village/village.fgd", kEntities},
        {"content/village/maps/readme.txt", ""}};
    CMapDoc m_Map;
};

// Makes a node of every type that the test program has, gives each declared member another value, and expects it to
// survive saving, loading and undo. For tests of MapDocTest. Maps drop nodes that are empty: `fill` puts something into
// the node, if it is of a type that needs it.
inline void TestAllMapNodeTypes(void (*fill)(CMapNode& node) = nullptr) {
    CMapDoc map(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(map.NewMap("maps/types.kmap"));
    // The data model has tests for its attributes.
    const auto describe = [](const CMapNode& node) {
        KeyValues3 values;
        CKV3TransferSaveContext context;
        const ObjectRef object(node);
        for (const ClassInfo* info = object.info; info; info = info->base)
            for (const FieldInfo& field : info->fields)
                if (!field.property && !field.options.notStored && !GetDmMemberType(field))
                    SaveValue(*field.type,
                              static_cast<char*>(CastToBase(object.object, *object.info, *info)) + field.offset,
                              *values.AddMember(field.name),
                              context);
        std::string text;
        EXPECT_TRUE(SaveKV3Text_NoHeader(values, nullptr, &text));
        return text;
    };
    const ClassList noClasses{};
    for (const ClassInfo* type : GetMapNodeTypes()) {
        SCOPED_TRACE(type->Name());
        if (type->isAbstract || type == &CMapWorld::s_classInfo) continue;
        CMapNode* node = nullptr;
        {
            const CUndoScope undo("Create");
            node = map.CreateNodeOfType(type->Name(), "tested");
            if (fill && node) fill(*node);
            // Some nodes belong to others, and are dropped where they stand alone.
            if (node && !node->IsNodeValid()) map.CreateNode<CMapNode>("owner")->AddChild(node);
        }
        ASSERT_TRUE(node);
        const std::string fresh = describe(*node);
        {
            const CUndoScope undo("Change");
            node->MarkModified();
            ObjectRef object(*node);
            ObjectChanger(noClasses).ChangeObject(object.object, *object.info);
            if (node->HidesTransform()) { // it has no place of its own
                const CMapNode neutral;
                node->m_vecOrigin = neutral.m_vecOrigin;
                node->m_angAngles = neutral.m_angAngles;
                node->m_vecScales = neutral.m_vecScales;
            }
            // Types with one scale for all axes never have others.
            if (!node->HidesUniformScale()) node->m_vecScales = Vector(1, 1, 1) * node->m_vecScales.x;
        }
        const std::string changed = describe(*node);
        EXPECT_NE(changed, fresh);
        const uint64_t id = node->m_nReferenceID;

        ASSERT_TRUE(map.SaveMapFile("maps/saved.kmap"));
        EXPECT_EQ(describe(*node), changed) << "saving";
        CMapDoc loaded(MAPDOC_NO_PREFABS);
        ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
        const CMapNode* same = loaded.GetWorld()->FindNodeByReferenceID(id);
        ASSERT_EQ(same != nullptr, node->ShouldSaveToFile());
        if (same) {
            EXPECT_EQ(describe(*same), changed) << "loading";
        }

        g_pDataModel->Undo();
        EXPECT_EQ(describe(*node), fresh) << "undo";
        g_pDataModel->Redo();
        EXPECT_EQ(describe(*node), changed) << "redo";
        const CUndoScope undo("Delete");
        map.DeleteNode(node);
    }
}
