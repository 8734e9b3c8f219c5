// shiftwell-view: looks at a map, or at a model. Drag to turn, with the right button to move, use the wheel to come
// nearer, and click to learn what something is. C shows what the game collides with: over what one sees, alone, and not
// any more. F lets loose props fall, and stops them.

#include "iface/assetsystem.h"
#include "mapdoc/editoroptions.h"
#include "standin/display.h"
#include "standin/host.h"
#include "standin_render/compositor/compositor.h"
#include "standin_render/painter/painter.h"
#include "viewer/scene/mapscene.h"

#include <cstdio>
#include <QApplication>
#include <QBuffer>
#include <QFileInfo>
#include <QImage>
#include <QImageWriter>
#include <QMouseEvent>
#include <QPainter>
#include <QSaveFile>
#include <QScreen>
#include <QWidget>
#include <ranges>
#include <string_view>

namespace {

constexpr int kWidth = 1280, kHeight = 720; // of pictures, and of the window at first

// The camera is kept as a point to look at and a way to stand off from it. Turning, moving and
// coming nearer thus change one part each, and GetView puts them together anew for each picture.
struct Orbit {
    Vector target;
    float distance = 1000, yaw = 0.7f, pitch = 0.5f; // of the camera, as seen from the target
    float nearest = 4;                               // what is nearer isn't seen

