/*
 * Tests how model files of several formats become documents with meshes, bones, animations,
 * attachments and morphs. One small scene exists as SMD, FBX and DMX text; a workspace holds these
 * texts as files, and tests of odd input replace pieces of them before they load. Many tests go
 * through GetMeshFileLoader and look at the document that results, while others call a reader or a
 * function on Scene directly and look at the scene itself. The expected numbers depend on the
 * texts at the top, so a change there reaches many tests.
 */
#include "fbxtext.h"
#include "modelimport/formats.h"
#include "modelimport/modelimport.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "modeldoc/animation/animation.h"
#include "modeldoc/animation/morphs.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modeldoc/tests/testdocument.h"
#include "morv0/files.h"

namespace {

// A square of 10 units that hangs on two bones, the second of which moves up by 4 within two frames.
constexpr char kSmd[] = R"(version 1
nodes
0 "hip" -1
1 "arm.L" 0
end
skeleton
time 0
0 1 0 0 0 0 0
1 0 0 5 0 0 0
time 2
1 0 0 9 0 0 0
end
triangles
materials/wood.kmat
0 0 0 0 0 0 1 0 0 2 0 0.25 1 0.75
0 10 0 0 0 0 1 1 0
1 10 10 0 0 0 1 1 1
materials/wood.kmat
0 0 0 0 0 0 1 0 0 2 0 0.25 1 0.75
1 10 10 0 0 0 1 1 1
0 0 10 0 0 0 1 0 1
end
)";

// The same square and bones with Y up and a hip that is scaled by 10. The corner 10,0,-10 is
// 10,10,0 once Z is up. The arm lies 0.5 above the hip, which the scale makes 5, and its curve
// ends at 0.9, which makes 9. The index -4 stands for corner 3 and ends the polygon. The clusters
// give corner 0 to the hip by 0.25 and to the arm by 0.75, corners 1 and 3 to the hip and corner 2
// to the arm. Each Transform is the inverse of its TransformLink.
constexpr char kFbx[] = R"(; FBX 7.4.0 project file
FBXHeaderExtension:  {
	FBXHeaderVersion: 1003
	FBXVersion: 7400
}
GlobalSettings:  {
	Version: 1000
	Properties70:  {
		P: "UpAxis", "int", "Integer", "",1
		P: "TimeMode", "enum", "", "",6
	}
}
Objects:  {
	Geometry: 1, "Geometry::square", "Mesh" {
		Vertices: *12 { a: 0,0,0,10,0,0,10,0,-10,0,0,-10 }
		PolygonVertexIndex: *4 { a: 0,1,2,-4 }
		GeometryVersion: 124
		LayerElementMaterial: 0 {
			MappingInformationType: "AllSame"
			ReferenceInformationType: "IndexToDirect"
			Materials: *1 { a: 0 }
		}
		Layer: 0 {
			Version: 100
			LayerElement:  {
				Type: "LayerElementMaterial"
				TypedIndex: 0
			}
		}
	}
	Model: 2, "Model::square", "Mesh" { Version: 232 }
	Model: 3, "Model::hip", "LimbNode" {
		Version: 232
		Properties70:  {
			P: "Lcl Translation", "Lcl Translation", "", "A",1,0,0
			P: "Lcl Scaling", "Lcl Scaling", "", "A",10,10,10
		}
	}
	Model: 4, "Model::arm.L", "LimbNode" {
		Version: 232
		Properties70:  {
			P: "Lcl Translation", "Lcl Translation", "", "A",0,0.5,0
		}
	}
	Material: 5, "Material::wood", "" {
		Version: 102
		Properties70:  {
			P: "kmatPath", "KString", "", "U", "materials/wood.kmat"
		}
	}
	Deformer: 6, "Deformer::", "Skin" { Version: 101 }
	Deformer: 7, "SubDeformer::", "Cluster" {
		Version: 100
		Indexes: *3 { a: 0,1,3 }
		Weights: *3 { a: 0.25,1,1 }
		Transform: *16 { a: 0.1,0,0,0,0,0.1,0,0,0,0,0.1,0,-0.1,0,0,1 }
		TransformLink: *16 { a: 10,0,0,0,0,10,0,0,0,0,10,0,1,0,0,1 }
	}
	Deformer: 8, "SubDeformer::", "Cluster" {
		Version: 100
		Indexes: *2 { a: 0,2 }
		Weights: *2 { a: 0.75,1 }
		Transform: *16 { a: 0.1,0,0,0,0,0.1,0,0,0,0,0.1,0,-0.1,-0.5,0,1 }
		TransformLink: *16 { a: 10,0,0,0,0,10,0,0,0,0,10,0,1,5,0,1 }
	}
	AnimationStack: 9, "AnimStack::wave", "" {
		Properties70:  {
			P: "LocalStop", "KTime", "Time", "",3079077200
		}
	}
	AnimationLayer: 10, "AnimLayer::base", "" { }
	AnimationCurveNode: 11, "AnimCurveNode::T", "" {
		Properties70:  {
			P: "d|X", "Number", "", "A",0
			P: "d|Y", "Number", "", "A",0.5
			P: "d|Z", "Number", "", "A",0
		}
	}
	AnimationCurve: 12, "AnimCurve::", "" {
		Default: 0.5
		KeyVer: 4008
		KeyTime: *2 { a: 0,3079077200 }
		KeyValueFloat: *2 { a: 0.5,0.9 }
	}
}
Connections:  {
	C: "OO",2,0
	C: "OO",3,0
	C: "OO",4,3
	C: "OO",1,2
	C: "OO",5,2
	C: "OO",6,1
	C: "OO",7,6
	C: "OO",3,7
	C: "OO",8,6
	C: "OO",4,8
	C: "OO",10,9
	C: "OO",11,10
	C: "OP",11,4, "Lcl Translation"
	C: "OP",12,11, "d|Y"
}
)";

