/*
 * Saves small images into the workspace and asks the shared image cache for them in different
 * sizes, tints and forms. Equal cache keys prove that a pixmap was reused and not loaded twice.
 * The style colors are checked with and without a style of the application that brings its own.
 */
#include "shiftwell/widgets/imagecache.h"

#include "morv0/files.h"
#include "shiftwell/widgets/stylecolors.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>
#include <QApplication>

namespace {

class Images : public testing::Test {
protected:
    // The cache outlives the fixture, so its pixmaps must go while the application still exists,
    // and the next test must not find them.
    ~Images() override { GetImageCache().Flush(); }
    void Save(const char* name, const QImage& image) {
        image.save(QString::fromStdString(m_Workspace.NativePath(std::string("game/village/") + name)));
    }
    int m_nArguments = 0;
    QApplication m_Application{m_nArguments, nullptr};
    TestWorkspace m_Workspace{{"content/village/a.txt", ""}, {"game/village/a.txt", ""}};
};

TEST_F(Images, OneImageInManyForms) {
    QImage image(4, 2, QImage::Format_ARGB32);
    image.fill(0xff808080);
    Save("a.png", image);
    CQtImageCache& cache = GetImageCache();
    const qint64 key = cache.GetPixmap("a.png").cacheKey();
    for (const char* name : {"game:a.png", "game:.\\a.png"}) EXPECT_FALSE(cache.GetPixmap(name).isNull()) << name;
    // A size of 0 by 0 stands for the image's own size and shares the entry made without one.
    EXPECT_EQ(cache.GetPixmap("game:a.png", {0, 0}).cacheKey(), key);
    EXPECT_EQ(cache.GetPixmap("a.png", {8, 8}).size(), QSize(8, 8));
    EXPECT_EQ(cache.GetPixmap("a.png", {8, 8}).cacheKey(), cache.GetPixmap("a.png", {8, 8}).cacheKey());
    // Tinting multiplies the channels: 0x80 with red's 0xff stays 0x80, and with 0 becomes 0.
    EXPECT_EQ(cache.GetTintedPixmap("a.png", Qt::red).toImage().pixel(0, 0), 0xff800000);
    EXPECT_EQ(cache.GetTintedPixmap("a.png", Qt::transparent).toImage().pixelColor(0, 0).alpha(), 0);
    EXPECT_TRUE(cache.GetIcon("missing.png").isNull());
}

TEST_F(Images, CursorPointsWhereItsMarkerIs) {
    QImage image(8, 8, QImage::Format_ARGB32);
    image.fill(0xff102030);
    image.setPixel(3, 5, 0xffff00ff);
    image.setPixel(4, 6, 0xff00ffff);
    Save("cursor.png", image);
    const QCursor cursor = GetImageCache().GetCursor("cursor.png");
    // The magenta pixel sets the hot spot and is painted white. The cyan one beside it stays.
    EXPECT_EQ(cursor.hotSpot(), QPoint(3, 5));
    EXPECT_EQ(cursor.pixmap().toImage().pixel(3, 5), 0xffffffff);
    EXPECT_EQ(cursor.pixmap().toImage().pixel(4, 6), 0xff00ffff);
}

TEST_F(Images, StyleColors) {
    EXPECT_EQ(GetStyleColor(kSelectionFrameColor), QColor(191, 119, 59));
    EXPECT_FALSE(GetStyleColor(kStyleColorCount).isValid());
    auto* style = new CQTabbedStyle;
    style->setProperty("__IsBraskCQTabbedStyle", true);
    style->m_Colors[kSelectionFrameColor] = Qt::green;
    QApplication::setStyle(style);
    EXPECT_EQ(GetStyleColor(kSelectionFrameColor), QColor(Qt::green));
}

} // namespace
