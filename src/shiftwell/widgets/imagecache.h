#pragma once
// The pictures of our windows, such as "tools/images/common/delete.png" (or "game:tools/…"). Each is read once, and
// again when its file has changed. A missing one is empty. For the user-interface thread.

#include <QColor>
#include <QCursor>
#include <QIcon>
#include <QPixmap>
#include <string>
#include <unordered_map>
#include <vector>

class CQtImageCache {
public:
    // Without a size they have that of the file.
    QIcon GetIcon(const char* name, const QSize& size = {}) { return Find(name, size, {}).icon; }
    QPixmap GetPixmap(const char* name, const QSize& size = {}) { return Find(name, size, {}).pixmap; }
    // Every pixel is multiplied by the colour, its alpha too.
    QPixmap GetTintedPixmap(const char* name, const QColor& tint, const QSize& size = {}) {
        return Find(name, size, tint).pixmap;
    }
    // Its hot spot is the first pixel in magenta, cyan or yellow, which becomes white, black or transparent.
    QCursor GetCursor(const char* name);
    void Flush() { m_Images.clear(); }

private:
    struct Variant {
        QSize size;
        QColor tint;
        QPixmap pixmap;
        QIcon icon;
    };
    struct Image {
        std::string path;
        int64_t time = 0;
        double nextCheck = 0;
        Variant original;
        std::vector<Variant> variants;
    };
    const Variant& Find(const char* name, const QSize& size, const QColor& tint);
    static void Refresh(const std::string& name, Image& image);

    std::unordered_map<std::string, Image> m_Images;
};

CQtImageCache& GetImageCache();
