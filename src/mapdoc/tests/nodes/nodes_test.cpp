/*
 * Builds nodes in a map, moves, edits, saves or undoes them, and compares what they then report
 * with figures worked out by hand. Most tests stand on MapNodesTest, whose m_Map and Make give
 * them a map and nodes in it; AllTypesTest and CableTest add the class data that their nodes need.
 * The undo history in g_pDataModel is shared by the whole map, so tests that undo things close the
 * step in progress and open one again at their end. Bounds are read after m_Map.FrameUpdate().
 */
#include "nodestest.h"

#include "fgdlib/parser.h"
#include "mapdoc/boxes/boxhelper.h"
#include "mapdoc/boxes/imageplane.h"
#include "mapdoc/cables/cable.h"
#include "mapdoc/groups/groups.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/markers/audioprobe.h"
#include "mapdoc/markers/datablob.h"
#include "mapdoc/markers/physicspin.h"
#include "mapdoc/markers/testnode.h"
#include "mapdoc/navlinks/navlink.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/tiles/tileobject.h"
#include "mapdoc/transformoperation.h"
#include "mapdoc/visdata/visdata.h"
#include "mathlib/tests/near.h"
#include "morv0/keyvalues.h"
#include "morv0/kv3text.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Adds the movie object classes to the data model before the test body runs, so that nodes of
// these classes can be made too.
struct AllTypesTest : MapDocTest {
    AllTypesTest() { g_pDataModel->AddElementClasses(g_MovieObjectClasses); }
};

// Gives a node some content, by what it is. The checks are independent, so a node that fits more
// than one gets all that apply: a group gets a child, anything built on a mesh gets faces, and a
// tile object gets a tile set index.
void FillNode(CMapNode& node) {
    if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("member", &node);
    if (ElementCast<CMapMeshBase>(&node)) MapNodesTest::FillMesh(node);
    if (auto* object = ElementCast<CMapTileObject>(&node)) object->m_nTileSetMapIndex = 0;
}

// The second function puts into words what a node holds: the names of a mesh's material slots in
// their order, with a space after each. For other types the text is empty.
TEST_F(AllTypesTest, NodesKeepWhatTheySay) {
    TestAllMapNodeTypes(FillNode, [](CMapNode& node) {
        std::string text;
        if (auto* mesh = ElementCast<CMapMesh>(&node))
            for (const auto& slot : mesh->GetPolyMesh().GetMaterialSlots()) text += slot.name + " ";
        return text;
    });
}

// --- Transforms -----------------------------------------------------------------------------------------

TEST(Transforms, AMatrixTellsItsTurnApart) {
    // The factors act along the axes of a frame that is turned about (1, 2, 3), so unequal factors
    // give a matrix that isn't diagonal in world axes. With 0 degrees the frame is the identity
    // and the factors lie along the world axes.
    const auto scaled = [](const Vector& factors, float degrees) {
        matrix3x4_t scale, frame;
        SetScaleMatrix(factors.x, factors.y, factors.z, scale);
        MatrixBuildRotationAboutAxis(VectorNormalized({1, 2, 3}), degrees, frame);
        return TransformInFrame(scale, frame);
    };
    // These cover no scale, a plain stretch, very uneven factors, two mirrorings and a flattening
    // to zero along one axis.
    for (const Vector& factors : {Vector(1, 1, 1),
                                  Vector(2, 1, 1),
                                  Vector(0.01f, 1, 500),
                                  Vector(-1, 1, 1),
                                  Vector(3, 2, -0.5f),
                                  Vector(0, 2, 1)})
        for (const float degrees : {0.0f, 30.0f, 179.0f, 180.0f}) {
            matrix3x4_t turn, both;
            MatrixBuildRotationAboutAxis({0, 0, 1}, degrees, turn);
            // An odd number of negative factors mirrors. (3, 2, -0.5) has the product -3 and
            // counts; (0, 2, 1) has 0 and doesn't, so its turn must still be found although one
            // axis is lost.
            const bool isMirrored = factors.x * factors.y * factors.z < 0;
            // The scale is applied first and the turn after it. In the other order the stretched
            // axes would not be turned along, and the expected turn would not be the rotation part
            // of the product.
            ConcatTransforms(turn, scaled(factors, 25), both);
            const matrix3x4_t found = ExtractRotation(both);
            EXPECT_TRUE(MatrixIsOrthonormal(found));
            if (isMirrored && degrees != 0) continue; // turns and mirrorings don't come apart
            EXPECT_TRUE(Near(found, turn, 1e-3f)) << factors.x << " " << degrees;
        }
    // With all factors zero no direction is left to read a turn from, and the identity is the
    // agreed answer.
    EXPECT_EQ(ExtractRotation(scaled({0, 0, 0}, 0)), g_MatrixIdentity);
}