// The same scene with Z up. The joints and the arm's transform have ids because other places refer
// to them: jointList names the joints, and the channel moves the element whose id ends in 3. With
// a jointCount of 2, each corner has two entries in the blend arrays, so the first pair is 0.25 of
// joint 0 and 0.75 of joint 1. The -1 in faces ends the polygon. The attachment and the second
// texture coordinates are found in this form only.
constexpr char kDmx[] = R"(<!-- dmx encoding keyvalues2 1 format model 22 -->
"DmElement"
{
	"model" "DmeModel"
	{
		"upAxis" "string" "Z"
		"jointList" "element_array" [ "element" "11111111-0000-0000-0000-000000000001", "element" "11111111-0000-0000-0000-000000000002" ]
		"children" "element_array"
		[
			"DmeJoint"
			{
				"id" "elementid" "11111111-0000-0000-0000-000000000001"
				"name" "string" "hip"
				"transform" "DmeTransform" { "position" "vector3" "1 0 0" }
				"children" "element_array"
				[
					"DmeJoint"
					{
						"id" "elementid" "11111111-0000-0000-0000-000000000002"
						"name" "string" "arm.L"
						"transform" "DmeTransform"
						{
							"id" "elementid" "11111111-0000-0000-0000-000000000003"
							"position" "vector3" "0 0 5"
						}
						"children" "element_array"
						[
							"DmeDag"
							{
								"transform" "DmeTransform" { "position" "vector3" "0 0 2" }
								"shape" "DmeAttachment" { "name" "string" "grip" }
							}
						]
					}
				]
			},
			"DmeDag"
			{
				"name" "string" "square"
				"shape" "DmeMesh"
				{
					"name" "string" "square"
					"baseStates" "element_array"
					[
						"DmeVertexData"
						{
							"name" "string" "bind"
							"jointCount" "int" "2"
							"position$0" "vector3_array" [ "0 0 0", "10 0 0", "10 10 0", "0 10 0" ]
							"position$0Indices" "int_array" [ "0", "1", "2", "3" ]
							"texcoord$0" "vector2_array" [ "0 0" ]
							"texcoord$0Indices" "int_array" [ "0", "0", "0", "0" ]
							"texcoord$1" "vector2_array" [ "0.25 0.5" ]
							"texcoord$1Indices" "int_array" [ "0", "0", "0", "0" ]
							"blendweights$0" "float_array" [ "0.25", "0.75", "1", "0", "0", "1", "1", "0" ]
							"blendindices$0" "int_array" [ "0", "1", "0", "1", "0", "1", "0", "1" ]
						}
					]
					"faceSets" "element_array"
					[
						"DmeFaceSet"
						{
							"faces" "int_array" [ "0", "1", "2", "3", "-1" ]
							"material" "DmeMaterial" { "mtlName" "string" "materials/wood.kmat" }
						}
					]
				}
			}
		]
	}
	"animationList" "DmeAnimationList"
	{
		"animations" "element_array"
		[
			"DmeChannelsClip"
			{
				"name" "string" "wave"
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
									"values" "vector3_array" [ "0 0 5", "0 0 9" ]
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

// The same scene as programs of other years write it.
std::string MakeOldDmx() {
    std::string text = kDmx;
    // The first pair is spelled out so that the type of the list can be deduced; the other braces
    // then convert to it. Times in the old form are whole numbers in ten-thousandths of a second,
    // so 0.0667 becomes 667.
    for (const auto& [present, old] : {std::pair("model 22 -->", "model 1 -->"),
                                       {"position$0", "positions"},
                                       {"texcoord$0", "textureCoordinates"},
                                       {"blendweights$0", "jointWeights"},
                                       {"blendindices$0", "jointIndices"},
                                       {"\"duration\" \"time\"", "\"durationTime\" \"float\""},
                                       {"\"time_array\" [ \"0\", \"0.0667\" ]", "\"int_array\" [ \"0\", \"667\" ]"}}) {
        // Without this check, a change to kDmx could leave a piece unreplaced, and the old form
        // would quietly be tested with a new one in it.
        EXPECT_NE(text.find(present), text.npos) << present;
        text = ReplaceText(text, present, old);
    }
    return text;
}

using ModelImport = ModelDocTest;

TestWorkspace MakeWorkspace() {
    // flat.dmx differs from square.dmx only in the encoding that its first line names; its
    // elements are still nested. text.fbx is there for the test of files that can't be read.
    return TestWorkspace{{"content/village/models/square.smd", kSmd},
                         {"content/village/models/square.fbx", kFbx},
                         {"content/village/models/square.dmx", kDmx},
                         {"content/village/models/old.dmx", MakeOldDmx()},
                         {"content/village/models/flat.dmx", ReplaceText(kDmx, "keyvalues2", "keyvalues2_flat")},
                         {"content/village/models/text.fbx", "no scene"},
                         {"content/village/materials/wood.kmat", ""}};
}

} // namespace

TEST_F(ModelImport, FormatsGiveTheSameModel) {
    const TestWorkspace workspace = MakeWorkspace();
    for (const char* path :
         {"models/square.dmx", "models/old.dmx", "models/flat.dmx", "models/square.fbx", "models/square.smd"}) {
        SCOPED_TRACE(path);
        CModelDocErrorList errors;
        // Both flags are needed, as the checks below look at the mesh and at the take of the same
        // document.
        const CModelDocCompileSource source(
            GetMeshFileLoader(), path, MODELDOC_LOAD_MESHES | MODELDOC_LOAD_ANIMATIONS, &errors);
        // The message is evaluated only if the check fails, so it reads the first error just when
        // there is no document.
        ASSERT_TRUE(source.GetDocument()) << errors.m_Errors[0].m_Text;
        const CModelDocNode& root = *source.GetDocument()->GetRootNode();

        const auto meshes = root.GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All);
        ASSERT_EQ(meshes.Count(), 1);
        const CPolygonMeshData& mesh = *meshes[0]->GetMeshData();
        EXPECT_STREQ(meshes[0]->GetName(), "square");
        EXPECT_STREQ(mesh.GetMaterialName(0), "materials/wood.kmat");
        // The SMD file repeats corners in its two triangles, so its six corners have to be joined
        // into four vertices.
        EXPECT_EQ(mesh.m_Vertices.Count(), 4);
        const MeshBounds_t bounds = ComputePositionBounds(mesh);
        EXPECT_LT((bounds.mins - Vector(0, 0, 0)).Length(), 1e-5f);
        // This also checks the up axis of the FBX file: unturned, its square would reach from -10
        // to 0 along Z and have no extent along Y.
        EXPECT_LT((bounds.maxs - Vector(10, 10, 0)).Length(), 1e-5f);
        const CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
        // Neither the FBX nor the DMX text contains normals, so for these the import has to make
        // the stream itself.
        const int normals = streams.FindStreamByType(MeshStreamType::Normal3D);
        ASSERT_GE(normals, 0);
        for (const Vector& normal : streams.GetStream(normals).GetValues<Vector>())
            EXPECT_NEAR(normal.Length(), 1, 1e-3f);
        const auto weights = GetBoneWeights(mesh);
        // The first index is the slot and the second the vertex. Vertex 0 hangs on both bones, so
        // two slots are needed: the arm with 0.75 comes before the hip with 0.25. The dot in arm.L
        // has become an underscore, and later lookups have to use that name.
        ASSERT_EQ(weights.Count(), 2);
        EXPECT_STREQ(mesh.GetString(weights[0][0].bone), "arm_L"); // the stronger one first
        EXPECT_FLOAT_EQ(weights[0][0].weight, 0.75f);
        EXPECT_FLOAT_EQ(weights[1][0].weight, 0.25f);

        const CBoneList bones = GatherSkeleton(*source.GetDocument());
        ASSERT_EQ(bones.Count(), 2);
        // The hip at 1,0,0 and the arm at 0,0,5 above it add up to this. In the FBX file the 5
        // comes from 0.5 times the scale of the hip.
        EXPECT_LT((bones.GetModelTransform(1).position - Vector(1, 0, 5)).Length(), 1e-4f);
        // The scale of 10 in the FBX file must have gone into the offsets of the children and not
        // remain on the bone, or it would count twice.
        EXPECT_NEAR(bones[0].transform.scale, 1, 1e-5f);

        const auto takes = root.GetChildrenOfType<CModelDocAnim>(ModelDocDepth::All);
        ASSERT_EQ(takes.Count(), 1);
        const CAnimFrameData& frames = takes[0]->m_Frames;
        // Frames 0 and 2 both count, and frame 1 has to be filled in, since the files have keys at
        // the two ends only.
        ASSERT_EQ(frames.GetFrameCount(), 3);
        const int arm = frames.FindStream("arm_L", MeshStreamType::Transform);
        const Vector first = frames.GetStream(arm).GetFrame<CTransform>(0).position;
        const Vector last = frames.GetStream(arm).GetFrame<CTransform>(2).position;
        // The distance is 9 - 5 in SMD and DMX, and (0.9 - 0.5) * 10 in FBX.
        EXPECT_NEAR((last - first).Length(), 4, 1e-3f);
    }
}

// The up axis can come from a string, from a number in an axis system or from the program that
// wrote the file. Each case puts its text in place of the line in kDmx. In an axis system 2 means
// Y and 3 means Z, and it wins over the string: "Y" together with 3 gives Z. Maya without any axis
// gives Y.
TEST_F(ModelImport, ElementFilesSayWhatIsUp) {
    const auto axes = [](const char* axis) {
        return CUtlString::CreateFormatted("\"axisSystem\" \"DmeAxisSystem\" { \"upAxis\" \"int\" \"%s\" }", axis);
    };
    const std::string textZ = "\"upAxis\" \"string\" \"Z\"", textY = "\"upAxis\" \"string\" \"Y\"";
    const struct {
        std::string text;
        bool isY;
    } cases[] = {{textZ, false},
                 {textY, true},
                 {axes("2"), true},
                 {textZ + axes("2"), true}, // of files that have both, the element knows it
                 {textY + axes("3"), false},
                 {"\"exportTags\" \"DmeExportTags\" { \"app\" \"string\" \"Maya\" }", true}};
    for (const auto& c : cases) {
        const TestWorkspace workspace{{"content/village/models/square.dmx", ReplaceText(kDmx, textZ, c.text)}};
        Scene scene;
        // The readers take a full path, in which the workspace lies below c:/, and return an error
        // text that is empty on success.
        EXPECT_EQ(ReadDmxScene("c:/content/village/models/square.dmx", scene), "");
        // The bool becomes 0 or 1 here, so the up vector has to have exactly that length along Y.
        EXPECT_EQ(scene.up.y, c.isY) << c.text;
    }
}

// Adds a second square without a skin, which hangs directly on the arm. Whether its vertices are
// bound to that bone depends on the setting of the mesh file.
TEST_F(ModelImport, MeshesHangOnBonesOfOtherMeshes) {
    const TestWorkspace workspace = MakeWorkspace();
    std::string text = kFbx;
    const size_t geometry = text.find("\tGeometry: 1"), end = text.find("\tModel: 2");
    // The copy of the geometry gets the id 20 and goes in front of the first model. Two objects
    // with one id would make the connections ambiguous.
    text = ReplaceText(
        text, "\tModel: 2", ReplaceText(text.substr(geometry, end - geometry), ": 1,", ": 20,") + "\tModel: 2");
    // The old connection is kept and the new one is added after it, so the first square stays
    // under its own model while the copy goes under model 4, the arm.
    workspace.Write("content/village/models/hat.fbx",
                    ReplaceText(text, "\tC: \"OO\",1,2\n", "\tC: \"OO\",1,2\n\tC: \"OO\",20,4\n"));
    for (const bool isSkinned : {false, true}) {
        CModelDoc document;
        auto* file = document.Create<CModelDocRenderMeshFile>("hat");
        file->SetFileName("models/hat.fbx");
        // The markup is a child of the file node, and it has to be there before PrepareCompile
        // runs.
        document.Create<CModelDocRenderMeshMarkup>("", file)->Set(&CModelDocRenderMeshMarkup::m_bSkinParentedTransforms,
                                                                  isSkinned);
        ModelDocCompileExpansion out;
        CModelDocErrorList errors;
        // PrepareCompile reports through the expansion, so the list has to be attached before the
        // call.
        out.m_pErrors = &errors;
        ASSERT_EQ(file->PrepareCompile(GetMeshFileLoader(), out), MODELDOC_COMPILE_PRODUCED);
        EXPECT_TRUE(errors.m_Warnings.empty());
        EXPECT_EQ(GatherSkeleton(document).Count(), 2);
        const CPolygonMeshData& mesh = *out.m_Nodes.at(0)->GetMeshData();
        int onArm = 0; // with their whole weight
        const auto weights = GetBoneWeights(mesh);
        for (const BoneWeight_t& weight : weights[0])
            onArm += weight.weight == 1 && mesh.GetString(weight.bone) == std::string("arm_L");
        // The first square has one vertex that belongs wholly to the arm; vertex 0 has only 0.75
        // of it and doesn't count. With the setting, the four vertices of the copy join it, which
        // makes 5.
        EXPECT_EQ(onArm, isSkinned ? 5 : 1);
    }
}

// The attachment has its name on the shape, while its offset comes from the node around it and its
// bone from the joint above that. It arrives although only meshes are asked for.
TEST_F(ModelImport, ElementFilesHaveAttachmentsAndFurtherTextureCoordinates) {
    const TestWorkspace workspace = MakeWorkspace();
    CModelDocErrorList errors;
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/square.dmx", MODELDOC_LOAD_MESHES, &errors);
    ASSERT_TRUE(source.GetDocument());
    const CModelDocAttachment* grip = FindAttachment(source.GetDocument(), "grip");
    ASSERT_TRUE(grip);
    EXPECT_EQ(grip->m_ParentBoneName, "arm_L");
    EXPECT_EQ(grip->m_vRelativeOrigin, Vector(0, 0, 2));
    const CPolygonMeshData& mesh =
        *source.GetDocument()->GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)[0]->GetMeshData();
    const int second = mesh.m_FaceVertices.m_Streams.FindStreamByName("texcoord$1");
    ASSERT_GE(second, 0);
    // The array has a single value that all four corners refer to, so any corner would do.
    EXPECT_EQ(mesh.m_FaceVertices.m_Streams.GetStream(second).GetValues<Vector2D>()[0], Vector2D(0.25f, 0.5f));
}

TEST_F(ModelImport, PaintedClothSettingsAreStreamsOfTheirOwn) {
    // A triangle, as text FBX and element file, whose last corner has the number 0.5 or the colour 128.
    FbxText fbx;
    // Parent 0 is the root of the scene, as in the connections of kFbx.
    fbx.AddObject(1, 0, "cape");
    fbx.Add("Geometry",
            2,
            "Geometry::",
            "Mesh",
            "Vertices: *9 { a: 0,0,0,1,0,0,0,1,0 }\nPolygonVertexIndex: *3 { a: 0,1,-3 }\n" +
                FbxText::GetLayers(
                    {{"Color", "cloth_mass", "Colors: *8 { a: 1,1,1,1,0.5,0.5,0.5,1 }\nColorIndex: *3 { a: 0,0,1 }\n"},
                     {"Color", "cloth_red", "Colors: *4 { a: 1,0,0,1 }\nColorIndex: *3 { a: 0,0,0 }\n"}}));
    fbx.Connect(2, 1);
    // The element file is the square of kDmx with two settings more. Its indices 0, 0, 1, 0 give
    // the third of its four corners the value 0.5.
    const std::string dmx = ReplaceText(kDmx,
                                        "\"texcoord$0\"",
                                        "\"cloth_drag$0\" \"float_array\" [ ]\n" // nobody has painted it
                                        "\"cloth_mass$0\" \"float_array\" [ \"1\", \"0.5\" ]\n"
                                        "\"cloth_mass$0Indices\" \"int_array\" [ \"0\", \"0\", \"1\", \"0\" ]\n"
                                        "\"texcoord$0\"");
    const TestWorkspace workspace{{"content/village/models/cape.fbx", fbx.GetText()},
                                  {"content/village/models/cape.dmx", dmx}};
    for (const bool isFbx : {true, false}) {
        const CModelDocCompileSource source(
            GetMeshFileLoader(), isFbx ? "models/cape.fbx" : "models/cape.dmx", MODELDOC_LOAD_MESHES);
        ASSERT_TRUE(source.GetDocument());
        const CPolygonMeshData& mesh = *source.GetDocument()
                                            ->GetRootNode()
                                            ->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)[0]
                                            ->GetMeshData();
        const CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
        // The names differ from those in the files: cloth_mass$0 loses its suffix, and the colour
        // layer cloth_red is not taken for a setting but becomes the ordinary colour. Only the FBX
        // file has that layer, so the index is used in that branch alone.
        const int mass = streams.FindStreamByName("cloth_mass"), red = streams.FindStreamByName("color$0");
        ASSERT_GE(mass, 0);
        // An array without values must not produce a stream.
        EXPECT_LT(streams.FindStreamByName("cloth_drag"), 0);
        if (isFbx) {
            // Index 2 is the third corner in both files. The FBX file stores colours, so 0.5
            // becomes 128 of 255, while the element file keeps the number itself.
            EXPECT_EQ(streams.GetStream(mass).GetValues<Color>()[2], Color(128, 128, 128, 255));
            EXPECT_EQ(streams.GetStream(red).GetValues<Color>()[2], Color(255, 0, 0, 255));
        } else {
            EXPECT_EQ(streams.GetStream(mass).GetValues<float>()[2], 0.5f);
        }
    }
}

