/*
 * Paints scene worlds with OpenGL into an offscreen framebuffer and reads the pixels back. State
 * holds the GL objects and is also the render context that object descriptions draw into; Begin
 * must come first, as it makes the context current and sets the view that the drawing methods
 * read. ForEachLayer sorts the objects, then DrawMesh, DrawText and Draw upload vertices and call
 * SetState before the draw call, and End returns the picture. FindVisibleObjects takes the same
 * path, but paints each object in a colour that encodes its number and turns the pixels back into
 * objects.
 */
#include "standin_render/painter/painter.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/resourcesystem.h"
#include "iface/sceneobject.h"
#include "morv0/parse.h"
#include "standin_render/painter/glcontext.h"
#include "standin_render/painter/lettering.h"
#include "standin_render/painter/shaders.h"
#include "toolrender/layers.h"
#include "toolrender/vertexlist.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <string_view>

namespace {

// Where the program takes what vertices call so.
constexpr struct {
    const char* semantic;
    // BindInputs writes out 1 and 3 again for its default normal and colour, so change them there
    // too.
    GLuint location;
} kInputs[] = {{"position", 0}, {"normal", 1}, {"texcoord", 2}, {"color", 3}};

constexpr struct {
    VertexFormat_t format;
    GLint components;
    GLenum type;
    // Normalized values reach the program as 0 to 1, so that a byte of 255 is 1; the others keep
    // their size, so that a short of 300 is 300. An input whose format has no row here is switched
    // off by BindInputs.
    GLboolean isNormalized;
} kFormats[] = {
    {VERTEX_FORMAT_FLOAT4, 4, GL_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_FLOAT3, 3, GL_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_FLOAT2, 2, GL_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_FLOAT1, 1, GL_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_HALF4, 4, GL_HALF_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_HALF2, 2, GL_HALF_FLOAT, GL_FALSE},
    {VERTEX_FORMAT_SHORT4, 4, GL_SHORT, GL_FALSE},
    {VERTEX_FORMAT_SHORT2, 2, GL_SHORT, GL_FALSE},
    {VERTEX_FORMAT_UNORM8X4, 4, GL_UNSIGNED_BYTE, GL_TRUE},
    {VERTEX_FORMAT_UNORM16X2, 2, GL_UNSIGNED_SHORT, GL_TRUE},
};

constexpr std::string_view kHandles[] = {
    "square", "circle", "cross", "ring", "square_ring", "edged_circle", "diamond", "edged_diamond"};

// As the program numbers them; 0 for materials that draw no handle.
int GetHandleShape(const CResourceHandle& material) {
    constexpr std::string_view kFolder = "materials/tools/handle_";
    std::string_view name = material.GetName();
    if (!name.starts_with(kFolder)) return 0;
    // Without a dot, find gives npos, and the length is still large enough to take the rest of the
    // name.
    name = name.substr(kFolder.size(), name.find('.') - kFolder.size());
    if (const size_t end = name.rfind("_translucent"); end != name.npos) name = name.substr(0, end);
    // "ring_translucent" has been cut to "ring", which is at 3 and gives 4. An unknown name is
    // found at the end, 8, and 8 % 8 + 1 makes it a square.
    return int(std::ranges::find(kHandles, name) - std::begin(kHandles)) % int(std::size(kHandles)) + 1;
}

bool IsWireMaterial(const CResourceHandle& material) {
    return std::string_view(material.GetName()).starts_with("materials/tools/wireframe_");
}

GLenum GetGLPrimitive(RenderPrimitive_t primitive) {
    return primitive == RENDER_TRIANGLES ? GL_TRIANGLES : primitive == RENDER_LINES ? GL_LINES : GL_POINTS;
}

Vector4D AsVector(const Color& color) {
    return Vector4D(float(color.r), float(color.g), float(color.b), float(color.a)) * (1 / 255.0f);
}

// Tools draw surfaces that have two sides, in the colours that they give them.
bool IsMadeByTools(const CSceneObject& object) {
    // Texts count although they have no description. For both, SetState leaves out the material's
    // look and the culling of back faces.
    return object.GetDesc() || dynamic_cast<const CTextSceneObject*>(&object);
}

// What covers the objects of the map that have one of the flags, or none of them, and in which layer its colour lies.
constexpr uint64_t kStateFlags = SCENEOBJECT_SELECTED | SCENEOBJECT_SELECTED_OUTSIDE | SCENEOBJECT_EDITABLE;
// GetOverlay looks for exactly the state flags that an object has, so 0 stands for none of them.
// An object with only SCENEOBJECT_EDITABLE finds no entry here and stays uncovered.
constexpr std::pair<uint64_t, CUtlStringToken> kOverlays[] = {
    {SCENEOBJECT_SELECTED, TOOLOVERLAY_SELECTED},
    {SCENEOBJECT_SELECTED_OUTSIDE, TOOLOVERLAY_SELECTED_OUTSIDE},
    {0, TOOLOVERLAY_NOT_EDITED}};
bool IsOverlay(const CSceneObject& object) {
    return object.layer == TOOLOVERLAY_OUTLINE ||
           std::ranges::count(kOverlays, object.layer, &std::pair<uint64_t, CUtlStringToken>::second) > 0;
}

// Objects in the overlay layers aren't painted themselves; SetOverlays takes the colours of those
// in kOverlays. An object with neither of the two view and shadow flags is still seen, because
// only a shadow flag on its own hides it.
bool IsSeen(const CSceneObject& object) {
    const bool isOnlyShadow =
        (object.flags & (SCENEOBJECT_IN_VIEWS | SCENEOBJECT_CASTS_SHADOWS)) == SCENEOBJECT_CASTS_SHADOWS;
    return !(object.flags & SCENEOBJECT_PICK_ONLY) && !isOnlyShadow && !IsOverlay(object);
}

// The sign of the determinant: axes (-1,0,0), (0,1,0), (0,0,1) give -1, which is mirrored. Such a
// matrix turns the winding of triangles round, which SetState makes up for.
bool IsMirrored(const matrix3x4_t& matrix) {
    return DotProduct(CrossProduct(matrix.Column(0), matrix.Column(1)), matrix.Column(2)) < 0;
}

// As the program has it.
struct Light {
    // Whole vectors of four floats leave no gaps under the std140 layout rules, so an array of
    // these can be copied into a uniform buffer as it is.
    Vector4D position, direction, color, attenuation, cone, up;
};
constexpr size_t kMaxLights = 32;

Vector4D WithW(const Vector& v, float w) { return {v.x, v.y, v.z, w}; }

// The spare components carry more: position.w is 0 for parallel light and 1 for light from a
// point, and direction.w is the range, or kFar if the light has none. The cone holds the cosines
// of the inner and outer angles, then half the width and height of an orthographic light.
Light MakeLight(const CLightSceneObject& light) {
    constexpr float kFar = 1e9f;
    // Wider angles have smaller cosines. If both angles of a spot are 45 degrees, the outer cosine
    // is 0.707 and the inner is raised to 0.708, so the span between them isn't zero. The -2 and
    // -3 of other lights are below what a cosine can be.
    const auto cosine = [](float degrees) { return std::cos(degrees * 0.0174532925f); };
    const bool isOrthographic = light.kind == SceneLightKind::Orthographic, isSpot = light.kind == SceneLightKind::Spot;
    const bool isParallel = light.kind == SceneLightKind::Directional || isOrthographic;
    return {.position = WithW(light.transform.Position(), isParallel ? 0 : 1),
            .direction = WithW(light.transform.Column(0), light.range > 0 ? light.range : kFar),
            .color = WithW(light.color, 0),
            .attenuation = WithW(light.attenuation, 0),
            // One that shines everywhere has a cone that is full in every direction.
            .cone = {isSpot ? std::max(cosine(light.innerAngle), cosine(light.outerAngle) + 0.001f) : -2.0f,
                     isSpot ? cosine(light.outerAngle) : -3.0f,
                     isOrthographic ? light.width / 2 : 0,
                     isOrthographic ? light.height / 2 : 0},
            .up = WithW(light.transform.Column(2), 0)};
}

// 0 for what is none.
int GetDecalOrder(const CSceneObject& object) {
    const int32_t* order = object.attributes->Find<int32_t>(CUtlStringToken("renderOrder"));
    // An order of 0 or less gives 1 and an order of 4 gives 5, so that each decal differs from
    // objects without the attribute.
    return order ? std::max(*order, 0) + 1 : 0;
}

// What a material says of the surfaces of the map; tools colour theirs themselves.
struct Look {
    Vector4D color{1, 1, 1, 1};
    bool isTranslucent = false, hasHoles = false;
    const ResourceBinding_t* picture = nullptr;
};
constexpr Vector4D kErrorColor(1, 0, 1, 1); // of materials and pictures that can't be loaded
Look GetLook(const CResourceHandle& material) {
    Look look;
    const IMaterial2* found =
        g_pMaterialSystem2 && material ? g_pMaterialSystem2->GetMaterial(material.Get()) : nullptr;
    if (!found) {
        // Only a material that was asked for and not found gets the error colour. Without a handle
        // or a material system the look stays plain white, which leaves the tint as it is.
        if (material && g_pMaterialSystem2) look.color = kErrorColor;
        return look;
    }
    const auto has = [found](const char* name) {
        int32_t value = 0;
        return found->GetInt(CUtlStringToken(name), &value) && value != 0;
    };
    look.isTranslucent = has("Translucent");
    look.hasHoles = has("AlphaTest");
    float channels[4];
    const char* text = "";
    // The colour may be written as "[1 0.5 0 1]" or without the bracket; unless four numbers are
    // read, it stays white.
    if (found->GetString(CUtlStringToken("Color"), &text) && ScanFloats(text + (*text == '['), channels) == 4)
        look.color = {channels[0], channels[1], channels[2], channels[3]};
    found->GetTexture(CUtlStringToken("TextureColor"), &look.picture);
    return look;
}

// x and y in pixels from the top left.
constexpr int kTileFrameSize = 320; // see CMeshSceneObjectContainer::SetControlFrames

// For 200 by 100 pixels, (0, 0) goes to (-1, 1), (100, 50) to (0, 0) and (200, 100) to (1, -1).
// The second row is negative because y runs down in pixels but up in OpenGL.
KMatrix MakePixelMatrix(int width, int height) {
    KMatrix matrix;
    matrix[0][0] = 2 / float(width), matrix[0][3] = -1;
    matrix[1][1] = -2 / float(height), matrix[1][3] = 1;
    matrix[2][2] = 0;
    return matrix;
}

class Program {
public:
    bool Link(std::string* error) {
        m_Program = glCreateProgram();
        for (auto [type, source] :
             {std::pair(GL_VERTEX_SHADER, kVertexShader), {GL_FRAGMENT_SHADER, kFragmentShader}}) {
            const GLuint shader = glCreateShader(type);
            glShaderSource(shader, 1, &source, nullptr);
            glCompileShader(shader);
            glAttachShader(m_Program, shader);
            // Only marks the shader, which lives on while it is attached to the program.
            glDeleteShader(shader);
        }
        glLinkProgram(m_Program);
        GLint isLinked = GL_FALSE;
        glGetProgramiv(m_Program, GL_LINK_STATUS, &isLinked);
        // A shader that didn't compile makes linking fail, so this one check covers both steps,
        // and the message is the linker's.
        if (isLinked) return true;
        char log[1024] = {};
        glGetProgramInfoLog(m_Program, sizeof log, nullptr, log);
        *error = std::string("Can't draw pictures: ") + log;
        return false;
    }
    void Use() const { glUseProgram(m_Program); }