// Scales nodes along their own x axis while they are turned by 45 degrees. A node that took its
// angles from the scaled matrix without removing the stretch first would come out with other
// angles.
TEST_F(MapNodesTest, ScalingTurnsNothing) {
    auto* mesh = ElementCast<CMapMesh>(m_Map.CreateNodeOfType("CMapMesh", "mesh"));
    FillMesh(*mesh);
    // The cast gives the list its element type, as the other entries are CMapNode pointers
    // already.
    for (CMapNode* node : {static_cast<CMapNode*>(mesh),
                           m_Map.CreateNodeOfType("CMapCordon", ""),
                           m_Map.CreateNodeOfType("CMapEntity", ""),
                           m_Map.CreateNodeOfType("CMapGroup", ""),
                           m_Map.CreateNodeOfType("CMapGroupProxy", ""),
                           m_Map.CreateNodeOfType("CMapTransform", "")}) {
        ASSERT_TRUE(node);
        node->SetAngles({0, 45, 0});
        // The second round starts from the matrix that the node reports after the first, so an
        // error that a single scaling leaves in the matrix would show up in the angles.
        for (int i = 0; i < 2; ++i) {
            matrix3x4_t scale;
            SetScaleMatrix(2, 1, 1, scale);
            node->DoTransform(KMatrixFrom3x4(TransformInFrame(scale, node->GetTransformMatrix())));
        }
        EXPECT_EQ(node->GetAngles(), QAngle(0, 45, 0)) << node->GetTypeString();
    }
    AABB_t box;
    for (const VertexHandle_t vertex : mesh->GetPolyMesh().GetAllVertices())
        box.AddPoint(mesh->GetPolyMesh().GetPosition(vertex));
    // The mesh starts as wide as it is deep. Two scalings by 2 along x make 4, and they must have
    // reached the vertices themselves, since these positions are the mesh's own.
    EXPECT_NEAR(box.m_vMaxBounds.x - box.m_vMinBounds.x, 4 * (box.m_vMaxBounds.y - box.m_vMinBounds.y), 1e-3f);
}

TEST_F(MapNodesTest, WhatIsMirroredStaysUpright) {
    const Vector normal = VectorNormalized({4, 3, 0});
    // Reflects a point in the plane of all points whose dot product with the normal is 100. The
    // normal is (0.8, 0.6, 0), so (30, 5, 7) has 24 + 3 = 27, lies 73 short of the plane and moves
    // 146 along the normal, to (146.8, 92.6, 7).
    const auto mirror = [&](const Vector& v) { return v - normal * (2 * (DotProduct(normal, v) - 100)); };
    // Directions have no place, so the distance of the plane drops out.
    const auto mirrorDirection = [&](const Vector& v) { return v - normal * (2 * DotProduct(normal, v)); };
    for (const char* type : {"CMapEntity",
                             "CMapGroup",
                             "CMapInstance",
                             "CMapPrefab",
                             "CMapLocator",
                             "CMapCordon",
                             "CMapPhysicsPin",
                             "CMapGroupProxy"}) {
        SCOPED_TRACE(type);
        CMapNode* node = m_Map.CreateNodeOfType(type, "");
        ASSERT_TRUE(node);
        node->SetOriginAndAngles({30, 5, 7}, {0, 40, 0});
        const matrix3x4_t before = node->GetTransformMatrix();
        node->Mirror(normal, 100);
        const matrix3x4_t after = node->GetTransformMatrix();
        ExpectNear(after.Position(), mirror(before.Position()));
        // Angles can hold a turn but no mirroring. The x axis is therefore the mirror image and
        // the z axis stays up, which leaves the y axis pointing opposite to its own mirror image.
        ExpectNear(after.Column(0), mirrorDirection(before.Column(0)));
        ExpectNear(after.Column(2), {0, 0, 1});
        // Mirroring twice in the same plane must lead back to the start, within the rounding of
        // the angles.
        node->Mirror(normal, 100);
        EXPECT_TRUE(Near(node->GetTransformMatrix(), before, 1e-3f));
    }

    // The second half mirrors a whole group at x = 0, with content that keeps positions in
    // different places: mesh vertices, a key value, and the tangents of a path.
    auto* group = Make<CMapGroup>("group");
    auto* mesh = Make<CMapMesh>("mesh", group);
    FillMesh(*mesh, 8);
    mesh->SetOrigin({100, 0, 8});
    auto* lamp = Make<CMapEntity>("lamp", group);
    lamp->SetGameClassName("light_lamp");
    lamp->SetKeyValue("place", "20 30 40");
    auto* path = Make<CMapPath>("path", group);
    path->SetInterpolationType(PathInterpolationType_t::Bezier);
    for (const float x : {10.0f, 200.0f}) {
        CMapPathNode* corner = path->AddPathNode();
        corner->SetOrigin({x, 0, 8});
        corner->SetOutTangentType(BezierPathTangentType_t::Weighted);
        corner->Set(&CMapPathNode::m_vOutTangent, Vector(5, 50, 9));
    }
    // Takes a sample about a third of the way along the path, in world space. The tangents pull
    // the curve aside there, so the point comes out wrong if only the nodes are mirrored and their
    // tangents aren't.
    const auto getMiddle = [&] {
        const PathSamples_t samples = path->SamplePath(false, 10);
        return path->GetTransformMatrix().TransformVector(samples.positions[samples.positions.Count() / 3]);
    };
    const Vector middle = getMiddle();
    CUtlVector<CMapNode*> nodes{group};
    for (CMapNode* node : group->GetAllChildren()) nodes.push_back(node);
    // The group and its children are mirrored by a call each. If the group's call were passed on
    // to the children as well, they would be mirrored twice and stand where they began.
    for (CMapNode* node : nodes) node->Mirror({1, 0, 0}, 0);
    ExpectNear(getMiddle(), {-middle.x, middle.y, middle.z});
    EXPECT_STREQ(lamp->GetKeyValue("place"), "-20 30 40");
    m_Map.FrameUpdate();
    // The mesh covers 100 to 108 in x before, so it covers -108 to -100 after; y and z stay as
    // they were.
    ExpectNear(mesh->GetWorldBounds().m_vMinBounds, {-108, 0, 8});
    ExpectNear(mesh->GetWorldBounds().m_vMaxBounds, {-100, 8, 8});
    path->Mirror({1, 0, 0}, 0);
    EXPECT_EQ(path->GetOrigin(), path->GetPathNodes()[0]->GetOrigin()) << "it follows its nodes";
}