// A control with two raw names runs from -1 to 1, and each side drives one shape: frown below
// zero, smile above. As an eyelid, blink starts at 0 instead and drives both of its names in the
// same direction. A shape whose name joins several raw names with underscores gets the product of
// their expressions, so smile_upper needs both controls.
TEST_F(ModelImport, ShapesFollowTheirControls) {
    const TestWorkspace workspace{
        {"content/village/models/face.dmx", R"(<!-- dmx encoding keyvalues2 1 format model 22 -->
"DmElement"
{
	"combinationOperator" "DmeCombinationOperator"
	{
		"controls" "element_array"
		[
			"DmeCombinationInputControl"
			{
				"name" "string" "mood"
				"rawControlNames" "string_array" [ "frown", "smile" ]
			},
			"DmeCombinationInputControl"
			{
				"name" "string" "blink"
				"rawControlNames" "string_array" [ "lower", "upper" ]
				"eyelid" "bool" "1"
				"stereo" "bool" "1"
			}
		]
		"targets" "element_array"
		[
			"DmeMesh"
			{
				"deltaStates" "element_array"
				[
					"DmeVertexDeltaData" { "name" "string" "smile_upper" },
					"DmeVertexDeltaData" { "name" "string" "frown" },
					"DmeVertexDeltaData" { "name" "string" "lower" }
				]
			}
		]
	}
}
)"}};
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/face.dmx", MODELDOC_LOAD_MESHES);
    ASSERT_TRUE(source.GetDocument());
    const CModelDocNode& root = *source.GetDocument()->GetRootNode();
    // A map sorts by target, so the comparison doesn't depend on the order in which the rules are
    // made.
    std::map<std::string, std::string> rules;
    for (const auto* rule : root.GetChildrenOfType<CModelDocMorphRule>(ModelDocDepth::All))
        rules[rule->m_target] = rule->m_expression;
    EXPECT_EQ(rules,
              (std::map<std::string, std::string>{
                  {"frown", "max(0, -mood)"}, {"lower", "blink"}, {"smile_upper", "max(0, mood) * blink"}}));
    const auto controls = root.GetChildrenOfType<CModelDocMorphControl>(ModelDocDepth::All);
    ASSERT_EQ(controls.Count(), 2);
    EXPECT_EQ(controls[0]->m_flMin, -1);
    EXPECT_EQ(controls[1]->m_flMin, 0);
    EXPECT_TRUE(controls[1]->m_bStereo);
}

TEST_F(ModelImport, AlembicMeshesStandWhereTheyBegin) {
    // Boxes from -1 to 1, whose faces have materials one by one or in sets.
    const auto read = [](const char* name) {
        // The path is relative to the working directory, so the tests have to start in the right
        // folder; value() fails at once if there is no file.
        return ReadWholeFile(FromNativePath(std::string("../../../platform/formats/tests/alembic/") + name)).value();
    };
    const TestWorkspace workspace{{"content/village/models/tree.abc", read("indexed.abc")},
                                  {"content/village/models/crate.abc", read("facesets.abc")}};
    // The names are expected with their case, slashes and endings kept. The first and third of
    // tree.abc differ in case alone and still stay two materials. The last number is how many of
    // the six faces have the first material.
    const struct {
        const char* file;
        CUtlVector<CUtlString> materials;
        int facesOfFirst;
    } cases[] = {
        {"models/tree.abc", {"materials/tree/bark.kmat", "materials/tree/leaf", "Materials/Tree/Bark.kmat"}, 2},
        {"models/crate.abc", {"materials/crate/wood.kmat", "materials\\crate\\iron.tga"}, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        CModelDocErrorList errors;
        const CModelDocCompileSource source(GetMeshFileLoader(), c.file, MODELDOC_LOAD_MESHES, &errors);
        ASSERT_TRUE(source.GetDocument()) << errors.m_Errors[0].m_Text;
        const CPolygonMeshData& mesh = *source.GetDocument()
                                            ->GetRootNode()
                                            ->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)[0]
                                            ->GetMeshData();
        EXPECT_EQ(mesh.m_Vertices.Count(), 8);
        EXPECT_EQ(mesh.m_Faces.Count(), 6);
        CUtlVector<CUtlString> materials;
        for (int i = 0; i < mesh.GetMaterialCount(); ++i) materials.push_back(mesh.GetMaterialName(i));
        EXPECT_EQ(materials, c.materials);
        EXPECT_EQ(mesh.GetFacesWithMaterial(0).Count(), c.facesOfFirst);
        EXPECT_LT((ComputePositionBounds(mesh).maxs - Vector(1, 1, 1)).Length(), 1e-5f);
    }
}

// Two materials may have the texture of one file, and others are to replace only one of them.
TEST_F(ModelImport, MaterialsAreShownAsTheFileThatTheirTextureLeadsTo) {
    FbxText text;
    // Every part takes four ids in a row, 1 to 4 and 11 to 14, so the steps in the loop can't
    // collide.
    for (const int id : {1, 11}) {
        text.AddObject(id, 0, "part" + std::to_string(id));
        text.AddTriangle(id + 1, id);
        text.Add("Material", id + 2, "Material::Plank" + std::to_string(id), "", "");
        text.Connect(id + 2, id);
        // The texture is a tga that the workspace doesn't contain. What exists is oak.kmat beside
        // it, and that is the name the mesh has to show.
        text.Add("Texture", id + 3, "Texture::", "", "FileName: \"c:/content/village/materials/oak.tga\"\n");
        text.Connect(id + 3, id + 2, "DiffuseColor");
    }
    const TestWorkspace workspace{{"content/village/models/box.fbx", text.GetText()},
                                  {"content/village/materials/oak.kmat", ""}};
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/box.fbx", MODELDOC_LOAD_MESHES);
    ASSERT_TRUE(source.GetDocument());
    std::string full;
    for (const auto* node : source.GetDocument()->GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)) {
        const CPolygonMeshData& mesh = *node->GetMeshData();
        EXPECT_STREQ(mesh.GetMaterialName(0), "materials/oak.kmat");
        // A search by the shared name has to find every material of the mesh, whether the parts
        // arrive as one mesh or as two.
        EXPECT_EQ(mesh.FindMaterialsByName("materials/oak.kmat").Count(), mesh.GetMaterialCount());
        for (int i = 0; i < mesh.GetMaterialCount(); ++i) full += mesh.GetFullMaterialName(i) + std::string(" ");
    }
    // The full name puts the name from the scene before the file, which is what tells two
    // materials with the same file apart.
    EXPECT_EQ(full, "Plank1|materials/oak.kmat Plank11|materials/oak.kmat ");
}

