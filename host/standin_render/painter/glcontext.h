#pragma once
// OpenGL without a window.

#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <GL/glcorearb.h>
#include <string>

class GLContext {
public:
    GLContext() = default;
    GLContext(const GLContext&) = delete;
    ~GLContext();
    bool Open(std::string* error);
    void MakeCurrent(); // in this thread, which then paints

private:
    EGLDisplay m_Display = EGL_NO_DISPLAY;
    EGLContext m_Context = EGL_NO_CONTEXT;
};
