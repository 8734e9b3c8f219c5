#pragma once
// What a progress window shows, and when it has to be painted again. No window is needed for it.

#include <cstdint>
#include <string>

struct ProgressState {
    std::string title = "Loading"; // completes "Stop …"
    std::string text;              // first line
    std::string detail;            // second line, with dots that move while nothing else does
    int done = 0, total = 0;       // no counts are shown while the total is 0
    bool isStopHovered = false;    // the mouse is over the stop text
    bool isStopRequested = false;  // it was clicked

    // Letter case alone is no change.
    void SetTitle(std::string newTitle);
    void SetText(std::string newText);
    void SetDetail(std::string newDetail);

    std::string GetDetailLine() const;
    std::string GetCountLine() const; // "" without a total
    std::string GetStopLine() const;

    // What the window does now. Times are in milliseconds.
    struct TickResult {
        bool raise, repaint;
    };
    TickResult Tick(uint32_t now);

    // Where the stop text is, in a window of this size. `scale` is 1 for a window of 900 by 300.
    struct Box {
        int left, top, right, bottom;

        bool Contains(int x, int y) const { return x >= left && x <= right && y >= top && y <= bottom; }
    };
    static Box GetStopBox(int width, int height, float scale);

private:
    bool m_bTextChanged = false;
    bool m_bIsRaised = false;
    int m_nShownDone = 0;
    int m_nDots = 0;
    uint32_t m_nLastRaise = 0, m_nLastRepaint = 0;
};