TEST_F(ModelImport, PartsThatTouchKeepTheirBones) {
    const TestWorkspace workspace = MakeWorkspace();
    // The second line in the pattern limits the change to the second triangle. Its corner at the
    // origin now belongs wholly to the arm, while the same point in the first triangle keeps 0.25
    // and 0.75. The two must not be joined, so there are 5 vertices and not 4.
    workspace.Write("content/village/models/parts.smd",
                    ReplaceText(kSmd, "0 0 0 0 0 0 1 0 0 2 0 0.25 1 0.75\n1 10 10 0", "1 0 0 0 0 0 1 0 0\n1 10 10 0"));
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/parts.smd", MODELDOC_LOAD_MESHES);
    ASSERT_TRUE(source.GetDocument());
    const CPolygonMeshData& mesh =
        *source.GetDocument()->GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)[0]->GetMeshData();
    EXPECT_EQ(mesh.m_Vertices.Count(), 5);
}

// The first number of a vertex line is its own bone, here 0, and the pairs after it are optional.
// Whatever the pairs leave up to 1 goes to that bone: a single pair of bone 1 with 0.25 leaves
// 0.75, and no pairs leave all of it. 0.333 and 0.666 add up to 0.999, and the small rest is
// within the tolerance.
TEST_F(ModelImport, TheBoneOfAVertexHasWhatItsWeightsLeave) {
    const TestWorkspace workspace = MakeWorkspace();
    const struct {
        const char* weights;
        float ofFirst;
    } cases[] = {
        {"", 1}, {" 1 1 0.25", 0.75f}, {" 1 1 0", 1}, {" 2 0 0.25 1 0.75", 0.25f}, {" 2 0 0.333 1 0.666", 1 / 3.0f}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.weights);
        workspace.Write("content/village/models/square.smd", ReplaceText(kSmd, " 2 0 0.25 1 0.75", c.weights));
        Scene scene;
        ASSERT_EQ(ReadSmdScene("c:/content/village/models/square.smd", scene), "");
        float sum = 0, ofFirst = 0;
        for (const SceneWeight& weight : scene.meshes[0].weights[0]) {
            sum += weight.weight;
            // Bone 0 may occur more than once, from its own pair and from the rest, so its parts
            // are added up.
            if (weight.bone == 0) ofFirst += weight.weight;
        }
        EXPECT_NEAR(ofFirst / sum, c.ofFirst, 0.001f);
    }
}

