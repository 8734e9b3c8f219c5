/*
 * Words the lines of a progress window and decides when it is due for painting. The setters and
 * the public fields take in news between ticks; Tick compares them with what the last repaint
 * showed and tells the window what to do. Tick also clears the mark of a changed text, so a caller
 * that ignores its result loses that repaint.
 */
#include "copyrename/progress_state.h"

#include "morv0/strings.h"
#include "morv0/text.h"

#include <algorithm>

static bool Change(std::string& text, std::string newText) {
    const bool isOther = K_stricmp_fast(text, newText) != 0;
    text = std::move(newText);
    return isOther;
}

void ProgressState::SetTitle(std::string newTitle) { m_bTextChanged |= Change(title, std::move(newTitle)); }
void ProgressState::SetText(std::string newText) { m_bTextChanged |= Change(text, std::move(newText)); }
void ProgressState::SetDetail(std::string newDetail) { m_bTextChanged |= Change(detail, std::move(newDetail)); }

std::string ProgressState::GetDetailLine() const { return (isStopRequested ? "" : detail) + std::string(m_nDots, '.'); }

std::string ProgressState::GetCountLine() const {
    if (total <= 0) return "";
    if (isStopRequested) return "Stopping " + title;
    // There is always something left to do while the window is open.
    const int all = total == 1 ? 2 : total;
    // Done 10 of 10 shows "9 of 10 (90%)", and 1 of 1 shows "1 of 2 (50%)".
    const int shown = done == all ? done - 1 : done;
    // 64 bits, as the product would overflow an int beyond about 21 million.
    const int percent = std::clamp(int(int64_t(shown) * 100 / all), 1, 99);
    return CUtlString::CreateFormatted("%d of %d (%d%%)", shown, all, percent);
}

std::string ProgressState::GetStopLine() const { return isStopRequested ? "Stopping..." : "Stop " + title; }

ProgressState::TickResult ProgressState::Tick(uint32_t now) {
    TickResult result{};
    // Unsigned subtraction stays right when the millisecond clock wraps.
    if (!m_bIsRaised || now - m_nLastRaise > 400) {
        // Otherwise the first tick would measure the pause from 0 and could move the dots at once.
        if (!m_bIsRaised) m_nLastRepaint = now;
        m_bIsRaised = result.raise = result.repaint = true;
        m_nLastRaise = now;
    }
    const uint32_t sinceRepaint = now - m_nLastRepaint;
    // New text is painted at once, new counts after more than 200 ms. After 800 ms without either,
    // the dots step through 0 to 3.
    if (m_bTextChanged || (sinceRepaint > 200 && m_nShownDone != done)) {
        m_nDots = 0;
    } else if (sinceRepaint > 800) {
        m_nDots = (m_nDots + 1) % 4;
    } else {
        return result;
    }
    m_nShownDone = done;
    m_bTextChanged = false;
    m_nLastRepaint = now;
    result.repaint = true;
    return result;
}

ProgressState::Box ProgressState::GetStopBox(int width, int height, float scale) {
    return {.left = width / 3,
            .top = 5 * height / 12 + int(48 * scale) + int(3 * scale) + 4,
            .right = width - width / 3,
            .bottom = 3 * height / 4 + int(27 * scale)};
}
