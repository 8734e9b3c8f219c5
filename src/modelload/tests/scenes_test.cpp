/*
 * Loads models from FBX, DMX and SMD text and checks what becomes of scene nodes, bones, morphs
 * and texture coordinates. The scenes are built as strings, written into a workspace and loaded
 * with LoadTestModel. Some tests then sample the first sequence into a pose and compare bone
 * positions, others read the mesh data directly. Most run one scene through a table of cases,
 * where only a small piece of the model text changes.
 */
#include "animgraph/bonesetup/bonesetup.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "modeldata/modelstate.h"
#include "modelimport/tests/fbxtext.h"
#include "testmodel.h"

namespace {

using ScenesTest = ModelDocTest;

// Wraps the two sections in the least header the tests need. Both arguments have to end with a
// newline, since the closing brace follows them directly. With UpAxis 2 the z axis points up, so
// heights in these files are z values. TimeMode 6 stands for 30 frames per second.
std::string MakeFbx(const std::string& objects, const std::string& connections) {
    return R"(; FBX 7.4.0 project file
FBXHeaderExtension:  { FBXVersion: 7400 }
GlobalSettings:  {
	Properties70:  {
		P: "UpAxis", "int", "Integer", "",2
		P: "TimeMode", "enum", "", "",6
	}
}
Objects:  {
)" + objects +
           "}\nConnections:  {\n" + connections + "}\n";
}

// The body of a geometry without its head, so that several objects can use it under their own ids.
// FBX marks the last corner of a polygon by storing the complement of its index: -3 is ~2, which
// makes the triangle 0, 1, 2.
constexpr char kTriangleShape[] = R"( {
		Vertices: *9 { a: 0,0,0,10,0,0,10,10,0 }
		PolygonVertexIndex: *3 { a: 0,1,-3 }
		GeometryVersion: 124
	}
)";

// Two triangles of one name, 50 units apart, of which the second moves up by 100 within two frames.
const std::string kDoors = MakeFbx(std::string("	Geometry: 1, \"Geometry::\", \"Mesh\"") + kTriangleShape +
                                       "	Geometry: 2, \"Geometry::\", \"Mesh\"" + kTriangleShape +
                                       R"(	Model: 3, "Model::door", "Mesh" { Version: 232 }
	Model: 4, "Model::door", "Mesh" {
		Version: 232
		Properties70:  {
			P: "Lcl Translation", "Lcl Translation", "", "A",50,0,0
		}
	}
	AnimationStack: 9, "AnimStack::open", "" {
		Properties70:  {
			P: "LocalStop", "KTime", "Time", "",3079077200
		}
	}
	AnimationLayer: 10, "AnimLayer::base", "" { }
	AnimationCurveNode: 11, "AnimCurveNode::T", "" {
		Properties70:  {
			P: "d|X", "Number", "", "A",50
			P: "d|Y", "Number", "", "A",0
			P: "d|Z", "Number", "", "A",0
		}
	}
	AnimationCurve: 12, "AnimCurve::", "" {
		KeyVer: 4008
		KeyTime: *2 { a: 0,3079077200 }
		KeyValueFloat: *2 { a: 0,100 }
	}
)",
                                   R"(	C: "OO",3,0
	C: "OO",4,0
	C: "OO",1,3
	C: "OO",2,4
	C: "OO",10,9
	C: "OO",11,10
	C: "OP",11,4, "Lcl Translation"
	C: "OP",12,11, "d|Z"
)");