// The prefab sits two levels down, so the outer group has to ask through the inner one. A plain
// node there takes nothing away, while the prefab leaves the group only moving and turning.
TEST_F(MapNodesTest, GroupsAreNotScaledWithOtherMapsInThem) {
    auto* group = Make<CMapGroup>("group");
    auto* inner = Make<CMapGroup>("inner", group);
    Make<CMapNode>("node", inner);
    EXPECT_EQ(group->GetTransformCapabilities(), MAPTRANSFORM_ALL);
    Make<CMapPrefab>("room", inner);
    EXPECT_EQ(group->GetTransformCapabilities(), MAPTRANSFORM_MOVE | MAPTRANSFORM_ROTATE);
}

TEST_F(MapNodesTest, NodesSayHowTheyAreTransformed) {
    // The allowed column is a set of bits: 15 has the four lowest set, and 3 only the lowest two.
    const struct {
        const char* type;
        int allowed;
    } cases[] = {{"CMapGroup", 15}, {"CMapLocator", 3}, {"CMapPhysicsPin", 3}, {"CMapInstance", 3}, {"CMapCordon", 15}};
    for (const auto& [type, allowed] : cases) {
        const CMapNode* node = m_Map.CreateNodeOfType(type, "");
        ASSERT_TRUE(node) << type;
        EXPECT_EQ(node->GetTransformCapabilities(), allowed) << type;
    }
}

// --- Boxes ----------------------------------------------------------------------------------------------

TEST_F(MapNodesTest, ScalingABoxChangesItsSize) {
    auto* box = Make<CMapCordon>("work");
    EXPECT_EQ(box->GetBox().m_vMaxBounds, Vector(256, 256, 256));
    // At its default size, 512 along each axis, the box has a scaled matrix equal to the plain
    // one. Scales are full sizes, twice the 256 that the box reaches from its middle.
    EXPECT_EQ(box->GetScaledTransformMatrix(), box->GetTransformMatrix());
    matrix3x4_t matrix;
    SetScaleMatrix(2, 1, 1, matrix);
    // Column 3 is the translation, so this one matrix both stretches along world x and moves by
    // 10.
    matrix.SetColumn(3, {10, 0, 0});
    box->SetAngles({0, 90, 0}); // its own Y axis lies along X now
    box->DoTransform(KMatrixFrom3x4(matrix));
    // The stretch along world x meets the box's y axis after the turn by 90 degrees, so y doubles
    // from 512 to 1024 and the other sizes stay.
    ExpectNear(box->GetScales(), {512, 1024, 512});
    EXPECT_EQ(box->GetOrigin(), Vector(10, 0, 0));
    MatrixBuildRotationAboutAxis({0, 0, 1}, 45, matrix);
    box->DoTransform(KMatrixFrom3x4(matrix));
    // 90 degrees from before and 45 from the matrix make 135; a pure turn must leave the sizes
    // alone.
    EXPECT_NEAR(box->GetAngles().y, 135, 1e-3f);
    ExpectNear(box->GetScales(), {512, 1024, 512});
}

TEST_F(MapNodesTest, CordonsContainWhatIsSeenInThem) {
    auto* cordon = Make<CMapCordon>("work");
    auto* node = Make<CMapNode>("far away");
    node->SetOrigin({5000, 0, 0});
    m_Map.FrameUpdate();
    // A cordon in the map isn't enough: the list stays empty until cordoning is switched on at the
    // root element.
    EXPECT_TRUE(GetActiveCordons(m_Map).empty());
    m_Map.GetRootElement()->m_bIsCordoning = true;
    const CUtlVector<CMapCordon*> cordons = GetActiveCordons(m_Map);
    EXPECT_THAT(cordons, ElementsAre(cordon));
    EXPECT_FALSE(IsInsideCordons(*node, cordons));
    EXPECT_TRUE(IsInsideCordons(*cordon, cordons));
    // Without any cordons nothing is cut away, so even the far node counts as inside.
    EXPECT_TRUE(IsInsideCordons(*node, {}));

    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(node); // and shows it in the middle
    // The node itself is still at x = 5000, but the instance at the origin shows it within the
    // box, and being seen there is enough.
    EXPECT_TRUE(IsInsideCordons(*node, cordons));
    cordon->SetVisible(false);
    // The list still holds the hidden cordon, so it isn't empty and the rule for having no cordons
    // doesn't apply: a hidden cordon contains nothing.
    EXPECT_FALSE(IsInsideCordons(*node, cordons));
}

TEST_F(MapNodesTest, CordonsAreClickedWhileTheyAreSeen) {
    auto* cordon = Make<CMapCordon>("work");
    const auto isHit = [&] {
        // The ray runs down from z = 999 to -1001 at x = 256, along the side of a box of default
        // size, because the middle of a cordon can't be clicked.
        CHitTestQuery query(
            Ray_t{.start = {Vector(256, 0, 999)}, .delta = {Vector(0, 0, -2000)}, .startOffset = {}, .extents = {}});
        cordon->HitTestOwnContent(query, g_MatrixIdentity);
        return !query.GetResults().empty();
    };
    EXPECT_FALSE(isHit());
    m_Map.GetRootElement()->m_bCordonsVisible = true;
    EXPECT_TRUE(isHit());
    m_Map.GetRootElement()->m_bCordonsVisible = false;
    EXPECT_FALSE(isHit());
    // Selecting the cordon makes it clickable even while cordons are switched off.
    cordon->SetSelectionState(1);
    EXPECT_TRUE(isHit());
}

