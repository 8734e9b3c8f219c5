/*
 * Loads stacks of mesh operations from text, runs them on small grid meshes and checks the bones,
 * messages and checksums that come out. The bones of the fixture outlast a run, so a test that
 * counts them after several runs clears them first. The cases cover remembered results, stacks
 * that run operations elsewhere in the document, and disabled nodes.
 */
#include "modeldoc/meshoperations/bones.h"
#include "testoperations.h"

namespace {

TEST_F(MeshOperations, StacksRememberTheirResult) {
    Load(R"({ _class = "Bindpose Bone" bind_current_selection = true })");
    const auto run = [&](int columns) {
        GridMesh mesh(columns, 1);
        // An unchanged second run must fill the empty list again, so a remembered result has to
        // bring its bones along and not just its mesh.
        m_Bones.Clear();
        const uint64_t before = m_pLast->GetResultMesh().ComputeChecksum();
        Run(mesh);
        EXPECT_EQ(mesh.m_Faces.Count(), columns);
        EXPECT_EQ(m_Bones.Count(), 1) << "the bind pose belongs to the result";
        return before != m_pLast->GetResultMesh().ComputeChecksum();
    };
    EXPECT_TRUE(run(1));
    EXPECT_FALSE(run(1));
    EXPECT_TRUE(run(2)) << "another mesh";

    auto* bone = dynamic_cast<CModelDocMeshModifier_MeshOpAddBone*>(m_pLast);
    bone->Set(&CModelDocMeshModifier_MeshOpAddBone::m_strBoneName, "tail");
    EXPECT_TRUE(run(2)) << "another setting";
    EXPECT_EQ(m_Bones[0].name, "tail");
    // The two differ by 0.003 and would both read 1000.50 with two decimals. Settings compared as
    // rounded text would count as unchanged, and the bone would keep the first position.
    for (const float x : {1000.501f, 1000.504f}) {
        bone->Set(&CModelDocMeshModifier_MeshOpAddBone::m_vecPosition, Vector(x, 0, 0));
        run(2);
        EXPECT_EQ(m_Bones[0].transform.position.x, x);
    }
}

TEST_F(MeshOperations, MessagesComeWithEveryRun) {
    Load(R"({ _class = "Vertex Weld" })", "select_all = false");
    for (int i = 0; i < 2; ++i) {
        GridMesh mesh(1, 1);
        Run(mesh);
        EXPECT_EQ(Messages(), "Selection was empty; no vertices welded.\n");
    }
}

TEST_F(MeshOperations, StacksRunOthers) {
    // The second stack runs the first operation once more by its name, so bone "a" is asked for
    // twice and the second attempt warns.
    Load(R"({ _class = "Bindpose Bone" name = "shared" bone_name = "a" },
            { _class = "Mesh Operation Stack" stack_instance_name = "shared" })");
    GridMesh mesh(1, 1);
    Run(mesh);
    EXPECT_EQ(Messages(), "Cannot add bone named 'a', one already exists.\n");
    CUtlString text;
    m_pLast->GetDisplayText(&text, 0);
    EXPECT_EQ(text, "Mesh Operation Stack [shared]");

    // Two that lead to each other.
    Load(R"({ _class = "Mesh Operation Stack" name = "first" stack_instance_name = "second" },
            { _class = "Mesh Operation Stack" name = "second" stack_instance_name = "first" })");
    Run(mesh);
    ASSERT_FALSE(m_Errors.m_Warnings.empty());
    EXPECT_EQ(m_Errors.m_Warnings[0].m_Text, "The targeted stack leads back here, and isn't run again.");
}

TEST_F(MeshOperations, StacksNoticeWhatDisablesOthers) {
    Load(R"({ _class = "Mesh Operation Stack" stack_instance_name = "shared" })");
    CModelDocNode* file = m_Document->CreateNode("RenderMeshFile", "other", nullptr);
    CModelDocNode* folder = m_Document->CreateNode("Folder", "", file);
    ASSERT_TRUE(
        m_Document->CreateNode("Bindpose Bone", "shared", m_Document->CreateNode("Mesh Operation Stack", "", folder)));
    const auto countBones = [&] {
        GridMesh mesh(1, 1);
        m_Bones.Clear();
        Run(mesh);
        return m_Bones.Count();
    };
    EXPECT_EQ(countBones(), 1);
    // Neither node is the target itself, and mesh and settings stay the same. A result remembered
    // from the run before would give the wrong count here.
    for (CModelDocNode* above : {file, folder}) {
        above->SetDisabled(true);
        EXPECT_EQ(countBones(), 0);
        above->SetDisabled(false);
        EXPECT_EQ(countBones(), 1);
    }
}

// A disabled node takes its children with it, whether it is a folder or an operation: "child" is
// enabled itself, but stands below the disabled "root".
TEST_F(MeshOperations, DisabledOnesDoNothing) {
    Load(R"({ _class = "Folder" disabled = true children = [ { _class = "Bindpose Bone" } ] },
            { _class = "Bindpose Bone" bone_name = "root" disabled = true
              children = [ { _class = "Bindpose Bone" bone_name = "child" } ] },
            { _class = "Folder" children = [ { _class = "Bindpose Bone" bone_name = "kept" } ] },
            { _class = "Select All" })");
    GridMesh mesh(1, 1);
    Run(mesh);
    ASSERT_EQ(m_Bones.Count(), 1);
    EXPECT_EQ(m_Bones[0].name, "kept");
}

} // namespace
