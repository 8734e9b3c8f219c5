/*
 * Draws the layers that materials describe by an expression, on the graphics card, and reads the
 * samples back. ReadMaterial gets expression and parameters from the material's file, MakeShader
 * turns them into a fragment shader, and Render fills in the uniforms, draws one triangle over a
 * float texture and copies the result out. The file is read anew at each call, while linked
 * programs are kept by their shader text, so an edited material gets a new program by itself.
 * Create has to open the GL context before anything is drawn.
 */
#include "standin_render/compositor/compositor.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"
#include "morv0/parse.h"
#include "standin_render/painter/glcontext.h"

#include <map>

namespace {

// --- What materials say ---------------------------------------------------------------------------------

constexpr struct ParameterKind {
    TextView name;
    CompositeParameter_t::Type type;
    // Render reads the number of components from the fourth letter of a name that begins with v,
    // so a new vector type has to be spelled vec2, vec3 or vec4.
    const char* inShader;
    int numbers; // of its default
} kKinds[] = {{"texture", CompositeParameter_t::TEXTURE, "sampler2D", 0},
              {"float", CompositeParameter_t::FLOAT, "float", 1},
              {"float2", CompositeParameter_t::VECTOR2, "vec2", 2},
              {"float3", CompositeParameter_t::VECTOR3, "vec3", 3},
              {"float4", CompositeParameter_t::VECTOR4, "vec4", 4},
              {"int", CompositeParameter_t::INTEGER, "int", 1},
              {"bool", CompositeParameter_t::BOOLEAN, "bool", 1},
              {"color", CompositeParameter_t::COLOR, "vec4", 3},
              {"color_alpha", CompositeParameter_t::COLOR_ALPHA, "vec4", 4}};

struct Description {
    std::string value; // empty: it is no material for composite layers
    // The pointers lead into kKinds, which is constant and lasts as long as the program.
    std::vector<std::pair<CompositeParameter_t, const ParameterKind*>> parameters;
};

void SetDefault(CompositeParameter_t& parameter, const ParameterKind& kind, TextView text) {
    // A color reads three numbers, so its fourth stays 1 and it is opaque.
    float numbers[4] = {0, 0, 0, 1};
    ScanFloats(text, std::span(numbers).first(size_t(kind.numbers)));
    // Clamps first, then cuts off the fraction: 0.5 gives 127, and 1.5 gives 255.
    const auto toByte = [](float value) { return uint8_t(std::clamp(value, 0.0f, 1.0f) * 255); };
    KeyValues3& value = parameter.defaultValue;
    switch (kind.type) {
    // A texture has no default that could be written as numbers.
    case CompositeParameter_t::TEXTURE: break;
    case CompositeParameter_t::FLOAT: value.SetDouble(double(numbers[0])); break;
    case CompositeParameter_t::INTEGER: value.SetInt(int(numbers[0])); break;
    case CompositeParameter_t::BOOLEAN: value.SetBool(numbers[0] != 0); break;
    case CompositeParameter_t::COLOR:
    case CompositeParameter_t::COLOR_ALPHA:
        value.SetColor(Color(toByte(numbers[0]), toByte(numbers[1]), toByte(numbers[2]), toByte(numbers[3])));
        break;
    default: value.SetFloatArray(std::span(numbers).first(size_t(kind.numbers)));
    }
}

// One that ends too far out is none.
void SetRange(CompositeParameter_t& parameter, const KeyValues& said) {
    // One end alone makes no range, and the parameter keeps the limits it was made with.
    if (!said.FindKey("min") || !said.FindKey("max")) return;
    const float minimum = said.GetFloat("min"), maximum = said.GetFloat("max");
    // Integers are compared as integers because a float is too coarse here: 999999998 and
    // 999999999 would both become 1000000000. An int from 0 to 100 has a range, one up to
    // 999999999 has none, and types other than float and int get none either.
    const bool isRange = parameter.type == CompositeParameter_t::FLOAT ? minimum > -1e9f && maximum < 1e9f
                         : parameter.type == CompositeParameter_t::INTEGER
                             ? said.GetInt("min") >= -999999998 && said.GetInt("max") < 999999999
                             : false;
    if (isRange) parameter.minimum = minimum, parameter.maximum = maximum;
}

// A file that is missing, unreadable or empty gives an empty Description. Its empty value is what
// makes Render refuse, and GetParameters then returns an empty list.
Description ReadMaterial(TextView name) {
    KeyValues file("");
    if (!g_pFullFileSystem || !file.LoadFromFile(g_pFullFileSystem, LowerText(name).c_str(), "CONTENT") ||
        file.SubKeys().empty())
        return {};
    const KeyValues& layer = file.SubKeys().front();
    Description description{layer.GetString("composite_value"), {}};
    const KeyValues* parameters = layer.FindKey("composite_parameters");
    for (const KeyValues& said : parameters ? parameters->SubKeys() : std::list<KeyValues>()) {
        const auto kind = std::ranges::find(kKinds, TextView(said.GetString("type")), &ParameterKind::name);
        // A parameter of unknown type is left out, so the shader doesn't declare it, and an
        // expression that uses it won't compile.
        if (kind == std::end(kKinds)) continue;
        CompositeParameter_t parameter{said.GetName(), kind->type, said.GetString("help"), KeyValues3()};
        SetDefault(parameter, *kind, said.GetString("default"));
        SetRange(parameter, said);
        description.parameters.emplace_back(std::move(parameter), &*kind);
    }
    return description;
}

// --- How they are drawn ---------------------------------------------------------------------------------

constexpr const char* kWholeTarget = R"(#version 450
void main() { gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4 - 1, 0, 1); }
)";

