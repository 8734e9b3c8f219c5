/*
 * Builds the matrix and axes of a camera and converts between pixels and the world. Perspective
 * and Orthographic both take their axes from LookAlong and write the matrix row by row. Project
 * applies that matrix, while GetRay and PixelOffsetToWorld undo it by dividing by the lengths of
 * its first two rows, which hold the scale of the picture.
 */
#include "toolrender/toolview.h"

namespace {

// Rows 0, 1 and 3 measure along the camera's right, up and forward axes.
void SetRow(KMatrix& matrix, int row, const Vector& axis, float offset) {
    for (int i = 0; i < 3; ++i) matrix[row][i] = axis[i];
    matrix[row][3] = offset;
}

void LookAlong(ToolView_t& view, const Vector& forward) {
    view.forward = VectorNormalized(forward);
    // Happens when a camera's target is its own position. Without a direction the axes below would
    // collapse too.
    if (view.forward.LengthSqr() == 0) view.forward = {1, 0, 0};
    const bool isVertical = std::abs(view.forward.z) > 0.9999f;
    // Looking straight up or down, the world's z axis is parallel to forward and their cross
    // product vanishes, so y takes its place. Looking down then gives left (-1, 0, 0) and up (0,
    // 1, 0): x to the right and y upwards.
    view.left = VectorNormalized(CrossProduct(isVertical ? Vector(0, 1, 0) : Vector(0, 0, 1), view.forward));
    view.up = CrossProduct(view.forward, view.left);
}

} // namespace

ToolView_t ToolView_t::Perspective(const Vector& origin, const Vector& target, float fovDegrees, int width, int height,
                                   float nearest) {
    constexpr float kFar = 131072;
    ToolView_t view;
    view.origin = origin;
    // At least one pixel, as both are divided by.
    view.width = std::max(width, 1), view.height = std::max(height, 1);
    LookAlong(view, target - origin);

    // The constant is pi / 360, which turns degrees into half the angle in radians. The angle is
    // the horizontal one: at 90 degrees zoom is 1, and 640 by 480 pixels make the vertical scale
    // 1.33.
    const float zoom = 1 / std::tan(std::clamp(fovDegrees, 1.0f, 170.0f) * 0.00872664626f);
    const float aspect = float(view.width) / float(view.height);
    const Vector right = -view.left * zoom, up = view.up * (zoom * aspect);
    // Together with the offset in row 2, this puts depth -1 at nearest and 1 at kFar after the
    // division by row 3, the distance along forward.
    const float depthScale = (kFar + nearest) / (kFar - nearest);
    SetRow(view.viewProjection, 0, right, -DotProduct(right, origin));
    SetRow(view.viewProjection, 1, up, -DotProduct(up, origin));
    SetRow(view.viewProjection,
           2,
           view.forward * depthScale,
           -DotProduct(view.forward, origin) * depthScale - 2 * kFar * nearest / (kFar - nearest));
    SetRow(view.viewProjection, 3, view.forward, -DotProduct(view.forward, origin));
    return view;
}

ToolView_t ToolView_t::Orthographic(const Vector& center, const Vector& forward, float unitsPerPixel, int width,
                                    int height) {
    constexpr float kReach = 131072; // to both sides of the centre
    ToolView_t view;
    view.is2D = true;
    view.width = std::max(width, 1), view.height = std::max(height, 1);
    LookAlong(view, forward);
    // The camera stands at depth -1, with the centre at 0 in the middle of the range.
    view.origin = center - view.forward * kReach;

    // The picture is unitsPerPixel * width wide. With 10 units and 640 pixels, a point 3200 to the
    // right of the centre comes to x = 1.
    const Vector right = -view.left * (2 / (unitsPerPixel * float(view.width)));
    const Vector up = view.up * (2 / (unitsPerPixel * float(view.height)));
    SetRow(view.viewProjection, 0, right, -DotProduct(right, center));
    SetRow(view.viewProjection, 1, up, -DotProduct(up, center));
    SetRow(view.viewProjection, 2, view.forward / kReach, -DotProduct(view.forward, center) / kReach);
    return view;
}

bool ToolView_t::Project(const Vector& point, Vector2D* pixel) const {
    Vector4D clip;
    KMatrixTransformPointTo4D(viewProjection, point, clip);
    // Behind the camera or level with it the division would mirror the point or fail. The pixel is
    // left unwritten.
    if (clip.w <= 0) return false;
    *pixel = {(clip.x / clip.w + 1) * 0.5f * float(width), (1 - clip.y / clip.w) * 0.5f * float(height)};
    return true;
}

// From the camera to where the picture begins, at the depth -1.
static float GetPictureDistance(const ToolView_t& view, const Vector& along) {
    Vector4D nearest, further;
    KMatrixTransformPointTo4D(view.viewProjection, view.origin, nearest);
    KMatrixTransformPointTo4D(view.viewProjection, view.origin + along, further);
    // At depth -1, z + w is 0, and the sum grows evenly along the ray. With nearest = 4 it starts
    // near -8 and gains about 2 per unit straight ahead, which gives 4; a slanted ray needs more.
    const float before = nearest.z + nearest.w, perUnit = further.z + further.w - before;
    return before < 0 && perUnit > 0 ? -before / perUnit : 0;
}

void ToolView_t::GetRay(const Vector2D& pixel, float reach, Vector* start, Vector* delta) const {
    const Vector rowX(viewProjection[0][0], viewProjection[0][1], viewProjection[0][2]);
    const Vector rowY(viewProjection[1][0], viewProjection[1][1], viewProjection[1][2]);
    const float x = pixel.x / float(width) * 2 - 1, y = 1 - pixel.y / float(height) * 2;
    // How far the pixel lies to the side: in world units for a 2D view, and per unit of distance
    // ahead otherwise. So 2D rays are parallel with shifted starts, while the others fan out from
    // the camera.
    const Vector aside = -left * (x / rowX.Length()) + up * (y / rowY.Length());
    const Vector along = is2D ? forward : VectorNormalized(forward + aside);
    *start = is2D ? origin + aside : origin + along * GetPictureDistance(*this, along);
    *delta = along * reach;
}

Vector ToolView_t::PixelOffsetToWorld(const Vector& point, const Vector2D& pixels) const {
    Vector4D clip;
    KMatrixTransformPointTo4D(viewProjection, point, clip);
    if (clip.w <= 0) return {};
    const Vector rowX(viewProjection[0][0], viewProjection[0][1], viewProjection[0][2]);
    const Vector rowY(viewProjection[1][0], viewProjection[1][1], viewProjection[1][2]);
    // A pixel covers more the further away the point is. At 90 degrees and 640 pixels wide, a
    // point 320 ahead moves 2 * 320 / 640 = 1 unit for each pixel.
    return -left * (2 * pixels.x * clip.w / (float(width) * rowX.Length())) +
           up * (2 * pixels.y * clip.w / (float(height) * rowY.Length()));
}
