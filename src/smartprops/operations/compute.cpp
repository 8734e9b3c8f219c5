// Operations that compute a number or a vector and store it in a variable.

#include "smartprops/context.h"

// The entry names CSmartPropOperation as the base, although the structs reach it through
// ComputeOperation, so the helper template does not appear in it. The parameters must not be
// called label or help: the preprocessor would then replace the designators .label and .help as
// well.
#define COMPUTE_OPERATION(Class, name, description)                                                                    \
    CLASS(Class, CSmartPropOperation, .label = name, .help = description, .metadata = {{"MKDataClassGroup", "Compute"}})

// Stores what Compute returns. Without an output variable nothing is read, so that no random number is drawn.
template <class Operation> struct ComputeOperation : CSmartPropOperation {
    // Serves all operations below without a virtual Compute: the template argument tells which
    // struct this object really is, and the call is bound at compile time. An operation has to
    // supply a member m_OutputVariableName and a const Compute that takes the context.
    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The cast is unchecked. It holds because each struct passes its own name as the template
        // argument; naming another operation there, as a copied declaration easily does, would
        // compile and read the wrong object.
        auto& operation = static_cast<const Operation&>(*this);
        const CUtlString& output = operation.m_OutputVariableName;
        // Compute runs in full before SetVariable is entered, so an operation may read the very
        // variable it is about to overwrite and still gets the old value. The return type of
        // Compute, float or Vector, decides what type is handed over, and has to agree with the
        // variable type named in the editor metadata of m_OutputVariableName.
        if (!output.IsEmpty()) context.SetVariable(output, operation.Compute(context));
        // The result is the same whether or not a value was stored, so a caller cannot tell from
        // it that the output name was empty.
        return false;
    }
};

// Takes both vectors as they are, without a space for either, so the result is meaningful only if
// they are given in the same space.
struct CSmartPropOperation_ComputeDotProduct3D : ComputeOperation<CSmartPropOperation_ComputeDotProduct3D> {
    // The output name is declared anew in each operation rather than in ComputeOperation, since
    // its metadata differs: this one offers Float variables, those that return a vector offer
    // Vector3. The member must keep this exact name, because Apply reads it.
    FIELDS(CSmartPropOperation_ComputeDotProduct3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CSmartPropAttributeVector, m_InputVectorA, {}, .label = "Vector A")
    FIELD(CSmartPropAttributeVector, m_InputVectorB, {}, .label = "Vector B")
    END_FIELDS

    float Compute(CSmartPropEvaluationContext& context) const {
        // A is read in a statement of its own so that it comes before B. As two arguments of one
        // call, they could be evaluated in either order, and values that draw random numbers would
        // then depend on the compiler.
        const Vector a = m_InputVectorA.GetVector(context);
        // For A = (1, 2, 3) and B = (4, 5, 6) this gives 4 + 10 + 18 = 32.
        return DotProduct(a, m_InputVectorB.GetVector(context));
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeDotProduct3D, "Dot Product",
                  "Compute a dot or cross product between two 3D vectors")

struct CSmartPropOperation_ComputeCrossProduct3D : ComputeOperation<CSmartPropOperation_ComputeCrossProduct3D> {
    // Same inputs as the dot product, but the output is offered Vector3 variables to match the
    // Vector that Compute returns.
    FIELDS(CSmartPropOperation_ComputeCrossProduct3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Vector3 )"}})
    FIELD(CSmartPropAttributeVector, m_InputVectorA, {}, .label = "Vector A")
    FIELD(CSmartPropAttributeVector, m_InputVectorB, {}, .label = "Vector B")
    END_FIELDS

    Vector Compute(CSmartPropEvaluationContext& context) const {
        // Read ahead of B for a fixed order of evaluation, as in the dot product.
        const Vector a = m_InputVectorA.GetVector(context);
        // The order of the operands matters: (1, 0, 0) and (0, 1, 0) give (0, 0, 1), while
        // swapping them gives (0, 0, -1). Parallel vectors give the zero vector.
        return CrossProduct(a, m_InputVectorB.GetVector(context));
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeCrossProduct3D, "Cross Product",
                  "Compute a dot or cross product between two 3D vectors")

struct CSmartPropOperation_ComputeNormalizedVector3D : ComputeOperation<CSmartPropOperation_ComputeNormalizedVector3D> {
    FIELDS(CSmartPropOperation_ComputeNormalizedVector3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Vector3 )"}})
    FIELD(CSmartPropAttributeVector, m_InputVector)
    END_FIELDS

