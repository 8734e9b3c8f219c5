/*
 * Builds a camera's matrices and its culling frustum from angles, from three axes or from ready
 * matrices. Update turns place and angles into the world-to-view matrix, UpdateProjection picks a
 * projection, and UpdateViewProjection and UpdateFrustum combine the two. The order matters: view
 * matrix and origin have to be current before anything is derived from them. SetupPerspective and
 * SetFromMatrices fill the same members by other routes, and ScreenToRay and WorldToScreen read
 * the results.
 */
#include "maplights/lightview.h"

#include "maplights/barnlight.h"
#include "mathlib/clamp.h"
#include "morv0/mathfn.h"

// From view space, where z points back, to the camera's own axes.
static constexpr matrix3x4_t kViewToCamera{{{0, 0, -1, 0}, {-1, 0, 0, 0}, {0, 1, 0, 0}}};
// Turns clip z into w - z, so a depth of d becomes 1 - d after the division by w.
static constexpr KMatrix kReverseDepth{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1, 1}, {0, 0, 0, 1}}};

void FrustumCorners(Vector corners[4], const Vector& forward, const Vector& up, const Vector& right, float distance,
                    float fov, float aspect, const ViewWindow_t& window) {
    Vector x = right, y = up;
    if (fov != CLightView::kOrthographic) {
        // Half the angle gives half the width: 90 degrees at a distance of 10 give 10.
        // Orthographic views skip this, so their window is measured in lengths of the axes.
        const float size = K_tanf(fov * kDegreesToHalfRadians) * distance;
        x *= size;
        // The floor keeps an aspect of 0 from dividing by zero.
        y *= size / std::max(aspect, 0.0009765625f);
    }
    const Vector center = forward * distance;
    corners[0] = center - x * window.left + y * window.bottom;
    corners[1] = center - x * window.right + y * window.bottom;
    corners[2] = center - x * window.left + y * window.top;
    corners[3] = center - x * window.right + y * window.top;
}