// Two lips of a face touch along an edge, where each vertex follows both bones. A morph opens them.
const std::string kMouth = MakeFbx(R"(	Geometry: 1, "Geometry::", "Mesh" {
		Vertices: *18 { a: 0,0,0,10,0,0,5,0,10,0,0,0,10,0,0,5,0,-10 }
		PolygonVertexIndex: *6 { a: 0,1,-3,4,3,-6 }
		GeometryVersion: 124
	}
	Geometry: 2, "Geometry::open", "Shape" {
		Version: 100
		Indexes: *4 { a: 0,1,3,4 }
		Vertices: *12 { a: 0,0,2,0,0,2,0,0,-3,0,0,-3 }
		Normals: *12 { a: 0,0,0,0,0,0,0,0,0,0,0,0 }
	}
	Model: 3, "Model::face", "Mesh" { Version: 232 }
	Model: 4, "Model::hip", "LimbNode" { Version: 232 }
	Model: 5, "Model::jaw", "LimbNode" { Version: 232 }
	Deformer: 6, "Deformer::", "Skin" { Version: 101 }
	Deformer: 7, "SubDeformer::", "Cluster" {
		Version: 100
		Indexes: *6 { a: 0,1,2,3,4,5 }
		Weights: *6 { a: 0.5,0.5,1,0.5,0.5,1 }
		Transform: *16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }
		TransformLink: *16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }
	}
	Deformer: 8, "SubDeformer::", "Cluster" {
		Version: 100
		Indexes: *4 { a: 0,1,3,4 }
		Weights: *4 { a: 0.5,0.5,0.5,0.5 }
		Transform: *16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }
		TransformLink: *16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1 }
	}
	Deformer: 9, "Deformer::", "BlendShape" { Version: 100 }
	Deformer: 10, "SubDeformer::open", "BlendShapeChannel" {
		Version: 100
		DeformPercent: 0
		FullWeights: *1 { a: 100 }
	}
)",
                                   R"(	C: "OO",3,0
	C: "OO",4,0
	C: "OO",5,4
	C: "OO",1,3
	C: "OO",6,1
	C: "OO",7,6
	C: "OO",8,6
	C: "OO",4,7
	C: "OO",5,8
	C: "OO",9,1
	C: "OO",10,9
	C: "OO",2,10
)");

// A lid at a height of 10, which moves up to 110, and a joint on it.
constexpr char kLid[] = R"(<!-- dmx encoding keyvalues2 1 format model 22 -->
"DmElement"
{
	"model" "DmeModel"
	{
		"upAxis" "string" "Z"
		"children" "element_array"
		[
			"DmeDag"
			{
				"name" "string" "lid"
				"transform" "DmeTransform"
				{
					"id" "elementid" "11111111-0000-0000-0000-000000000003"
					"position" "vector3" "0 0 10"
				}
				"shape" "DmeMesh"
				{
					"name" "string" "lidShape"
					"bindState" "DmeVertexData"
					{
						"position$0" "vector3_array" [ "0 0 0", "10 0 0", "10 10 0" ]
						"position$0Indices" "int_array" [ "0", "1", "2" ]
					}
					"faceSets" "element_array" [ "DmeFaceSet" { "faces" "int_array" [ "0", "1", "2", "-1" ] } ]
				}
				"children" "element_array" [ "DmeJoint" { "name" "string" "knob" "transform" "DmeTransform" { } } ]
			}
		]
	}
	"animationList" "DmeAnimationList"
	{
		"animations" "element_array"
		[
			"DmeChannelsClip"
			{
				"name" "string" "open"
				"timeFrame" "DmeTimeFrame" { "duration" "time" "0.0667" }
				"channels" "element_array"
				[
					"DmeChannel"
					{
						"toElement" "element" "11111111-0000-0000-0000-000000000003"
						"toAttribute" "string" "position"
						"log" "DmeVector3Log"
						{
							"layers" "element_array"
							[
								"DmeVector3LogLayer"
								{
									"times" "time_array" [ "0", "0.0667" ]
									"values" "vector3_array" [ "0 0 10", "0 0 110" ]
								}
							]
						}
					}
				]
			}
		]
	}
}
)";

} // namespace

