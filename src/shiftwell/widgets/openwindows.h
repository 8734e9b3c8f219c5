#pragma once
// The windows that we have opened. They need the host, so that none may outlive the connection to it.

class QWidget;

// Before a window opens: none is larger than the free part of its screen.
void FitToScreen(QWidget& window);
// Shows a new window, which has to delete itself when it is closed.
void OpenWindow(QWidget* window);
void CloseAllWindows();
bool HasOpenWindows();
