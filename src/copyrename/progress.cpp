// The window lives on a connection of its own to the display, since the user-interface thread is often busy for
// minutes while it is shown.

#include "copyrename/progress.h"

#include "copyrename/progress_paint.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

#include <QGuiApplication>
#include <QScreen>

namespace {

// xcb allocates replies and events with malloc, so they have to be released with free, not delete.
template <class T> using XcbReply = std::unique_ptr<T, decltype(&std::free)>;

// Cut to 32 bits, the count wraps after some 49 days. Unsigned differences between two values stay
// right across the wrap.
uint32_t Milliseconds() {
    using namespace std::chrono;
    return uint32_t(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

// A plain window on a display. Without one, nothing is shown and nobody clicks.
class XcbWindow {
public:
    XcbWindow(int width, int height);
    ~XcbWindow() {
        // xcb_connect returns an object even when it fails, and that one has to be released as
        // well.
        if (m_pConnection) xcb_disconnect(m_pConnection);
    }
    XcbWindow(const XcbWindow&) = delete;

    // The window is 0 after a failed start and after Close, so both end the thread's loop just as
    // a broken connection does.
    bool IsOpen() const { return m_nWindow != 0 && !xcb_connection_has_error(m_pConnection); }
    int GetFile() const { return xcb_get_file_descriptor(m_pConnection); }
    // Doesn't wait: the result is null when no event is there.
    XcbReply<xcb_generic_event_t> TakeEvent() { return {xcb_poll_for_event(m_pConnection), &std::free}; }
    bool IsCloseMessage(const xcb_generic_event_t& event) const;
    void Close();

    void SetTitle(const std::string& title);
    void Raise();
    void Show(const QImage& image);

private:
    xcb_atom_t Atom(std::string_view name);
    void SetAtom(const char* property, const char* value);

    xcb_connection_t* m_pConnection = nullptr;
    xcb_window_t m_nWindow = 0;
    xcb_gcontext_t m_nContext = 0;
    xcb_atom_t m_nDeleteWindow = 0;
    int m_nDepth = 0;
    std::string m_Title;
};

XcbWindow::XcbWindow(int width, int height) : m_pConnection(xcb_connect(nullptr, nullptr)) {
    if (xcb_connection_has_error(m_pConnection)) return;
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(m_pConnection)).data;
    m_nDepth = screen->root_depth;
    if (m_nDepth != 24 && m_nDepth != 32) return; // the images have 32 bits a pixel

    m_nWindow = xcb_generate_id(m_pConnection);
    // Close messages arrive without being selected, so the mask names only what repainting and the
    // stop box need.
    const uint32_t values[] = {XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_POINTER_MOTION | XCB_EVENT_MASK_BUTTON_PRESS |
                               XCB_EVENT_MASK_LEAVE_WINDOW};
    // On a screen of 1920 by 1080, a window of 900 by 300 gets its corner at (510, 390). It stays
    // invisible until Raise maps it.
    xcb_create_window(m_pConnection,
                      XCB_COPY_FROM_PARENT,
                      m_nWindow,
                      screen->root,
                      int16_t((screen->width_in_pixels - width) / 2),
                      int16_t((screen->height_in_pixels - height) / 2),
                      uint16_t(width),
                      uint16_t(height),
                      0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      screen->root_visual,
                      XCB_CW_EVENT_MASK,
                      values);
    m_nContext = xcb_generate_id(m_pConnection);
    xcb_create_gc(m_pConnection, m_nContext, m_nWindow, 0, nullptr);

    m_nDeleteWindow = Atom("WM_DELETE_WINDOW");
    // With this, the window manager sends a message when the user closes the window, instead of
    // cutting the connection.
    SetAtom("WM_PROTOCOLS", "WM_DELETE_WINDOW");
    // Type and state have to be there before the window is mapped, since window managers read them
    // at that moment.
    SetAtom("_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_DIALOG");
    SetAtom("_NET_WM_STATE", "_NET_WM_STATE_ABOVE");
}

xcb_atom_t XcbWindow::Atom(std::string_view name) {
    // The 0 creates the atom if the display doesn't know it yet. Each call waits for an answer
    // from the display.
    const auto cookie = xcb_intern_atom(m_pConnection, 0, uint16_t(name.size()), name.data());
    const XcbReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(m_pConnection, cookie, nullptr), &std::free);
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

void XcbWindow::SetAtom(const char* property, const char* value) {
    const xcb_atom_t atom = Atom(value);
    xcb_change_property(m_pConnection, XCB_PROP_MODE_REPLACE, m_nWindow, Atom(property), XCB_ATOM_ATOM, 32, 1, &atom);
}

bool XcbWindow::IsCloseMessage(const xcb_generic_event_t& event) const {
    // The top bit marks events that another client has sent, as window managers do with this
    // message, so it is masked out before comparing.
    return (event.response_type & 0x7f) == XCB_CLIENT_MESSAGE &&
           reinterpret_cast<const xcb_client_message_event_t&>(event).data.data32[0] == m_nDeleteWindow;
}

// Only the window goes; the connection stays until the destructor, so IsOpen may still ask it for
// errors.
void XcbWindow::Close() {
    xcb_destroy_window(m_pConnection, m_nWindow);
    xcb_flush(m_pConnection);
    m_nWindow = 0;
}

void XcbWindow::SetTitle(const std::string& title) {
    // Run passes the title with each repaint, and each change costs round trips for the atoms.
    if (title == m_Title) return;
    m_Title = title;
    const uint32_t size = uint32_t(title.size());
    xcb_change_property(m_pConnection,
                        XCB_PROP_MODE_REPLACE,
                        m_nWindow,
                        Atom("_NET_WM_NAME"),
                        Atom("UTF8_STRING"),
                        8,
                        size,
                        title.data());
    // The older property, for window managers that don't read the UTF-8 one.
    xcb_change_property(
        m_pConnection, XCB_PROP_MODE_REPLACE, m_nWindow, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, size, title.data());
}

void XcbWindow::Raise() {
    const uint32_t above = XCB_STACK_MODE_ABOVE;
    // The first call makes the window appear; mapping it again has no effect.
    xcb_map_window(m_pConnection, m_nWindow);
    xcb_configure_window(m_pConnection, m_nWindow, XCB_CONFIG_WINDOW_STACK_MODE, &above);
}

void XcbWindow::Show(const QImage& image) {
    // A display takes only so much at once.
    const int rows = std::max(1, int(xcb_get_maximum_request_length(m_pConnection) * 4 - 64) / image.bytesPerLine());
    // At 900 pixels a line has 3600 bytes. With a limit of 65535 units of 4 bytes, 72 rows fit
    // into a request, so 300 rows go out in five pieces, the last with 12.
    for (int top = 0; top < image.height(); top += rows) {
        const int count = std::min(rows, image.height() - top);
        xcb_put_image(m_pConnection,
                      XCB_IMAGE_FORMAT_Z_PIXMAP,
                      m_nWindow,
                      m_nContext,
                      uint16_t(image.width()),
                      uint16_t(count),
                      0,
                      int16_t(top),
                      0,
                      uint8_t(m_nDepth),
                      uint32_t(count * image.bytesPerLine()),
                      image.constScanLine(top));
    }
    xcb_flush(m_pConnection);
}

// Fonts need the application, and one without a display needs no window.
bool HasDisplay() {
    // Null for a console application, and also when there is no application at all.
    const bool hasWindows = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    const QString platform = hasWindows ? QGuiApplication::platformName() : QString();
    return !platform.isEmpty() && platform != "offscreen" && platform != "minimal" && std::getenv("DISPLAY");
}

} // namespace

// Two threads share this. The setters of CProgressThread write the state under the mutex; Run
// copies it under the same mutex and paints from the copy. Without a display no thread starts, but
// the state still takes titles and counts, so callers need not ask.
struct CProgressThread::Window {
    Window();
    ~Window();
    void Run();
    void HandleEvent(const xcb_generic_event_t& event, bool& isExposed);
    int GetWidth() const { return int(900 * scale); }
    int GetHeight() const { return int(300 * scale); }
    bool IsOnStop(int x, int y) const {
        return ProgressState::GetStopBox(GetWidth(), GetHeight(), scale).Contains(x, y);
    }

