#pragma once
// The boxes and links of a reference graph in its scene.

#include "shiftwell/referencegraph/assetgraph.h"

#include <QFontMetrics>
#include <QGraphicsRectItem>

class CQAssetLink;

class CQAssetGraphItem final : public QGraphicsRectItem {
public:
    CQAssetGraphItem(const GraphBox_t& box, int number, const QFont& font);
    enum { Type = UserType + 1 };
    int type() const override { return Type; }

    void paint(QPainter* painter, const QStyleOptionGraphicsItem*, QWidget*) override;

    const int m_nBox; // its number in the graph
    std::vector<CQAssetLink*> m_Links;

private:
    const int m_nCornerRadius;
};

class CQAssetLink final : public QGraphicsPathItem {
public:
    CQAssetLink(const GraphLink_t& link, CQAssetGraphItem* from, CQAssetGraphItem* to);
    void LightUp(bool isLit);
    void FollowBoxes();                   // after one of them has moved
    QRectF boundingRect() const override; // somewhat too large

private:
    const GraphLink_t m_Link;
    CQAssetGraphItem *const m_pFrom, *const m_pTo;
};

// Fonts from large to small, for the labels of the boxes.
class LabelFonts {
public:
    explicit LabelFonts(std::initializer_list<int> pixelSizes);
    // The first one in which the text fits into a box, else the last.
    const QFont& Choose(const QString& text) const;

private:
    std::vector<std::pair<QFont, QFontMetrics>> m_Fonts;
};