// The channel moves only the lid, and the knob is a joint below it. The knob has to rise with the
// lid whether or not the lid becomes a bone itself.
TEST_F(ScenesTest, JointsMoveWithThePlacesOfMeshes) {
    const TestWorkspace workspace{{"content/village/models/lid.dmx", kLid}};
    for (const bool isSkinned : {false, true}) {
        const auto loaded = LoadTestModel(
            R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "models/lid.dmx" children = [
                { _class = "RenderMeshMarkup" skin_parented_transforms = )" +
            std::string(isSkinned ? "true" : "false") + R"( } ] } ] },
            { _class = "AnimationList" children = [
                { _class = "AnimFile" name = "open" source_filename = "models/lid.dmx" } ] })");
        ASSERT_TRUE(loaded);
        const CModel& model = loaded->m_Model;
        EXPECT_EQ(model.GetNumBones(), isSkinned ? 2 : 1); // without skin, the place isn't needed
        std::vector<CTransform> pose(model.GetNumBones());
        for (const float height : {10.0f, 110.0f}) {
            // The height is turned into a position within the sequence: 10 gives 0, the first key,
            // and 110 gives 1, the last.
            SampleSequence(model, 0, (height - 10) / 100, pose, {});
            float sum = 0;
            // Poses are relative to the parent, which lets one sum fit both cases. With two bones
            // the lid is at 110 and the knob adds 0; with one bone the knob has to hold the whole
            // 110 by itself.
            for (const CTransform& bone : pose) sum += bone.position.z; // the knob stands on the lid
            EXPECT_NEAR(sum, height, 0.01f) << isSkinned;
        }
    }
}

TEST_F(ScenesTest, MeshesWithoutSkinMoveWithTheirOwnPlaces) {
    // Both meshes have the same name, or none, so the name can't tell them apart. They still have
    // to become two bones.
    for (const char* name : {"door", ""}) {
        SCOPED_TRACE(name);
        // Only d|Z has a curve, so the second door keeps its x of 50 and ends at (50, 0, 100). FBX
        // counts 46186158000 ticks in a second, so two frames of 1/30 second are the 3079077200 at
        // which both the last key and the take end.
        const TestWorkspace workspace{{"content/village/models/doors.fbx", ReplaceText(kDoors, "door", name)}};
        const auto loaded = LoadTestModel(R"(
        { _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "models/doors.fbx" children = [
            { _class = "RenderMeshMarkup" skin_parented_transforms = true } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "open" source_filename = "models/doors.fbx" } ] })");
        ASSERT_TRUE(loaded);
        const CModel& model = loaded->m_Model;
        ASSERT_EQ(model.GetNumBones(), 2);
        std::vector<CTransform> pose(model.GetNumBones());
        SampleSequence(model, 0, 1, pose, {});

        const CPolygonMeshData& mesh = *loaded->m_Meshes[0];
        const auto weights = GetBoneWeights(mesh);
        // One set of weights means that each vertex follows a single bone, as a rigid part should.
        ASSERT_EQ(weights.Count(), 1);
        const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
        for (int i = 0; i < mesh.m_Vertices.Count(); ++i) {
            // The first triangle covers x from 0 to 10 and the second from 50 to 60, so 30
            // separates them without relying on the order of vertices.
            const bool isSecond = mesh.m_Vertices.m_Streams.GetStream(positions).GetValues<Vector>()[i].x > 30;
            // The mesh refers to bones by name. If the two bones shared one, this lookup would
            // lead both triangles to the same bone, and the positions below would be wrong for one
            // of them.
            const int bone = model.FindBoneIndex(mesh.GetString(weights[0][i].bone));
            // Stops the test here, because a negative index would read outside the pose.
            ASSERT_GE(bone, 0);
            EXPECT_NEAR(pose[bone].position.x, isSecond ? 50 : 0, 0.01f);
            EXPECT_NEAR(pose[bone].position.z, isSecond ? 100 : 0, 0.01f);
        }
    }
}