    void Set(const char* name, int value) const { glUniform1i(Find(name), value); }
    void Set(const char* name, float value) const { glUniform1f(Find(name), value); }
    void Set(const char* name, const Vector4D& v) const { glUniform4f(Find(name), v.x, v.y, v.z, v.w); }
    void Set(const char* name, const KMatrix& matrix) const {
        // GL_TRUE transposes: KMatrix stores rows, with the translation in the last column, and
        // OpenGL expects columns.
        glUniformMatrix4fv(Find(name), 1, GL_TRUE, &matrix.m[0][0]);
    }

private:
    // Gives -1 for a name that the program doesn't use, and OpenGL ignores values set there. The
    // setters write to the program in use, so Use must have been called.
    GLint Find(const char* name) const { return glGetUniformLocation(m_Program, name); }
    GLuint m_Program = 0;
};

} // namespace

// The context is the first member and so is destroyed last. Most GL names are never deleted one by
// one, but go with the context.
struct ScenePainter::State final : IRenderContext {
    GLContext context;
    Program program;
    GLuint vertexArray = 0, vertices = 0, indices = 0, lights = 0, tileFrame = 0;
    GLuint frame = 0, colorBuffer = 0, depthBuffer = 0;
    // The size that the renderbuffers have now; 0 makes the first Begin allocate them.
    int width = 0, height = 0;
    struct Texture {
        RenderTexturePtr source; // else it could be another one at the same address
        GLuint texture = 0;
        bool isInPicture = true;
    };
    std::map<const IRenderTexture*, Texture> textures; // of the last picture
    // Belongs to the caller of Paint or FindVisibleObjects, and is only good until that call
    // returns.
    const ToolView_t* view = nullptr;
    std::optional<Color> plainColor;       // everything is drawn in it, but no lines
    std::map<uint64_t, Vector4D> overlays; // by the flags of kOverlays

