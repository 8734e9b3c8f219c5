#pragma once
// What tests of maps and of node types share.

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/tests/linkedtypes.h"
#include "morv0/kv3text.h"
#include "schemalib/testing/change_object.h"
#include "standin/testworkspace.h"

#include <functional>
#include <gtest/gtest.h>

// An empty map in a workspace of its own, whose game knows a few entities.
class MapDocTest : public testing::Test {
protected:
    MapDocTest() {
        g_pDataModel->SetOrphanSearchesCompared(true);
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
    const bool m_bKnowsTypes = [] {
        static const bool isFirst = (InitMapDocLib(GetLinkedMapTypes()), GetEditorOptions().Init(), true);
        return isFirst;
    }();
    CMapDoc m_Map;
};

// Shows nothing; tests add what they listen to.
struct TestMapView : IMapDocView {
    void OnNodeAdded(CMapNode*) override {}
    void OnNodeRemoved(CMapNode*) override {}
    void OnRenderablesChanged(CMapNode*) override {}
};

// Some nodes belong to others, or show them, and are dropped where they stand alone.
inline void GiveWhatItNeeds(CMapDoc& map, CMapNode& node) {
    if (node.GetInstanceKind() == MapInstanceKind::Proxy || node.GetTypeString() == TextView("CMapInstance"))
        static_cast<CMapInstance&>(node).SetTarget(map.CreateNode<CMapNode>("shown"));
    if (!node.IsNodeValid()) map.CreateNode<CMapNode>("owner")->AddChild(&node);
}

// Edits a node of every type in every way, takes that back and does it again. Each time, the node must answer like the
// same node that was saved and read again. `describe` adds what only the test program knows to ask.
inline void TestUndoOfAllMapNodeTypes(void (*fill)(CMapNode& node), std::string (*describe)(CMapNode& node)) {
    const bool hasOpenStep = g_pDataModel->GetOpenStep() != 0; // of the test, for all that it does
    if (hasOpenStep) g_pDataModel->PopUndo();
    CMapDoc map(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(map.NewMap("maps/types.kmap"));
    const auto answer = [&](CMapNode& node) {
        std::string text = node.GetParent()->GetName();
        text += node.IsVisible() ? " visible" : " hidden";
        if (node.GetParentWorld()->FindNodeByName(node.GetName()) != &node) text += " not found by its name";
        if (const auto* entity = ElementCast<CMapGameDataNode>(&node); entity && entity->GetGameClass())
            text += " " + entity->GetGameClass()->m_Name;
        for (const auto& helper : node.GetHelpers()) text += std::string(" ") + typeid(*helper).name();
        CUtlVector<CUtlString> names;
        node.GetPropertyNames(names);
        for (const CUtlString& name : names) {
            CUtlString value;
            node.GetPropertyValue(name.c_str(), value);
            text += "\n" + name + "=" + value;
        }
        return describe ? text + "\n" + describe(node) : text;
    };
    const auto expectSameAsLoaded = [&](CMapNode& node, const char* when) {
        map.FrameUpdate();
        if (!node.ShouldSaveToFile()) return;
        ASSERT_TRUE(map.SaveMapFile("maps/saved.kmap"));
        CMapDoc loaded(MAPDOC_NO_PREFABS);
        ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
        loaded.FrameUpdate();
        CMapNode* same = loaded.GetWorld()->FindNodeByReferenceID(node.m_nReferenceID);
        ASSERT_TRUE(same) << when;
        EXPECT_EQ(answer(node), answer(*same)) << when;
    };
    const std::pair<const char*, std::function<void(CMapNode&)>> kEdits[] = {
        {"properties",
         [](CMapNode& node) {
             CUtlVector<CUtlString> names;
             node.GetPropertyNames(names);
             for (const CUtlString& name : names) {
                 bool isStored = true;
                 ForEachMember(node, [&](const FieldInfo& field, const char*) {
                     isStored &= field.property || !field.options.notStored || name != field.Key();
                 });
                 CUtlString value;
                 node.GetPropertyValue(name.c_str(), value);
                 if (!isStored || value.starts_with('-')) continue;
                 for (char& digit : value) digit = digit == '0' ? '1' : digit == '1' ? '0' : digit;
                 node.SetPropertyValue(name.c_str(), value.IsEmpty() ? "other" : value.c_str());
             }
         }},
        {"name", [](CMapNode& node) { node.RenameNode("renamed"); }},
        {"parent", [&](CMapNode& node) { map.CreateNode<CMapNode>("new parent")->AddChild(&node); }},
        {"visibility",
         [&](CMapNode& node) {
             CMapNode* hidden = &node;
             map.SetNodesHidden({&hidden, 1}, true);
         }},
        {"class",
         [](CMapNode& node) {
             if (auto* entity = ElementCast<CMapGameDataNode>(&node)) entity->ChangeGameClass("light_lamp");
         }},
        {"key",
         [](CMapNode& node) {
             auto* entity = ElementCast<CMapGameDataNode>(&node);
             if (!entity) return;
             entity->SetKeyValue("radius", "7");
             entity->SetKeyValue("unknown", "new");
         }},
    };
    for (const ClassInfo* type : GetMapNodeTypes()) {
        if (type->isAbstract || type == &CMapWorld::s_classInfo) continue;
        CMapNode* node = nullptr;
        {
            const CUndoScope undo("Create");
            node = map.CreateNodeOfType(type->Name(), "tested");
            if (fill && node) fill(*node);
            if (node && node->HasProperty("Show Preview")) node->SetPropertyValue("Show Preview", "0"); // of nothing
            if (node) GiveWhatItNeeds(map, *node);
        }
        ASSERT_TRUE(node);
        for (const auto& [name, edit] : kEdits) {
            SCOPED_TRACE(std::string(type->Name()) + ": " + name);
            const int steps = g_pDataModel->GetUndoRecordCount();
            {
                const CUndoScope undo(name);
                edit(*node);
            }
            if (g_pDataModel->GetUndoRecordCount() == steps) continue;
            expectSameAsLoaded(*node, "done");
            g_pDataModel->Undo();
            expectSameAsLoaded(*node, "undone");
            g_pDataModel->Redo();
            expectSameAsLoaded(*node, "redone");
            g_pDataModel->Undo();
        }
        const CUndoScope undo("Delete");
        map.DeleteNode(node);
    }
    if (hasOpenStep) g_pDataModel->PushUndo("Test");
}

// Makes a node of every type that the test program has, gives each declared member another value, and expects it to
// survive saving, loading and undo. For tests of MapDocTest. Maps drop nodes that are empty: `fill` puts something into
// the node, if it is of a type that needs it.
inline void TestAllMapNodeTypes(void (*fill)(CMapNode& node) = nullptr,
                                std::string (*describe)(CMapNode& node) = nullptr) {
    TestUndoOfAllMapNodeTypes(fill, describe);
    CMapDoc map(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(map.NewMap("maps/types.kmap"));
    // The data model has tests for its attributes.
    const auto tellMembers = [](const CMapNode& node) {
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
            if (node) GiveWhatItNeeds(map, *node);
        }
        ASSERT_TRUE(node);
        const std::string fresh = tellMembers(*node);
        {
            const CUndoScope undo("Change");
            node->MarkModified();
            ObjectRef object(*node);
            ObjectChanger(noClasses).ChangeObject(object.object, *object.info);
            if (node->Hides(MAPFIELD_SWITCHES)) { // it has no place of its own
                const CMapNode neutral;
                node->m_vecOrigin = neutral.m_vecOrigin;
                node->m_angAngles = neutral.m_angAngles;
                node->m_vecScales = neutral.m_vecScales;
            }
            // Types with one scale for all axes never have others.
            if (!node->Hides(MAPFIELD_UNIFORM_SCALE)) node->m_vecScales = Vector(1, 1, 1) * node->m_vecScales.x;
        }
        const std::string changed = tellMembers(*node);
        EXPECT_NE(changed, fresh);
        const uint64_t id = node->m_nReferenceID;

        ASSERT_TRUE(map.SaveMapFile("maps/saved.kmap"));
        EXPECT_EQ(tellMembers(*node), changed) << "saving";
        CMapDoc loaded(MAPDOC_NO_PREFABS);
        ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
        const CMapNode* same = loaded.GetWorld()->FindNodeByReferenceID(id);
        ASSERT_EQ(same != nullptr, node->ShouldSaveToFile());
        if (same) {
            EXPECT_EQ(tellMembers(*same), changed) << "loading";
        }

        g_pDataModel->Undo();
        EXPECT_EQ(tellMembers(*node), fresh) << "undo";
        g_pDataModel->Redo();
        EXPECT_EQ(tellMembers(*node), changed) << "redo";
        const CUndoScope undo("Delete");
        map.DeleteNode(node);
    }
}