// The body is skinned to the head, which makes the head a bone. The hat hangs below the head in
// the scene but has no skin, so a nod would leave it where it is.
TEST_F(ScenesTest, AHatThatStaysBehindIsNamed) {
    FbxText scene;
    scene.AddObject(1, 0, "body");
    scene.AddTriangle(2, 1);
    scene.AddObject(3, 0, "head");
    scene.AddObject(4, 3, "hat");
    scene.AddTriangle(5, 4);
    scene.Add("Deformer", 6, "Deformer::", "Skin", "");
    scene.Connect(6, 2);
    // All three vertices of the body follow the head; the hat's triangle gets no cluster.
    scene.AddCluster(7, 6, 3, "0,1,2");
    scene.AddTake(10, "nod");
    scene.AddCurve(20, 10, 3, "Lcl Rotation", "Y", {{0, 0}, {5, 20}});
    const TestWorkspace workspace{{"content/village/models/man.fbx", scene.GetText()}};
    const std::string nod = R"({ _class = "AnimFile" name = "nod" source_filename = "models/man.fbx" })";
    // The warning needs both a hat without a bone and an animation. Either way of tying the hat to
    // a bone silences it, and so does leaving out the animation.
    const struct {
        std::string below, animations;
        int warnings;
    } cases[] = {
        {"", nod, 1},
        {"", "", 0}, // nothing moves
        {R"({ _class = "RenderMeshMarkup" skin_parented_transforms = true })", nod, 0},
        {R"({ _class = "SkinToSingleBone" bone_name = "head" })", nod, 0},
    };
    for (const auto& c : cases) {
        CUtlVector<ModelDocErrorEntry_t> warnings;
        ASSERT_TRUE(LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/man.fbx" children = [ )" + c.below +
                                      " ] }, " + c.animations,
                                  &warnings));
        EXPECT_EQ(warnings.Count(), c.warnings) << c.below;
        // Where no warning is expected the loop has nothing to do; otherwise the text has to name
        // both the mesh and the bone it hangs on.
        for (const ModelDocErrorEntry_t& entry : warnings)
            EXPECT_NE(entry.m_Text.find(R"("hat" hangs on the bone "head")"), entry.m_Text.npos) << entry.m_Text;
    }
}

TEST_F(ScenesTest, LipsThatTouchOpenWithTheirMorph) {
    const TestWorkspace workspace{{"content/village/models/mouth.fbx", kMouth}};
    const std::string file = R"({ _class = "RenderMeshFile" filename = "models/mouth.fbx" }, )";
    // The second member is the direction in which the file's z axis points once the skeleton is
    // applied. A turn of 90 degrees about x takes (0, 0, 1) to (0, -1, 0).
    const struct {
        std::string skeleton;
        Vector up;
    } cases[] = {
        {"", {0, 0, 1}},
        // turned about the x axis
        {R"({ _class = "Skeleton" children = [ { _class = "Bone" name = "hip" angles = [ 0.0, 0.0, 90.0 ] children = [
             { _class = "Bone" name = "jaw" } ] } ] })",
         {0, -1, 0}},
    };
    for (const auto& c : cases) {
        const auto loaded = LoadTestModel(file + c.skeleton);
        ASSERT_TRUE(loaded);
        const CPolygonMeshData& mesh = *loaded->m_Meshes[0];
        // Vertices 0 and 3, and also 1 and 4, agree in position and weights. Merging them would
        // leave four vertices and tie the lips together, though their morph offsets differ.
        EXPECT_EQ(mesh.m_Vertices.Count(), 6);
        const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
        ASSERT_EQ(mesh.m_Vertices.m_Morphs.GetCount(), 1);
        const CMeshMorph& morph = mesh.m_Vertices.m_Morphs[0];
        ASSERT_EQ(morph.GetElementIds().size(), 4);
        for (int i = 0; i < 4; ++i) {
            // Ids and offsets are parallel: entry i of the stream below belongs to the vertex with
            // id i of this list.
            const VertexHandle_t vertex{morph.GetElementIds()[i]};
            // Each lip has one vertex that doesn't move, 10 units above or below.
            float side = 0;
            // Summing the heights of a face's corners tells the lips apart. The upper one gives 0
            // + 0 + 10 = 10 and the lower one -10, while a vertex shared by both would end at 0.
            for (const FaceHandle_t face : mesh.m_Faces.GetAllHandles()) {
                const auto corners = mesh.GetVerticesOfFace(face);
                if (corners.HasElement(vertex))
                    for (const VertexHandle_t corner : corners)
                        side += DotProduct(mesh.m_Vertices.GetValue<Vector>(positions, corner), c.up);
            }
            const Vector move = morph.m_Values.GetStream(0).GetValues<Vector>()[i];
            // The upper lip opens by 2 and the lower by 3 the other way. In the turned case these
            // are (0, -2, 0) and (0, 3, 0), so the offsets have to turn along with the positions.
            EXPECT_LT((move - c.up * (side > 0 ? 2 : -3)).Length(), 0.001f) << side;
        }
    }
    // The same file, now with its morph switched off.
    const auto still = LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/mouth.fbx" children = [
        { _class = "MorphParams" disable_morph = true } ] })");
    ASSERT_TRUE(still);
    EXPECT_FALSE(still->m_Meshes[0]->HasMorphs());
}

