// Evaluates its children in each cell of a grid.

#include "smartprops/context.h"

// Evaluates the whole group of children once per cell, with the transform moved to that cell. FILL
// derives the counts from the spacing, SEGMENT the steps from the counts; both end up as two Side
// values that the loop reads.
class CSmartPropElement_Layout2DGrid : public CSmartPropElement_Group {
public:
    FIELDS(CSmartPropElement_Layout2DGrid)
    FIELD(CSmartPropAttributeFloat, m_flWidth, 100, .help = "Overall grid dimension along X axis.",
          .metadata = {{"MPropertyAttributeRange", "biased 0 4096"}})
    FIELD(CSmartPropAttributeFloat, m_flLength, 100, .help = "Overall grid dimension along Y axis.",
          .metadata = {{"MPropertyAttributeRange", "biased 0 4096"}})
    FIELD(CSmartPropAttributeBool, m_bVerticalLength, {},
          .help = "Layout length vertically (Along Z axis instead of Y).")
    FIELD(CSmartPropAttributeGridPlacementMode, m_GridArrangement, SmartPropGridPlacementMode_t::SEGMENT,
          .help = "ARRAY: Grid is a specific number of grid divisions. FILL: The boundary is filled with as many as "
                  "will fit at the specified cell spacing.")
    FIELD(CSmartPropAttributeGridOriginMode, m_GridOriginMode, SmartPropGridOriginBasis_t::CENTER,
          .help = "Specifies the overall grid origin location. Corner origin grids default to quadrant I, but may be "
                  "expressed in others using negative values for Width and/or Length.")
    FIELD(CSmartPropAttributeInt, m_nCountW, 5, .help = "Grid segments along width axis.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == FILL"}, {"MPropertyAttributeRange", "1 64"}})
    FIELD(CSmartPropAttributeInt, m_nCountL, 5, .help = "Grid segments along Length axis.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == FILL"}, {"MPropertyAttributeRange", "1 64"}})
    FIELD(CSmartPropAttributeFloat, m_flSpacingWidth, 20, .help = "Minimum Width of filled grid cells.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == SEGMENT"},
                       {"MPropertyAttributeRange", "biased 0 1024"}})
    FIELD(CSmartPropAttributeFloat, m_flSpacingLength, 20, .help = "Minimum Length of filled grid cells.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == SEGMENT"},
                       {"MPropertyAttributeRange", "biased 0 1024"}})
    FIELD(CSmartPropAttributeBool, m_bAlternateShift, {}, .help = "Shifts every other cell row and/or column.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == FILL"}})
    FIELD(CSmartPropAttributeFloat, m_flAlternateShiftWidth, 0.5f, .help = "Vary cell shift in X.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == FILL || m_bAlternateShift == false"},
                       {"MPropertyAttributeRange", "biased 0 1024"}})
    FIELD(CSmartPropAttributeFloat, m_flAlternateShiftLength, {}, .help = "Vary cell shift in Y.",
          .metadata = {{"MPropertySuppressExpr", "m_GridArrangement == FILL || m_bAlternateShift == false"},
                       {"MPropertyAttributeRange", "biased 0 1024"}})
    END_FIELDS

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;
};
CLASS(CSmartPropElement_Layout2DGrid, CSmartPropElement_Group, .label = "Layout Grid",
      .help = "Generates set of child instances arranged in a regular grid layout.")

namespace {

// Equals 64 by 64, the top of both count ranges. A larger grid falls back to a single placement in
// Evaluate.
constexpr int64_t kMostCells = 4096;

// The cells along one side of the grid.
struct Side {
    // At least 1, since Evaluate divides by it.
    int count = 1;
    float start = 0;
    float step = 0;
    float shift = 0; // of every other row or column, in steps

