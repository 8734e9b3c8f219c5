#pragma once
// The host's physics library.

#include <cstdint>

struct RnHull_t;
struct Vector;

class IPhysics2Interface {
public:
    static constexpr const char* VERSION = "KPhysics2_Interface_001";

    // The convex hull of the points, which the caller gives back; null when they have none.
    virtual RnHull_t* CreateHull(int32_t count, const Vector* points) = 0;
    virtual void DestroyHull(RnHull_t* hull) = 0;

protected:
    ~IPhysics2Interface() = default;
};
