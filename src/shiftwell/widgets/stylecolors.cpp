/*
 * Looks up a colour by its role number, in the application's style if that is the tools' own, else
 * in a fixed table.
 */
#include "shiftwell/widgets/stylecolors.h"

#include <QApplication>
#include <QVariant>

// Alpha, red, green and blue.
static constexpr QRgb kDefaultColors[kStyleColorCount] = {
    0xffb6b6b7, 0xff494949, 0xff6e6e6e, 0xff5b5b5b, 0xff2a2a2a, 0xff3a3a3a, 0xffb6b6b7, 0xffc8c8c8, 0xffb6b6b7,
    0xff262627, 0xff363636, 0xff000000, 0xff4f5259, 0xffffffff, 0xffb6b6b7, 0xffb6b6b7, 0xff373737, 0xffffffff,
    0xff363636, 0xffb6b6b7, 0x80b6b6b7, 0xffff0000, 0xff414141, 0xff4b4b4b, 0xff737372, 0xff2e2e2e, 0xff2e2e2e,
    0xff232323, 0xff000000, 0xff000000, 0xffff5a5a, 0xff5cc063, 0xff607fc1, 0x32b6b6b7, 0xff4f5259, 0xff8b9b99,
    0xff393939, 0xff252525, 0xff515151, 0xff181819, 0xff474747, 0xff1d1d1d, 0xff434343, 0xff222222, 0xff323232,
    0xff606060, 0xff555555, 0xffbf773b, 0xff363636, 0xff262626, 0xff262626, 0xff4b4b4b, 0xff373737, 0xff404040,
    0xff606060, 0xff555e71, 0xff485061, 0xff3c3c3c, 0xffe6e6e6, 0xff181818, 0xff2a2a2a, 0xff636677, 0xff515b5d,
    0xff3d4749, 0xff989899, 0xffffb6b7};

QColor GetStyleColor(uint32_t role) {
    // The role is unsigned, so a negative number arrives as a huge one and ends here too.
    if (role >= kStyleColorCount) return {};
    const QStyle* style = QApplication::style();
    // The cast below checks nothing itself, so the property has to be asked first.
    if (style && style->property("__IsBraskCQTabbedStyle").toBool())
        return static_cast<const CQTabbedStyle*>(style)->m_Colors[role];
    // Keeps the alpha of the table: role 20, 0x80b6b6b7, stays half transparent.
    return QColor::fromRgba(kDefaultColors[role]);
}
