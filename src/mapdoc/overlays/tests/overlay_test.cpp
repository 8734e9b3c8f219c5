/*
 * Checks how an overlay comes to lie on the surfaces below it, and when it is projected anew. The
 * shared fixture puts a floor and an overlay into a map; a test changes something, runs frames,
 * and mostly compares the covered area, which Project() sums over the overlay's views. Because a
 * change may be noticed in one frame and projected in the next, several tests run extra frames
 * before they measure. The later tests look at what is made of the projected surfaces: scene
 * objects, hits, material attributes, records for the map's build and baked light.
 */
#include "mapdoc/tests/nodes/nodestest.h"

#include "mapdoc/groups/group.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/rendering/mapdocrenderer.h"
#include "mathlib/color.h"
#include "standin_render/materials.h"
#include "standin_render/renderer.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// The overlay hangs 10 above the floor, well within the default projection distance of 128. It is
// 1 by 1 and the floor is wider, so an area of 1 means that all of it lies on one surface, and 0
// that it found none.
struct OverlayTest : MapNodesTest {
    CMapMesh* const floor = MakeMesh<CMapMesh>({0, 0, 0}, 4);
    CMapStaticOverlay* const overlay = MakeMesh<CMapStaticOverlay>({1, 1, 10}, 1);

    // The size sets how far the mesh reaches from its origin: an overlay of size 1 at x = 1 covers
    // x from 1 to 2.
    template <class Node> Node* MakeMesh(const Vector& origin, int size) {
        auto* node = Make<Node>();
        FillMesh(*node, size);
        node->SetOrigin(origin);
        return node;
    }
    // The area of what lies on other surfaces.
    float Project() {
        // Runs one frame itself, so a loop of two frames before it makes three in all.
        m_Map.FrameUpdate();
        float area = 0;
        // Adds up all views and all surfaces: an overlay seen in two places, or lying on two
        // floors, gives 2.
        for (const auto& view : overlay->GetViews()) {
            // Three positions in a row form a triangle, and half the length of the cross product
            // of two of its edges is its area. The unit square gives two triangles of 0.5 each.
            const CUtlVector<Vector> points = GetOverlayTriangles(view->surfaces).positions;
            for (int i = 0; i + 2 < points.Count(); i += 3)
                area += CrossProduct(points[i + 1] - points[i], points[i + 2] - points[i]).Length() / 2;
        }
        return area;
    }
};

TEST_F(OverlayTest, LiesOnTheSurfaceBelow) {
    EXPECT_NEAR(Project(), 1, 1e-3f);
    const OverlaySurface_t& surface = overlay->GetViews()[0]->surfaces.at(0);
    for (const Vector& point : surface.projection.positions) EXPECT_NEAR(point.z, 0, 1e-3f);
    for (const Vector& normal : surface.normals) ExpectNear(normal, {0, 0, 1});

    // The floor is now 510 below the overlay: beyond 128, but within the 1000 set next.
    floor->SetOrigin({0, 0, -500});
    EXPECT_EQ(Project(), 0) << "what moves away is noticed, and lies too far away";
    overlay->Set(&CMapStaticOverlay::m_flProjectionFar, 1000);
    EXPECT_NEAR(Project(), 1, 1e-3f);
    // The floor is a mesh, not a model, so this mode leaves nothing to lie on although the
    // distance would do.
    overlay->Set(&CMapStaticOverlay::m_nProjectionMode, StaticOverlayProjectionMode_t::Models);
    EXPECT_EQ(Project(), 0);
}

TEST_F(OverlayTest, NoticesThatItsSurfaceIsHiddenAndShown) {
    using enum StaticOverlayProjectionMode_t;
    // Names the floor as target, so that the same expectations hold for both modes below.
    overlay->SetTargetsText(std::to_string(floor->m_nNodeID).c_str());
    for (const StaticOverlayProjectionMode_t mode : {All, Targets}) {
        overlay->Set(&CMapStaticOverlay::m_nProjectionMode, mode);
        // Starts with the shown floor, to have a projection that hiding must take away and showing
        // must bring back.
        for (const bool isHidden : {false, true, false}) {
            CMapNode* node = floor;
            m_Map.SetNodesHidden({&node, 1}, isHidden);
            for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
            EXPECT_NEAR(Project(), isHidden ? 0 : 1, 1e-3f) << int(mode);
        }
    }
}