TEST_F(ScenesTest, ModifiersFindBonesWithoutWeights) {
    // Only the arm has weights.
    std::string scene = ReplaceText(kTriangle, "1 \"arm\" 0\n", "1 \"arm\" 0\n2 \"Hand\" 1\n3 \"Tail\" 0\n");
    // SMD lists a bone twice, once in the hierarchy and once in the pose, so each added bone needs
    // a line in both places with the same id. The Hand hangs on the arm and the Tail on the hip.
    scene = ReplaceText(scene, "1 0 0 5 0 0 0\n", "1 0 0 5 0 0 0\n2 0 0 1 0 0 0\n3 0 0 1 0 0 0\n");
    const TestWorkspace workspace{{"content/village/models/triangle.smd", scene}};
    // The hip has no weights either but stays, as the arm hangs on it. Names match without regard
    // to case: "tail" removes "Tail". Taking out the arm keeps the Hand, which was its child.
    const struct {
        const char *modifier, *bones;
    } cases[] = {
        {R"(_class = "RemoveUnskinnedBones")", "hip arm "},
        {R"(_class = "RemoveBoneAndChildren" bone_names = [ "tail" ])", "hip arm Hand "},
        {R"(_class = "RemoveBoneKeepChildren" bone_names = [ "arm" ])", "hip Hand Tail "},
        {R"(_class = "LowercaseBoneNames")", "hip arm hand tail "},
    };
    for (const auto& c : cases) {
        const auto loaded =
            LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/triangle.smd" children = [ { )" +
                          std::string(c.modifier) + " } ] }");
        ASSERT_TRUE(loaded);
        std::string bones;
        // Joins the names in index order with a space after each, which is why the expected
        // strings end with one.
        for (int i = 0; i < loaded->m_Model.GetNumBones(); ++i)
            bones += loaded->m_Model.GetBoneName(i) + std::string(" ");
        EXPECT_EQ(bones, c.bones) << c.modifier;
    }
}

TEST_F(ScenesTest, OperationsFindTextureCoordinates) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    // The first corner starts at (0, 1), as the duplicated sets show. An offset of 0.25 along u
    // therefore gives (0.25, 1), while the planar map replaces the old value.
    const struct {
        const char* operation;
        std::vector<Vector2D> sets; // of the first corner
    } cases[] = {
        {R"(_class = "Offset Face UVs" offset = [ 0.25, 0 ])", {{0.25f, 1}}},
        {R"(_class = "UV Map Planar" angle = [ 90, 0, 0 ])", {{1, 0}}},
        {R"(_class = "UV Map Duplicate")", {{0, 1}, {0, 1}}},
    };
    for (const auto& c : cases) {
        const auto loaded = LoadTestModel(R"({ _class = "RenderMeshFile" filename = "models/triangle.smd" children = [
            { _class = "Mesh Operation Stack" children = [ { )" +
                                          std::string(c.operation) + " } ] } ] }");
        ASSERT_TRUE(loaded);
        std::vector<Vector2D> sets;
        CPolygonMeshData mesh = *loaded->m_Meshes[0];
        // Takes one value from each set of coordinates, so the comparison also checks how many
        // sets there are: two after the duplicate, one otherwise.
        for (CMeshDataStream* stream : mesh.m_FaceVertices.m_Streams.GetStreamsOfType(MeshStreamType::Texcoord2D))
            sets.push_back(stream->GetValues<Vector2D>()[0]);
        EXPECT_EQ(sets, c.sets) << c.operation;
    }
}
