/*
 * Draws the boxes and links of the scene. The icon and texts of a box are child items of its
 * rectangle, so they move along with it. A link enters itself in the lists of both its boxes when
 * it is built, so the boxes must exist first. Whoever moves a box or lights it up then reaches its
 * links through that list.
 */
#include "shiftwell/referencegraph/graphitems.h"

#include "shiftwell/widgets/imagecache.h"

#include <QPainter>

// Icon and gap take 36 of the 450 pixels, so a label of 410 ends at 446, just inside the right
// edge.
static constexpr int kBoxWidth = 450, kBoxHeight = 32, kMaxLabelWidth = 410;

// --- Boxes ---

LabelFonts::LabelFonts(std::initializer_list<int> pixelSizes) {
    for (int size : pixelSizes) {
        QFont font;
        font.setPixelSize(size);
        m_Fonts.emplace_back(font, QFontMetrics(font));
    }
}

// Takes the first that fits, so the sizes must come in falling order, and at least one is needed
// for back().
const QFont& LabelFonts::Choose(const QString& text) const {
    for (const auto& [font, metrics] : m_Fonts)
        if (metrics.horizontalAdvance(text) < kMaxLabelWidth) return font;
    return m_Fonts.back().first;
}

CQAssetGraphItem::CQAssetGraphItem(const GraphBox_t& box, int number, const QFont& font)
    : QGraphicsRectItem(0, 0, kBoxWidth, kBoxHeight), m_nBox(number), m_nCornerRadius(box.look.cornerRadius) {
    setPen(QPen(Qt::darkGray));
    setBrush(QColor(box.look.fill));
    setToolTip(box.look.toolTip);

    auto* icon = new QGraphicsPixmapItem(GetImageCache().GetPixmap(box.look.icon, {kBoxHeight, kBoxHeight}), this);
    icon->setZValue(1);

    // A text 820 wide is scaled by 0.5. boundingRect() doesn't include that scale, hence the
    // factor when the text is centred on `middle`.
    const auto addText = [&](const QString& text, const QFont& textFont, const QColor& color, double middle) {
        auto* item = new QGraphicsSimpleTextItem(text, this);
        item->setFont(textFont);
        item->setBrush(color);
        item->setScale(std::min(1.0, kMaxLabelWidth / item->boundingRect().width())); // zooming makes it readable
        item->setPos(kBoxHeight + 4, middle - item->boundingRect().height() * item->scale() / 2);
    };
    if (!box.note.empty()) {
        QFont small;
        small.setPixelSize(14);
        addText(QString::fromStdString(box.note), small, Qt::white, kBoxHeight + 9);
    }
    if (!*box.problem) {
        addText(QString::fromStdString(box.label), font, QColor(box.look.textColor), kBoxHeight / 2.0);
        return;
    }
    // Two lines have to share the 32 pixels, centred at 9 and 24, so the label gets at most 14
    // pixels here.
    QFont small = font;
    small.setPixelSize(std::min(font.pixelSize(), 14));
    addText(QString::fromStdString(box.label), small, QColor(box.look.textColor), 9);
    small.setPixelSize(11);
    addText(box.problem, small, Qt::red, 24);
}

void CQAssetGraphItem::paint(QPainter* painter, const QStyleOptionGraphicsItem*, QWidget*) {
    painter->setPen(pen());
    painter->setBrush(brush());
    painter->drawRoundedRect(rect(), m_nCornerRadius, m_nCornerRadius);
}

// --- Links ---

CQAssetLink::CQAssetLink(const GraphLink_t& link, CQAssetGraphItem* from, CQAssetGraphItem* to)
    : m_Link(link), m_pFrom(from), m_pTo(to) {
    // Plain pointers that nobody takes out again: boxes and links have to be deleted together.
    from->m_Links.push_back(this);
    to->m_Links.push_back(this);
    FollowBoxes();
    LightUp(false);
}

void CQAssetLink::LightUp(bool isLit) {
    const QColor color(m_Link.color);
    // A link of width 4 grows to 6 when lit and rises above the boxes, which stand at 0; else it
    // lies beneath them.
    setPen(QPen(isLit ? color : color.darker(200), m_Link.width * (isLit ? 1.5 : 1), m_Link.style));
    setZValue(isLit ? 10 : -1);
}

void CQAssetLink::FollowBoxes() {
    // pos() serves as a scene position because boxes have no parent item. The control points lie
    // level with the ends, so the curve leaves and arrives horizontally.
    const QPointF begin = m_pFrom->pos() + QPointF(kBoxWidth, kBoxHeight / 2.0);
    const QPointF end = m_pTo->pos() + QPointF(0, kBoxHeight / 2.0);
    QPainterPath path(begin);
    path.cubicTo(begin + QPointF(50, 0), end - QPointF(50, 0), end);
    setPath(path);
}

// Without looking for the outline of the curve.
QRectF CQAssetLink::boundingRect() const {
    // A Bezier curve never leaves the rectangle around its control points, so only the pen's width
    // has to be added.
    const double width = pen().widthF();
    return path().controlPointRect().adjusted(-width, -width, width, width);
}