TEST_F(OverlayTest, NoticesThatItsSurfaceGoesAndComesBack) { // as undo does it
    EXPECT_NEAR(Project(), 1, 1e-3f);
    // The floor object lives on outside the world, so the same node with the same id can be added
    // again below.
    m_Map.GetWorld()->RemoveChild(floor);
    for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
    EXPECT_EQ(Project(), 0);
    m_Map.GetWorld()->AddChild(floor);
    for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
    EXPECT_NEAR(Project(), 1, 1e-3f);
}

TEST_F(OverlayTest, NoticesWhatMovesInsideAWorldThatIsRefreshed) { // as undo does it
    // These two far corners keep the world's box the same when the floor moves, so the move can't
    // be noticed by a change of that box. They are too far off to catch the overlay.
    for (const float corner : {-500.0f, 500.0f}) MakeMesh<CMapMesh>({corner, corner, corner}, 1);
    for (int i = 0; i < 3; ++i) m_Map.FrameUpdate();
    EXPECT_NEAR(Project(), 1, 1e-3f);
    // The world reports its own change before the floor moves. The floor's move must still get
    // through, though its parent already counts as changed.
    m_Map.GetWorld()->OnNodeChanged(MAPNODE_CHANGED);
    // From x = 100 on, the floor no longer lies under the overlay at x 1 to 2.
    floor->SetOrigin({100, 0, 0});
    for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
    EXPECT_EQ(Project(), 0);
}

TEST_F(OverlayTest, NoticesWhatInstancesMakeOfItsSurface) {
    // The order matters: the instance comes before the group in the map, so it is also visited
    // before what it shows has been brought up to date.
    auto* instance = Make<CMapInstance>(); // before what it shows
    auto* group = Make<CMapGroup>();       // whose box stays the same
    for (const float corner : {-500.0f, 500.0f}) group->AddChild(MakeMesh<CMapMesh>({corner, corner, corner}, 1));
    group->AddChild(floor);
    instance->SetOrigin({0, 0, 2000});
    // Each step starts from what the step before it left, so the calls below can't be reordered.
    // Steps that should give 0 and 1 alternate, so a change that goes unnoticed shows up as the
    // former area.
    const auto expectArea = [this](float area, const char* when) {
        for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
        EXPECT_NEAR(Project(), area, 1e-3f) << when;
    };
    expectArea(1, "in a group");
    group->OnNodeChanged(MAPNODE_CHANGED);
    floor->SetOrigin({100, 0, 0});
    expectArea(0, "moved in a group that has changed, too");
    floor->SetOrigin({});
    expectArea(1, "back");
    // What an instance targets is seen through the instance and no longer at its own place. The
    // floor thus appears 2000 higher, and none is left below the overlay.
    instance->SetTarget(group);
    expectArea(0, "an instance shows it elsewhere");
    m_Map.GetWorld()->AddChild(floor);
    expectArea(1, "out of what the instance shows");
    group->AddChild(floor);
    expectArea(0, "into it");
    // With the instance at the origin, the floor it shows is back at height 0, under the overlay.
    instance->SetOrigin({});
    expectArea(1, "the instance shows it here");
    floor->SetOrigin({100, 0, 0});
    expectArea(0, "moved in what the instance shows");
}

TEST_F(OverlayTest, IsDrawnWhereItLies) {
    const StandInRenderer renderer;
    const StandInMaterials materials;
    m_Workspace.Write("content/village/materials/b.kmat", "\"Layer0\" { }");
    CMapDocRenderer drawn(m_Map);
    const CToolViewWorlds view(drawn.GetRenderWorld(), "View");
    // Brings projection and scene objects up to date, in this order, since the objects are made
    // from the projected surfaces. It returns the overlay's last object that draws something, or
    // null; objects without draws are passed over.
    const auto findSurface = [&]() -> const CSceneObject* {
        Project();
        drawn.UpdateRenderables();
        const CSceneObject* found = nullptr;
        drawn.ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
            std::vector<CSceneObject*> objects;
            if (&node == overlay) renderable.CollectObjects(objects);
            for (const CSceneObject* object : objects)
                if (!object->draws.empty()) found = object;
        });
        return found;
    };
    // findSurface() runs a frame of its own, so the floor has had two frames before the first
    // look.
    Project(); // the floor is new in the first frame
    const CSceneObject* surface = findSurface();
    ASSERT_TRUE(surface);
    // Height 0 is the floor's: the object's bounds follow the projected surface and not the
    // overlay at height 10.
    ExpectNear(surface->bounds.m_vMinBounds, {1, 1, 0});
    ExpectNear(surface->bounds.m_vMaxBounds, {2, 2, 0});
    // Kept to compare with the buffer after the colour has changed: a new projection or a rebuilt
    // mesh would bring another one.
    const RenderBufferPtr vertices = surface->draws[0].vertices;
    overlay->SetTintColor({255, 0, 0, 255});
    EXPECT_EQ(findSurface()->draws[0].vertices, vertices) << "another colour needs no other buffers";
    const auto material = findSurface()->draws[0].material;
    // Replaces a.kmat by b.kmat for the overlay as seen without any instance, which the empty path
    // stands for. The mesh itself keeps its material.
    overlay->GetOrCreateInstanceData({}).materials = {{"materials/a.kmat", "materials/b.kmat"}};
    overlay->InvalidateRenderables();
    EXPECT_NE(findSurface()->draws[0].material, material);

    auto* instance = Make<CMapInstance>();
    instance->SetTarget(overlay);
    instance->SetOrigin({2, 1, 10});
    // The instance puts the overlay's origin at its own: the surface starts at x = 2, not at 1 + 2
    // = 3.
    ExpectNear(findSurface()->bounds.m_vMinBounds, {2, 1, 0});
}