TEST_F(MapNodesTest, ImagePlanesFindTheirImage) {
    m_Workspace.Write("content/village/maps/refs/layout.png", "");
    auto* plane = Make<CImagePlaneNode>();
    EXPECT_STREQ(plane->GetDisplayName().Get(), "ImagePlane");
    CBufferString full;
    ASSERT_TRUE(g_pFullFileSystem->RelativePathToFullPath("maps/refs/layout.png", "CONTENT", &full));
    // A full path goes in and the part below the content folder is kept, so the map doesn't depend
    // on where the content lies on a disk.
    plane->SetImagePath(full.Get());
    EXPECT_STREQ(plane->GetImagePath().Get(), "maps/refs/layout.png");
    EXPECT_STREQ(plane->GetDisplayName().Get(), "ImagePlane (layout.png)");
    EXPECT_STREQ(plane->FindImageFile().Get(), full.Get());
    plane->SetImagePath("gone.png");
    EXPECT_TRUE(plane->FindImageFile().IsEmpty());
    // The sign of a scale doesn't matter for the bounds: -256 gives half of 256, which is 128. The
    // third scale is ignored, as the plane is flat.
    plane->SetScales({-256, 128, 99});
    m_Map.FrameUpdate();
    EXPECT_EQ(plane->GetLocalBounds().m_vMaxBounds, Vector(128, 64, 0));
}

TEST_F(MapNodesTest, BoxesFollowTheKeysThatTheyName) {
    auto* lamp = Make<CMapGameDataNode>();
    lamp->SetOrigin({100, 0, 0});
    // Both kinds read the same two keys. The low corner is 0 and the high one 10, so the middle is
    // 5; the local kind counts from the lamp, which stands at 100, and gets 105.
    for (const auto& [name, middle] : {std::pair("WireBox", 5.0f), std::pair("wirebox_local", 105.0f)}) {
        CFGDClassHelper description;
        description.name = name;
        EXPECT_FALSE(CreateMapHelper(description, *lamp, MapHelperLevel::ForEditing)) << "it names no keys";
        description.parameters = {"low", "high"};
        // The helper of the round before has to go first, or FindHelper could return that one.
        lamp->DestroyHelpers();
        lamp->AttachHelper(CreateMapHelper(description, *lamp, MapHelperLevel::ForEditing));
        auto* helper = lamp->FindHelper<CAlignedBoxHelper>();
        ASSERT_TRUE(helper);
        // The key is spelled in other case than the parameter, and must still be recognized.
        helper->OnKeyValueChanged("HIGH", "10 10 10");
        Vector center;
        helper->GetWorldBox().GetCenter(center);
        EXPECT_EQ(center.x, middle);
        EXPECT_EQ(helper->GetTransformCapabilities(), 3);
    }
}

// --- Markers --------------------------------------------------------------------------------------------

TEST_F(MapNodesTest, PinsStayWhileTheirParentIsSimulated) {
    auto* pin = Make<CMapPhysicsPin>("", Make<CMapNode>("body"));
    EXPECT_STREQ(pin->GetDisplayName().Get(), "Physics Pin");
    pin->SetOrigin({1, 0, 0});
    // While transforms are suspended, both setting the origin and moving by a matrix are ignored,
    // so the pin keeps x = 1. Afterwards the same move applies once and gives 1 + 5 = 6.
    pin->SetTransformsSuspended(true);
    pin->SetOrigin({2, 0, 0});
    KMatrix move;
    move.BuildTranslation(5, 5, 5);
    pin->DoTransform(move);
    EXPECT_EQ(pin->GetOrigin(), Vector(1, 0, 0));
    pin->SetTransformsSuspended(false);
    pin->DoTransform(move);
    EXPECT_EQ(pin->GetOrigin(), Vector(6, 5, 5));
}

TEST_F(MapNodesTest, MembersOfStructuresHaveDefaults) {
    auto* node = Make<CMapTestNode>();
    IToolAttr_Table* table = node->FindAttribute("EmbeddedStruct")->AsTable();
    ToolAttrPath path;
    CUtlVector<IBaseToolAttr*> members;
    // The members belong to the structure and not to the node, so the path must lead to the
    // structure first. The same path then goes into the calls on its members.
    table->GetMemberPath(node->GetPath(), &path);
    table->GetAttributes(path, members);
    IBaseToolAttr* number = FindToolAttribute(members, "int", false);
    // Without a snapshot to compare with, the default of the member is used, which is 7 here.
    // Restoring without one goes back to it as well.
    EXPECT_TRUE(number->MatchesSnapshot(path, nullptr));
    number->AsValue()->SetValueFromString(path, "9");
    EXPECT_FALSE(number->MatchesSnapshot(path, nullptr));
    EXPECT_TRUE(number->RestoreSnapshot(path));
    EXPECT_EQ(node->m_EmbeddedStruct.m_Int, 7);
}

