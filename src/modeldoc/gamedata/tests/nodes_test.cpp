/*
 * Checks the nodes that describe a model to the game: material remaps, body groups, bone scales,
 * bounds, attachments and hitboxes. Each test builds or loads a document of its own, changes nodes
 * through their methods and reads back their fields, display texts or the saved text. Much of it
 * is about names, which are matched without regard to case, and about which values follow when the
 * model is moved, scaled or renamed.
 */
#include "modeldoc/bone.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/bodygroups.h"
#include "modeldoc/gamedata/bounds.h"
#include "modeldoc/gamedata/hitboxes.h"
#include "modeldoc/gamedata/materialgroups.h"
#include "modeldoc/gamedata/scalesets.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testcompile.h"
#include "polygonmesh/polygonmeshdata.h"

namespace {

using ModelGameNodes = ModelDocTest;

// A missing display text fails the test without ending it; the caller then compares whatever text
// is there.
CUtlString TextOf(const CModelDocNode& node, int column = 0) {
    CUtlString text;
    EXPECT_TRUE(node.GetDisplayText(&text, column));
    return text;
}

// --- Materials ------------------------------------------------------------------------------------------

TEST_F(ModelGameNodes, ReplaceTheMaterialsOfMeshes) {
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "RenderMeshList" children = [ {
        _class = "ReplaceMeshMaterials" remaps = [ { from = "Materials\\Wood.kmat" to = "materials/stone.tga" },
                                                   { from = "materials/wood.kmat" to = "materials/late.kmat" } ] } ] })"),
                                      &error))
        << error;
    // The cast gives null for a node of another class, which the assertion below turns into a
    // clean stop.
    auto* modifier =
        dynamic_cast<CModelDocMeshModifier_MaterialReplace*>(document.FindSingletonNode("RenderMeshList")->GetChild(0));
    ASSERT_TRUE(modifier);
    CPolygonMeshData mesh;
    // Without an extension and in other case than the remaps, yet it has to match
    // "Materials\Wood.kmat".
    for (const char* name : {"materials/WOOD", "materials/iron.kmat"}) mesh.SetMaterialName(mesh.AddMaterial(), name);
    CBoneList bones;
    CModelDocErrorList errors;
    modifier->Apply(mesh, bones, errors);
    // Two remaps fit the wood material and the first one wins. Its target "stone.tga" gets the
    // extension of a material; "iron" has no remap and keeps its name.
    EXPECT_STREQ(mesh.GetMaterialName(0), "materials/stone.kmat");
    EXPECT_STREQ(mesh.GetMaterialName(1), "materials/iron.kmat");

    auto* standard = document.Create<CModelDocDefaultMaterialGroup>("a");
    auto* skin = document.Create<CModelDocMaterialGroup>("b");
    standard->Set(&CModelDocDefaultMaterialGroup::m_Remaps, modifier->m_Remaps);
    // The two groups are different classes, so this shows that the remaps carry over from one to
    // the other.
    skin->CopyFrom(*standard, 0);
    EXPECT_EQ(skin->m_Remaps, standard->m_Remaps);

    // Both nodes hold two remaps at this point, which is why the added one gets index 2 in either
    // case.
    for (CModelDocNode* node : std::initializer_list<CModelDocNode*>{modifier, skin}) {
        auto remaps = CModelDocMaterialRemapList::Find(*node);
        ASSERT_TRUE(remaps);
        document.BeginUndoGroup("Replace");
        EXPECT_EQ(remaps->AddRemap("materials/Brick", "materials/clay.kmat"), 2);
        // Added without an extension and with a capital, found in the full lower-case form.
        EXPECT_EQ(remaps->FindRemap("materials/brick.kmat"), 2);
        EXPECT_TRUE(document.Undo());
        // The list object was made before the undo and has to show the node's restored state.
        EXPECT_EQ(remaps->GetCount(), 2);
    }
    // A node without material remaps gives an empty result instead of a list with no entries.
    EXPECT_FALSE(CModelDocMaterialRemapList::Find(*document.GetRootNode()));
}

