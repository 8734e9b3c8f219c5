/*
 * Keeps a node's origin, angles and scales, and passes each change on to the transform nodes below
 * it. SetTransform takes absolute values and works out the relative matrix that its children need,
 * while DoTransform applies such a matrix to the node itself and hands it on. Locators add a
 * display model that follows the node: it is made on joining a document, placed again on node
 * changes and dropped on leaving.
 */
#include "mapdoc/locators/locator.h"

#include "mapdoc/entitymodels/modelinstance.h"
#include "mapdoc/transformoperation.h"
#include "mathlib/boxes.h"

CLASS(CMapTransform, CMapNode, .label = "Transform")
CLASS(CMapLocator, CMapTransform, .label = "Locator")

// --- Transform ------------------------------------------------------------------------------------------

void CMapTransform::SetTransform(const CTransform& transform) {
    const float scale = transform.scale;
    SetTransform(transform.position, QuaternionAngles(transform.orientation), {scale, scale, scale});
}

void CMapTransform::SetTransform(const Vector& origin, const QAngle& angles, const Vector& scales) {
    const Vector oldOrigin = GetOrigin(), oldScales = GetScales();
    const QAngle oldAngles = GetAngles();
    // The base setters are named outright, because the overrides in this class call SetTransform
    // and would recurse without end.
    CMapNode::SetOrigin(origin);
    CMapNode::SetAngles(angles);
    CMapNode::SetScales(GetScaleMode() == ScaleMode::None      ? Vector(1, 1, 1)
                        : GetScaleMode() == ScaleMode::Uniform ? Vector(scales.x, scales.x, scales.x)
                                                               : scales);
    // Compared after storing, since the scale mode may have undone the request: new scales on a
    // node whose mode keeps them at 1 end here.
    if (oldOrigin == GetOrigin() && oldAngles == GetAngles() && oldScales == GetScales()) return;

    // From scale 2 to 6 the factor is 3. An old scale of 0 has no ratio, so that axis keeps 1.
    Vector factors(1, 1, 1);
    for (int i = 0; i < 3; ++i)
        if (oldScales[i] != 0) factors[i] = GetScales()[i] / oldScales[i];
    matrix3x4_t scale, matrix = ComputePoseDelta(oldOrigin, oldAngles, GetOrigin(), GetAngles());
    SetScaleMatrix(factors.x, factors.y, factors.z, scale);
    // The stretch comes after the move, around the new origin. If the node goes from x = 0 to 10
    // and doubles, a child at 1 first comes to 11, then to 12.
    ConcatTransforms(TransformInFrame(scale, GetTransformMatrix()), matrix, matrix);
    TransformChildren(KMatrixFrom3x4(matrix));
}

void CMapTransform::TransformChildren(const KMatrix& matrix) {
    if (!CarriesTransforms()) return;
    ForEachChildNode([&](CMapNode& child) {
        if (!ElementCast<CMapTransform>(&child)) return;
        child.DoTransform(matrix);
        child.OnNodeChanged(MAPNODE_TRANSFORMED);
    });
}

void CMapTransform::DoTransform(const KMatrix& matrix, bool withChildren) {
    // Stretch and angles are worked out from the old transform, so both must be read before the
    // base class changes it.
    const Vector factors = ComputeStretch(AffinePart(matrix), GetTransformMatrix());
    const bool isEven = std::abs(factors.x - factors.y) < 1e-4f && std::abs(factors.x - factors.z) < 1e-4f;
    const QAngle angles = GetTransformedAngles(matrix);
    CMapNode::DoTransform(matrix, false); // which marks it
    CMapNode::SetAngles(angles);
    const bool isScaled = (factors - Vector(1, 1, 1)).Length() > 1e-4f;
    // A stretch of (2, 1, 1) leaves the scales of a Uniform node alone, though its children still
    // get the whole matrix.
    if (isScaled && (GetScaleMode() == ScaleMode::PerAxis || (GetScaleMode() == ScaleMode::Uniform && isEven)))
        CMapNode::SetScales(GetScales() * factors);
    if (withChildren) TransformChildren(matrix);
}

int CMapTransform::GetTransformCapabilities() const {
    // Indexed by the value of ScaleMode, so the order must match the enum.
    static constexpr int kScaling[] = {0, MAPTRANSFORM_SCALE, MAPTRANSFORM_SCALE | MAPTRANSFORM_SCALE_BY_AXIS};
    return CMapNode::GetTransformCapabilities() &
           (MAPTRANSFORM_MOVE | MAPTRANSFORM_ROTATE | kScaling[int(GetScaleMode())]);
}

// --- Locator --------------------------------------------------------------------------------------------

CMapLocator::CMapLocator() = default;
CMapLocator::~CMapLocator() = default;

void CMapLocator::UpdateDisplayModel() {
    const char* name = GetMapDoc() ? GetDisplayModel() : "";
    // Names are compared without case, so a mere change of display scale keeps the model and only
    // places it again.
    if (K_stricmp_fast(m_pModel ? m_pModel->GetModelName() : "", name) != 0)
        m_pModel = g_pMapModelFactory && *name ? g_pMapModelFactory->CreateModel(name, *this, 0, "") : nullptr;
    if (m_pModel) m_pModel->SetTransform(GetOrigin(), GetAngles(), GetScales() * GetDisplayScale());
    InvalidateBounds();
    InvalidateRenderables();
}

void CMapLocator::OnNodeChanged(MapNodeChange_t change) {
    CMapTransform::OnNodeChanged(change);
    if (m_pModel) m_pModel->SetTransform(GetOrigin(), GetAngles(), GetScales() * GetDisplayScale());
}

void CMapLocator::OnAddedToMapDoc(CMapDoc* document) {
    CMapTransform::OnAddedToMapDoc(document);
    UpdateDisplayModel();
}

void CMapLocator::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTransform::OnRemovedFromMapDoc(document);
    m_pModel = nullptr;
}

void CMapLocator::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    AABB_t box, placed;
    // Without a model the box is a point, so the locator still has bounds where it stands.
    box.Init({}, {});
    if (m_pModel) box = m_pModel->GetBounds();
    ScaleOrMirrorBox(box, GetScales() * GetDisplayScale());
    TransformAABB(GetTransformMatrix(), box.m_vMinBounds, box.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
    local.AddBox(box);
    world.AddBox(placed);
}

void CMapLocator::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!m_pModel || !IsVisible()) return;
    matrix3x4_t inverse;
    MatrixInvertRigid(transform, inverse);
    // The query belongs to the caller, so it is moved back after the test.
    query.Transform(inverse);
    m_pModel->HitTest(query, this);
    query.Transform(transform);
}

void CMapLocator::Render(CToolRenderContext& context) {
    if (m_pModel) m_pModel->Render(context);
}
