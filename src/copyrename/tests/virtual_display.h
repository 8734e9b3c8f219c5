#pragma once
// An X server without a screen, and somebody who looks at it and clicks.

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

// Ends with the test.
class VirtualDisplay {
public:
    VirtualDisplay() {
        // Others that start or end just now may take the place of this one.
        for (int i = 0; i < 60 && !m_bRunning; ++i) {
            if (i) std::this_thread::sleep_for(std::chrono::milliseconds(50 * std::min(i, 10)));
            Stop();
            Start();
            xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
            m_bRunning = !xcb_connection_has_error(connection);
            xcb_disconnect(connection);
        }
    }
    ~VirtualDisplay() { Stop(); }
    bool IsRunning() const { return m_bRunning; }

private:
    void Start() {
        int pipeEnds[2];
        if (pipe(pipeEnds) != 0) return;
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, pipeEnds[1], 5);
        for (const int output : {1, 2}) posix_spawn_file_actions_addopen(&actions, output, "/dev/null", O_WRONLY, 0);
        const char* arguments[] = {"Xvfb", "-displayfd", "5", "-screen", "0", "1280x800x24", "-noreset", nullptr};
        if (posix_spawnp(&m_nProcess, "Xvfb", &actions, nullptr, const_cast<char**>(arguments), environ) != 0)
            m_nProcess = 0;
        posix_spawn_file_actions_destroy(&actions);
        close(pipeEnds[1]);
        // The server writes the end of the line by itself, and gives up when nobody reads that.
        std::string number;
        for (char letter; m_nProcess && read(pipeEnds[0], &letter, 1) == 1 && letter != '\n';) number += letter;
        if (!number.empty()) setenv("DISPLAY", (":" + number).c_str(), 1);
        close(pipeEnds[0]);
    }
    void Stop() {
        if (!m_nProcess) return;
        kill(m_nProcess, SIGTERM);
        waitpid(m_nProcess, nullptr, 0);
        m_nProcess = 0;
        unsetenv("DISPLAY");
    }

    pid_t m_nProcess = 0;
    bool m_bRunning = false;
};

// What a user sees and does, on a connection of its own.
struct User {
    xcb_connection_t* connection = xcb_connect(nullptr, nullptr);
    xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    ~User() { xcb_disconnect(connection); }

    // The window in the middle of the screen, when there is one within two seconds.
    xcb_window_t FindWindow() {
        for (int i = 0; i < 200; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
            auto* found = xcb_query_pointer_reply(connection, xcb_query_pointer(connection, root), nullptr);
            const xcb_window_t window = found ? found->child : 0;
            free(found);
            if (window) return window;
        }
        return 0;
    }
    uint32_t PixelSum(xcb_window_t window) {
        auto* image = xcb_get_image_reply(
            connection, xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, window, 0, 0, 900, 300, ~0u), nullptr);
        uint32_t sum = 0;
        for (int i = 0; image && i < xcb_get_image_data_length(image); ++i)
            sum = sum * 31 + xcb_get_image_data(image)[i];
        free(image);
        return sum;
    }
    void ClickStop() { Click(FindWindow(), 450, 210); }
    void Click(xcb_window_t window, int x, int y) {
        xcb_button_press_event_t press{};
        press.response_type = XCB_BUTTON_PRESS;
        press.detail = 1;
        press.root = root;
        press.event = window;
        press.event_x = int16_t(x);
        press.event_y = int16_t(y);
        xcb_send_event(connection, 0, window, XCB_EVENT_MASK_BUTTON_PRESS, reinterpret_cast<const char*>(&press));
        xcb_flush(connection);
    }
};