    bool Open(std::string* error) {
        // The order matters: linking needs the current context that opening leaves behind.
        if (!context.Open(error) || !program.Link(error)) return false;
        glCreateVertexArrays(1, &vertexArray);
        glCreateBuffers(1, &vertices);
        glCreateBuffers(1, &indices);
        glCreateBuffers(1, &lights);
        glCreateBuffers(1, &tileFrame);
        glCreateFramebuffers(1, &frame);
        glCreateRenderbuffers(1, &colorBuffer);
        glCreateRenderbuffers(1, &depthBuffer);
        return true;
    }

    void Begin(const ToolView_t& newView, const Color& background) {
        context.MakeCurrent();
        view = &newView;
        if (width != view->width || height != view->height) {
            width = view->width, height = view->height;
            glNamedRenderbufferStorage(colorBuffer, GL_RGBA8, width, height);
            glNamedRenderbufferStorage(depthBuffer, GL_DEPTH_COMPONENT32F, width, height);
            glNamedFramebufferRenderbuffer(frame, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, colorBuffer);
            glNamedFramebufferRenderbuffer(frame, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depthBuffer);
        }
        glBindFramebuffer(GL_FRAMEBUFFER, frame);
        glViewport(0, 0, width, height);
        // Clearing obeys the masks, and the last picture left alpha masked and perhaps depth too.
        // Without these two lines old depths could survive and hide new objects.
        glDepthMask(GL_TRUE);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glClearColor(float(background.r) / 255, float(background.g) / 255, float(background.b) / 255, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_FALSE); // the picture itself isn't see-through
        glEnable(GL_PROGRAM_POINT_SIZE);
        // With equal depth the later one wins, which lets decals cover the surface they lie on.
        glDepthFunc(GL_LEQUAL);
        glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
        glBindVertexArray(vertexArray);
        program.Use();
    }