TEST_F(OverlayTest, ItsPartsAreSelectedWhileOneSeesTheMesh) {
    TestMaterials materials;
    materials.materials["materials/a.kmat"];
    // Nothing lies within 128 below it, so whatever it draws can only be its own mesh and not a
    // projection.
    auto* shown = MakeMesh<CMapStaticOverlay>({1, 1, 900}, 1); // above nothing
    {
        const StandInRenderer renderer;
        CMapDocRenderer drawn(m_Map);
        const CToolViewWorlds view(drawn.GetRenderWorld(), "View");
        // Goes back to false to see that the parts can't be selected any more, which also leaves
        // the editor option off for whatever runs next.
        for (const bool showsMesh : {false, true, false}) {
            GetEditorOptions().m_bShowOverlayMeshes = showsMesh;
            m_Map.FrameUpdate();
            drawn.UpdateRenderables();
            std::vector<CSceneObject*> objects;
            drawn.ForEachNode([&](const CMapNode& node, const CToolRenderable& renderable) {
                if (&node == shown) renderable.CollectObjects(objects);
            });
            const auto isMesh = [](const CSceneObject* object) { return !object->draws.empty(); };
            EXPECT_EQ(std::ranges::any_of(objects, isMesh), showsMesh);
            EXPECT_EQ(shown->CanSelectParts(), showsMesh);
        }
    }
    // Comes after the block, when renderer and scene are gone, but while the test materials still
    // exist. The undo steps are wiped as well before those materials go.
    m_Map.ReleaseMapFile(); // which holds materials
    g_pDataModel->WipeUndo();
}

TEST_F(OverlayTest, ItsMarkerIsHitWhereItIsShown) {
    for (const bool isInTile : {false, true}) {
        m_Map.GetWorld()->SetHasTileObjects(isInTile);
        // A ray straight down from height 100 to -100, through the overlay's origin at (1, 1, 10),
        // where the marker is.
        CHitTestQuery query(Ray_t{.start = {{1, 1, 100}}, .delta = {{0, 0, -200}}, .startOffset = {}, .extents = {}});
        overlay->HitTestOwnContent(query, g_MatrixIdentity);
        // In a world with tile objects the marker isn't shown, so it mustn't catch the ray either.
        EXPECT_EQ(query.GetResults().empty(), isInTile);
    }
}

TEST_F(OverlayTest, LiesOnItsTargetsAlone) {
    auto* shelf = MakeMesh<CMapMesh>({0, 0, 5}, 4);
    // The shelf doesn't shield the floor: the overlay lies on both, once with an area of 1 each.
    EXPECT_NEAR(Project(), 2, 1e-3f);
    const int ids[] = {shelf->m_nNodeID, floor->m_nNodeID};
    overlay->SetProjectionTargets(ids);
    // Replaces the list just set. The repeated id is kept once, and 77 stays in the list. The mode
    // isn't set here: naming targets is enough for the floor to drop out, which leaves an area of
    // 1.
    overlay->SetTargetsText(CUtlString::CreateFormatted("77 %i %i", ids[0], ids[0]));
    EXPECT_EQ(overlay->GetTargetsText(), CUtlString::CreateFormatted("%i 77", ids[0]));
    EXPECT_NEAR(Project(), 1, 1e-3f);
    // Ends the step that is open so far, so that the next choice gets an undo step of its own.
    // Undo then takes back this choice alone, and the shelf is the target again.
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Choose Another");
    overlay->SetProjectionTargets({&ids[1], 1});
    g_pDataModel->PopUndo();
    const auto getHeight = [&] {
        Project();
        return GetOverlayTriangles(overlay->GetViews()[0]->surfaces).positions[0].z;
    };
    EXPECT_NEAR(getHeight(), 0, 1e-3f);
    g_pDataModel->Undo();
    EXPECT_NEAR(getHeight(), 5, 1e-3f);
    // Opens a step again in place of the one ended above, so that pushes and pops balance and the
    // cloning is recorded in it.
    g_pDataModel->PushUndo("Test");

    CMapNode* const sources[] = {shelf, overlay};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    // The copy refers to the copied shelf, since both were cloned together. An id that isn't among
    // the clones, such as 77, is kept as it is.
    EXPECT_THAT(static_cast<CMapStaticOverlay*>(copies[1])->m_ProjectionTargets.Get(),
                ElementsAre(int(copies[0]->m_nNodeID), 77));
}