// Layers with other samples are blended between theirs.
constexpr const char* kBegin = R"(#version 450
out vec4 Result;
uniform vec2 TargetSize, TerrainSize;
uniform float HalfHeight;
vec4 Read(sampler2D layer) {
    return textureSize(layer, 0) == ivec2(TargetSize) ? texelFetch(layer, ivec2(gl_FragCoord.xy), 0)
                                                      : texture(layer, gl_FragCoord.xy / TargetSize);
}
)";

// A color Tint with the value "Tint * 0.5" becomes "uniform vec4 Tint;" and "Result = vec4(Tint *
// 0.5);". The vec4 around it spreads a single number over all four channels and leaves a vec4 as
// it is; a bare vec3 has too few components and doesn't compile.
std::string MakeShader(const Description& description) {
    std::string text = kBegin;
    for (const auto& [parameter, kind] : description.parameters) {
        text += std::string("uniform ") + kind->inShader + " " + parameter.name.Get() + ";\n";
        // Lets the expression tell a layer that wasn't given from one that is zero everywhere.
        if (kind->type == CompositeParameter_t::TEXTURE) text += "uniform bool Has" + parameter.name + ";\n";
    }
    return text + "void main() { Result = vec4(" + description.value + "); }\n";
}

GLuint Link(const std::string& fragmentShader, std::string* error) { // 0: it has faults
    const GLuint program = glCreateProgram();
    for (const auto& [type, source] :
         {std::pair(GL_VERTEX_SHADER, kWholeTarget), {GL_FRAGMENT_SHADER, fragmentShader.c_str()}}) {
        const GLuint shader = glCreateShader(GLenum(type));
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        char log[1024] = {};
        // Compiling isn't checked by itself: a shader with faults makes linking fail below, and
        // the log collected here says why. At most 1023 characters are kept of each.
        glGetShaderInfoLog(shader, sizeof log, nullptr, log);
        *error += log;
        glAttachShader(program, shader);
        // Only marks it for deletion; the program holds it as long as it is attached.
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    GLint isLinked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (isLinked) return program;
    glDeleteProgram(program);
    return 0;
}

// Owns one GL texture. A copy would delete the same texture a second time, so there is none.
class Texture {
public:
    Texture(int width, int height) {
        glCreateTextures(GL_TEXTURE_2D, 1, &m_Texture);
        // Full floats, so values below 0 or above 1 survive both as input and as result.
        glTextureStorage2D(m_Texture, 1, GL_RGBA32F, width, height);
        // Without this, the samples at one edge would be blended with those of the opposite edge.
        for (const GLenum side : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glTextureParameteri(m_Texture, side, GL_CLAMP_TO_EDGE);
        // Read in the shader blends layers of another size by this filter; those of the same size
        // are fetched exactly.
        for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTextureParameteri(m_Texture, filter, GL_LINEAR);
    }
    Texture(const Texture&) = delete;
    ~Texture() { glDeleteTextures(1, &m_Texture); }
    GLuint Get() const { return m_Texture; }

private:
    GLuint m_Texture = 0;
};

// A single value is grey.
std::unique_ptr<Texture> MakeTexture(const TerrainSamples_t* samples) {
    // A layer that is missing or empty becomes a single texel of zeros, so the sampler still has
    // something to read.
    const bool hasValues = samples && samples->Count() > 0 && !samples->values.empty();
    const int width = hasValues ? samples->width : 1, height = hasValues ? samples->height : 1;
    std::vector<Vector4D> texels(size_t(width) * size_t(height), Vector4D(0, 0, 0, 0));
    for (size_t i = 0; hasValues && i < texels.size(); ++i) {
        // The channels of a sample lie side by side: with 3 of them, texel 5 begins at value 15.
        const float* value = &samples->values[i * size_t(samples->channels)];
        const int count = samples->channels;
        // With one or two channels only the first counts and is spread over red, green and blue.
        // Alpha is 1 unless there is a fourth channel.
        texels[i] = count < 3 ? Vector4D(value[0], value[0], value[0], 1)
                              : Vector4D(value[0], value[1], value[2], count > 3 ? value[3] : 1);
    }
    auto texture = std::make_unique<Texture>(width, height);
    glTextureSubImage2D(texture->Get(), 0, 0, 0, width, height, GL_RGBA, GL_FLOAT, texels.data());
    return texture;
}

} // namespace

struct StandInCompositor::State {
    GLContext context;
    GLuint vertexArray = 0, frame = 0;
    GLint largestSide = 0;
    std::map<std::string, GLuint> programs; // by the shader; 0: it has faults

    GLuint FindProgram(const std::string& material, const std::string& shader) {
        // A shader with faults is kept as 0, so it is linked and warned about once, not at each
        // Render. When the material changes, its text does too, and it is tried again.
        const auto [program, isNew] = programs.try_emplace(shader, 0);
        std::string error;
        if (isNew && !(program->second = Link(shader, &error))) Warning("%s: %s\n", material.c_str(), error.c_str());
        return program->second;
    }
};

StandInCompositor::StandInCompositor() : m_pState(std::make_unique<State>()) {}
StandInCompositor::~StandInCompositor() {
    // Another compositor may have taken the pointer since, and it must stay.
    if (g_pTerrainCompositor == this) g_pTerrainCompositor = nullptr;
}

// The pointer for everyone else is set last, when the context and its objects exist. If the
// context can't be opened, the result is null and the pointer stays as it was.
std::unique_ptr<StandInCompositor> StandInCompositor::Create(std::string* error) {
    std::unique_ptr<StandInCompositor> compositor(new StandInCompositor);
    State& state = *compositor->m_pState;
    if (!state.context.Open(error)) return nullptr;
    // The triangle takes no vertex data, but the core profile still wants a vertex array bound for
    // drawing.
    glCreateVertexArrays(1, &state.vertexArray);
    glCreateFramebuffers(1, &state.frame);
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &state.largestSide);
    g_pTerrainCompositor = compositor.get();
    return compositor;
}

