/*
 * Runs a stack of mesh operations and remembers its last clean result. Run describes the settings
 * of all operations involved as text and compares that text, the checksum of the mesh and the bind
 * pose with those of the last run; if they match, the stored mesh and bind pose are returned.
 * Otherwise the base class runs the operations, with ApplyOperation setting the first selection
 * and running a targeted node. A running flag and a set of visited nodes stop stacks that target
 * each other from going round in circles.
 */
#include "modeldoc/meshoperations/stack.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/members.h"
#include "modeldoc/modeldoc.h"
#include "morv0/logging.h"

#include <set>
#include <string>

MODEL_NODE(Mesh_Operation_Stack, CModelDocMeshModifier_MeshOpStack, CModelDocBaseParametricMeshOp,
           .name = "Mesh Operation Stack", .parents = {"RenderMeshFile", "RenderMeshAppendFile"},
           .icon = "parametric_meshop_stack",
           .description = "Perform a set of parametric mesh modification operations.")

CModelDocBaseParametricMeshOp* CModelDocMeshModifier_MeshOpStack::FindTargetedOp() const {
    if (!GetDocument() || m_strStackInstanceName.empty()) return nullptr;
    CModelDocNode* target = GetDocument()->FindNodeByName(NAMES_GENERAL, m_strStackInstanceName.Get());
    // One that this is part of would run without end.
    return target && !HasAncestor(target) ? dynamic_cast<CModelDocBaseParametricMeshOp*>(target) : nullptr;
}

void CModelDocMeshModifier_MeshOpStack::ApplyOperation(MeshOpRun_t& run) {
    if (m_bSelectAll)
        SelectAll(run.mesh);
    else
        m_Selection = {};
    // The target goes through its own Run, so a targeted stack also checks its own stored result.
    if (CModelDocBaseParametricMeshOp* target = FindTargetedOp()) target->Run(run, m_Selection);
    if (m_bSelectAll) SelectAll(run.mesh); // which the target may have changed
}

// --- Using results again --------------------------------------------------------------------------------

namespace {

// Everything that the operations' results depend on, as text. Some look at the operations above them.
struct SettingsText {
    CUtlString text;
    // Tops that were described already. Without it, two stacks that target each other would
    // recurse without end.
    std::set<const CModelDocNode*> done;

    void Add(CModelDocNode& node) {
        text += node.GetTypeName() + GetModelNodeMembersText(node);
        // A resource member holds only a file name, which stays the same when the file is edited.
        // Its time is added so that such an edit changes the text.
        for (IBaseToolAttr* attribute : node.GetStaticAttributes()) {
            CUtlString file;
            if (attribute->GetEditKind() != EDIT_RESOURCE || !g_pFullFileSystem) continue;
            if (IToolAttr_Value* facet = attribute->AsValue()) facet->GetValueAsString(node.GetPath(), &file);
            if (!file.empty()) text += std::to_string(g_pFullFileSystem->GetFileTime(file.Get(), "CONTENT")) + "\n";
        }
        // Closed by AddBelow after the children. The braces record the nesting, so moving a node
        // out of its parent changes the text even if no member does.
        text += "{";
    }
    void AddTree(CModelDocBaseParametricMeshOp& top) {
        if (!done.insert(&top).second) return;
        text += top.IsDisabledInHierarchy() ? "disabled " : "enabled "; // also by a file or a folder above it
        for (CModelDocNode* above = top.GetParent(); above; above = above->GetParent())
            if (above->IsA("BaseParametricMeshOp")) Add(*above);
        AddBelow(top);
    }
    void AddBelow(CModelDocNode& node) {
        Add(node);
        for (CModelDocNode* child : node.GetChildren()) AddBelow(*child);
        text += "}";
        if (const auto* stack = dynamic_cast<const CModelDocMeshModifier_MeshOpStack*>(&node))
            if (CModelDocBaseParametricMeshOp* target = stack->FindTargetedOp()) AddTree(*target);
    }
};

} // namespace

// The cast is needed because the walk takes nodes that aren't const.
CUtlString CModelDocMeshModifier_MeshOpStack::DescribeSettings() const {
    SettingsText settings;
    settings.AddTree(const_cast<CModelDocMeshModifier_MeshOpStack&>(*this));
    return settings.text;
}

void CModelDocMeshModifier_MeshOpStack::Run(MeshOpRun_t& run, const MeshOpSelection_t& selection) {
    if (IsDisabledInHierarchy()) return;
    if (m_bIsRunning) return run.errors.ReportWarning(this, "The targeted stack leads back here, and isn't run again.");

    CUtlString settings = DescribeSettings();
    const uint64_t checksum = run.mesh.ComputeChecksum();
    // The text of a real run begins with "enabled " or "disabled ", so an emptied m_LastRun can't
    // match. The incoming selection isn't compared, because ApplyOperation sets its own.
    if (m_LastRun.settings == settings && m_LastRun.meshChecksum == checksum && m_LastRun.bindPose == run.bindPose) {
        run.mesh = m_LastRun.resultMesh;
        run.bindPose = m_LastRun.resultBindPose;
        DevMsg("  Top-level Mesh Op '%s' returning a cached result.\n", GetTypeName());
        return;
    }

    // The inputs are stored before the run, which changes the mesh and the bind pose in place.
    LastRun_t thisRun{std::move(settings), checksum, run.bindPose, {}, {}};
    // A list of its own shows whether this run reported something; the caller's list may already
    // hold entries from elsewhere.
    CModelDocErrorList errors;
    MeshOpRun_t inner{run.mesh, run.bindPose, errors};
    m_bIsRunning = true;
    CModelDocBaseParametricMeshOp::Run(inner, selection);
    m_bIsRunning = false;

    // The old result is dropped even if the new one isn't kept.
    m_LastRun = {};
    if (errors.m_Errors.empty() && errors.m_Warnings.empty()) { // else they are to be heard again
        thisRun.resultMesh = run.mesh;
        thisRun.resultBindPose = run.bindPose;
        m_LastRun = std::move(thisRun);
    }
    // Passed on with the nodes that reported them, so that the caller sees the same entries as
    // without the separate list.
    for (const ModelDocErrorEntry_t& entry : errors.m_Errors) run.errors.AddError(entry.m_pNode, entry.m_Text.Get());
    for (const ModelDocErrorEntry_t& entry : errors.m_Warnings)
        run.errors.AddWarning(entry.m_pNode, entry.m_Text.Get());
}

bool CModelDocMeshModifier_MeshOpStack::GetDisplayText(CUtlString* text, int) const {
    *text = "Mesh Operation Stack";
    if (const CModelDocNode* target = FindTargetedOp()) *text += " [" + std::string(target->GetName()) + "]";
    return true;
}
