#pragma once
// Where an object of an FBX scene stands below its parent, by the numbers of its properties and curves.
//
// Matrices are those of Imath, whose product a * b applies a first.

#include "fbxsystem/fbxobjects.h"

#include <array>
#include <Imath/ImathMatrix.h>

struct FbxPose {
    Imath::V3d translation{0}, rotation{0}, scaling{1}; // degrees; the order of the axes is the object's
};

class FbxPlace {
public:
    FbxPlace();
    // Takes the properties that the record has: first those of the file's template, then the object's own.
    void ReadProperties(const FbxFile& file, const CFbxParseNode& owner);

    // The object's own, when nothing moves it.
    FbxPose GetPose() const { return {m_Values[TRANSLATION], m_Values[ROTATION], m_Values[SCALING]}; }
    // Below the parent. There is always a way back: an axis that is scaled to nothing keeps a trace of its length.
    Imath::M44d GetMatrix(const FbxPose& pose) const;
    // Of the object's mesh alone, below the object.
    Imath::M44d GetMeshMatrix() const;

private:
    enum Property {
        TRANSLATION,
        ROTATION,
        SCALING,
        MESH_TRANSLATION,
        MESH_ROTATION,
        MESH_SCALING,
        ROTATION_OFFSET,
        ROTATION_PIVOT,
        SCALING_OFFSET,
        SCALING_PIVOT,
        PRE_ROTATION,
        POST_ROTATION,
        ROTATION_ORDER, // X alone, as the next one
        ROTATION_ACTIVE,
        PROPERTY_COUNT
    };
    static const std::array<const char*, PROPERTY_COUNT> s_Names;

    std::array<Imath::V3d, PROPERTY_COUNT> m_Values;
};

// What moves one axis, or the weight of a shape.
struct FbxCurve {
    struct Key {
        double time, value;
        bool isHeld; // up to the next key
    };
    std::vector<Key> keys; // by time

    double GetValue(double time) const;
};
FbxCurve ReadFbxCurve(const FbxFile& file, const CFbxParseNode& record);

constexpr double kFbxTicksPerSecond = 46'186'158'000;

// The bone that comes closest to an object: bones can be neither mirrored nor stretched.
Imath::M44d GetNearestBone(const Imath::M44d& matrix);