    Picture_t End() {
        Picture_t picture{width, height, std::vector<Color>(size_t(width) * size_t(height))};
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        std::vector<Color> upwards(picture.pixels.size());
        glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, upwards.data());
        // OpenGL returns the bottom row first and pictures begin at the top: with a height of 3,
        // row 0 is copied from row 2.
        for (int y = 0; y < height; ++y)
            std::copy_n(upwards.begin() + ptrdiff_t(height - 1 - y) * width,
                        width,
                        picture.pixels.begin() + ptrdiff_t(y) * width);
        // Textures that no draw of this picture asked for are deleted, along with the hold on
        // their source. The rest are unmarked, so that they must be asked for again in the next
        // picture to stay.
        std::erase_if(textures, [](const auto& entry) {
            if (!entry.second.isInPicture) glDeleteTextures(1, &entry.second.texture);
            return !entry.second.isInPicture;
        });
        for (auto& [source, texture] : textures) texture.isInPicture = false;
        return picture;
    }

    // The nearest ones.
    void SetLights(std::span<ISceneWorld* const> worlds) {
        std::vector<const CLightSceneObject*> found;
        for (const ISceneWorld* world : worlds)
            for (const CSceneObject* object : world->GetObjects())
                if (const auto* light = dynamic_cast<const CLightSceneObject*>(object)) found.push_back(light);
        // Directional lights have no place that counts, so they come first and are the last to be
        // dropped when there are more than kMaxLights. The others sort by squared distance, which
        // needs no root.
        const auto distance = [&](const CLightSceneObject* light) {
            return light->kind == SceneLightKind::Directional
                       ? 0
                       : (light->transform.Position() - view->origin).LengthSqr();
        };
        std::ranges::stable_sort(found, {}, distance);
        found.resize(std::min(found.size(), kMaxLights));
        std::vector<Light> uniforms;
        for (const CLightSceneObject* light : found) uniforms.push_back(MakeLight(*light));
        // The buffer has the same size for any number of lights: after 3 real ones come 29 empty
        // ones, and lightCount keeps them apart.
        uniforms.resize(kMaxLights);
        glNamedBufferData(lights, GLsizeiptr(sizeof(Light) * kMaxLights), uniforms.data(), GL_STREAM_DRAW);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, lights);
        program.Set("lightCount", int(found.size()));
    }

    void SetOverlays(std::span<ISceneWorld* const> worlds) {
        // Built anew for each picture from the first vertex of the areas in the overlay layers. If
        // a layer has several areas, the last one that has vertices decides.
        overlays.clear();
        for (const ISceneWorld* world : worlds)
            for (const CSceneObject* object : world->GetObjects())
                for (const auto& [flag, layer] : kOverlays)
                    if (const auto* area = dynamic_cast<const CVertexListSceneObject*>(object);
                        area && object->layer == layer && !area->GetVertices().empty())
                        overlays[flag] = AsVector(area->GetVertices()[0].color);
    }
    Vector4D GetOverlay(const CSceneObject& object) const {
        // An object's own overlay colour goes before those of the map, and its alpha is always one
        // half.
        if (const auto* color = object.attributes->Find<Vector4D>(RenderAttribute::OVERLAY_COLOR))
            return {color->x, color->y, color->z, 0.5f};
        const auto found = overlays.find(object.flags & kStateFlags);
        // Leaves out what tools made and the layers above the translucent one, such as those on
        // top, so that only surfaces of the map are covered.
        const bool isOfMap = !IsMadeByTools(object) && FindToolLayer(object.layer) <= TOOLLAYER_TRANSLUCENT;
        return isOfMap && found != overlays.end() ? found->second : Vector4D();
    }

    void BindInputs(const RenderInputLayout_t& layout, int stride) {
        glVertexArrayVertexBuffer(vertexArray, 0, vertices, 0, stride);
        for (const auto& input : kInputs) {
            const auto field = std::ranges::find_if(layout.fields, [&](const PackedInputLayoutField_t& field) {
                return field.semanticIndex == 0 && field.slot == 0 &&
                       std::string_view(field.semanticName) == input.semantic;
            });
            const auto* format = std::end(kFormats);
            if (field != layout.fields.end())
                format = std::ranges::find(kFormats, field->format, [](const auto& row) { return row.format; });
            // Reached both when the layout lacks the input and when its format isn't in the table.
            // The input must be disabled then, as the vertex array still has the settings of the
            // last draw.
            if (format == std::end(kFormats)) {
                glDisableVertexArrayAttrib(vertexArray, input.location);
                continue;
            }
            glEnableVertexArrayAttrib(vertexArray, input.location);
            glVertexArrayAttribFormat(vertexArray,
                                      input.location,
                                      format->components,
                                      format->type,
                                      format->isNormalized,
                                      GLuint(field->offset));
            glVertexArrayAttribBinding(vertexArray, input.location, 0);
        }
        // Disabled inputs read these constants: a normal that points up, and white, which leaves
        // the tint unchanged.
        glVertexAttrib3f(1, 0, 0, 1);
        glVertexAttrib4f(3, 1, 1, 1, 1);
    }

    // What an object shows itself, or else the colour picture of its material; null: none.
    static RenderTexturePtr FindPicture(const CSceneObject& object, const Look& look) {
        // An attribute that is there but holds null ends the search too, and the object then has
        // no picture.
        if (const auto* own = object.attributes->Find<RenderTexturePtr>(RenderAttribute::IMAGE_TEXTURE)) return *own;
        if (!g_pRenderDevice) return nullptr;
        const auto* handle = object.attributes->Find<CResourceHandle>(RenderAttribute::HANDLE_TEXTURE);
        return g_pRenderDevice->FindTexture(handle ? handle->Get() : look.picture);
    }

    GLuint FindTexture(const RenderTexturePtr& picture) {
        if (!picture || picture->GetDesc().format != VERTEX_FORMAT_UNORM8X4) return 0;
        const RenderTextureDesc_t& desc = picture->GetDesc();
        // The pixels are read only when an entry is new; later draws and pictures reuse the
        // texture as long as End keeps it.
        const auto [entry, isNew] = textures.try_emplace(picture.get(), Texture{picture});
        entry->second.isInPicture = true;
        GLuint& texture = entry->second.texture;
        if (!isNew) return texture;
        glCreateTextures(GL_TEXTURE_2D, 1, &texture);
        // Enough levels to get down to one pixel: 256 by 64 gives 8 + 1 = 9, and 300 by 64 also
        // gives 9, since the fraction is cut off.
        const int levels = int(std::log2(std::max(desc.width, desc.height))) + 1;
        glTextureStorage2D(texture, levels, GL_RGBA8, desc.width, desc.height);
        glTextureSubImage2D(
            texture, 0, 0, 0, desc.width, desc.height, GL_RGBA, GL_UNSIGNED_BYTE, picture->Read().data());
        glGenerateTextureMipmap(texture);
        glTextureParameteri(texture, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
        return texture;
    }

    // What holds for all that is drawn of an object.
    void SetState(const CSceneObject& object, const CResourceHandle& material, const matrix3x4_t& toWorld) {
        const bool isMadeByTools = IsMadeByTools(object);
        // Texts are placed in pixels, whichever world they are in, as is everything in a screen
        // world.
        const bool isOnScreen =
            (object.world && object.world->GetKind() == SCENEWORLD_SCREEN) || (isMadeByTools && !object.GetDesc());
        program.Set("viewProjection", isOnScreen ? MakePixelMatrix(width, height) : view->viewProjection);
        program.Set("toWorld", KMatrixFrom3x4(toWorld));
        // In a 2D view all rays are parallel, so the camera is a direction towards the viewer with
        // w = 0 instead of a point with w = 1.
        const Vector camera = view->is2D ? -view->forward : view->origin;
        program.Set("camera", Vector4D(camera.x, camera.y, camera.z, view->is2D ? 0 : 1));

        const CRenderAttributes& attributes = *object.attributes;
        const Vector4D* bias = attributes.Find<Vector4D>(RenderAttribute::DEPTH_BIAS);
        // Decals add 1 to whatever bias the object has: 0.5 becomes 1.5.
        program.Set("depthBias", (bias ? bias->x : 0.0f) + float(GetDecalOrder(object) > 0));
        program.Set("overlay", GetOverlay(object));
        Vector4D tint = AsVector(object.tint);
        if (const auto* opacity = attributes.Find<Vector4D>(RenderAttribute::IMAGE_OPACITY)) tint.w *= opacity->x;
        Look look = isMadeByTools ? Look() : GetLook(material);
        const RenderTexturePtr picture = FindPicture(object, look);
        // The material names a picture but no texture came of it, which should be visible instead
        // of passing for a plain surface.
        if (look.picture && !picture) look.color = kErrorColor;
        program.Set(
            "tint",
            Vector4D(tint.x * look.color.x, tint.y * look.color.y, tint.z * look.color.z, tint.w * look.color.w));
        program.Set("leastAlpha", look.hasHoles ? 0.5f : 0.0f);
        const bool isPicture = attributes.Find<RenderTexturePtr>(RenderAttribute::IMAGE_TEXTURE) != nullptr;
        // Surfaces of the map get 2; what tools made and objects with their own picture choose
        // between the other values by their attribute.
        program.Set("shading", isMadeByTools || isPicture ? attributes.GetInt(RenderAttribute::IS_SHADED) : 2);
        program.Set("shape", GetHandleShape(material));
        const GLuint texture = FindTexture(picture);
        program.Set("hasTexture", int(texture != 0));
        if (texture) glBindTextureUnit(0, texture);

        const int layer = FindToolLayer(object.layer);
        // Relies on the order of the layers: from TOOLLAYER_OPAQUE_ON_TOP on, they ignore depth.
        const bool isOnTop = layer >= TOOLLAYER_OPAQUE_ON_TOP || attributes.GetInt(RenderAttribute::NO_DEPTH_TEST);
        // Outside the opaque layers everything blends; inside them, only a see-through tint or
        // material does. What blends writes no depth, so it can't hide things drawn after it.
        const bool isBlended =
            (layer != TOOLLAYER_NONE && layer != TOOLLAYER_OPAQUE && layer != TOOLLAYER_OPAQUE_ON_TOP) || tint.w < 1 ||
            look.isTranslucent;
        (isOnTop ? glDisable : glEnable)(GL_DEPTH_TEST);
        // Decals have the same depth, and the last one covers the others.
        glDepthMask(isBlended || GetDecalOrder(object) > 0 ? GL_FALSE : GL_TRUE);
        (isBlended && !plainColor ? glEnable : glDisable)(GL_BLEND);
        // Blending is off while there is a plain colour, because a mix of two numbers would name a
        // wrong object.
        program.Set("plainColor", plainColor ? AsVector(*plainColor) : Vector4D());
        const auto* bend = attributes.Find<RenderBufferPtr>(RenderAttribute::TILE_FRAME);
        // Data of any other size is ignored, and the object is drawn unbent.
        const bool isBent = bend && *bend && (*bend)->GetBytes().size() == kTileFrameSize;
        program.Set("isBent", int(isBent));
        if (isBent) {
            glNamedBufferData(tileFrame, kTileFrameSize, (*bend)->GetBytes().data(), GL_STREAM_DRAW);
            glBindBufferBase(GL_UNIFORM_BUFFER, 1, tileFrame);
        }
        // What is bent may be turned inside out.
        const bool isWire = IsWireMaterial(material);
        (isMadeByTools || isBent || isWire ? glDisable : glEnable)(GL_CULL_FACE);
        glPolygonMode(GL_FRONT_AND_BACK, isWire && !plainColor ? GL_LINE : GL_FILL); // clicks find the whole surface
        glFrontFace(IsMirrored(toWorld) ? GL_CW : GL_CCW);
        glLineWidth(attributes.GetInt(RenderAttribute::THICK_LINES) ? 2 : 1);
    }

    // Called by object descriptions and by DrawText. The vertices are already in world or pixel
    // coordinates, hence the identity matrix.
    void Draw(const RenderBatch_t& batch) override {
        if (!batch.layout || !batch.state || batch.stride <= 0) return;
        if (plainColor && batch.primitive == RENDER_LINES) return;
        glNamedBufferData(vertices, GLsizeiptr(batch.vertices.size()), batch.vertices.data(), GL_STREAM_DRAW);
        BindInputs(*batch.layout, batch.stride);
        SetState(*batch.state, batch.material, g_MatrixIdentity);
        // 480 bytes with a stride of 48 are 10 vertices; an incomplete one at the end is left out.
        glDrawArrays(GetGLPrimitive(batch.primitive), 0, GLsizei(batch.vertices.size() / size_t(batch.stride)));
    }

    void DrawText(const CTextSceneObject& object) {
        Vector2D pixel;
        // A position that can't be projected, and so has no pixel to begin at, shows no text.
        if (!view->Project(object.transform.TransformVector(object.position), &pixel)) return;
        const std::vector<ToolVertex_t> letters =
            MakeLettering(object.text, pixel + object.screenOffset, object.size, object.color);
        Draw({.layout = GetColoredVertexLayout(),
              .stride = sizeof(ToolVertex_t),
              .vertices = std::as_bytes(std::span(letters)),
              .material = {},
              .state = &object});
    }

    void DrawMesh(const CSceneObject& object) {
        for (const SceneObjectDraw_t& draw : object.draws) {
            // A draw needs a group in common with the object. Its lods are bits, and 0 means every
            // level: with lods 6, level 2 tests bit 4 and is shown, while level 3 tests bit 8 and
            // is hidden.
            const bool isHidden =
                !(draw.groups & object.groups) || (draw.lods && !(draw.lods & 1 << std::clamp(object.lod, 0, 7)));
            if (plainColor && draw.primitive == RENDER_LINES) continue;
            if (isHidden || !draw.layout || !draw.vertices || draw.count <= 0 || draw.first < 0) continue;
            const std::span<const std::byte> bytes = draw.vertices->GetBytes();
            glNamedBufferData(vertices, GLsizeiptr(bytes.size()), bytes.data(), GL_STREAM_DRAW);
            BindInputs(*draw.layout, draw.vertices->GetDesc().stride);
            SetState(object, draw.material, object.transform);
            // Added in 64 bits, since two large 32-bit numbers could overflow and slip past the
            // checks below. A draw that reaches beyond its buffer is skipped as a whole.
            const int64_t end = int64_t(draw.first) + draw.count;
            if (!draw.indices) {
                if (end <= draw.vertices->GetDesc().count)
                    glDrawArrays(GetGLPrimitive(draw.primitive), draw.first, draw.count);
                continue;
            }
            const std::span<const std::byte> order = draw.indices->GetBytes();
            // Indices have 4 bytes: first 6 and count 3 need 36 bytes, and the draw starts at byte
            // 24.
            if (end * 4 > int64_t(order.size())) continue;
            glNamedBufferData(indices, GLsizeiptr(order.size()), order.data(), GL_STREAM_DRAW);
            glVertexArrayElementBuffer(vertexArray, indices);
            glDrawElements(GetGLPrimitive(draw.primitive),
                           draw.count,
                           GL_UNSIGNED_INT,
                           reinterpret_cast<const void*>(size_t(draw.first) * 4));
        }
    }
};

