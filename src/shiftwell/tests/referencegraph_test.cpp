// What the reference graph shows. Data definitions are lists of references here; the asset system also looks into
// notes.

#include "shiftwell/referencegraph/referencegraph.h"

#include "fresh_cache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/referencegraph/referencewindow.h"
#include "standin/testworkspace.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <QApplication>
#include <QGraphicsItem>
#include <QMouseEvent>

namespace {

// "a.kdata>b.kdata" for each link, sorted.
std::string Links(const ReferenceGraph_t& graph) {
    std::vector<std::string> links;
    for (const GraphLink_t& link : graph.links)
        links.push_back(std::string(graph.assets[link.ends.from]->GetName()) + '>' +
                        graph.assets[link.ends.to]->GetName());
    // Sorting makes the text independent of the order in which the graph holds its links, so a
    // test can compare one whole string. The last link is followed by a space too, which is why
    // the expected strings end in one.
    std::ranges::sort(links);
    std::string text;
    for (const std::string& link : links) text += link + ' ';
    return text;
}

// house.kdata and wood.kdata name each other, so the search must end in spite of the circle, with
// one link for each direction. The way never turns round: map.kdata leads to the house, but its
// other reference, tree.kdata, isn't shown. gone.kdata has no file and gets no link.
TEST(ReferenceGraph, StepsOutwardsOnBothSides) {
    const TestWorkspace workspace{{"content/village/map.kdata", "house.kdata\ntree.kdata\n"},
                                  {"content/village/house.kdata", "wood.kdata\ngone.kdata\n"},
                                  {"content/village/wood.kdata", "wood.tga\nhouse.kdata\n"},
                                  {"content/village/wood.tga", ""},
                                  {"content/village/tree.kdata", "wood.tga\n"},
                                  {"content/village/notes.kpulse", "house.kdata\n"}};
    BuildFreshCache();
    const ReferenceGraph_t graph = MakeReferenceGraph(g_pAssetSystem->FindAsset("house.kdata"));
    EXPECT_EQ(Links(graph),
              "house.kdata>wood.kdata map.kdata>house.kdata notes.kpulse>house.kdata wood.kdata>house.kdata "
              "wood.kdata>wood.tga ");
    for (const GraphLink_t& link : graph.links) {
        const bool isNote = graph.assets[link.ends.from]->GetName() == std::string("notes.kpulse");
        EXPECT_EQ(link.color, isNote ? 0xff30e730 : 0xffe7e7f8);
        EXPECT_EQ(link.style == Qt::SolidLine, !isNote);
    }
}

TEST(ReferenceGraph, MipImagesBelongToTheirImage) {
    const TestWorkspace workspace{{"content/village/a.kdata", "wood.tga\nwood_mip1.tga\n"},
                                  {"content/village/wood.tga", ""},
                                  {"content/village/wood_mip1.tga", ""}};
    BuildFreshCache();
    // The list names both images, yet the smaller one hangs on wood.tga instead of on the list.
    // The graph must be the same from either end.
    for (const char* name : {"a.kdata", "wood_mip1.tga"})
        EXPECT_EQ(Links(MakeReferenceGraph(g_pAssetSystem->FindAsset(name))),
                  "a.kdata>wood.tga wood.tga>wood_mip1.tga ")
            << name;
}

TEST(ReferenceWindow, DoubleClickGoesThereAndBoxesMove) {
    // QApplication keeps a reference to this count, so it must be declared first and outlive the
    // application.
    int argumentCount = 0;
    QApplication application(argumentCount, nullptr);
    const TestWorkspace workspace{{"content/village/a.kdata", "b.kdata\n"}, {"content/village/b.kdata", ""}};
    BuildFreshCache();
    CQCombinedAssetReferenceVisualization window;
    // The window is on the stack, so closing it must not delete it.
    window.setAttribute(Qt::WA_DeleteOnClose, false);
    window.show();
    window.ShowAsset(g_pAssetSystem->FindAsset("a.kdata"));
    QApplication::processEvents();
    EXPECT_EQ(window.windowTitle(), "References: a.kdata");

    auto* view = window.findChild<QGraphicsView*>();
    // Looks through the scene anew at each call instead of keeping a pointer, and gives null if no
    // box has the number.
    const auto findBox = [&](int number) {
        for (QGraphicsItem* item : view->scene()->items())
            if (auto* box = qgraphicsitem_cast<CQAssetGraphItem*>(item); box && box->m_nBox == number) return box;
        return static_cast<CQAssetGraphItem*>(nullptr);
    };
    // A graphics view gets its mouse events through its viewport, so positions are in viewport
    // pixels. "buttons" is what is still held after the event, hence none on release.
    const auto send = [&](QEvent::Type type, QPoint position, Qt::MouseButtons buttons) {
        QMouseEvent event(type, position, view->viewport()->mapToGlobal(position), Qt::LeftButton, buttons, {});
        QApplication::sendEvent(view->viewport(), &event);
    };
    const QPoint center = view->mapFromScene(findBox(1)->sceneBoundingRect().center());
    const QPointF before = findBox(1)->pos();
    send(QEvent::MouseButtonPress, center, Qt::LeftButton);
    send(QEvent::MouseMove, center + QPoint(0, 40), Qt::LeftButton);
    send(QEvent::MouseButtonRelease, center + QPoint(0, 40), Qt::NoButton);
    // The drag is 40 pixels long; 30 leaves some room, as the exact distance isn't the point.
    EXPECT_GT(findBox(1)->pos().y(), before.y() + 30);
    // The double click goes to where the box was dragged, so it also shows that the box can be hit
    // there.
    send(QEvent::MouseButtonDblClick, center + QPoint(0, 40), Qt::LeftButton);
    QApplication::processEvents();
    EXPECT_EQ(window.windowTitle(), "References: b.kdata");
}

} // namespace
