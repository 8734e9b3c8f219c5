#pragma once
// What a viewport looks at.

#include "mathlib/kmatrix.h"

struct ToolView_t {
    KMatrix viewProjection; // into x and y from -1 to 1, y upwards, and depths from -1 to 1
    Vector origin;          // of the camera
    Vector forward{1, 0, 0}, left{0, 1, 0}, up{0, 0, 1};
    int width = 1, height = 1; // in pixels
    bool is2D = false;         // seen along an axis, without perspective
    bool operator==(const ToolView_t&) const = default;

    // Nothing is seen that is nearer than `nearest`.
    static ToolView_t Perspective(const Vector& origin, const Vector& target, float fovDegrees, int width, int height,
                                  float nearest = 4);
    // What lies `unitsPerPixel` apart is a pixel apart. The forward vector follows an axis.
    static ToolView_t Orthographic(const Vector& center, const Vector& forward, float unitsPerPixel, int width,
                                   int height);

    // In pixels, from the top left. False for a point behind the camera.
    bool Project(const Vector& point, Vector2D* pixel) const;
    // From where the picture begins, through the pixel, with the length `reach`.
    void GetRay(const Vector2D& pixel, float reach, Vector* start, Vector* delta) const;
    // How a point moves when it moves on the screen by so many pixels, y upwards, and stays as far away.
    Vector PixelOffsetToWorld(const Vector& point, const Vector2D& pixels) const;
};