ScenePainter::ScenePainter() : m_pState(std::make_unique<State>()) {}
ScenePainter::~ScenePainter() = default;

// Gives null on failure, with the reason in error; the half-opened painter is destroyed here.
std::unique_ptr<ScenePainter> ScenePainter::Create(std::string* error) {
    std::unique_ptr<ScenePainter> painter(new ScenePainter);
    return painter->m_pState->Open(error) ? std::move(painter) : nullptr;
}

// In the order in which renderers draw them: generated vertices last, and decals over what they lie on.
template <class Call>
static void ForEachLayer(const ToolView_t& view, std::span<ISceneWorld* const> worlds, Call&& call) {
    // One sees through some of the map, and the farthest of that comes first.
    const auto getNearness = [&](const CSceneObject* object) {
        const bool isTranslucent =
            !IsMadeByTools(*object) && std::ranges::any_of(object->draws, [&](const SceneObjectDraw_t& draw) {
                return object->tint.a < 255 || GetLook(draw.material).isTranslucent;
            });
        // Smaller sorts first. Opaque objects get the lowest number, then a translucent one 10
        // units away gets -100 and one 2 away gets -4. Translucent objects without bounds get 0
        // and come last.
        if (!isTranslucent || !object->bounds.IsValid())
            return isTranslucent ? 0.0f : std::numeric_limits<float>::lowest();
        Vector center;
        object->bounds.GetCenter(center);
        return -(center - view.origin).LengthSqr();
    };
    using Entry = std::pair<std::tuple<bool, int, float>, const CSceneObject*>;
    // Entries compare by description first, where false comes before true, then by decal order,
    // then by nearness. Nearness therefore only decides between objects of the same decal order.
    std::array<std::vector<Entry>, TOOLLAYER_COUNT> layers;
    for (const ISceneWorld* world : worlds)
        for (const CSceneObject* object : world->GetObjects())
            if (IsSeen(*object))
                layers[size_t(FindToolLayer(object->layer))].push_back(
                    {{object->GetDesc() != nullptr, GetDecalOrder(*object), getNearness(object)}, object});
    for (auto& layer : layers) {
        // Compares the keys alone and is stable, so equal objects keep the order of their worlds
        // and pictures don't change from one run to the next.
        std::ranges::stable_sort(layer, {}, &Entry::first);
        std::vector<const CSceneObject*> objects;
        for (const auto& [order, object] : layer) objects.push_back(object);
        call(objects);
    }
}