    // With start -50, step 25 and shift 0.5, cell 2 lies at 0, or at 12.5 when shifted.
    float GetOffset(int i, bool isShifted) const { return start + (float(i) + (isShifted ? shift : 0)) * step; }
};

// As many cells as fit. Negative lengths grow the other way.
Side FillSide(float length, float spacing, bool isCentered) {
    // A spacing of 0 gives infinity, or NaN if the length is 0 too. Both fail the range test
    // below, which also keeps the cast to int defined, and leave one cell.
    const float cells = std::abs(length / spacing);
    Side side{.count = cells >= 1 && cells < 0x1p31f ? int(cells) : 1, .step = length < 0 ? -spacing : spacing};
    // The outer cells keep clear of the edges: length 100 and spacing 20 give 5 cells from -40 to
    // 40.
    if (isCentered) side.start = -float(side.count - 1) * side.step / 2;
    return side;
}

Side DivideSide(float length, int count) {
    // Cells sit on both edges, so n of them have n - 1 gaps: length 100 and 5 cells give steps of
    // 25. A single cell has no gap to divide by.
    return {.count = std::max(count, 1), .step = count > 1 ? length / float(count - 1) : 0};
}

} // namespace

void CSmartPropElement_Layout2DGrid::Evaluate(CSmartPropEvaluationContext& context,
                                              CSmartPropEvaluationResult& result) const {
    if (m_Children.IsEmpty()) return;
    const float width = m_flWidth.GetFloat(context), length = m_flLength.GetFloat(context);
    const bool isVertical = m_bVerticalLength.GetBool(context);
    // The sign of width and length picks the direction, so the spacing drops its own.
    const float spacingWidth = std::abs(m_flSpacingWidth.GetFloat(context));
    const float spacingLength = std::abs(m_flSpacingLength.GetFloat(context));
    const bool isCentered = m_GridOriginMode.GetEnumValue(context) == SmartPropGridOriginBasis_t::CENTER;

    Side columns, rows;
    switch (m_GridArrangement.GetEnumValue(context)) {
    case SmartPropGridPlacementMode_t::FILL:
        columns = FillSide(width, spacingWidth, isCentered);
        rows = FillSide(length, spacingLength, isCentered);
        break;
    case SmartPropGridPlacementMode_t::SEGMENT:
        columns = DivideSide(width, m_nCountW.GetInt(context));
        rows = DivideSide(length, m_nCountL.GetInt(context));
        // Leaves the switch; the check after it then handles the oversized grid.
        if (int64_t(columns.count) * rows.count > kMostCells) break;
        if (m_bAlternateShift.GetBool(context)) {
            columns.shift = m_flAlternateShiftWidth.GetFloat(context);
            rows.shift = m_flAlternateShiftLength.GetFloat(context);
            if (isCentered) columns.start = -width / 2, rows.start = -length / 2;
        } else if (isCentered) {
            // A single column has step 0, so a start of -width / 2 would leave it on the edge
            // instead of at the centre.
            if (columns.count != 1) columns.start = -width / 2;
            if (rows.count != 1) rows.start = -length / 2;
        }
        break;
    default: return;
    }
    // Multiplied in 64 bits, because two large counts could overflow an int. The children are then
    // evaluated once, at the grid's own transform.
    if (int64_t(columns.count) * rows.count > kMostCells) {
        const CSmartPropInstanceScope scope(context, 0, 0, 1);
        return CSmartPropElement_Group::Evaluate(context, result);
    }

    const CTransform grid = context.m_State.transform;
    const int count = columns.count * rows.count;
    for (int i = 0; i < count; ++i) {
        // Goes row by row: with 5 columns, i = 7 is column 2 of row 1.
        const int column = i % columns.count, row = i / columns.count;
        // Odd rows shift along the width, odd columns along the length.
        const float x = columns.GetOffset(column, row % 2 != 0), y = rows.GetOffset(row, column % 2 != 0);
        // Named, so that it lasts until the cell's children are done.
        const CSmartPropInstanceScope scope(context, i, i, count);
        // Starts from the saved copy again, so that nothing the cell before left in the transform
        // adds up. Only the position is then replaced; the orientation stays the grid's.
        context.m_State.transform = grid;
        context.m_State.transform.position = grid.TransformPoint(isVertical ? Vector(x, 0, y) : Vector(x, y, 0));
        CSmartPropElement_Group::Evaluate(context, result);
    }
}
