#pragma once
// A small window that says how far long work has come and lets the user stop it. It has a thread of its own: it
// repaints, and takes the click, while the user-interface thread is busy. Without a display nothing is shown.

#include <memory>
#include <string>

class CProgressThread {
public:
    explicit CProgressThread(std::string title = "Loading");
    ~CProgressThread(); // closes the window
    CProgressThread(const CProgressThread&) = delete;

    void SetTitle(std::string title);    // what is going on: "Stop Loading"
    void SetText(std::string text);      // first line
    void SetDetail(std::string text);    // second line, such as the file at hand
    void SetCounts(int done, int total); // no counts are shown while the total is 0

    // Stays true: close the window, and make a new one for the next task.
    bool IsStopRequested() const;

private:
    struct Window;
    std::unique_ptr<Window> m_pWindow;
};