    std::mutex mutex; // guards the state
    ProgressState state;

    QImage background;
    float scale = 1;
    int wakeFile = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::atomic<bool> quit = false;
    std::unique_ptr<XcbWindow> window; // for the thread alone, once it runs
    std::thread thread;
};

CProgressThread::Window::Window() {
    if (!HasDisplay()) return;
    static const QImage picture("game:tools/images/common/progress.png");
    background = picture;
    // 96 dots per inch give a scale of 1; 144 give 1.5 and a window of 1350 by 450. This has to
    // come before the window is made, which takes its size from it.
    if (const QScreen* screen = QGuiApplication::primaryScreen())
        scale = std::max(0.5f, float(screen->logicalDotsPerInch() / 96));
    // Connections must not be opened side by side.
    window = std::make_unique<XcbWindow>(GetWidth(), GetHeight());
    // Started last, when all that Run reads is in place.
    thread = std::thread([this] { Run(); });
}

CProgressThread::Window::~Window() {
    quit = true;
    // Ends a poll that is under way. Nobody reads the counter, so later polls return at once, too.
    // The file may be closed only after the join, since the thread polls it until then.
    eventfd_write(wakeFile, 1);
    if (thread.joinable()) thread.join();
    close(wakeFile);
}

void CProgressThread::Window::Run() {
    // A display that goes away closes this window, and must not end the program in the middle of its work.
    sigset_t brokenPipe;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    // Holds for this thread alone. A write to a broken connection then fails with an error, which
    // IsOpen notices.
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
    QImage image(GetWidth(), GetHeight(), QImage::Format_RGB32);
    while (!quit && window->IsOpen()) {
        bool isExposed = false;
        // Takes all waiting events before painting, so a burst of mouse moves leads to one repaint
        // at most.
        while (const auto event = window->TakeEvent()) {
            HandleEvent(*event, isExposed);
            // Closing the window ends the thread but doesn't request a stop: the work goes on
            // unseen.
            if (!window->IsOpen()) return;
        }
        std::unique_lock lock(mutex);
        const ProgressState::TickResult tick = state.Tick(Milliseconds());
        // Painting and sending work on this copy without the lock, so the setters don't have to
        // wait for the display.
        const ProgressState shown = state;
        lock.unlock();

        if (tick.raise) window->Raise();
        if (tick.repaint || isExposed) {
            window->SetTitle(shown.title);
            PaintProgress(image, shown, background, scale);
            window->Show(image);
        }
        pollfd files[] = {{window->GetFile(), POLLIN, 0}, {wakeFile, POLLIN, 0}};
        // The setters don't wake the thread, so the 20 milliseconds bound how long it sleeps
        // before looking at the state again.
        poll(files, std::size(files), 20);
    }
}

void CProgressThread::Window::HandleEvent(const xcb_generic_event_t& event, bool& isExposed) {
    const auto hover = [&](bool isHovered) {
        std::lock_guard lock(mutex);
        // Repaints only when the pointer enters or leaves the box. The |= keeps an exposure that
        // an earlier event in the same round has noted.
        isExposed |= std::exchange(state.isStopHovered, isHovered) != isHovered;
    };
    switch (event.response_type & 0x7f) {
    case XCB_EXPOSE: isExposed = true; break;
    case XCB_LEAVE_NOTIFY: hover(false); break;
    case XCB_MOTION_NOTIFY: {
        const auto& motion = reinterpret_cast<const xcb_motion_notify_event_t&>(event);
        hover(IsOnStop(motion.event_x, motion.event_y));
        break;
    }
    case XCB_BUTTON_PRESS: {
        const auto& press = reinterpret_cast<const xcb_button_press_event_t&>(event);
        if (press.detail != XCB_BUTTON_INDEX_1 || !IsOnStop(press.event_x, press.event_y)) break;
        std::lock_guard lock(mutex);
        // Nothing here takes the request back, so further clicks change nothing. The repaint lets
        // the window show it.
        isExposed = state.isStopRequested = true;
        break;
    }
    default:
        if (window->IsCloseMessage(event)) window->Close();
    }
}

CProgressThread::CProgressThread(std::string title) : m_pWindow(std::make_unique<Window>()) {
    // The thread may be running by now, so even the first title goes through the lock.
    SetTitle(std::move(title));
}
// Stands here because the unique_ptr can delete Window only where that type is complete. It waits
// for the thread to end.
CProgressThread::~CProgressThread() = default;

void CProgressThread::SetTitle(std::string title) {
    std::lock_guard lock(m_pWindow->mutex);
    m_pWindow->state.SetTitle(std::move(title));
}
void CProgressThread::SetText(std::string text) {
    std::lock_guard lock(m_pWindow->mutex);
    m_pWindow->state.SetText(std::move(text));
}
void CProgressThread::SetDetail(std::string text) {
    std::lock_guard lock(m_pWindow->mutex);
    m_pWindow->state.SetDetail(std::move(text));
}
void CProgressThread::SetCounts(int done, int total) {
    // Both numbers change under one lock, so the thread can't paint a new count against an old
    // total.
    std::lock_guard lock(m_pWindow->mutex);
    m_pWindow->state.done = done;
    m_pWindow->state.total = total;
}
bool CProgressThread::IsStopRequested() const {
    // The window's thread sets the flag, hence the lock for reading, too. Without a window the
    // answer stays false.
    std::lock_guard lock(m_pWindow->mutex);
    return m_pWindow->state.isStopRequested;
}
