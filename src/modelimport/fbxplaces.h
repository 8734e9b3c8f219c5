#pragma once
// Where an object of an FBX scene stands below its parent, by the numbers of its properties and curves.
//
// Matrices are those of Imath, whose product a * b applies a first.

#include "fbxsystem/fbxobjects.h"

#include <Imath/ImathMatrix.h>

struct FbxPose {
    Imath::V3d translation{0}, rotation{0}, scaling{1}; // degrees; the order of the axes is the object's
};

class FbxPlace {
public:
    // Takes the properties that the record has: first those of the file's template, then the object's own.
    void ReadProperties(const FbxFile& file, const CFbxParseNode& owner);

    const FbxPose& GetPose() const { return m_Pose; } // the object's own, when nothing moves it
    // Below the parent. There is always a way back: an axis that is scaled to nothing keeps a trace of its length.
    Imath::M44d GetMatrix(const FbxPose& pose) const;
    // Of the object's mesh alone, below the object.
    Imath::M44d GetMeshMatrix() const;

private:
    struct Property;
    static const Property s_Properties[];

    FbxPose m_Pose, m_MeshPose;
    Imath::V3d m_RotationOffset{0}, m_RotationPivot{0}, m_ScalingOffset{0}, m_ScalingPivot{0};
    Imath::V3d m_PreRotation{0}, m_PostRotation{0};
    Imath::V3d m_RotationOrder{0}, m_RotationActive{0}; // X alone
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
