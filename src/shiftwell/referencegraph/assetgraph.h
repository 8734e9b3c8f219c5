#pragma once
// What a reference graph shows: a box for each asset, and links from those that refer to those that they refer to.
// Windows fill it in, and CQAssetGraphView draws it.

#include "morv0/strings.h"
#include "shiftwell/referencegraph/graphlayout.h"

#include <QRgb>
#include <Qt>

struct GraphLook_t {
    const char* icon = "tools/images/common/document.png";
    QRgb textColor = 0xffc0c0c0;
    QRgb fill = 0xff000000;
    const char* toolTip = "";
    int cornerRadius = 0;
};

struct GraphBox_t {
    CUtlString label;
    GraphLook_t look;
    const char* problem = ""; // a small red line below the label
    CUtlString note{};        // below the box
};

struct GraphLink_t {
    GraphEdge_t ends;
    QRgb color = 0xffc8c8c8; // while it is lit up; darker else
    float width = 4;
    Qt::PenStyle style = Qt::SolidLine;
};

struct AssetGraph_t {
    std::vector<GraphBox_t> boxes;
    std::vector<GraphLink_t> links;
    std::vector<int> chosen; // the boxes of the middle column
    GraphSpacing_t spacing;
};
