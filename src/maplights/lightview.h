#pragma once
// A camera, with all the matrices that follow from where it stands and what it sees.
//
// Change the members of the first group and call Update. In view space x points right, y up and z back; clip z runs
// from 0 at the near to 1 at the far plane. The reversed matrices map the near plane to 1 and infinity to 0, which
// keeps more of a float's precision.

#include "mathlib/angles.h"
#include "mathlib/frustum.h"
#include "mathlib/kmatrix.h"

struct BarnLightDesc_t;

// A part of what the camera sees; from -1 to 1 is all of it.
struct ViewWindow_t {
    float left = -1, bottom = -1, right = 1, top = 1;
};

class CLightView {
public:
    CLightView() { Update(); }

    void Update();           // everything
    void UpdateProjection(); // what doesn't depend on the place and angles
    bool UpdateViewProjection();

    // A perspective view along three axes of length 1.
    void SetupPerspective(const Vector& origin, float zNear, float zFar, float fov, float aspect, const Vector& forward,
                          const Vector& left, const Vector& up);
    // Any view; its field of view and its distances are found from the matrices.
    void SetFromMatrices(const matrix3x4_t& worldToView, const KMatrix& projection);

    void ScreenToRay(const Vector2D& clip, Vector& origin, Vector& direction) const;
    Vector2D WorldToScreen(const Vector& world) const;

    Vector m_vOrigin;
    QAngle m_angAngles;
    float m_flFov = 90;                   // from left to right in degrees; kOrthographic: see the sizes below
    float m_flAspect = 1;                 // width / height
    float m_flZNear = 10, m_flZFar = 100; // the far plane of a perspective view may be infinitely far away
    float m_flOrthoWidth = -1, m_flOrthoHeight = -1;
    ViewWindow_t m_Window;
    Vector2D m_vClipOffset; // moves what is seen
    bool m_bUseCustomProjection = false;
    KMatrix m_CustomProjection;

    static constexpr float kOrthographic = -1;

    // Results.
    bool m_bPerspective = true;
    float m_flTanHalfFov = 1;
    Vector m_vForward, m_vLeft, m_vUp;
    SimdFrustum_t m_Frustum; // relative to the origin
    matrix3x4_t m_CameraToWorld, m_WorldToView;
    KMatrix m_Projection, m_InverseProjection, m_ViewProjection, m_InverseViewProjection;
    KMatrix m_ReversedProjection, m_InverseReversedProjection, m_ReversedViewProjection,
        m_InverseReversedViewProjection;

private:
    void UpdateFrustum(const KMatrix& viewProjection);
    bool m_bPlanesFromMatrices = false;
};

// What a light's frustum looks like from the light; the scale enlarges the window.
void SetLightViewFromBarnLight(const BarnLightDesc_t& light, CLightView& view, const matrix3x4_t& lightToWorld,
                               const Vector2D& clipScale);

// The corners left bottom, right bottom, left top and right top of a window at a distance, relative to the camera.
void FrustumCorners(Vector corners[4], const Vector& forward, const Vector& up, const Vector& right, float distance,
                    float fov, float aspect, const ViewWindow_t& window);
KMatrix PerspectiveFromWindow(float zNear, float zFar, float fov, float aspect, const ViewWindow_t& window);