TEST_F(ModelImport, MeshesHaveTheMaterialsOfTheirFaces) {
    const TestWorkspace workspace = MakeWorkspace(); // a vertex that lacks numbers looks like a material
    // The extra line has 7 numbers where a vertex needs 9, and it stands where the name of a
    // material is expected. It must not end up in the list, and the name that both triangles share
    // must be there once.
    workspace.Write("content/village/models/square.smd",
                    ReplaceText(kSmd, "triangles\n", "triangles\n0 0 0 0 0 0 1\n"));
    Scene scene;
    ASSERT_EQ(ReadSmdScene("c:/content/village/models/square.smd", scene), "");
    EXPECT_EQ(scene.meshes[0].materials, std::vector<std::string>{"materials/wood.kmat"});
}

TEST_F(ModelImport, FilesThatAreCutOffAreReported) {
    const TestWorkspace workspace = MakeWorkspace();
    const std::string text = kSmd;
    // The last "end" closes the triangles, so both of them are complete. That is why the document
    // still loads and the cut only leads to a warning.
    workspace.Write("content/village/models/square.smd", text.substr(0, text.rfind("end")));
    CModelDocErrorList errors;
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/square.smd", MODELDOC_LOAD_MESHES, &errors);
    EXPECT_TRUE(source.GetDocument());
    ASSERT_EQ(errors.m_Warnings.Count(), 1);
    EXPECT_TRUE(errors.m_Warnings[0].m_Text.starts_with("models/square.smd"));
}

