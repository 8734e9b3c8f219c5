/*
 * Opens an OpenGL 4.5 core context through EGL that has no window or surface. Open gets the
 * display, then a configuration, then the context, and makes it current; on failure it writes the
 * reason to error and returns false.
 */
#include "standin_render/painter/glcontext.h"

#include <EGL/eglext.h>

bool GLContext::Open(std::string* error) {
    const auto fail = [&](const char* what) {
        *error = std::string("Can't draw pictures: ") + what;
        return false;
    };
    m_Display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    if (m_Display == EGL_NO_DISPLAY || !eglInitialize(m_Display, nullptr, nullptr))
        return fail("EGL has no display that needs no window. Is Mesa installed?");
    if (!eglBindAPI(EGL_OPENGL_API)) return fail("EGL has no OpenGL");

    const EGLint configAttributes[] = {
        EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
    EGLConfig config = nullptr;
    EGLint configCount = 0;
    if (!eglChooseConfig(m_Display, configAttributes, &config, 1, &configCount) || configCount < 1)
        return fail("EGL has no configuration for OpenGL");
    const EGLint contextAttributes[] = {EGL_CONTEXT_MAJOR_VERSION,
                                        4,
                                        EGL_CONTEXT_MINOR_VERSION,
                                        5,
                                        EGL_CONTEXT_OPENGL_PROFILE_MASK,
                                        EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
                                        EGL_NONE};
    // Shares nothing with other contexts, so what is created in it goes when it does.
    m_Context = eglCreateContext(m_Display, config, EGL_NO_CONTEXT, contextAttributes);
    if (m_Context == EGL_NO_CONTEXT) return fail("OpenGL 4.5 is missing");
    MakeCurrent();
    return true;
}

// Without a surface there is no default framebuffer to paint on, so the caller must bind one of
// its own.
void GLContext::MakeCurrent() { eglMakeCurrent(m_Display, EGL_NO_SURFACE, EGL_NO_SURFACE, m_Context); }

GLContext::~GLContext() {
    // Also the case after an Open that failed before it had a context.
    if (m_Context == EGL_NO_CONTEXT) return;
    // EGL puts off destroying a context while it is current, so this thread lets go of it first.
    eglMakeCurrent(m_Display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(m_Display, m_Context);
    // The display is one for the whole process, and others may use it.
}