std::vector<CompositeParameter_t> StandInCompositor::GetParameters(const char* material) {
    std::vector<CompositeParameter_t> parameters;
    // The loop keeps the whole temporary Description alive, so its parameters can be moved out
    // instead of copied.
    for (auto& [parameter, kind] : ReadMaterial(material).parameters) parameters.push_back(std::move(parameter));
    return parameters;
}

// samples is what gets written and must hold exactly width * height * channels floats: 48 for 4 by
// 4 with 3 channels. On failure it is left untouched.
bool StandInCompositor::Render(const CompositeRequest_t& request, std::span<float> samples) {
    const int width = request.width, height = request.height, channels = request.channels;
    const Description description = ReadMaterial(request.material);
    // The sides are known to be at least 1 before they are multiplied as unsigned numbers.
    if (description.value.empty() || width < 1 || height < 1 || std::max(width, height) > m_pState->largestSide ||
        samples.size() != size_t(width) * size_t(height) * size_t(channels))
        return false;
    m_pState->context.MakeCurrent();
    const GLuint program = m_pState->FindProgram(request.material, MakeShader(description));
    if (!program) return false;
    // A uniform that isn't in the program, or that the shader never uses, gives -1, and GL ignores
    // what is set there. So names need no check.
    const auto find = [program](const std::string& name) { return glGetUniformLocation(program, name.c_str()); };
    glProgramUniform2f(program, find("TargetSize"), float(width), float(height));
    glProgramUniform2f(program, find("TerrainSize"), request.terrainSize.x, request.terrainSize.y);
    glProgramUniform1f(program, find("HalfHeight"), request.halfHeight);

    std::vector<std::unique_ptr<Texture>> textures;
    for (const CompositeRequest_t::Texture& source : request.textures) {
        // Each texture gets the next unit, the first one 0. The vector keeps them all alive until
        // the drawing has been read back.
        const auto unit = GLuint(textures.size());
        textures.push_back(MakeTexture(source.samples));
        glBindTextureUnit(unit, textures.back()->Get());
        glProgramUniform1i(program, find(source.name), GLint(unit));
        glProgramUniform1i(program, find("Has" + source.name), source.samples != nullptr);
    }
    for (const auto& [parameter, kind] : description.parameters) {
        const auto given = std::ranges::find(request.values, parameter.name, &CompositeRequest_t::Value::name);
        if (given == request.values.end()) continue;
        const GLint place = find(parameter.name);
        const Vector4D& value = given->value;
        // A vec3 gives '3'. For float, int and bool the request decides, and isInteger has to fit:
        // GL refuses an integer for a float uniform and the other way round, which the error check
        // at the end then finds.
        switch (kind->inShader[0] == 'v' ? kind->inShader[3] : given->isInteger ? 'i' : 'f') {
        case 'i': glProgramUniform1i(program, place, GLint(value.x)); break;
        case 'f': glProgramUniform1f(program, place, value.x); break;
        case '2': glProgramUniform2f(program, place, value.x, value.y); break;
        case '3': glProgramUniform3f(program, place, value.x, value.y, value.z); break;
        case '4': glProgramUniform4f(program, place, value.x, value.y, value.z, value.w); break;
        }
    }

    const Texture target(width, height);
    // The framebuffer is used again by each Render; only the texture attached to it is new.
    glNamedFramebufferTexture(m_pState->frame, GL_COLOR_ATTACHMENT0, target.Get(), 0);
    glBindFramebuffer(GL_FRAMEBUFFER, m_pState->frame);
    glViewport(0, 0, width, height);
    glBindVertexArray(m_pState->vertexArray);
    glUseProgram(program);
    // The corners 0, 1 and 2 land at (-1, -1), (3, -1) and (-1, 3), a triangle that covers the
    // whole target.
    glDrawArrays(GL_TRIANGLES, 0, 3);
    // Rows follow each other without padding, as they do in drawn.
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    std::vector<float> drawn(samples.size());
    // Waits until the drawing is done. GL's first row is the bottom one both when textures are
    // filled and here, so rows come out in the order they went in.
    glReadPixels(0,
                 0,
                 width,
                 height,
                 channels == 1   ? GL_RED
                 : channels == 3 ? GL_RGB
                                 : GL_RGBA,
                 GL_FLOAT,
                 drawn.data());
    // Finds an error from any GL call since the last query, and does so before samples is written.
    if (glGetError() != GL_NO_ERROR) return false;
    std::ranges::copy(drawn, samples.begin());
    return true;
}
