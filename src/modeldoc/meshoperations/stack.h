#pragma once
// Where mesh operations begin: below a file with meshes.

#include "modeldoc/meshoperations/operation.h"

class CModelDocMeshModifier_MeshOpStack final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpStack)
    FIELD(CUtlString, m_strStackInstanceName, {}, .key = "stack_instance_name", .label = "Run Targeted Stack",
          .help = "Find another Mesh Operation node by name in this document and run it as if it were a child of this "
                  "node.",
          .editor = EDIT_MEMBER_NODE)
    FIELD(bool, m_bSelectAll, true, .key = "select_all", .label = "Select All Mesh Components")
    END_FIELDS

    CModelDocBaseParametricMeshOp* FindTargetedOp() const; // null when there is none
    // The result of the last run is used again while nothing that it depends on has changed.
    void Run(MeshOpRun_t& run, const MeshOpSelection_t& selection) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }

private:
    CUtlString DescribeSettings() const;

    struct LastRun_t {
        CUtlString settings; // of all operations that it ran; empty: there is no result
        uint64_t meshChecksum = 0;
        CBoneList bindPose;
        CPolygonMeshData resultMesh;
        CBoneList resultBindPose;
    };
    LastRun_t m_LastRun;
    bool m_bIsRunning = false;
};
