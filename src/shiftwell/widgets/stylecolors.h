#pragma once
// The colours of the tools, by the number of their role.

#include <array>
#include <QColor>
#include <QProxyStyle>

inline constexpr int kStyleColorCount = 66;
inline constexpr int kSelectionFrameColor = 47;

// The tools' own style. It belongs to the host, and says by its property "__IsBraskCQTabbedStyle" that it is one.
class CQTabbedStyle : public QProxyStyle {
public:
    std::array<QColor, kStyleColorCount> m_Colors;
};

// Those of the application's style when it is such a one, else our own. Invalid for a role that there is none of.
QColor GetStyleColor(uint32_t role);