    Vector Compute(CSmartPropEvaluationContext& context) const {
        // Keeps the direction and drops the length: (3, 0, 4) has length 5 and becomes (0.6, 0,
        // 0.8).
        return VectorNormalized(m_InputVector.GetVector(context));
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeNormalizedVector3D, "Normalize Vector",
                  "Normalize the value of a 3d vector.")

// --- Between spaces -------------------------------------------------------------------------------------

// Reads the space of the value, that of the result, and then the value.
static Vector ReadPoint(CSmartPropEvaluationContext& context, const CSmartPropAttributeCoordinateSpace& to,
                        const CSmartPropAttributeCoordinateSpace& from, const CSmartPropAttributeVector& point) {
    // The declarators are evaluated from left to right, which fixes the order of the two reads;
    // written as arguments of the call below, their order would be unspecified.
    const SmartPropSpace_t source = from.GetEnumValue(context), target = to.GetEnumValue(context);
    // The target space comes before the source here, and both have the same type, so swapping them
    // would compile and convert the wrong way. The same goes for the parameters to and from of
    // this function.
    return context.ConvertPoint(target, source, point.GetVector(context));
}
static Vector ReadDirection(CSmartPropEvaluationContext& context, const CSmartPropAttributeCoordinateSpace& to,
                            const CSmartPropAttributeCoordinateSpace& from,
                            const CSmartPropAttributeVector& direction) {
    // Reads in the same order as ReadPoint, so both helpers draw random numbers in the same
    // sequence.
    const SmartPropSpace_t source = from.GetEnumValue(context), target = to.GetEnumValue(context);
    // Kept apart from ReadPoint because an offset between the origins of two spaces moves a
    // position but has no bearing on a direction. The operations on positions use ReadPoint, and
    // the projection uses this one.
    return context.ConvertDirection(target, source, direction.GetVector(context));
}

// Brings both positions into the output space before measuring, so A and B may be given in
// different spaces.
struct CSmartPropOperation_ComputeDistance3D : ComputeOperation<CSmartPropOperation_ComputeDistance3D> {
    // Each position carries its own space, and the shared group name keeps the two together. All
    // three spaces start as WORLD.
    FIELDS(CSmartPropOperation_ComputeDistance3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Float )"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_OutputCoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space the distance should be computed in. The scale of the coordinate "
                  "space may affect the distance value.")
    FIELD(CSmartPropAttributeVector, m_InputPositionA, {}, .label = "Position A", .group = "+Position A")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceA, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of position A.", .group = "+Position A")
    FIELD(CSmartPropAttributeVector, m_InputPositionB, {}, .label = "Position B", .group = "+Position B")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceB, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of position B.", .group = "+Position B")
    END_FIELDS

    float Compute(CSmartPropEvaluationContext& context) const {
        // The output space is evaluated inside ReadPoint, and so once for each position. The whole
        // order is space A, output space, position A, then space B, output space, position B.
        const Vector a = ReadPoint(context, m_OutputCoordinateSpace, m_CoordinateSpaceA, m_InputPositionA);
        // With (1, 2, 2) and (0, 0, 0) after conversion, the length is the square root of 1 + 4 +
        // 4, which is 3. The sign of the difference does not matter here, unlike in
        // ComputeVectorBetweenPoints3D.
        return (a - ReadPoint(context, m_OutputCoordinateSpace, m_CoordinateSpaceB, m_InputPositionB)).Length();
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeDistance3D, "Distance", "Compute the distance between two 3D points")

struct CSmartPropOperation_ComputeVectorBetweenPoints3D
    : ComputeOperation<CSmartPropOperation_ComputeVectorBetweenPoints3D> {
    // The output space applies to the result as a whole: both positions are converted into it, so
    // their difference needs no conversion of its own.
    FIELDS(CSmartPropOperation_ComputeVectorBetweenPoints3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Vector3 )"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_OutputCoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space that vector should be returned in.")
    FIELD(CSmartPropAttributeBool, m_bNormalized, {}, .label = "Normalized (Direction Vector)",
          .help = "Should the return value be normalized to unit length (direction vector).")
    FIELD(CSmartPropAttributeVector, m_InputPositionA, {}, .label = "Position A", .group = "+Position A")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceA, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of position A.", .group = "+Position A")
    FIELD(CSmartPropAttributeVector, m_InputPositionB, {}, .label = "Position B", .group = "+Position B")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceB, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of position B.", .group = "+Position B")
    END_FIELDS