TEST_F(ModelGameNodes, KeepMaterialsThatTheyCantUse) {
    CModelDoc document;
    const std::string text = ModelText(R"({ _class = "RenderMeshList" children = [ {
        _class = "ReplaceMeshMaterials" remaps = [ { from = "c:/art/wood.kmat" to = "c:/art/stone.kmat" } ] } ] })");
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(text, &error)) << error;
    // Counts how often the path appears in the saved text. One remap holds it twice, in "from" and
    // in "to", so any other number means that a path was lost or written into another entry.
    const auto countPaths = [&] {
        const std::string saved = SaveModelText(document);
        int count = 0;
        for (size_t at = saved.find("c:/art/"); at != saved.npos; at = saved.find("c:/art/", at + 1)) ++count;
        return count;
    };
    EXPECT_EQ(countPaths(), 2);
    auto remaps = CModelDocMaterialRemapList::Find(*document.FindSingletonNode("RenderMeshList")->GetChild(0));
    remaps->AddRemap("materials/brick.kmat", "materials/clay.kmat");
    EXPECT_EQ(countPaths(), 2) << "whatever comes behind them";
    // Two entries are there, so this adds a third, empty one.
    remaps->SetCount(3);
    EXPECT_EQ(countPaths(), 2) << "and empty ones don't get the text";
}

// --- Body groups ----------------------------------------------------------------------------------------

TEST_F(ModelGameNodes, NumberTheChoicesOfABodyGroup) {
    CModelDoc document;
    auto* group = document.Create<CModelDocBodyGroup>("helmet");
    const auto* first = document.Create<CModelDocBodyGroupChoice>("", group);
    const auto* second = document.Create<CModelDocBodyGroupChoice>("", group);
    // Only direct children of the group are numbered, so the choice in a folder shows -1.
    const auto* inFolder = document.Create<CModelDocBodyGroupChoice>("", document.CreateNode("Folder", "", group));
    EXPECT_EQ(TextOf(*first), "Choice #0 (default)");
    EXPECT_EQ(TextOf(*second), "Choice #1");
    EXPECT_EQ(TextOf(*inFolder), "Choice #-1");
    EXPECT_STREQ(group->GetReferenceName(REFERENCE_BODY_GROUP), "helmet");
}

// --- Scales of bones ------------------------------------------------------------------------------------

TEST_F(ModelGameNodes, KeepScalesByTheNamesOfBones) {
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "ScaleSetList" children = [ { _class = "ScaleSet"
        scales = [ { bone = "spine" scale = 1.5 }, { bone = "Arm" scale = 2.0 }, { bone = "arm" scale = 3.0 },
                   { scale = 4.0 } ] } ] })")));
    auto& set = dynamic_cast<CModelDocScaleSet&>(*document.FindSingletonNode("ScaleSetList")->GetChild(0));
    // Four entries leave two. "Arm" and "arm" are the same bone, where the later scale of 3 wins,
    // and the entry without a bone is dropped.
    EXPECT_EQ(set.m_BoneScales.m_Scales.size(), 2u);
    EXPECT_EQ(set.m_BoneScales.m_Scales["ARM"], 3);
    CModelDocNameRemapTable table;
    table.Insert("spine", "Back");
    EXPECT_TRUE(set.RemapReferences(table));
    // "spine" is already called "Back" now, so a second run finds nothing to rename.
    EXPECT_FALSE(set.RemapReferences(table));
    const std::string text = SaveModelText(document);
    // Saved by name, not in the order of loading, where the spine came first. The arm keeps the
    // spelling of its first entry.
    EXPECT_LT(text.find("\"Arm\""), text.find("\"Back\""));
    EXPECT_NE(text.find("\"Arm\""), text.npos);
}

// --- Places ---------------------------------------------------------------------------------------------

constexpr CScaleAndMirrorSettings kMirrored{.m_flScale = 2, .m_bMirrorX = true};

TEST_F(ModelGameNodes, FollowTheModelOrTheirBone) {
    CModelDoc document;
    document.Create<CModelDocBone>("hand")->SetOrigin({10, 0, 0});
    auto* bounds = dynamic_cast<CModelDocBounds*>(document.CreateNode("Bounds Hull"));
    bounds->Translate({1, 2, 3});
    // Bounds belong to the model and move with it. The result shows that the lower corner started
    // at (-1, -1, 0).
    EXPECT_EQ(bounds->m_vMinBounds, Vector(0, 1, 3));
    bounds->ApplyScaleAndMirror(kMirrored);
    // Along x the box reaches from 0 to 2 before this. Mirrored and doubled, that is 0 to -4, so
    // the ends have to change places for the minimum to stay below the maximum.
    EXPECT_EQ(bounds->m_vMinBounds, Vector(-4, 2, 6));
    EXPECT_EQ(bounds->m_vMaxBounds, Vector(0, 6, 8));

    auto* attachment = document.Create<CModelDocAttachment>("grip");
    attachment->Translate({1, 2, 3});
    EXPECT_EQ(attachment->m_vRelativeOrigin, Vector(1, 2, 3));
    attachment->SetTargetName("hand");
    // The origin is now relative to the bone "hand", so moving the model must not change it.
    // Scaling still does, as distances from the bone grow too.
    attachment->Translate({1, 2, 3});
    EXPECT_EQ(attachment->m_vRelativeOrigin, Vector(1, 2, 3));
    attachment->ApplyScaleAndMirror({.m_flScale = 2});
    EXPECT_EQ(attachment->m_vRelativeOrigin, Vector(2, 4, 6));

    attachment->SetTargetName("foot");
    CModelDocErrorList errors;
    // With 0 as the second argument the unknown bone goes unreported; with 1 it gives a warning.
    attachment->Validate(errors, 0);
    EXPECT_TRUE(errors.m_Warnings.empty());
    attachment->Validate(errors, 1);
    ASSERT_EQ(errors.m_Warnings.size(), 1u);
    EXPECT_EQ(errors.m_Warnings[0].m_Text, "Unknown bone 'foot'");
}