    Vector GetDirection() const {
        // Has length 1 for all angles. With yaw and pitch 0 it is (-1, 0, 0), so the camera stands
        // on the negative x side and looks along x; a pitch above 0 lifts it over the target.
        return {-std::cos(pitch) * std::cos(yaw), -std::cos(pitch) * std::sin(yaw), std::sin(pitch)};
    }
    ToolView_t GetView(int width, int height) const {
        return ToolView_t::Perspective(target + GetDirection() * distance, target, 60, width, height, nearest);
    }
    // From just so far away that all of the box is seen.
    void LookAt(const AABB_t& box, int width, int height) {
        box.GetCenter(target);
        const float radius = (box.m_vMaxBounds - box.m_vMinBounds).Length() / 2;
        // Half the diagonal is where the search begins: a box of 200 by 200 by 100 has a diagonal
        // of 300 and starts at 150. A box that is only a point would start at 0, which no factor
        // makes larger, so it starts at 1.
        distance = radius > 0 ? radius : 1;
        // Small models need a nearer limit than maps, or they would be cut open: a start at 20
        // gives 1, while anything from 80 on gives 4. It has to be set before the loop, as GetView
        // uses it.
        nearest = std::min(distance / 20, 4.0f);
        // The bits of the corner's number choose low or high for each axis: 5 is high x, low y and
        // high z. As all eight corners must fall into the picture, the camera backs off by 5% at a
        // time until they do, or until it is a million units away.
        const auto isSeen = [&](int corner) {
            const Vector &low = box.m_vMinBounds, &high = box.m_vMaxBounds;
            const Vector point(corner & 1 ? high.x : low.x, corner & 2 ? high.y : low.y, corner & 4 ? high.z : low.z);
            Vector2D pixel;
            return GetView(width, height).Project(point, &pixel) && pixel.x >= 0 && pixel.y >= 0 &&
                   pixel.x <= float(width) && pixel.y <= float(height);
        };
        while (distance < 1e6f && !std::ranges::all_of(std::views::iota(0, 8), isSeen)) distance *= 1.05f;
    }
};

// A QImage made from foreign pixels only points to them. The copy has its own, so it can outlive
// the picture, which callers may have as a temporary.
QImage ToImage(const Picture_t& picture) {
    return QImage(reinterpret_cast<const uchar*>(picture.pixels.data()),
                  picture.width,
                  picture.height,
                  picture.width * 4,
                  QImage::Format_RGBA8888)
        .copy();
}

// Empty, or what went wrong; an older picture is still there then.
QString SavePicture(const QImage& image, const QString& name) {
    // The picture is encoded in memory first, so that an ending without a known image format fails
    // before any file is opened.
    QBuffer picture;
    QImageWriter writer(&picture, QFileInfo(name).suffix().toLatin1());
    if (!writer.write(image)) return writer.errorString();
    QSaveFile file(name);
    // QSaveFile writes beside the old file and replaces it only in commit. If opening or writing
    // fails, commit isn't reached and the old file stays.
    const bool isSaved = file.open(QIODevice::WriteOnly) && file.write(picture.data()) >= 0 && file.commit();
    return isSaved ? QString() : file.errorString();
}

enum class Collision { Hidden, Shown, Alone };

// Sets both options each time, so that at most one of them is on whatever was shown before. They
// are global and apply to all scenes.
void ShowCollision(Collision shown) {
    CEditorOptions& options = GetEditorOptions();
    options.m_General.m_bShowCollisionModels = shown == Collision::Shown;
    options.m_bShowCollisionOnly = shown == Collision::Alone;
}

// The window on a scene. It holds references to the scene and the painter, which have to outlive
// it, but a copy of the orbit, which the mouse then changes.
class Viewport final : public QWidget {
public:
    Viewport(const char* name, MapScene& scene, ScenePainter& painter, const Orbit& orbit, Collision collision)
        : m_Name(name), m_Scene(scene), m_Painter(painter), m_Orbit(orbit), m_Collision(collision) {
        constexpr QSize kFrame(10, 40); // which the window gets when it opens
        // The smaller one counts for width and height separately: a screen with 1280 by 720 free
        // gives a window of 1270 by 680.
        resize(QSize(kWidth, kHeight).boundedTo(screen()->availableSize() - kFrame));
        setWindowTitle(m_Name);
        // The 100 milliseconds belong to the 0.1 seconds in timerEvent, and both have to change
        // together. Time isn't measured, so the scene runs slower when painting takes longer than
        // that.
        startTimer(100);
    }

protected:
    void timerEvent(QTimerEvent*) override {
        m_Scene.Update(0.1f);
        update();
    }
    void paintEvent(QPaintEvent*) override {
        // The scene and the painter must get the same view, as what the scene offers depends on
        // the camera.
        const ToolView_t camera = m_Orbit.GetView(width(), height());
        const Picture_t picture = m_Painter.Paint(camera, m_Scene.GetWorlds(camera));
        QPainter(this).drawImage(0, 0, ToImage(picture));
    }
    void mousePressEvent(QMouseEvent* event) override { m_Pressed = m_Last = event->pos(); }
    void mouseMoveEvent(QMouseEvent* event) override {
        const QPoint moved = event->pos() - m_Last;
        m_Last = event->pos();
        if (event->buttons() & Qt::RightButton) {
            const ToolView_t view = m_Orbit.GetView(width(), height());
            // The target goes against the drag, so that the map follows the pointer. Qt counts y
            // downwards, hence the minus.
            m_Orbit.target -= view.PixelOffsetToWorld(m_Orbit.target, {float(moved.x()), -float(moved.y())});
        } else {
            m_Orbit.yaw -= float(moved.x()) * 0.01f;
            // A hundred pixels turn by 1 radian. The pitch ends at 1.5, just before the quarter
            // turn of about 1.571, where the camera would look straight down and yaw would no
            // longer change where it stands.
            m_Orbit.pitch = std::clamp(m_Orbit.pitch + float(moved.y()) * 0.01f, -1.5f, 1.5f);
        }
        update();
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        // A hand is never quite still, so a release close to the press is a click: 2 pixels across
        // and 1 down still count, 2 and 2 are a drag.
        if ((event->pos() - m_Pressed).manhattanLength() > 3) return;
        const Vector2D pixel{float(event->x()), float(event->y())};
        const CMapNode* node = m_Scene.FindNodeAt(m_Orbit.GetView(width(), height()), pixel);
        setWindowTitle(node ? node->GetDisplayName().c_str() : m_Name);
    }
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_F) m_Scene.LetPropsFall(!m_Scene.ArePropsFalling());
        if (event->key() != Qt::Key_C) return;
        // Goes from Hidden to Shown to Alone and back to Hidden, so it depends on the order and
        // number of the enum's values. The timer brings the next picture.
        m_Collision = Collision((int(m_Collision) + 1) % 3);
        ShowCollision(m_Collision);
    }
    void wheelEvent(QWheelEvent* event) override {
        // Each step is a factor, so the distance stays above 0 and turning back undoes it. A usual
        // notch of 120 gives about 0.887, which is 11% nearer, and -120 gives about 1.128.
        m_Orbit.distance *= std::pow(0.999f, float(event->angleDelta().y()));
        update();
    }