KMatrix PerspectiveFromWindow(float zNear, float zFar, float fov, float aspect, const ViewWindow_t& window) {
    Vector corners[4];
    // FrustumCorners subtracts the right axis, so -x is passed here to make a window's left of -1
    // come out as a negative x.
    FrustumCorners(corners, {0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, zNear, fov, aspect, window);
    const float l = corners[0].x, r = corners[3].x, b = corners[0].y, t = corners[3].y;
    // Infinity over infinity would be NaN, so its limit -1 is used. With planes at 10 and 100 the
    // factor is -100 / 90: z = -10 gives a clip z of 0, and z = -100 gives 100, which over w = 100
    // is 1.
    const float depth = std::isinf(zFar) ? -1 : zFar / (zNear - zFar);
    return {{{2 * zNear / (r - l), 0, (r + l) / (r - l), 0},
             {0, 2 * zNear / (t - b), (t + b) / (t - b), 0},
             {0, 0, depth, zNear * depth},
             {0, 0, -1, 0}}};
}

void CLightView::Update() {
    AngleMatrixWithPosition(m_angAngles, m_vOrigin, m_CameraToWorld);
    matrix3x4_t viewToWorld;
    ConcatTransforms(m_CameraToWorld, kViewToCamera, viewToWorld);
    MatrixInvert(viewToWorld, m_WorldToView);
    MatrixGetColumns(m_CameraToWorld, &m_vForward, &m_vLeft, &m_vUp);
    UpdateProjection();
}

void CLightView::UpdateProjection() {
    m_bPerspective = false;
    if (m_bUseCustomProjection) {
        m_Projection = m_CustomProjection;
        m_ReversedProjection = kReverseDepth * m_Projection;
    } else if (m_flFov == kOrthographic) {
        const float l = m_flOrthoWidth * m_Window.left * 0.5f, r = m_flOrthoWidth * m_Window.right * 0.5f;
        const float b = m_flOrthoHeight * m_Window.bottom * 0.5f, t = m_flOrthoHeight * m_Window.top * 0.5f;
        const float x = 2 / (r - l), y = 2 / (t - b), z = 1 / (m_flZNear - m_flZFar);
        m_Projection = {{{x, 0, 0, -x * l - 1}, {0, y, 0, -y * b - 1}, {0, 0, z, m_flZNear * z}, {0, 0, 0, 1}}};
        m_ReversedProjection = kReverseDepth * m_Projection;
    } else {
        m_Projection = PerspectiveFromWindow(m_flZNear, m_flZFar, m_flFov, m_flAspect, m_Window);
        // The reversed matrix ignores m_flZFar. Its depth is near / distance, so with a near plane
        // at 10 a point 100 away gets 0.1 and not 0.
        m_ReversedProjection =
            kReverseDepth * PerspectiveFromWindow(m_flZNear, INFINITY, m_flFov, m_flAspect, m_Window);
        m_bPerspective = true;
    }
    // The offset stands in the column that is multiplied by w, so after the division it is the
    // same shift on the screen at all distances.
    const KMatrix offset{{{1, 0, 0, m_vClipOffset.x}, {0, 1, 0, m_vClipOffset.y}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    m_Projection = offset * m_Projection;
    m_ReversedProjection = offset * m_ReversedProjection;
    UpdateViewProjection();
    UpdateFrustum(m_ViewProjection);
    m_flTanHalfFov = K_tanf(m_flFov * kDegreesToHalfRadians);
}

// Needs m_WorldToView and both projections to be current. Only the result of the last inversion is
// returned; those of the other three are dropped.
bool CLightView::UpdateViewProjection() {
    const KMatrix view = KMatrixFrom3x4(m_WorldToView);
    m_ViewProjection = m_Projection * view;
    m_ReversedViewProjection = m_ReversedProjection * view;
    KMatrixInvert(m_ViewProjection, m_InverseViewProjection);
    KMatrixInvert(m_Projection, m_InverseProjection);
    KMatrixInvert(m_ReversedViewProjection, m_InverseReversedViewProjection);
    return KMatrixInvert(m_ReversedProjection, m_InverseReversedProjection);
}

void CLightView::UpdateFrustum(const KMatrix& viewProjection) {
    FrustumPlanes_t frustum;
    ExtractClipPlanes(viewProjection, frustum.planes, m_bPlanesFromMatrices);
    // Moves the planes into space relative to the origin: with the origin at x = 1000, a plane at
    // x = 1010 gets the distance 10.
    for (Plane_t& plane : frustum.planes) plane.distance -= DotProduct(plane.normal, m_vOrigin);
    PlanesToSimdFrustum(m_Frustum, frustum);
}

void CLightView::SetupPerspective(const Vector& origin, float zNear, float zFar, float fov, float aspect,
                                  const Vector& forward, const Vector& left, const Vector& up) {
    m_vOrigin = origin;
    // The angles are not derived from the axes, so calling Update afterwards would turn the view
    // back to angles of zero.
    m_angAngles = {};
    m_flFov = fov, m_flAspect = aspect, m_flZNear = zNear, m_flZFar = zFar;
    m_flOrthoWidth = m_flOrthoHeight = -1;
    m_Window = {};
    m_vForward = forward, m_vLeft = left, m_vUp = up;
    m_bPerspective = true;
    m_flTanHalfFov = K_tanf(fov * kDegreesToHalfRadians);

    // Here the camera's matrix has the axes of view space.
    MatrixInitialize(m_CameraToWorld, origin, forward, left, up);
    ConcatTransforms(m_CameraToWorld, kViewToCamera, m_CameraToWorld);
    MatrixInvert(m_CameraToWorld, m_WorldToView);
    m_Projection = PerspectiveFromWindow(zNear, zFar, fov, aspect, m_Window);
    m_ReversedProjection = kReverseDepth * PerspectiveFromWindow(zNear, INFINITY, fov, aspect, m_Window);
    UpdateViewProjection();
    BuildPerspectiveSimdFrustum(m_Frustum, {}, forward, left, up, zNear, zFar, fov, aspect);
}

void CLightView::SetFromMatrices(const matrix3x4_t& worldToView, const KMatrix& projection) {
    m_WorldToView = worldToView;
    m_Projection = projection;
    m_ReversedProjection = kReverseDepth * projection;
    m_bPerspective = false;
    // Has to come before fromClip is used, which reads m_InverseProjection.
    UpdateViewProjection();

    MatrixInverseGeneral(worldToView, m_CameraToWorld);
    m_vOrigin = m_CameraToWorld.Position();
    MatrixGetColumns(m_CameraToWorld, &m_vLeft, &m_vUp, &m_vForward);
    m_flAspect = 1;
    m_Window = {};
    auto fromClip = [this](float x, float y, float z) {
        return KMatrixTransformPointProjective(m_InverseProjection, {x, y, z});
    };
    m_flZNear = fromClip(0, 0, 0).z;
    m_flZFar = fromClip(0, 0, 1).z;

    // The directions of the window's left and right edges, from the near to the far plane at half
    // height. The angle between them is the horizontal field of view.
    const Vector leftEdge = VectorNormalized(fromClip(-1, 0, 1) - fromClip(-1, 0, 0));
    const Vector rightEdge = VectorNormalized(fromClip(1, 0, 1) - fromClip(1, 0, 0));
    const float cosine = DotProduct(leftEdge, rightEdge);
    // Parallel edges mean an orthographic view. The tolerance corresponds to about 0.08 degrees,
    // so narrower perspective views count as orthographic too.
    if (std::abs(cosine - 1) < 1e-6f) {
        const Vector size = fromClip(-1, -1, 0) - fromClip(1, 1, 0);
        m_flFov = kOrthographic;
        m_flOrthoWidth = std::abs(size.x);
        m_flOrthoHeight = std::abs(size.y);
    } else {
        m_flFov = K_acosf(ClampFloat(cosine, -1, 1)) * kRadiansToDegrees;
    }
    // Has to be set before UpdateFrustum, which hands it on to ExtractClipPlanes.
    m_bPlanesFromMatrices = true;
    UpdateFrustum(m_ViewProjection);
}

void CLightView::ScreenToRay(const Vector2D& clip, Vector& origin, Vector& direction) const {
    const Vector p = KMatrixTransformPointProjective(m_InverseViewProjection, {clip.x, clip.y, 0});
    // Orthographic rays are parallel and start on the near plane; their direction is the negated z
    // row of the view matrix, because view z points back. Perspective rays start at the camera and
    // pass through the point on the near plane.
    if (m_flFov == kOrthographic) {
        origin = p;
        direction = {-m_WorldToView[2][0], -m_WorldToView[2][1], -m_WorldToView[2][2]};
    } else {
        origin = m_vOrigin;
        direction = p - m_vOrigin;
    }
    VectorNormalize(direction);
}

// The division by w also maps points behind the camera onto the screen, so a caller has to check
// the side itself.
Vector2D CLightView::WorldToScreen(const Vector& world) const {
    const Vector clip = KMatrixTransformPointProjective(m_ViewProjection, world);
    return {clip.x, clip.y};
}

void SetLightViewFromBarnLight(const BarnLightDesc_t& light, CLightView& view, const matrix3x4_t& lightToWorld,
                               const Vector2D& clipScale) {
    matrix3x4_t worldToLight;
    MatrixInvert(lightToWorld, worldToLight);
    KMatrix scale;
    // Scales clip x and y after the projection: with 0.5, what was at the window's edge lands
    // halfway, so the view covers twice as much.
    scale.BuildScale(clipScale.x, clipScale.y, 1);
    view.SetFromMatrices(worldToLight, scale * light.m_mToClipSpace);
}
