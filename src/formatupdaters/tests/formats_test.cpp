/*
 * Feeds whole documents with old headers to the data model and compares what is left after the
 * update steps for their format and version have run. ReadOldDocument goes through the reader, so
 * the header and the choice of steps are covered too, while the test with circles and long chains
 * takes the steps from FindFormat and calls them on elements itself. The last test pins what a
 * host depends on: the interface name, the start-up calls, the number of formats and the current
 * kmap version.
 */
#include "formatupdaters/formats.h"

#include "documents.h"

// The root as the tool that converts old documents gets it; "" when the document is refused.
static std::string ReadOldDocument(const std::string& header, const std::string& root) {
    const Document started("R {}"); // the data model is set up as in the tool
    const std::string document = "<!-- " + header + " -->\n" + root;
    CUtlBuffer buffer = CUtlBuffer::Reading(document);
    DmElementHandle_t handle;
    if (!g_pDataModel->Unserialize(buffer, "", "", "z:/read.dmx", DmIdConflictPolicy_t::NewId, &handle)) return "";
    CUtlBuffer text(CUtlBuffer::TEXT_BUFFER);
    EXPECT_TRUE(g_pDataModel->Serialize(text, "keyvalues2_noids", "dmx", handle));
    // Every case reads under this one path, so the file is dropped before the next case.
    g_pDataModel->RemoveFileId(g_pDataModel->FindFileId("z:/read.dmx"));
    // The written text has a header of its own; cutting just behind "-->" leaves only the elements
    // to compare.
    return Normalized(std::string(text.View().substr(text.View().find("-->") + 3)));
}

TEST(DocumentFormats, OldDocumentsTakeTheStepsFromTheirVersion) {
    // Maps of version 0 and 2 still meet the step that begins with version 2 and renames mapclass;
    // a map of version 3 starts behind it and keeps the old type. Version 36 is above the current
    // 35 and is refused.
    static constexpr struct {
        const char *header, *before, *after;
    } kCases[] = {
        {"dmx encoding keyvalues2_noids 4 format kmap 0", R"("mapclass" { })", "MapNode {}"},
        {"dmx encoding keyvalues2_noids 4 format kmap 2", R"("mapclass" { })", "MapNode {}"},
        {"dmx encoding keyvalues2_noids 4 format kmap 3", R"("mapclass" { })", "mapclass {}"},
        {"dmx encoding keyvalues2_noids 4 format kmap 36", R"("mapclass" { })", ""},
        {"dmx encoding keyvalues2_noids 4 format gui 2", R"("mapclass" { })", ""},
        {"dmx encoding keyvalues2_noids 4 format preset 4",
         R"("DmePreset" { "procedural" "int" "1" })",
         "DmePreset {procedural int 1}"},
        {"dmx encoding keyvalues2_noids 4 format tqm 9", R"("DmeAnimationSet" { })", ""}, // it has no controls
        {"DMXVersion keyvalues2_v1",
         R"("DmeCamera" { "shutterSpeed" "float" "2" })",
         "DmeCamera {shutterSpeed time 2.0000}"},
    };
    for (const auto& [header, before, after] : kCases) EXPECT_EQ(ReadOldDocument(header, before), after) << header;
}

TEST(DocumentFormats, CirclesAndLongChainsEnd) {
    // Each element reaches itself directly or through another one, so a step that follows
    // references without remembering where it has been would not return.
    constexpr const char* kCircles = R"(
        DmeFilmClip {
            id elementid #1 scene element #1 children element_array [element #1]
            animationSets element_array [element #2]
        }
        DmeAnimationSet {
            id elementid #2 controls element_array [element #2, element #3] rootControlGroup element #3
            selectionGroups element_array [element #4] presetGroups element_array [element #5]
        }
        DmeControlGroup {id elementid #3 children element_array [element #3] controls element_array [element #2]}
        DmElement {id elementid #4 isGroup bool 1 controls element_array [element #4]}
        DmePresetGroup {id elementid #5 presetRemap element #5})";
    for (const char* name : {"kmap", "dmx", "model", "tqm_session", "preset", "pcf"}) {
        // The steps change the elements in place, so each format starts from a fresh document.
        const Document document(kCircles);
        for (const DmUpdateStep_t step : g_pDataModel->FindFormat(name)->steps) step(document.Root());
        EXPECT_NE(document.Text(), "") << name;
    }

    const Document document("MapClass {}");
    CDmElement* last = document.Root();
    // At this depth a walk that called itself once per level would need 100,000 nested calls.
    for (int i = 0; i < 100'000; ++i) {
        CDmElement* next = g_pDataModel->GetElement(g_pDataModel->CreateElement("MapClass", "", last->GetFileId()));
        CDmArrayRef<DmElementHandle_t>(last, "children", true).AddToTail(next->GetHandle());
        last = next;
    }
    for (const DmUpdateStep_t step : g_pDataModel->FindFormat("kmap")->steps) EXPECT_TRUE(step(document.Root()));
    // The deepest element has its new type, so the walk went all the way down instead of stopping
    // at a limit.
    EXPECT_STREQ(last->GetTypeString(), "MapNode");
}

TEST(DocumentFormats, TheHostFindsThemByTheirInterface) {
    EXPECT_EQ(g_pDmSerializers->QueryInterface("KDmSerializers001"), g_pDmSerializers);
    EXPECT_EQ(g_pDmSerializers->QueryInterface("KDmSerializers002"), nullptr);
    EXPECT_FALSE(g_pDmSerializers->Connect([](const char*, int*) -> void* { return nullptr; }));
    EXPECT_EQ(g_pDmSerializers->Init(), 1);
    EXPECT_EQ(g_pDataModel->GetFormats().size(), 31u);
    // The highest version a map step begins with is 34, which leads to 35; a new step has to raise
    // this number.
    EXPECT_EQ(g_pDataModel->FindFormat("kmap")->CurrentVersion(), 35);
}