TEST_F(MapNodesTest, SomeEnumerationsAreEditedByName) {
    auto* node = Make<CMapTestNode>();
    node->m_EnumArray.resize(1);
    IToolAttr_Array* array = node->FindAttribute("EnumArray")->AsArray();
    IBaseToolAttr* element = array->GetElement(node->GetPath(), 0);
    EXPECT_EQ(element->GetType(), TOOLATTR_STRING);
    // Names are found in any case and come back in their proper spelling. A number is taken too,
    // and is read back as the name of that value: 2 becomes SingleHull.
    for (const auto& [text, stored] :
         {std::pair("hullperelement", "HullPerElement"), {"HullPerMesh", "HullPerMesh"}, {"2", "SingleHull"}}) {
        CUtlString value;
        element->AsValue()->SetValueFromString(node->GetPath(), text);
        element->AsValue()->GetValueAsString(node->GetPath(), &value);
        EXPECT_STREQ(value.Get(), stored);
    }
    CUtlVector<ToolAttrStringChoice_t> choices;
    EXPECT_TRUE(array->GetElementStringChoices(nullptr, node->GetPath(), choices));
    ASSERT_EQ(choices.Count(), 3);
    EXPECT_STREQ(choices[1].value.Get(), "HullPerMesh");
}

// A probe box has no children and isn't a group, yet counts as valid. Its size is the full extent
// around its middle, so 10 20 30 reaches 5, 10 and 15.
TEST_F(MapNodesTest, EmptyProbeBoxesStay) {
    auto* box = Make<CDriskAudioProbeBoxNode>();
    EXPECT_TRUE(box->IsNodeValid() && !box->IsGroup());
    EXPECT_TRUE(box->SetPropertyValue("Size", "10 20 30"));
    m_Map.FrameUpdate();
    EXPECT_EQ(box->GetWorldBounds().m_vMaxBounds, Vector(5, 10, 15));
}

TEST_F(MapNodesTest, BlobsBecomeFiles) {
    auto* blob = Make<CMapOpaqueDataBlob>();
    blob->m_Path.Set("data/item.bin");
    std::vector<MapAuxiliaryFile_t> files;
    blob->SerializeAuxiliaryDataFiles(files);
    EXPECT_TRUE(files.empty()) << "there are no bytes";
    blob->m_Data.CopyArray(std::vector<uint8_t>{1, 0, 3});
    blob->SetOrigin({1, 2.5f, -3});
    blob->SerializeAuxiliaryDataFiles(files);
    // Bytes turn one blob into two files: the data under its own path, and a text beside it with
    // the extension replaced, which tells the origin.
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(files[0].name, "data/item.bin");
    EXPECT_EQ(files[1].name, "data/item.kv3");
    // The length has to be given, since the second byte is zero and would end the string.
    EXPECT_EQ(files[0].data.View(), std::string_view("\1\0\3", 3));
    EXPECT_EQ(files[1].data.View(), R"(origin  {   "x" "1.000000"  "y" "2.500000"  "z" "-3.000000" })");
    EXPECT_STREQ(blob->GetDisplayName().Get(), "Opaque Data: data/item.bin 3\n");
}

// --- Navigation links -----------------------------------------------------------------------------------

TEST_F(MapNodesTest, LinksFollowTheirLocator) {
    // A link comes with one locator as its child and keeps the locator's place as an offset from
    // itself. The test changes each side in turn and checks that the other follows.
    auto* link = Make<CMapNavLink>();
    const auto locators = link->GetAllChildrenOfType<CMapNavLinkLocator>();
    ASSERT_EQ(locators.Count(), 1);
    EXPECT_EQ(locators[0]->GetOrigin(), Vector(128, 0, 0));
    // The first two corners lie at the link and the last two at the locator, 64 to either side, in
    // order around the area.
    const Vector corners[] = {{0, 64, 0}, {0, -64, 0}, {128, -64, 0}, {128, 64, 0}};
    for (int i = 0; i < 4; ++i) ExpectNear(link->GetCorners()[size_t(i)], corners[i]);
    EXPECT_EQ(link->FindAttribute("width")->AsValue()->GetFloatRange()->step, 16);
    EXPECT_STREQ(link->FindAttribute("width")->GetEditSubType(), "") << "16 is no type";

    locators[0]->SetOrigin({200, 10, 0});
    // Moving the locator writes the offset, while moving the link carries the locator along: with
    // the link at z = 5, the offset 200 10 0 puts it at (200, 10, 5).
    EXPECT_EQ(link->m_vLocatorOffset, Vector(200, 10, 0));
    link->SetOrigin({0, 0, 5});
    EXPECT_EQ(locators[0]->GetOrigin(), Vector(200, 10, 5));

    link->SetPropertyValue("locatoroffset", "200 10 1");
    EXPECT_EQ(locators[0]->GetOrigin(), Vector(200, 10, 6));
    link->SetPropertyValue("locatoroffset", "200 10 0");
    // Moving the pivot moves the link but leaves the locator where it is in the world. The offset
    // has to shrink by the 50 that the link moved: 200 - 50 = 150.
    link->SetPivotPosition({50, 0, 5});
    EXPECT_EQ(locators[0]->GetOrigin(), Vector(200, 10, 5));
    EXPECT_EQ(link->m_vLocatorOffset, Vector(150, 10, 0));

    CMapNode* const sources[] = {link};
    auto* copy = ElementCast<CMapNavLink>(m_Map.CloneObjects(sources)[0]);
    // The copy must end up with one locator, not with a copied one beside a newly made one.
    ASSERT_EQ(copy->GetAllChildrenOfType<CMapNavLinkLocator>().Count(), 1);
    EXPECT_EQ(copy->GetAllChildrenOfType<CMapNavLinkLocator>()[0]->GetOrigin(), Vector(200, 10, 5));
    EXPECT_EQ(SaveText(m_Map).find("CMapNavLinkLocator"), std::string::npos) << "locators are in no file";
    EXPECT_FALSE(locators[0]->AddChild(Make<CMapNode>())) << "nor would the node be";
}

