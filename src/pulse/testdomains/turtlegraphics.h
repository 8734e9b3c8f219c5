#pragma once
// A domain that draws: each cursor is a turtle with a pen, which graphs move over a canvas.

#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "pulse/cursor.h"
#include "pulse/domain.h"
#include "pulse/instance.h"

struct PulseTurtleLine_t {
    Vector2D start, end;
    Color color;
};

class IPulseCanvasListener {
public:
    virtual void OnLineAdded() = 0;

protected:
    ~IPulseCanvasListener() = default;
};

class CPulseGraphInstance_TurtleGraphics : public CBasePulseGraphInstance {
public:
    FIELDS(CPulseGraphInstance_TurtleGraphics)
    END_FIELDS

    void CopyFrom(const CPulseGraphInstance_TurtleGraphics& other) {
        CBasePulseGraphInstance::CopyFrom(other);
        m_Lines = other.m_Lines;
        m_pListener = other.m_pListener;
    }
    std::unique_ptr<CPulseExecCursor> CreateCursor(const CPulseExecCursor* cause) override;
    double GetCurrentTime(PulseSymbol_t* clock) const override;
    void AddLine(const PulseTurtleLine_t& line);

    std::vector<PulseTurtleLine_t> m_Lines;
    IPulseCanvasListener* m_pListener = nullptr;
};

// A new turtle stands at the origin, whatever cursor made it.
class CPulseTurtleGraphicsCursor final : public CPulseExecCursor {
public:
    using CPulseExecCursor::CPulseExecCursor;

    Color m_Color{255, 255, 255, 255};
    Vector2D m_vPosition{0, 0};
    float m_flHeading = 0; // degrees
    bool m_bPenUp = false;
};

struct CPulseTurtleGraphicsLib {
    FIELDS(CPulseTurtleGraphicsLib)
    END_FIELDS

    static void PenUp(PulseCall_t& call);
    static void PenDown(PulseCall_t& call);
    static void Turn(PulseCall_t& call, float degrees);
    static void Move(PulseCall_t& call, float distance);
    static void SetColor(PulseCall_t& call, Vector color); // red, green and blue from 0 to 1
};
