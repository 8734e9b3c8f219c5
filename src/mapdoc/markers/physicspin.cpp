/*
 * Draws a pin and holds it still while its parent is being simulated. SetOrigin, SetAngles and
 * DoTransform share one switch, m_bTransformsSuspended: while it is set they drop the new
 * transform and only ask for a redraw. Render asks the document's simulation for the body's point
 * and brings it into the space of the pin's origin, where both ends of the line can be drawn.
 */
#include "mapdoc/markers/physicspin.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/nodedrawing.h"

CLASS(CMapPhysicsPin, CMapNode, .label = "Physics Pin")

void CMapPhysicsPin::SetOrigin(const Vector& origin) {
    m_bTransformsSuspended ? InvalidateRenderables() : CMapNode::SetOrigin(origin);
}

void CMapPhysicsPin::SetAngles(const QAngle& angles) {
    m_bTransformsSuspended ? InvalidateRenderables() : CMapNode::SetAngles(angles);
}

void CMapPhysicsPin::DoTransform(const KMatrix& matrix, bool withChildren) {
    if (m_bTransformsSuspended) return InvalidateRenderables();
    // The angles are worked out from the matrix before the base applies it to the node.
    CMapNode::SetAngles(GetTransformedAngles(matrix));
    CMapNode::DoTransform(matrix, withChildren);
}

bool CMapPhysicsPin::IsShownByDocument(const CMapDoc& document) const {
    const GeneralOptions_t& options = GetEditorOptions().m_General;
    // With game objects only, a pin needs to be selected to show; a preview hides it even then.
    return options.m_bShowHelpers && (!options.m_bShowGameObjectsOnly || IsSelected()) &&
           !document.HasFlag(MAPDOC_PREVIEW);
}

CUtlString CMapPhysicsPin::GetDisplayName() const {
    const char* body = m_TargetBodyName->String();
    return *body ? CUtlString::CreateFormatted("Physics Pin: %s\n", body) : CUtlString("Physics Pin");
}

void CMapPhysicsPin::CreateHelpers() { AttachEditorModel(*this, "models/editor/axis_helper_thick.kmdl"); }

void CMapPhysicsPin::Render(CToolRenderContext& context) {
    CMapNode::Render(context);
    const CMapDoc* document = GetMapDoc();
    // The bodies are searched by way of the parent, so a pin without one has no line.
    if (!document || !document->GetSimulation() || !GetParent()) return;
    const MapRenderInstance_t* seen = GetMapRenderInstance(context);
    const CMapInstancePath path = seen ? seen->path : CMapInstancePath();
    const std::optional<Vector> end =
        document->GetSimulation()->FindBodyPoint(*GetParent(), path, m_TargetBodyName->String(), m_vTargetOffset);
    matrix3x4_t toNode;
    // Without a body point or an inverse, only the base's drawing remains.
    if (!end || !MatrixInverseGeneral(GetInstancePathTransform(path, this), toNode)) return;
    const Vector held = toNode.TransformVector(*end);
    const Color color{255, 255, 255, 128};
    context.DrawHandle({.size = 4, .color = color, .position = held, .isTranslucent = true});
    context.DrawLine(held, GetOrigin(), color);
}

// The simulation of the parent hears of it as of any change of a child.
void CMapPhysicsPin::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    // Changes of these two fields alone are passed on from here as changed data.
    if (attribute == m_bConstrainRotation.GetAttribute() || attribute == m_bRigidConstraint.GetAttribute())
        OnNodeChanged(MAPNODE_DATA_CHANGED);
}