TEST_F(MapNodesTest, LinksAreNeverWithoutALocator) {
    auto* link = Make<CMapNavLink>();
    link->SetPropertyValue("locatoroffset", "200 10 0");
    const auto getLocators = [&] { return link->GetAllChildrenOfType<CMapNavLinkLocator>(); };
    // ASSERT_EQ leaves only this function when it fails, which keeps the next line from reading an
    // empty list. The caller goes on with the next step.
    const auto expectOne = [&](const char* when) {
        ASSERT_EQ(getLocators().Count(), 1) << when;
        EXPECT_EQ(getLocators()[0]->GetOrigin(), Vector(200, 10, 0)) << when;
    };
    // Closes the step in progress, so that the deletion becomes a step of its own that can be
    // undone. The PushUndo at the end keeps pushes and pops in balance.
    g_pDataModel->PopUndo();
    {
        const CUndoScope undo("Delete");
        // The step ends with this block, before the first check. The locator that is found then
        // stands at the place that the link's offset gives.
        m_Map.DeleteNode(getLocators()[0]);
    }
    expectOne("deleted");
    g_pDataModel->Undo();
    expectOne("undone");
    g_pDataModel->Redo();
    expectOne("redone");
    g_pDataModel->PushUndo("Test");
}

TEST_F(MapNodesTest, LinksOfAMapThatUndoLoadsHaveALocator) {
    CMapDoc room;
    ASSERT_TRUE(room.NewMap("maps/room.kmap"));
    room.CreateNode<CMapNavLink>("link");
    ASSERT_TRUE(room.SaveMapFile());
    // The prefab is made before the step is closed, so undoing the change of its map doesn't take
    // away the prefab itself, which the function below still reads.
    auto* prefab = Make<CMapPrefab>();
    const auto countLocators = [&] {
        const CMapWorld* world = prefab->GetTargetWorld();
        return world ? world->GetAllChildrenOfType<CMapNavLinkLocator>().Count() : 0;
    };
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Map File");
    prefab->SetTargetMapPath("maps/room.kmap");
    g_pDataModel->PopUndo();
    g_pDataModel->Undo();
    // Undoing takes the target away, so the prefab shows no locators. Redoing loads the map again,
    // and as locators aren't saved, the link has to get its own during the redo.
    EXPECT_EQ(countLocators(), 0);
    g_pDataModel->Redo();
    EXPECT_EQ(countLocators(), 1);
    g_pDataModel->PushUndo("Test");
}

TEST_F(MapNodesTest, UnitsAreOfferedByTheirMovement) {
    KeyValues3 units;
    // The movements of a unit can be a list or a single string. Case counts here, so the fish with
    // JUMP isn't offered, and a unit without the key is passed over. An empty choice comes first.
    ASSERT_TRUE(LoadKV3Text_NoHeader(&units, nullptr, R"({ cat = { m_vecNavLinkMovementNames = [ "walk", "jump" ] }
        dog = { m_vecNavLinkMovementNames = "jump" } fish = { m_vecNavLinkMovementNames = "JUMP" } stone = { } })"));
    std::vector<std::string> names;
    for (const ToolAttrStringChoice_t& choice : GetUnitsWithMovement(units, "jump"))
        names.push_back(choice.value.Get());
    EXPECT_THAT(names, ElementsAre("", "cat", "dog"));
}

// --- Visibility -----------------------------------------------------------------------------------------

TEST_F(MapNodesTest, LocatorsAndOverlaysBlockNoSight) {
    EXPECT_FALSE(Make<CMapLocator>()->IsVisOccluder());
    EXPECT_FALSE(Make<CMapStaticOverlay>()->IsVisOccluder());
}

TEST_F(MapNodesTest, SelectedClustersShowWhatTheySee) {
    auto* data = Make<CMapVisData>();
    CMapVisCluster* clusters[3];
    for (int i = 0; i < 3; ++i) {
        clusters[i] = Make<CMapVisCluster>("", data);
        clusters[i]->m_nCluster = i;
        AABB_t box;
        box.Init({float(i) * 10, 0, 0}, {float(i) * 10 + 5, 5, 5});
        clusters[i]->m_Boxes = {box};
    }
    // The list is indexed by cluster number. Entry 3 is set but no node has that number, so it
    // must be skipped instead of giving a null or reading past the nodes.
    clusters[0]->m_Visible = {false, false, true, true}; // the last one isn't there
    EXPECT_THAT(clusters[0]->GetVisibleClusters(), ElementsAre(clusters[2]));
    EXPECT_FALSE(clusters[0]->IsVisibleFromSelectedCluster());
    clusters[2]->SetSelectionState(1);
    // Only cluster 0 has a list in this test. Cluster 2 is selected and sees nothing by its own
    // data, so the answer must come from the list of cluster 0.
    EXPECT_TRUE(clusters[0]->IsVisibleFromSelectedCluster());
    EXPECT_THAT(clusters[0]->GetLinkedNodes(), ElementsAre(clusters[2]));

    // The clusters cover x from 0 to 5, 10 to 15 and 20 to 25. The first segment runs from cluster
    // 0 to cluster 2, the second from cluster 0 to cluster 1. With 0 and 2 selected only the first
    // is shown; with 2 alone, neither.
    data->m_Segments = {{{1, 1, 1}, {22, 1, 1}}, {{1, 1, 1}, {12, 1, 1}}};
    EXPECT_TRUE(data->GetShownSegments().empty());
    clusters[0]->SetSelectionState(1);
    ASSERT_EQ(data->GetShownSegments().size(), 1u);
    EXPECT_EQ(data->GetShownSegments()[0].end.x, 22);
    EXPECT_NE(clusters[0]->GetRenderColor(), clusters[1]->GetRenderColor());
}

