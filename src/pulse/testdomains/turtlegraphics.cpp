/*
 * Gives graphs five functions that steer a turtle, and keeps the lines it draws. The state of the
 * pen (position, heading, colour, up or down) belongs to the cursor that runs the graph, while
 * finished lines collect in the instance, which every cursor of it shares. A call reaches its
 * turtle through call.cursor, and Move passes each visible stroke to AddLine, which stores it and
 * then tells the listener.
 */
#include "pulse/testdomains/turtlegraphics.h"

#include "morv0/platform.h"

#include <cmath>

static constexpr PulseGraphHook_t kHooks[] = {
    {"CPulseGraphInstance_TurtleGraphics!Graph_Go", "Go", "Called to invoke the graph"}};
static constexpr PulseDomainInfo_t kDomain{
    "TurtleGraphics",
    "Turtle Graphics Domain",
    "A testing-only domain that draws on a 2D canvas with a LOGO-like 'turtle' cursor.",
    kHooks};

template <auto Function, PulseParameter... Names>
static constexpr PulseBoundFunction_t BindTurtle(const char* name, const char* displayName, const char* description) {
    return Bind<Function, Names...>(name, description, {1, 1, 0, 0, 0}, displayName);
}
using Lib = CPulseTurtleGraphicsLib;
static constexpr PulseBoundFunction_t kFunctions[] = {
    BindTurtle<&Lib::PenUp>("CPulseTurtleGraphicsLib!PenUp", "PenUp", "Raise pen."),
    BindTurtle<&Lib::PenDown>("CPulseTurtleGraphicsLib!PenDown", "PenDown", "Lower pen."),
    BindTurtle<&Lib::Turn, "flDegrees">("CPulseTurtleGraphicsLib!Turn", "Turn",
                                        "Adjust heading (positive = right, negative = left)"),
    BindTurtle<&Lib::Move, "flDistance">("CPulseTurtleGraphicsLib!Move", "Move",
                                         "Move forward in the facing direction"),
    BindTurtle<&Lib::SetColor, "vColor">("CPulseTurtleGraphicsLib!SetColor", "SetColor", "Set the current color")};
static constexpr PulseBindingList_t kLibrary{"TurtleGraphics", kFunctions};

CLASS(CPulseGraphInstance_TurtleGraphics, CBasePulseGraphInstance,
      .metadata = {{"MPulseInstanceDomainInfo", kDomain.name}},
      .copy = &CopyPulseInstance<CPulseGraphInstance_TurtleGraphics>)
CLASS(CPulseTurtleGraphicsLib, void, .metadata = {{"MPulseLibraryBindings", kLibrary.domain}})

std::unique_ptr<CPulseExecCursor> CPulseGraphInstance_TurtleGraphics::CreateCursor(const CPulseExecCursor*) {
    return std::make_unique<CPulseTurtleGraphicsCursor>(*this);
}

double CPulseGraphInstance_TurtleGraphics::GetCurrentTime(PulseSymbol_t* clock) const {
    *clock = MakePulseSymbol("TestClock_AutoRun");
    return Plat_FloatTime();
}

void CPulseGraphInstance_TurtleGraphics::AddLine(const PulseTurtleLine_t& line) {
    m_Lines.push_back(line);
    // The listener is told once the line is stored, so it can already find it at the end of
    // m_Lines.
    if (m_pListener) m_pListener->OnLineAdded();
}

// The functions of this domain only run in its instances.
static CPulseTurtleGraphicsCursor& Turtle(PulseCall_t& call) {
    // The cast is unchecked and relies on CreateCursor above, which makes cursors of this type for
    // the instance.
    return static_cast<CPulseTurtleGraphicsCursor&>(call.cursor);
}

void CPulseTurtleGraphicsLib::PenUp(PulseCall_t& call) { Turtle(call).m_bPenUp = true; }
void CPulseTurtleGraphicsLib::PenDown(PulseCall_t& call) { Turtle(call).m_bPenUp = false; }
void CPulseTurtleGraphicsLib::Turn(PulseCall_t& call, float degrees) { Turtle(call).m_flHeading += degrees; }

void CPulseTurtleGraphicsLib::Move(PulseCall_t& call, float distance) {
    CPulseTurtleGraphicsCursor& turtle = Turtle(call);
    // Degrees become radians here. A heading of 0 moves along x and one of 90 along growing y,
    // which is a right turn where y points down.
    const float angle = turtle.m_flHeading * 0.017453292f;
    const Vector2D start = turtle.m_vPosition;
    turtle.m_vPosition = {start.x + std::cos(angle) * distance, start.y + std::sin(angle) * distance};
    // The turtle has moved by now, pen up or not, so the next line starts from the new place.
    if (!turtle.m_bPenUp)
        static_cast<CPulseGraphInstance_TurtleGraphics&>(call.instance)
            .AddLine({start, turtle.m_vPosition, turtle.m_Color});
}

void CPulseTurtleGraphicsLib::SetColor(PulseCall_t& call, Vector color) {
    // The share is clamped before the cast, since converting a float outside the range of uint8_t
    // is undefined. The fraction is dropped: 0.5 gives 127.5 and so 127, while 1.2 gives 255.
    auto channel = [](float share) { return uint8_t(std::fmin(std::fmax(share * 255, 0.0f), 255.0f)); };
    Turtle(call).m_Color = {channel(color.x), channel(color.y), channel(color.z), 255};
}