Picture_t ScenePainter::Paint(const ToolView_t& view, std::span<ISceneWorld* const> worlds, const Color& background) {
    m_pState->Begin(view, background);
    m_pState->SetLights(worlds);
    m_pState->SetOverlays(worlds);
    ForEachLayer(view, worlds, [&](std::span<const CSceneObject* const> objects) {
        // Gathers the objects of each description, so that it is called once per layer with all of
        // them. They are drawn after the meshes and texts of that layer.
        std::map<const ISceneObjectDesc*, std::vector<const CSceneObject*>> others;
        for (const CSceneObject* object : objects)
            if (object->GetDesc())
                others[object->GetDesc()].push_back(object);
            else if (const auto* text = dynamic_cast<const CTextSceneObject*>(object))
                m_pState->DrawText(*text);
            else
                m_pState->DrawMesh(*object);
        for (const auto& [desc, drawn] : others) desc->RenderObjects(*m_pState, drawn);
    });
    return m_pState->End();
}

std::vector<const CSceneObject*> ScenePainter::FindVisibleObjects(const ToolView_t& view,
                                                                  std::span<ISceneWorld* const> worlds) {
    // Number 0 is the background, which is cleared to black, so pixels that nothing covers give
    // null.
    std::vector<const CSceneObject*> drawn{nullptr}; // by the number that is its colour
    m_pState->Begin(view, {0, 0, 0, 0});
    ForEachLayer(view, worlds, [&](std::span<const CSceneObject* const> objects) {
        for (const CSceneObject* object : objects) {
            const size_t number = drawn.size();
            // The number is split into bytes: 70000 becomes red 112, green 17 and blue 1, and 112
            // + 17 * 256 + 65536 is 70000 again. Three bytes leave room for about 16.7 million
            // objects.
            m_pState->plainColor = Color{uint8_t(number), uint8_t(number >> 8), uint8_t(number >> 16), 255};
            drawn.push_back(object);
            // One object per call, unlike in Paint, because each needs its own colour.
            if (object->GetDesc())
                object->GetDesc()->RenderObjects(*m_pState, {&object, 1});
            else
                m_pState->DrawMesh(*object);
        }
    });
    // Must be reset, or the next Paint would draw everything in the last number's colour.
    m_pState->plainColor.reset();
    std::vector<const CSceneObject*> seen;
    // One entry for each pixel, row by row from the top, so an object appears as often as it has
    // pixels.
    for (const Color& pixel : m_pState->End().pixels)
        seen.push_back(drawn[size_t(pixel.r) | size_t(pixel.g) << 8 | size_t(pixel.b) << 16]);
    return seen;
}