// What a ray straight down finds at these places.
TEST_F(MapNodesTest, NodesWithoutAMeshCanBeClicked) {
    // The nodes stand about 1000 apart, so a ray can't meet a neighbour by mistake. The cordon
    // reaches 50 from its middle and is hit at its side, but not in its middle.
    Make<CMapCordon>("cordon")->SetScales({100, 100, 100});
    m_Map.GetRootElement()->m_bCordonsVisible = true;
    Make<CImagePlaneNode>("plane")->SetOrigin({1000, 0, 0});
    Make<CDriskAudioProbeNode>("probe")->SetOrigin({2000, 0, 0});
    Make<CDriskAudioProbeBoxNode>("probe box")->SetOrigin({3000, 0, 0});
    auto* overlay = Make<CMapStaticOverlay>("overlay");
    FillMesh(*overlay, 30);
    overlay->SetOrigin({4000, 0, 0});
    auto* path = Make<CMapPath>("path");
    for (const float x : {5000.0f, 5100.0f}) path->AddPathNode()->SetOrigin({x, 0, 0});
    m_Map.FrameUpdate();
    const struct {
        float x, y;
        const char* name;
    } cases[] = {{50, 10, "cordon"},
                 {0, 0, ""},
                 {1005, 5, "plane"},
                 {1020, 0, ""},
                 {2010, 0, "probe"},
                 {3032, 0, "probe box"},
                 {3000, 0, ""},
                 {3995, 0, "overlay"},
                 {4020, 20, ""},
                 {5050, 0, "path"},
                 {5050, 20, ""}};
    for (const auto& c : cases) {
        CHitTestQuery query({.start = {{c.x, c.y, 500}}, .delta = {{0, 0, -1000}}, .startOffset = {}, .extents = {}});
        HitTestTree(*m_Map.GetWorld(), query);
        const auto& hits = query.GetResults();
        EXPECT_STREQ(hits.empty() ? "" : static_cast<CMapNode*>(hits[0].owner)->GetName(), c.name) << c.x;
    }
}

// --- Cables ---------------------------------------------------------------------------------------------

