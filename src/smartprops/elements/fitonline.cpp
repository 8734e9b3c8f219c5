// Lays children end to end along a line.
//
// Each child tells how much of the line it takes up, and whether it may be stretched. A line can begin and end with
// pieces of their own, the caps.

#include "smartprops/context.h"
#include "smartprops/frames.h"

#include <limits>

// Evaluate lets Chooser pick pieces for the line, then a Scale function changes their lengths
// within their limits, and last a loop places them one behind the other.
class CSmartPropElement_FitOnLine : public CSmartPropElement_Group {
public:
    FIELDS(CSmartPropElement_FitOnLine)
    FIELD(CSmartPropAttributeVector, m_vStart, {},
          .help = "Specifies the start point of the line in the specified coordinate space.",
          .metadata = {{"MPropertyStartGroup", "+End Points"}})
    FIELD(CSmartPropAttributeVector, m_vEnd, {},
          .help = "Specifies the end point of the line in the specified coordinate space.")
    FIELD(CSmartPropAttributeCoordinateSpace, m_PointSpace, SmartPropSpace_t::ELEMENT, .label = "End point space",
          .help = "Specifies the coordinate space in which the end point values are specified.")
    FIELD(CSmartPropAttributeBool, m_bOrientAlongLine, {},
          .help = "Should the child elements be oriented based on the line. If enabled the child elements placed on "
                  "the line will be oriented such that their +x axis points along the line towards the end point.",
          .metadata = {{"MPropertyStartGroup", "+Orientation"}})
    FIELD(CSmartPropAttributeVector, m_vUpDirection, Vector(0, 0, 1),
          .help = "Up vector which is used to determine the rotation of each element around the line.")
    FIELD(CSmartPropAttributeCoordinateSpace, m_UpDirectionSpace, SmartPropSpace_t::ELEMENT,
          .help = "Space in which the up direction is defined.")
    FIELD(CSmartPropAttributeBool, m_bPrioritizeUp, {},
          .help = "When the up direction is not orthogonal to the line direction normally the up vector will be "
                  "adjusted to make it orthogonal to the line direction. If prioritize up is true, then the up "
                  "direction will be maintained and the forward direction will be adjusted.")
    FIELD(CSmartPropAttributeScaleMode, m_nScaleMode, ScaleMode_t::NONE, .label = "Scale Mode",
          .help = "Specifies how scale is applied to each of the selected element in order to fit them to the line.",
          .metadata = {{"MPropertyStartGroup", ""}})
    FIELD(CSmartPropAttributePickMode, m_nPickMode, PickMode_t::LARGEST_FIRST, .label = "Child Selection Mode")
    END_FIELDS

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;
};
CLASS(CSmartPropElement_FitOnLine, CSmartPropElement_Group, .label = "Fit on Line",
      .help = "An element which fits one or more instances of a set of choices on to a line.")

class CSmartPropSelectionCriteria_EndCap : public CSmartPropSelectionCriteria {
public:
    // With its defaults, this makes a child a cap for both ends and no body piece. With both off,
    // the child is a body piece, as if it had no criterion.
    FIELDS(CSmartPropSelectionCriteria_EndCap)
    FIELD(CSmartPropAttributeBool, m_bStart, true,
          .help = "Is this an element which should be placed at the start of the line.")
    FIELD(CSmartPropAttributeBool, m_bEnd, true,
          .help = "Is this an element which should be placed at the end of the line.")
    END_FIELDS
};
CLASS(CSmartPropSelectionCriteria_EndCap, CSmartPropSelectionCriteria, .label = "End Cap Settings",
      .help = "Specifies that this is a special part that should be used at the start or end of the line.",
      .metadata = {{"MKDataValidGrandParent", "CSmartPropElement_FitOnLine"}})