    Vector Compute(CSmartPropEvaluationContext& context) const {
        // A is finished before B is begun, which keeps the reads in a fixed order; within one
        // subtraction the two calls could run either way round.
        const Vector a = ReadPoint(context, m_OutputCoordinateSpace, m_CoordinateSpaceA, m_InputPositionA);
        // The vector points from A to B, hence B minus A. For A = (1, 0, 0) and B = (4, 4, 0) it
        // is (3, 4, 0).
        const Vector way = ReadPoint(context, m_OutputCoordinateSpace, m_CoordinateSpaceB, m_InputPositionB) - a;
        // The flag is read last, after both positions, and is read whatever their values are. With
        // it set, (3, 4, 0) of length 5 becomes (0.6, 0.8, 0); without it the vector keeps the
        // distance as its length.
        return m_bNormalized.GetBool(context) ? VectorNormalized(way) : way;
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeVectorBetweenPoints3D, "Vector Between Points",
                  "Compute the vector between two 3D points")

struct CSmartPropOperation_ComputeProjectVector3D : ComputeOperation<CSmartPropOperation_ComputeProjectVector3D> {
    // Vector B only gives a direction, as its length is divided out. With m_bPlane set it is the
    // normal of the plane that A is projected onto, and the result is the other part of A. The two
    // results for the same inputs add up to A.
    FIELDS(CSmartPropOperation_ComputeProjectVector3D)
    FIELD(CUtlString, m_OutputVariableName, {}, .label = "Output Variable",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropItemNameEditor( Variable:Vector3 )"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_OutputCoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space that vector should be returned in.")
    FIELD(CSmartPropAttributeVector, m_InputVectorA, {}, .label = "Vector A", .group = "+Vector A")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceA, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of vector A.", .group = "+Vector A")
    FIELD(CSmartPropAttributeVector, m_InputVectorB, {}, .label = "Vector B", .group = "+Vector B")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpaceB, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of posivectortion B.", .group = "+Vector B")
    FIELD(CSmartPropAttributeBool, m_bPlane, {}, .label = "Projection to plane",
          .help = "Interpret Vector B as plane normal.")
    END_FIELDS

    // Nothing is left of a vector that is projected onto one of length 0.
    Vector Compute(CSmartPropEvaluationContext& context) const {
        // Converted as a direction, not as a point, and read completely before vector B.
        const Vector a = ReadDirection(context, m_OutputCoordinateSpace, m_CoordinateSpaceA, m_InputVectorA);
        // Normalized after the conversion, not before, because a change of space may involve scale
        // and the formula below needs unit length in the output space.
        const Vector onto =
            VectorNormalized(ReadDirection(context, m_OutputCoordinateSpace, m_CoordinateSpaceB, m_InputVectorB));
        // Since onto has length 1, the dot product is the signed length of A along it, and no
        // division by the squared length is needed. For A = (3, 4, 0) and B = (2, 0, 0), onto is
        // (1, 0, 0), the dot product 3 and the projection (3, 0, 0). Reversing B flips both onto
        // and the dot product, so the projection stays the same.
        const Vector projected = onto * DotProduct(a, onto);
        // Taking the part along the normal away leaves the part within the plane: (3, 4, 0) - (3,
        // 0, 0) = (0, 4, 0). If B has length 0, nothing is taken away and the plane case returns A
        // unchanged, while the other case returns a zero vector.
        return m_bPlane.GetBool(context) ? a - projected : projected;
    }
};
COMPUTE_OPERATION(CSmartPropOperation_ComputeProjectVector3D, "Project Vector", "Project Vector A onto Vector B")
