#pragma once
// A row of colours that blend into one another over positions from 0 to 1.

#include "mathlib/color.h"
#include "schemalib/decl.h"

struct ColorGradientStop_t {
    FIELDS(ColorGradientStop_t)
    FIELD(float, m_flPosition)
    FIELD(Color, m_Color, Color(0, 0, 0, 255))
    END_FIELDS
    bool operator==(const ColorGradientStop_t&) const = default;
};

class CColorGradient {
    FIELDS(CColorGradient)
    FIELD(CUtlVector<ColorGradientStop_t>, m_Stops) // in ascending order
    END_FIELDS

    bool operator==(const CColorGradient&) const = default;
    Color GetColor(float t) const;            // white without stops
    void TidyStops(CKV3TransferLoadContext&); // after loading: in range and in order
};
