/*
 * Paints one frame of the progress window into an image: a plain ground, the picture if there is
 * one, then the text, detail, count and stop lines downwards. It only reads the state, which words
 * the lines itself, and takes the place of the stop line from GetStopBox.
 */
#include "copyrename/progress_paint.h"

#include <QPainter>

void PaintProgress(QImage& image, const ProgressState& state, const QImage& background, float scale) {
    const int width = image.width(), height = image.height(), margin = int(6 * scale);
    QPainter painter(&image);
    painter.fillRect(image.rect(), QColor(90, 96, 104));
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    if (!background.isNull()) painter.drawImage(image.rect(), background);

    const auto draw = [&](int top, int bottom, int pixels, bool bold, QColor color, const std::string& text) {
        QFont font("Tahoma");
        font.setPixelSize(std::max(1, int(pixels * scale)));
        font.setBold(bold);
        painter.setFont(font);
        painter.setPen(color);
        const QRect line(margin, top, width - 2 * margin, bottom - top);
        // Cut in the middle, so that a long path keeps its start and its file name.
        const QString fitting =
            painter.fontMetrics().elidedText(QString::fromStdString(text), Qt::ElideMiddle, line.width());
        painter.drawText(line, Qt::AlignHCenter | Qt::AlignTop, fitting);
    };
    int top = 2 * margin;
    draw(top, height, 24, true, Qt::white, state.text);
    top += int((margin + 24) * scale);
    draw(top, height, 24, true, Qt::white, state.GetDetailLine());
    top += 24 + 4 * margin;
    draw(top, height, 22, true, Qt::white, state.GetCountLine());

    const ProgressState::Box stop = ProgressState::GetStopBox(width, height, scale);
    const bool isRed = state.isStopHovered && !state.isStopRequested;
    // Centres a line of 24 scaled pixels in the box: at 900 by 300 and scale 1 the box spans 180
    // to 252, so the text starts at 204.
    draw(stop.top + (stop.bottom - int(24 * scale) - stop.top) / 2,
         height,
         24,
         state.isStopHovered,
         isRed ? Qt::red : Qt::black,
         state.GetStopLine());
}