// A take that is too long is left out, but the document still loads. At 30 frames a second, 540000
// frames are five hours.
TEST_F(ModelImport, AnimationsHaveALength) {
    const TestWorkspace workspace = MakeWorkspace();
    workspace.Write("content/village/models/long.smd", ReplaceText(kSmd, "time 2", "time 540000"));
    const CModelDocCompileSource source(GetMeshFileLoader(), "models/long.smd", MODELDOC_LOAD_ANIMATIONS, nullptr);
    ASSERT_TRUE(source.GetDocument());
    EXPECT_TRUE(source.GetDocument()->GetRootNode()->GetChildrenOfType<CModelDocAnim>(ModelDocDepth::All).empty());

    Scene scene;
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(AddTake(scene, "an hour", 30, 3600));
    // The limit depends on the number of animated things as well as on time. An hour has 108000
    // frames, which four takes may have here, but with 10000 controls a single one would need over
    // a billion values.
    scene.morphControls.resize(10'000);
    EXPECT_FALSE(AddTake(scene, "an hour for each of these", 30, 3600));
}

TEST_F(ModelImport, NumbersThatAreNoneAreReplaced) {
    const TestWorkspace workspace = MakeWorkspace();
    std::string text = kSmd;
    // The bad numbers are a key of the arm, then a position, a normal and a weight of the corner
    // at the origin, and last a texture coordinate. The trailing m, the start of the next
    // material, picks the corner in the first triangle.
    for (const auto& [good, bad] : {std::pair{"time 2\n1 0 0 9", "time 2\n1 0 0 nan"},
                                    {"0 0 0 0 0 0 1 0 0 2 0 0.25 1 0.75", "0 -1.#IND00 0 0 nan 0 1 0 0 2 0 0.25 1 inf"},
                                    {"1 10 10 0 0 0 1 1 1\nm", "1 10 10 0 0 0 1 -nan(ind) 1\nm"}})
        text = ReplaceText(text, good, bad);
    workspace.Write("content/village/models/square.smd", text);
    CModelDocErrorList errors;
    const CModelDocCompileSource source(
        GetMeshFileLoader(), "models/square.smd", MODELDOC_LOAD_MESHES | MODELDOC_LOAD_ANIMATIONS, &errors);
    ASSERT_TRUE(source.GetDocument());
    EXPECT_EQ(errors.m_Warnings.Count(), 2); // one for the mesh, and one for its animation
    const CModelDocNode& root = *source.GetDocument()->GetRootNode();
    const CPolygonMeshData& mesh = *root.GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)[0]->GetMeshData();
    EXPECT_EQ(mesh.m_Faces.Count(), 2);
    // Both faces remain, and the replaced position must not stretch the square beyond its old
    // corner.
    EXPECT_EQ(ComputePositionBounds(mesh).maxs, Vector(10, 10, 0));
    const CMeshStreamSet& corners = mesh.m_FaceVertices.m_Streams;
    for (const Vector& normal : corners.GetStream(corners.FindStreamByName("normal")).GetValues<Vector>())
        EXPECT_NEAR(normal.Length(), 1, 1e-3f);
    for (const Vector2D& texCoord : corners.GetStream(corners.FindStreamByName("texcoord$0")).GetValues<Vector2D>())
        EXPECT_TRUE(std::isfinite(texCoord.x));
    for (const auto& slot : GetBoneWeights(mesh))
        for (const BoneWeight_t& weight : slot) EXPECT_TRUE(std::isfinite(weight.weight));
    const CAnimFrameData& frames = root.GetChildrenOfType<CModelDocAnim>(ModelDocDepth::All)[0]->m_Frames;
    const CAnimFrameStream& arm = frames.GetStream(frames.FindStream("arm_L", MeshStreamType::Transform));
    // The unusable key at frame 2 takes over the value before it, so the arm stands still instead
    // of jumping to zero.
    EXPECT_EQ(arm.GetFrame<CTransform>(2), arm.GetFrame<CTransform>(1));
}