TEST_F(OverlayTest, IsProjectedWhereverItIsSeen) {
    auto* group = Make<CMapGroup>("decals");
    group->AddChild(overlay);
    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(group);
    instance->SetOrigin({1, 1, 0});
    EXPECT_NEAR(Project(), 1, 1e-3f);
    // One view, not two: as target of an instance, the group isn't seen at its own place as well.
    ASSERT_EQ(overlay->GetViews().size(), 1u);
    EXPECT_TRUE(overlay->FindView({instance}));
    auto* second = Make<CMapInstance>("second");
    second->SetTarget(group);
    // The second instance stands at the origin, so the overlay is seen twice over the floor, with
    // an area of 1 for each view.
    EXPECT_NEAR(Project(), 2, 1e-3f);
    EXPECT_TRUE(overlay->GetStaticOverlays().empty()) << "there are two of it";
    m_Map.DeleteNode(second);
    Project();
    EXPECT_EQ(overlay->GetStaticOverlays().size(), 1u);
    // Out of the group, it is seen directly, by the empty path. The view through the instance is
    // replaced, and the new one must get surfaces of its own.
    m_Map.GetWorld()->AddChild(overlay);
    Project();
    EXPECT_FALSE(overlay->FindView({})->surfaces.empty());
    group->AddChild(overlay);
    Project();
    EXPECT_FALSE(overlay->FindView({instance})->surfaces.empty());
}

TEST_F(OverlayTest, IsProjectedOnlyWhenThatChanges) {
    auto* other = MakeMesh<CMapStaticOverlay>({1, 1, 10}, 1);
    for (int frame = 0; frame < 2; ++frame) Project(); // the floor has come
    // No frame runs between a change and this look, as a frame would project the overlay and clear
    // the flag.
    const auto isDirty = [this] { return overlay->GetViews()[0]->isDirty; };
    overlay->SetPropertyValue("renderAmt", "100");
    overlay->SetPropertyValue("rendercolor", "255 0 0");
    overlay->SetPropertyValue("renderOrder", "7");
    // Colour and alpha are set apart but kept together: the colour set after the alpha leaves the
    // 100 alone.
    EXPECT_EQ(overlay->GetRenderColor(), (Color{255, 0, 0, 100}));
    EXPECT_FALSE(isDirty());
    // The other overlay moves right above this one, yet overlays don't lie on each other, so this
    // one has no reason to be projected again.
    other->SetOrigin({1, 1, 20});
    m_Map.FrameUpdate();
    EXPECT_FALSE(isDirty());
    overlay->SetPropertyValue("projectionFar", "5");
    EXPECT_TRUE(isDirty());
}

