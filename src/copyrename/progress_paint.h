#pragma once

#include "copyrename/progress_state.h"

#include <QImage>

// Draws the window's content over the whole image, on a picture that may be null. Any thread may do it.
void PaintProgress(QImage& image, const ProgressState& state, const QImage& background, float scale);