TEST_F(ModelImport, TheFirstShapeOfAnotherAlphabetHasNoNumberWhateverControlsAreCalled) {
    Scene scene;
    scene.meshes.push_back({.name = "face", .morphs = {{"あ", {}}, {"い", {}}}});
    // Each of these characters has three bytes in UTF-8 and so becomes three underscores. Shapes
    // get their names before controls, even though the list of controls begins with another one;
    // otherwise the first shape would lose the plain name. A control that is called like a shape
    // gets the same result as the shape.
    const SceneNames names = NameMorphs(scene, std::vector<std::string>{"口", "い"});
    EXPECT_EQ(scene.meshes[0].morphs[0].name, "___");
    EXPECT_EQ(names.Get("い"), scene.meshes[0].morphs[1].name);
    EXPECT_EQ(names.Get("口"), "___2");
}

TEST_F(ModelImport, OfTwoAnimationsOrShapesOfOneNameTheFirstCounts) {
    Scene scene;
    SceneMesh& face = scene.meshes.emplace_back();
    face.positions.emplace_back();
    for (const char* name : {"smile", "frown", "Smile"}) face.morphs.push_back({name, {}});
    // The two Russian names have five letters of two bytes each, so both become ten underscores.
    // The last take already has that name and keeps it, which is why the others get the numbers 1
    // and 2. Run equals run apart from case and is dropped.
    for (const char* name : {"вверх", "run", "спуск", "Run", "__________"}) scene.takes.push_back({name, 30, {}, {}});
    RepairScene(scene);
    std::vector<std::string> names;
    for (const SceneTake& take : scene.takes) names.push_back(take.name);
    EXPECT_EQ(names, (std::vector<std::string>{"__________1", "run", "__________2", "__________"}));
    EXPECT_EQ(scene.meshes[0].morphs.size(), 2);
    // One warning is for the dropped take and one for the dropped shape.
    EXPECT_EQ(scene.warnings.size(), 2);
}