class CSmartPropSelectionCriteria_LinearLength : public CSmartPropSelectionCriteria {
public:
    // The limits count only if scaling is allowed here and the line has a scale mode; otherwise
    // the length is fixed.
    FIELDS(CSmartPropSelectionCriteria_LinearLength)
    FIELD(CSmartPropAttributeFloat, m_flLength, 1,
          .help = "Specifies the length of the line that will be taken up if this element is selected.")
    FIELD(CSmartPropAttributeBool, m_bAllowScale, {},
          .help = "Can this object be scaled. If enabled the minimum and maximum lengths must be set to specify the "
                  "size range of allowable scale.")
    FIELD(CSmartPropAttributeFloat, m_flMinLength, 1, .label = "Minimum length",
          .help = "Minimum allowable length for the object. Must be <= length. If length is 100 and minimum length is "
                  "20, then the object may be assigned a scale in the rage [ 0.2, 1.0 ].",
          .metadata = {{"MPropertySuppressExpr", "m_bAllowScale == false"}})
    FIELD(CSmartPropAttributeFloat, m_flMaxLength, 1, .label = "Maximum length",
          .help = "Maximum allowable length for the object. Must be >= length. If length is 100 and maximum length is "
                  "160, then the object may be assigned a scale in the rage [ 1.0, 1.6 ].",
          .metadata = {{"MPropertySuppressExpr", "m_bAllowScale == false"}})
    END_FIELDS
};
CLASS(CSmartPropSelectionCriteria_LinearLength, CSmartPropSelectionCriteria, .label = "Linear Length",
      .help = "Specifies the length of this element, used when fitting an element on to a line.",
      .metadata = {{"MKDataValidGrandParent", "CSmartPropElement_FitOnLine"}})

namespace {

enum class Role { StartCap, EndCap, Body };

// A piece that can't be scaled has min, max and nominal equal, so the Scale functions need no
// special case for it. A null child means that nothing was chosen.
struct Piece {
    const CSmartPropElement* child = nullptr;
    Role role = Role::Body;
    float nominal = 0, min = 0, max = 0; // lengths
    float fitted = 0;                    // the length that it gets
};

// How far pieces may miss the end of the line.
float Tolerance(float length) { return std::clamp(length / 1024, 1 / 32.0f, 1.0f); }

float TotalLength(std::span<const Piece> pieces) {
    float total = 0;
    for (const Piece& piece : pieces) total += piece.fitted;
    return total;
}

// --- Choosing children ----------------------------------------------------------------------------------

struct Chooser {
    CSmartPropEvaluationContext& context;
    std::span<const std::unique_ptr<CSmartPropElement>> children;
    PickMode_t pickMode;
    ScaleMode_t scaleMode;
    float lineLength;

    Piece MeasureChild(const CSmartPropElement& child, Role role) const {
        Piece piece{&child, role};
        // FindCriterion and not GetCriterion: a child without the criterion gets length 0, not the
        // default of 1.
        const auto* criterion = child.FindCriterion<CSmartPropSelectionCriteria_LinearLength>();
        if (!criterion) return piece;
        piece.nominal = piece.min = piece.max = piece.fitted = criterion->m_flLength.GetFloat(context);
        if (scaleMode != ScaleMode_t::NONE && criterion->m_bAllowScale.GetBool(context)) {
            piece.min = criterion->m_flMinLength.GetFloat(context);
            piece.max = criterion->m_flMaxLength.GetFloat(context);
        }
        return piece;
    }

    bool PlaysRole(const CSmartPropElement& child, Role role) const {
        const auto* cap = child.FindCriterion<CSmartPropSelectionCriteria_EndCap>();
        const bool isStart = cap && cap->m_bStart.GetBool(context), isEnd = cap && cap->m_bEnd.GetBool(context);
        return role == Role::StartCap ? isStart : role == Role::EndCap ? isEnd : !isStart && !isEnd;
    }

    // The children that may take that role and fit the rest of the line.
    std::vector<Piece> GatherCandidates(Role role, float remaining) const {
        std::vector<Piece> candidates;
        for (const auto& child : children) {
            if (!child || !child->m_bEnabled || !PlaysRole(*child, role)) continue;
            Piece piece = MeasureChild(*child, role);
            // A body piece without length could leave `used` where it is in ChooseAll, and the
            // loop would run to its limit. Caps are chosen once and may have length 0.
            if (role == Role::Body && piece.nominal < std::numeric_limits<float>::epsilon()) continue;
            // The shortest length decides, so a child that fits only when shrunk is still a
            // candidate.
            if (piece.min > remaining) continue;
            // A piece counts with all the length that it can take: with 130 left and a maximum of
            // 160 it uses 130, which fills the line.
            if (scaleMode == ScaleMode_t::SCALE_MAXIMIZE) piece.fitted = std::min(piece.max, remaining);
            candidates.push_back(piece);
        }
        return candidates;
    }