TEST_F(OverlayTest, UsersChooseEachOfItsMaterials) {
    CTolmerPolyMesh& mesh = overlay->GetPolyMesh();
    CUtlVector<IBaseToolAttr*> attributes;
    overlay->GetAttributes(overlay->GetPath(), attributes);
    EXPECT_FALSE(overlay->HasProperty("Physics Type"));
    IBaseToolAttr* list = FindToolAttribute(attributes, "Materials", false);
    ASSERT_TRUE(list);
    // With a single material the list is hidden, and the plain "Material" property is offered
    // instead.
    EXPECT_TRUE(list->IsHidden(overlay->GetPath()));
    {
        // The mesh is changed within the guard's scope. The checks come after it has closed, when
        // the overlay has learned of the change.
        const CPolygonMeshChangeGuard change(mesh, "Second material");
        mesh = MakeGrid(2, 1);
        EnsureStandardStreams(mesh);
        const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
        AssignMaterialToFaces(mesh, {{faces[0]}}, "materials/a.kmat");
        AssignMaterialToFaces(mesh, {{faces[1]}}, "materials/b.kmat");
    }
    // The same attribute as before: its state is worked out from the mesh when asked, so it
    // needn't be fetched again.
    EXPECT_FALSE(list->IsHidden(overlay->GetPath()));
    IToolAttr_Array* elements = list->AsArray();
    // The list has one element for each material of the mesh, so users may exchange elements but
    // not add any.
    EXPECT_FALSE(elements->IsEditable() || elements->InsertElement(overlay->GetPath(), 0));
    IBaseToolAttr* second = elements->GetElement(overlay->GetPath(), 1);
    EXPECT_STREQ(second->GetName(), "Material");
    EXPECT_EQ(second->GetEditKind(), EDIT_RESOURCE);
    EXPECT_TRUE(second->AsValue()->SetValueFromString(overlay->GetPath(), "materials/c.kmat"));
    EXPECT_THAT(overlay->GetMaterialNames(), ElementsAre("materials/a.kmat", "materials/c.kmat"));
}

TEST_F(OverlayTest, TheBuilderGetsItsPolygons) {
    Project();
    // Below the range that the field accepts, which starts at 0; the record must carry 0.
    overlay->Set(&CMapStaticOverlay::m_nRenderOrder, -3);
    overlay->Set(&CMapMesh::m_TintColor, Color{255, 128, 0, 255});
    overlay->SetMaterialName("materials/b.kmat");
    const std::vector<StaticOverlayInstance_t> records = overlay->GetStaticOverlays();
    ASSERT_EQ(records.size(), 1u);
    EXPECT_STREQ(records[0].m_MaterialName.Get(), "materials/b.kmat");
    EXPECT_EQ(records[0].m_nRenderOrder, 0);
    EXPECT_EQ(records[0].m_Color, (Color{255, 128, 0, 255}));
    ASSERT_EQ(records[0].m_Pieces.Count(), 1);
    // The square arrives as one polygon with four corners. As triangles it would have six
    // positions.
    EXPECT_EQ(records[0].m_Pieces[0].positions.Count(), 4);
    EXPECT_EQ(records[0].m_Pieces[0].texCoords.Count(), 4);

    CMapNodeProviders providers;
    using Part = MapMeshPart;
    EXPECT_EQ(providers.Get(overlay)->GetStaticOverlays().size(), 1u);
    // The overlay reaches the build only through its records, and the floor only as a mesh.
    // Otherwise the overlay's own mesh would be built, too, hanging in the air.
    EXPECT_FALSE(providers.Get(overlay)->GetMesh(Part::Rendered, false)) << "it is no mesh of the map";
    EXPECT_TRUE(providers.Get(floor)->GetMesh(Part::Rendered, false));
    EXPECT_TRUE(providers.Get(floor)->GetStaticOverlays().empty());
}

TEST_F(OverlayTest, BakedLightIsTakenFromTheNearestPlaces) {
    Project();
    const Vector bright(1, 0.5f, 0.25f);
    const Vector4D lighting[] = {LinearToRgbm(bright), LinearToRgbm(Vector())};
    // The first place is the middle of the projected square, the second far outside. All corners
    // are about 0.7 from the first, so they must take the bright light and nothing of the black
    // one.
    const Vector positions[] = {{1.5f, 1.5f, 0}, {100, 100, 0}};
    CMapStaticOverlay::View_t& view = *overlay->GetViews()[0];
    overlay->SetBakedLighting(view, lighting, positions);
    const auto expectLight = [&](const Vector& expected) {
        // Fetched anew at each call, since a projection replaces the surfaces. Light is stored per
        // position, so both counts must agree.
        const OverlaySurface_t& surface = overlay->GetViews()[0]->surfaces.at(0);
        ASSERT_EQ(surface.lighting.Count(), surface.projection.positions.Count());
        for (const Vector4D& light : surface.lighting) ExpectNear(RgbmToLinear(light), expected, 0.02f);
    };
    expectLight(bright);
    // The square now covers x from 1.25 to 2.25 and is still nearest to the bright place. The
    // light given before must be applied to the new positions.
    overlay->SetOrigin({1.25f, 1, 10});
    Project();
    expectLight(bright); // it stays when the overlay is projected again
    // Both lights are now at one place some 48 away. Black is expected, neither the bright light
    // nor a blend of the two.
    overlay->SetBakedLighting(*overlay->GetViews()[0], lighting, std::vector<Vector>(2, {50, 0, 0}));
    expectLight({});
}

} // namespace