TEST_F(ModelImport, WhatCantBeReadIsAnErrorWithTheFile) {
    const TestWorkspace workspace = MakeWorkspace();
    std::string crate = ReadWholeFile(FromNativePath("../../../platform/formats/tests/crate.fbx")).value_or("");
    // A file that can't be found gives an empty string and ends the test here, before the byte is
    // written.
    ASSERT_GT(crate.size(), 0x4c02u);
    crate[0x4c02] = '\x99'; // breaks an assertion of the scene library
    workspace.Write("content/village/models/damaged.fbx", crate);
    workspace.Write("content/village/models/empty.smd", "");
    workspace.Write("content/village/models/text.smd", "hello");
    std::string deepSmd = "version 1\nnodes\n", deepDmx = "<!-- dmx encoding keyvalues2 1 format model 1 -->\n";
    std::string closing;
    // Each bone is the child of the one before, and each joint lies inside the previous one. At
    // 60000 levels, a reader that calls itself without a limit would run out of stack.
    for (int i = 0; i < 60000; ++i) {
        deepSmd += CUtlString::CreateFormatted("%d \"%d\" %d\n", i, i, i - 1);
        deepDmx += "\"DmeJoint\" { \"children\" \"element_array\" [ ";
        closing += "] } ";
    }
    workspace.Write("content/village/models/deep.smd", deepSmd + "end\n");
    workspace.Write("content/village/models/deep.dmx", deepDmx + closing);
    for (const char* path : {"",
                             "models/none.fbx",
                             "models/text.fbx",
                             "models/scene.obj",
                             "models/damaged.fbx",
                             "models/empty.smd",
                             "models/text.smd",
                             "models/deep.smd",
                             "models/deep.dmx"}) {
        CModelDocErrorList errors;
        // Each path has to give -1 and exactly one error that begins with the path. For the empty
        // path the last check holds for any text, so there only the number of errors tells
        // something.
        EXPECT_EQ(GetMeshFileLoader().Load(path, MODELDOC_LOAD_MESHES, &errors), -1);
        ASSERT_EQ(errors.m_Errors.Count(), 1);
        EXPECT_TRUE(errors.m_Errors[0].m_Text.starts_with(path));
    }
}