    // One for the line after `used` of its length. Without a child when nothing fits.
    Piece Choose(Role role, float used) const {
        // The tolerance lets a piece stick out a little: on a line of 512 it is 0.5, so after 200
        // a piece of 312.5 still fits.
        const float remaining = std::max(0.0f, lineLength - used + Tolerance(lineLength));
        const std::vector<Piece> candidates = GatherCandidates(role, remaining);
        Piece best;
        if (candidates.empty()) return best;
        if (pickMode == PickMode_t::RANDOM)
            return candidates[context.m_RandomStream.RandomInt(0, int(candidates.size()) - 1)];
        if (pickMode != PickMode_t::LARGEST_FIRST) return best;
        // The nominal length decides, even if the piece must shrink later: with 60 left and
        // scaling on, a child of 100 that goes down to 20 wins against one of 50. Of equal lengths
        // the first wins, and the start at -1 lets a cap of length 0 be chosen.
        for (const Piece& piece : candidates)
            if ((scaleMode != ScaleMode_t::NONE || piece.nominal <= remaining) &&
                piece.nominal > (best.child ? best.nominal : -1))
                best = piece;
        return best;
    }

    std::vector<Piece> ChooseAll() const {
        constexpr size_t most = 1000; // without the cap at the end
        std::vector<Piece> pieces;
        // Takes each enabled child once, whatever the length of the line, and ignores the end cap
        // settings.
        if (pickMode == PickMode_t::ALL_IN_ORDER) {
            for (const auto& child : children)
                if (child && child->m_bEnabled) pieces.push_back(MeasureChild(*child, Role::Body));
            return pieces;
        }
        const Piece startCap = Choose(Role::StartCap, 0);
        if (startCap.child) pieces.push_back(startCap);
        // Chosen before the body, so that its length is reserved. A start cap that wasn't found
        // has a fitted length of 0 and takes nothing away.
        const Piece endCap = Choose(Role::EndCap, startCap.fitted);
        // With a line of 100, caps of 10 and a fixed body piece of 30, `used` goes 20, 50, 80.
        // Then only about 20.1 is left, Choose finds nothing, and the pieces are 10, 30, 30, 10.
        for (float used = startCap.fitted + endCap.fitted; used < lineLength && pieces.size() < most;) {
            const Piece piece = Choose(Role::Body, used);
            if (!piece.child) break;
            pieces.push_back(piece);
            used += piece.fitted;
        }
        if (endCap.child) pieces.push_back(endCap);
        return pieces;
    }
};

// --- Fitting them to the line ---------------------------------------------------------------------------

// From the last piece back, each as far as it allows.
void ScaleLastToFit(float length, std::span<Piece> pieces) {
    float total = TotalLength(pieces);
    // For a length of 100 and three pieces of 40 that shrink to 30, the last goes to 30, then the
    // second, and the first stays at 40. If all reach their limits, the pieces still miss the
    // length.
    for (size_t i = pieces.size(); i-- > 0 && std::abs(total - length) > Tolerance(length);) {
        Piece& piece = pieces[i];
        const float missing = length - total, wanted = piece.fitted + missing;
        const float fitted = missing > 0 ? std::min(wanted, piece.max) : std::max(wanted, piece.min);
        total += fitted - piece.fitted;
        piece.fitted = fitted;
    }
}

void ScaleEquallyToFit(float length, std::span<Piece> pieces) {
    float total = TotalLength(pieces);
    // A piece at its limit leaves its part to the others, which takes more passes. For 100 with a
    // fixed 40 and a 40 that may grow to 160, the second gets 50 and then about 55.6. The passes
    // are bounded, so a rest can remain.
    for (size_t i = 0; i <= pieces.size() && std::abs(total - length) > Tolerance(length); ++i) {
        const float factor = length / total;
        for (Piece& piece : pieces) {
            const float wanted = factor * piece.fitted;
            // If all lengths are 0, the factor is infinite and `wanted` is no number; the
            // comparison then fails and the piece gets its minimum.
            piece.fitted = wanted >= piece.min ? std::min(wanted, piece.max) : piece.min;
        }
        // Ends when a pass hardly changes the total, as when all pieces are at their limits.
        const float before = std::exchange(total, TotalLength(pieces));
        if (std::abs(before - total) <= Tolerance(length)) break;
    }
}

void ScaleMaximizeToFit(float length, std::span<Piece> pieces) {
    float used = 0;
    for (Piece& piece : pieces) {
        const float available = length - used;
        // Starts over from the front, whatever length ChooseAll gave the piece. It gets its
        // minimum even where less is left, so the sum can exceed the line.
        piece.fitted = available >= piece.min ? std::min(piece.max, available) : piece.min;
        used += piece.fitted;
    }
    // Takes the excess back from the end: for 100 and two pieces of 20 to 60 before a fixed 10,
    // the lengths are 60, 40, 10, and the second then shrinks to 30.
    if (used > length) ScaleLastToFit(length, pieces);
}

} // namespace