TEST_F(ModelGameNodes, ListTheBonesOfAnAttachmentByWeight) {
    CModelDoc document;
    auto* attachment = document.Create<CModelDocAttachment>("grip");
    attachment->SetTargetName("a");
    // "A" is the attachment's own bone in other case and must not be listed a second time.
    const std::pair<const char*, float> influences[] = {{"b", 0.25f}, {"c", 0.75f}, {"A", 0.5f}};
    for (const auto& [bone, weight] : influences) {
        auto* influence =
            dynamic_cast<CModelDocAttachmentBase*>(document.CreateNode("AttachmentInfluence", "", attachment));
        influence->SetTargetName(bone);
        influence->Set(&CModelDocAttachmentBase::m_flWeight, weight);
    }
    CUtlVector<CUtlString> names{"x"};
    attachment->GetBoneNames(names);
    // Names are added behind those already in the list. The attachment's own bone comes first,
    // then the influences by falling weight: c with 0.75 before b with 0.25, although b was
    // created first.
    EXPECT_EQ(names, (CUtlVector<CUtlString>{"x", "a", "c", "b"}));
}

// --- Hitboxes -------------------------------------------------------------------------------------------

TEST_F(ModelGameNodes, ConvertHitboxesIntoEachOther) {
    CModelDoc document;
    CModelDocNode* set = document.CreateNode("HitboxSet", "torso");
    auto* box = document.Create<CModelDocHitbox>("", set);
    auto* capsule = document.Create<CModelDocHitboxCapsule>("", set);
    auto* sphere = document.Create<CModelDocHitboxSphere>("", set);
    // As long as no bone is set, the text names the hitbox set instead.
    EXPECT_EQ(TextOf(*box, 1), "Hitbox: torso set");

    capsule->SetTargetName("spine");
    // Takes over the bone as well as the shape. The box encloses the whole capsule: its corners
    // fit a radius of 1.5 around a line from x = 0 to x = 2.
    box->CopyValuesFrom(*capsule);
    EXPECT_EQ(TextOf(*box), "Hitbox: Bone - spine");
    EXPECT_EQ(box->m_vMins, Vector(-1.5f, -1.5f, -1.5f));
    EXPECT_EQ(box->m_vMaxs, Vector(3.5f, 1.5f, 1.5f));
    box->CopyValuesFrom(*sphere);
    EXPECT_EQ(box->m_vMaxs, Vector(1.5f, 1.5f, 1.5f));

    // The capsule runs along the longest side. Its radius is the mean of half the short side, 1,
    // and half the diagonal of the 2 by 2 cross-section, 1.4142, which gives 1.2071. The end
    // points lie half a radius, 0.6036, inside the box, at 9.3964 and 0.6036.
    box->m_vMins = {}, box->m_vMaxs = {10, 2, 2};
    capsule->CopyValuesFrom(*box);
    EXPECT_NEAR(capsule->m_flRadius, 1.2071f, 1e-4f);
    EXPECT_NEAR(capsule->m_vPoint0.x, 9.3964f, 1e-4f);
    EXPECT_NEAR(capsule->m_vPoint1.x, 0.6036f, 1e-4f);
    box->m_vMaxs = {2, 2, 2};
    sphere->CopyValuesFrom(*box);
    EXPECT_EQ(sphere->m_vCenter, Vector(1, 1, 1));
    // Again a mean: half the side of the cube is 1 and half its space diagonal 1.732, which gives
    // 1.366.
    EXPECT_NEAR(sphere->m_flRadius, 1.366f, 1e-3f);
    // A negative radius is accepted as input but stored as 0.
    EXPECT_TRUE(sphere->FindAttribute("radius")->AsValue()->SetValueFromString(sphere->GetPath(), "-3"));
    EXPECT_EQ(sphere->m_flRadius, 0);
}

} // namespace