private:
    const char* m_Name;
    MapScene& m_Scene;
    ScenePainter& m_Painter;
    Orbit m_Orbit;
    Collision m_Collision;
    QPoint m_Pressed, m_Last;
};

int Fail(const std::string& problem) {
    std::fprintf(stderr, "shiftwell-view: %s\n", problem.c_str());
    return 1;
}

} // namespace

int main(int argc, char** argv) {
    std::vector<const char*> names; // the workspace and the map or model
    const char* pictureFile = nullptr;
    Collision collision = Collision::Hidden;
    bool isHelpWanted = false, propsFall = false;
    for (int i = 1; i < argc; ++i) {
        const std::string_view word = argv[i];
        // As the last word it has no file to go with it and ends up with the unknown options
        // below.
        if (word == "--picture" && i + 1 < argc)
            pictureFile = argv[++i];
        else if (word == "--collision")
            collision = Collision::Shown;
        else if (word == "--collision-only")
            collision = Collision::Alone;
        else if (word == "--fall")
            propsFall = true;
        else if (word == "--help" || word == "-h")
            isHelpWanted = true;
        else if (word.starts_with("-"))
            return std::fprintf(stderr, "shiftwell-view: unknown option %s (see --help)\n", argv[i]), 2;
        else
            names.push_back(argv[i]);
    }
    if (isHelpWanted || names.size() != 2) {
        std::fputs(
            "shiftwell-view [OPTION…] ROOT FILE   show a map or model of the workspace, such as maps/village.kmap\n"
            "    --picture FILE     write a picture of it instead\n"
            "    --collision        with what the game collides with, or\n"
            "    --collision-only   that alone\n"
            "    --fall             let loose props fall\n"
            "In the window, drag to turn, with the right button to move, and use the wheel to come nearer. Click to\n"
            "learn what something is. C shows what the game collides with, and F lets loose props fall.\n",
            isHelpWanted ? stdout : stderr);
        return isHelpWanted ? 0 : 2;
    }
    CUtlString problem;
    const std::unique_ptr<StandInHost> host = StandInHost::Open(names[0], {}, &problem);
    if (!host) return Fail(problem);
    if (const std::string missing = DescribeMissingContent(host->GetWorkspace()); !missing.empty())
        return Fail(missing);
    const IAsset* asset = host->FindAsset(names[1]);
    if (!asset)
        return Fail(std::string("there is no asset ") + names[1] +
                    ". Names begin below the mod's folder, such as maps/");
    const char* name = asset->GetName();
    if (const std::string extension = GetFileExtension(name); extension != "kmap" && extension != "kmdl")
        return Fail(std::string(name) + " is no map or model");
    host->FillGlobals();
    // Checked before there is a QApplication, as that ends the process by itself when it finds no
    // display. Pictures are made without one.
    if (!pictureFile && !HasDisplay()) return Fail("There is no display for a window; --picture needs none");
    std::string error;
    const std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    if (!painter) return Fail(error);

    // Nothing below names it, but it has to be held: it is declared before the scene and so goes
    // after it.
    const std::unique_ptr<StandInCompositor> compositor = StandInCompositor::Create(&error);
    if (!compositor) return Fail(error);

    MapScene scene;
    if (!scene.Open(name)) return 1; // it has said why
    ShowCollision(collision);
    // Comes after Open, since the simulation is made from the document that was loaded.
    scene.LetPropsFall(propsFall);
    Orbit orbit;
    orbit.LookAt(scene.GetBounds(), kWidth, kHeight);
    if (pictureFile) {
        // That is 5 seconds of the scene's time, in which loose props fall too if that was asked
        // for.
        for (int i = 0; i < 50; ++i) scene.Update(0.1f); // so that smoke has risen
        const ToolView_t camera = orbit.GetView(kWidth, kHeight);
        const Picture_t picture = painter->Paint(camera, scene.GetWorlds(camera));
        const QString reason = SavePicture(ToImage(picture), pictureFile);
        return reason.isEmpty() ? 0 : Fail(std::string("Can't write ") + pictureFile + ": " + reason.toStdString());
    }

    // Widgets need an application first, so it is made before the viewport and goes after it.
    QApplication application(argc, argv);
    Viewport viewport(name, scene, *painter, orbit, collision);
    viewport.show();
    return application.exec();
}