void CSmartPropElement_FitOnLine::Evaluate(CSmartPropEvaluationContext& context,
                                           CSmartPropEvaluationResult& result) const {
    const Vector start = context.ReadPoint(SmartPropSpace_t::ELEMENT, m_PointSpace, m_vStart);
    const Vector end = context.ReadPoint(SmartPropSpace_t::ELEMENT, m_PointSpace, m_vEnd);
    Vector direction = end - start;
    const float length = direction.Length();
    VectorNormalize(direction);

    const PickMode_t pickMode = m_nPickMode.GetEnumValue(context);
    const ScaleMode_t scaleMode = m_nScaleMode.GetEnumValue(context);
    // The criteria are read here, before there is an instance scope, so they see the state of this
    // element and not that of a placed piece.
    std::vector<Piece> pieces = Chooser{context, m_Children, pickMode, scaleMode, length}.ChooseAll();
    switch (scaleMode) {
    case ScaleMode_t::NONE: break;
    case ScaleMode_t::SCALE_END_TO_FIT: ScaleLastToFit(length, pieces); break;
    case ScaleMode_t::SCALE_EQUALLY: ScaleEquallyToFit(length, pieces); break;
    case ScaleMode_t::SCALE_MAXIMIZE: ScaleMaximizeToFit(length, pieces); break;
    }

    // A copy, because the loop overwrites the transform in the state and each piece is placed from
    // the original one.
    const CTransform line = context.m_State.transform;
    Quaternion orientation = line.orientation;
    if (m_bOrientAlongLine.GetBool(context)) {
        const Vector up = context.ReadDirection(SmartPropSpace_t::WORLD, m_UpDirectionSpace, m_vUpDirection);
        // The up vector is read in world space, so the direction, which is in element space, is
        // turned into the world as well.
        orientation = OrientationFromForwardUp(
            QuaternionRotate(line.orientation, direction), up, m_bPrioritizeUp.GetBool(context));
    }
    float offset = 0;
    for (int i = 0; i < int(pieces.size()); ++i) {
        const Piece& piece = pieces[i];
        // The end cap keeps its random numbers, however many pieces stand before it.
        const CSmartPropInstanceScope scope(context, piece.role == Role::EndCap ? -1 : i, i, int(pieces.size()));
        // Where the piece begins, not its middle: lengths of 40, 30 and 30 on a line of 100 give
        // 0, 0.4 and 0.7.
        context.m_InstanceInfo.pathParameter = length > 0 ? offset / length : 0;
        // Tells the child how far it is stretched: 40 fitted to 30 gives 0.75. The transform below
        // keeps the line's scale, so nothing here resizes the child.
        context.m_InstanceInfo.linearScale = piece.nominal != 0 ? piece.fitted / piece.nominal : 1;
        context.m_State.transform = {line.TransformPoint(start + direction * offset), line.scale, orientation};
        context.EvaluateElement(*piece.child, result);
        offset += piece.fitted;
    }
}
