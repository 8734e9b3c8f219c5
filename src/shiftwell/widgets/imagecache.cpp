/*
 * Loads pictures from the game's file system by name and keeps them in one shared table, each with
 * the scaled and tinted variants that have been asked for. A lookup tidies the name, compares the
 * entry with its file when a check is due, then gives the original or a variant, which is made at
 * the first request. Variants come from the original, so they go when the file changes.
 */
#include "shiftwell/widgets/imagecache.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/platform.h"
#include "morv0/random.h"
#include "morv0/text.h"

#include <algorithm>
#include <QBuffer>
#include <QImageReader>

CQtImageCache& GetImageCache() {
    static CQtImageCache cache;
    return cache;
}

// The result has exactly the wanted size, even if that distorts the picture. A red of 200 under a
// tint red of 128 becomes about 100.
static QPixmap MakePixmap(const QPixmap& original, const QSize& size, const QColor& tint) {
    const QPixmap scaled = original.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    if (!tint.isValid()) return scaled;
    // In this format a pixel is one QRgb and its colours aren't premultiplied with alpha; the cast
    // and the products below rely on both.
    QImage image = scaled.toImage().convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        QRgb* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (QRgb* pixel = line; pixel != line + image.width(); ++pixel) {
            const QColor color = QColor::fromRgba(*pixel);
            *pixel = QColor::fromRgbF(color.redF() * tint.redF(),
                                      color.greenF() * tint.greenF(),
                                      color.blueF() * tint.blueF(),
                                      color.alphaF() * tint.alphaF())
                         .rgba();
        }
    }
    return QPixmap::fromImage(image);
}

void CQtImageCache::Refresh(const std::string& name, Image& image) {
    const double now = Plat_FloatTime();
    if (image.nextCheck >= now) return;
    image.nextCheck = now + 2 + RandomFloat(0, 0.5f); // not all at once

    CBufferString path;
    // A new entry also has an empty path and time 0, so a missing file ends at the comparison
    // below, while one that has vanished clears the old picture.
    if (!g_pFullFileSystem->RelativePathToFullPath(name.c_str(), "GAME", &path)) path.clear();
    const int64_t time = path.empty() ? 0 : g_pFullFileSystem->GetFileTime(path.c_str());
    if (time == image.time && path == image.path) return;
    image.path = path;
    image.time = time;

    CUtlBuffer bytes;
    if (!path.empty()) g_pFullFileSystem->ReadFile(path.c_str(), nullptr, bytes);
    // This doesn't copy, so the buffer must outlive the array and the reader.
    QByteArray data = QByteArray::fromRawData(bytes.Base(), int(bytes.Size()));
    image.variants.clear();
    image.original = {};
    image.original.pixmap.loadFromData(data);
    image.original.size = image.original.pixmap.size();
    QBuffer file(&data);
    QImageReader reader(&file); // an icon file holds several sizes
    for (QImage frame; reader.read(&frame);) image.original.icon.addPixmap(QPixmap::fromImage(frame));
}

// The reference points into the cache, where a later call may move or drop the variant, so callers
// copy from it at once.
const CQtImageCache::Variant& CQtImageCache::Find(const char* name, const QSize& size, const QColor& tint) {
    std::string key(TextView{name});
    FixSlashes(key);
    key = ReplaceText(key, "game:", "");
    Image& image = m_Images[key];
    Refresh(key, image);

    // A size counts as empty when either side is 0 or less.
    const QSize wanted = size.isEmpty() ? image.original.size : size;
    if (image.original.pixmap.isNull() || (wanted == image.original.size && !tint.isValid())) return image.original;
    auto found = std::ranges::find_if(
        image.variants, [&](const Variant& variant) { return variant.size == wanted && variant.tint == tint; });
    if (found != image.variants.end()) return *found;
    const QPixmap pixmap = MakePixmap(image.original.pixmap, wanted, tint);
    return image.variants.emplace_back(Variant{wanted, tint, pixmap, QIcon(pixmap)});
}

QCursor CQtImageCache::GetCursor(const char* name) {
    static constexpr struct {
        QRgb marker, replacement;
    } kMarkers[] = {{0xffff00ff, 0xffffffff}, {0xff00ffff, 0xff000000}, {0xffffff00, 0x00000000}};

    QImage image = GetPixmap(name).toImage().convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            for (const auto& [marker, replacement] : kMarkers)
                if (image.pixel(x, y) == marker) {
                    image.setPixel(x, y, replacement);
                    return QCursor(QPixmap::fromImage(image), x, y);
                }
    // Without a marker, Qt puts the hot spot in the centre.
    return QCursor(QPixmap::fromImage(image));
}