struct CableTest : MapNodesTest {
    CableTest() {
        // The game data belongs to the editor options and outlives a test, so the classes are
        // loaded once per run. The variable holds whether that loading worked, and later tests
        // check the same result again.
        static const bool isFirst = [this] {
            m_Workspace.Write("game/village/cables.fgd", R"(
                @PointClass = path_node_generic : "Node" [ radius_scale(float) : "Scale" : "1" ]
                @PointClass = cable_static : "Cable" [ ]
                @PointClass = cable_dynamic : "Cable" [ secondary_material(string) : "Second" ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"cables.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
        cable = Make<CMapCable>();
        cable->SetInterpolationType(PathInterpolationType_t::Linear);
        for (const float x : {0.0f, 100.0f}) cable->AddPathNode()->SetOrigin({x, 0, 0});
    }
    CMapCable* cable;
};

TEST_F(CableTest, TubesFollowThePath) {
    EXPECT_STREQ(cable->GetGameClassName(), "cable_static");
    const TubeMesh_t tube = cable->BuildRenderMesh();
    // 7 rings along the path have 8 sides each and one more vertex, where the texture's two ends
    // meet: 7 * 9 = 63. Between them lie 6 stretches of 8 sides, with two triangles or 6 indices
    // per side.
    EXPECT_EQ(tube.positions.Count(), 7 * 9);
    EXPECT_EQ(tube.indices.Count(), 6 * 8 * 6);
    EXPECT_NEAR(Vector(0, tube.positions[0].y, tube.positions[0].z).Length(), 16, 1e-3f);
    EXPECT_NEAR(tube.texcoords[tube.texcoords.Count() - 1].x, 100 / 128.0f, 1e-4f);

    // An error of 0 keeps every ring, so that the vertex counts below depend on the sides alone.
    cable->Set(&CMapCable::m_flPhysicsSimplificationError, 0);
    // The solid tube has fewer sides than the drawn one. The pairs fit half the number, held
    // between 8 and 16, but not more than are drawn: 12 gives 8 and not 6, 64 gives 16 and not 32,
    // and 7 stays 7.
    for (const auto& [sides, solidSides] : {std::pair(7, 7), {12, 8}, {20, 10}, {64, 16}}) {
        cable->Set(&CMapCable::m_nNumSides, sides);
        EXPECT_EQ(cable->BuildCollisionMesh().positions.Count(), 7 * (solidSides + 1));
    }
    const int exact = cable->BuildCollisionMesh().indices.Count();
    cable->Set(&CMapCable::m_flPhysicsSimplificationError, 2);
    EXPECT_LT(cable->BuildCollisionMesh().indices.Count(), exact);
    EXPECT_TRUE(cable->GetBuilderMesh(MapMeshPart::Rendered, false));
    EXPECT_TRUE(cable->GetBuilderMesh(MapMeshPart::Collision, true));
    cable->Set(&CMapCable::m_bCollisionEnabled, false);
    // Switching collision off leaves no mesh at all for that part, rather than an empty one.
    EXPECT_FALSE(cable->GetBuilderMesh(MapMeshPart::Collision, true));
}

TEST_F(CableTest, FollowsWhatItsNodesSay) {
    const auto isHit = [&] { // beside it, at one and a half of its radius
        CHitTestQuery query(
            Ray_t{.start = {Vector(50, 24, 99)}, .delta = {Vector(0, 0, -200)}, .startOffset = {}, .extents = {}});
        cable->HitTestOwnContent(query, g_MatrixIdentity);
        return !query.GetResults().empty();
    };
    EXPECT_FALSE(isHit());
    // The radius is 16 and the ray passes at 24. A scale of 2 makes the radius 32 and the ray
    // hits; going back to 1 must miss again, so the tested shape has to follow its nodes' keys
    // both ways.
    for (CMapPathNode* node : cable->GetPathNodes()) node->SetKeyValue("radius_scale", "2");
    EXPECT_TRUE(isHit());
    for (CMapPathNode* node : cable->GetPathNodes()) node->SetKeyValue("radius_scale", "1");
    EXPECT_FALSE(isHit());
}

TEST_F(CableTest, SettingsStayWithinWhatMakesATube) {
    // Values out of range are accepted and moved to the nearest allowed one. The texture scale
    // keeps its sign and stays at least 1/256 = 0.00390625 away from zero, where zero itself
    // becomes positive.
    const struct {
        const char *name, *text, *stored;
    } cases[] = {{"numSides", "2", "3"},
                 {"numSides", "100", "64"},
                 {"textureScale", "0", "0.00390625"},
                 {"textureScale", "-0.001", "-0.00390625"},
                 {"textureScale", "1000", "256"},
                 {"radius", "-5", "0.01"}};
    for (const auto& c : cases) {
        CUtlString value;
        EXPECT_TRUE(cable->SetPropertyValue(c.name, c.text));
        EXPECT_TRUE(cable->GetPropertyValue(c.name, value));
        // Compared as numbers, since the text of a stored float can have other digits than the one
        // in the table.
        EXPECT_NEAR(K_atof(value), K_atof(c.stored), 1e-6f) << c.name << " " << c.text;
    }
    // Whatever a file says.
    std::string text = SaveText(m_Map);
    for (const auto& [name, type, value] : {std::tuple("numSides", "int", "2000000000"),
                                            {"tessellationSpacing", "float", "0.0000001"},
                                            {"textureOrientation", "int", "2"}}) {
        const std::string start = std::string("\"") + name + "\" \"" + type + "\" \"";
        // If the text isn't found, npos plus the length wraps around to one less than the length,
        // and the check below stops the test.
        const size_t place = text.find(start) + start.size();
        ASSERT_GT(place, start.size()) << name;
        text.replace(place, text.find('"', place) - place, value);
    }
    const std::string gameClass = "cable_static";
    ASSERT_NE(text.find(gameClass), text.npos);
    // An empty class name in the file must come back as the class of a static cable.
    text.replace(text.find(gameClass), gameClass.size(), "");
    m_Workspace.Write("content/village/maps/odd.kmap", text);
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/odd.kmap"));
    // The loaded map has nodes of its own, so the cable is found by the reference ID that was
    // saved with it.
    const auto* odd = ElementCast<CMapCable>(loaded.GetWorld()->FindNodeByReferenceID(cable->m_nReferenceID));
    ASSERT_TRUE(odd);
    EXPECT_EQ(odd->GetGameClassName(), gameClass);
    EXPECT_EQ(odd->m_nNumSides, 64);
    EXPECT_EQ(odd->m_flTessellationSpacing, 0.01f);
    EXPECT_EQ(odd->m_nTextureOrientation, PathTextureOrientation_t::Horizontal);
}

TEST_F(CableTest, DynamicCablesHaveTwoMaterials) {
    cable->Set(&CMapCable::m_MaterialName, "materials/rope.kmat");
    cable->Set(&CMapCable::m_LightingOriginName, "lamp");
    // A static cable lists no entity materials, even though its material is set.
    EXPECT_TRUE(cable->GetBuildInfo().entityMaterials.empty());
    // The class is recognized in any case. A dynamic cable then lists its own material first and
    // the one from its key second.
    cable->SetGameClassName("CABLE_dynamic");
    cable->SetKeyValue("secondary_material", "materials/moss.kmat");
    EXPECT_EQ(cable->GetBuildInfo().entityMeshes, MapEntityMeshes::PartsOfEntity);
    EXPECT_THAT(cable->GetBuildInfo().entityMaterials, ElementsAre("materials/rope.kmat", "materials/moss.kmat"));
    cable->AddNamePrefix("inner_");
    // The lighting origin names another node, so it must take the prefix too, or the link would
    // break when names inside an instance are changed.
    EXPECT_STREQ(cable->m_LightingOriginName.Get(), "inner_lamp");
}

TEST_F(AllTypesTest, ListenersHearOfNamesThatUndoBringsBack) {
    CMapPathNode* node = nullptr;
    CMapWorldLayer* layer = nullptr;
    {
        const CUndoScope make("Make");
        node = m_Map.CreateNode<CMapPathNode>("", m_Map.CreateNode<CMapPath>("path"));
        layer = m_Map.CreateNode<CMapWorldLayer>("layer");
    }
    int heard = 0;
    // The listener is registered after the nodes are made, so that only the renaming is counted.
    const CToolEventRegistration registration(
        GetMapEvents(), kMapNodeDescriptionChanged, ToolEventListener{&heard, [](void* count, const void*) {
                                                                          ++*static_cast<int*>(count);
                                                                      }});
    {
        const CUndoScope rename("Rename");
        node->Set(&CMapPathNode::m_PathNodeName, "end");
        layer->SetOwnLayerName("cave");
    }
    EXPECT_EQ(heard, 2);
    g_pDataModel->Undo();
    // Undoing restores two names, and both are reported again, on top of the two from the
    // renaming.
    EXPECT_EQ(heard, 4);
}

} // namespace
