#pragma once
// The painter's only program. Uniforms say what it draws; see painter.cpp.

inline constexpr const char* kVertexShader = R"(#version 450 core
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec3 texcoord;
layout(location = 3) in vec4 color;

uniform mat4 viewProjection;
uniform mat4 toWorld;
uniform vec4 camera;      // w 0: a direction towards the viewer instead
uniform float depthBias;

out vec3 worldPosition, worldNormal;
out vec2 uv;
out vec4 vertexColor;

void main() {
    vec4 world = toWorld * vec4(position, 1);
    gl_Position = viewProjection * world;
    // Only the depth comes nearer to the viewer.
    vec3 nearer = camera.w == 0 ? camera.xyz * 0.5 : (camera.xyz - world.xyz) * 0.001;
    vec4 biased = viewProjection * vec4(world.xyz + nearer * depthBias, 1);
    if (depthBias != 0 && biased.w > 0) gl_Position.z = biased.z / biased.w * gl_Position.w;
    gl_PointSize = texcoord.x > 0 ? texcoord.x : 3; // handles have theirs there
    worldPosition = world.xyz;
    worldNormal = mat3(toWorld) * normal;
    uv = texcoord.xy;
    vertexColor = color;
}
)";

inline constexpr const char* kFragmentShader = R"(#version 450 core
in vec3 worldPosition, worldNormal;
in vec2 uv;
in vec4 vertexColor;

uniform vec4 tint;
uniform vec4 overlay;     // a: how much of it
uniform bool isShaded;
uniform bool hasTexture;
uniform sampler2D colorTexture;
uniform int shape;        // of a handle, 0: none
uniform vec4 plainColor;  // a 1: everything is drawn in it

struct Light {
    vec4 position;    // w 0: its light comes from everywhere in the same direction
    vec4 direction;   // in which it shines; w: range
    vec4 color;
    vec4 attenuation; // constant, linear, quadratic
    vec4 cone;        // cosines of its angles, where it begins to fade and where it ends
};
layout(std140, binding = 0) uniform Lights { Light lights[32]; };
uniform int lightCount;

out vec4 outColor;

// Whether a handle covers the point, from -1 to 1, and whether it is on its edge.
bool covers(int shape, vec2 p, float pixel, out bool isEdge) {
    vec2 a = abs(p);
    float box = max(a.x, a.y), circle = length(p), diamond = a.x + a.y;
    isEdge = false;
    switch (shape) {
    case 2: return circle <= 1;
    case 3: return min(a.x, a.y) <= max(0.2, pixel);
    case 4: return circle <= 1 && circle >= 0.65;
    case 5: return box >= 0.65;
    case 6: isEdge = circle > 1 - 1.5 * pixel; return circle <= 1;
    case 7: return diamond <= 1;
    case 8: isEdge = diamond > 1 - 2 * pixel; return diamond <= 1;
    }
    return true;
}

// Without shadows.
vec3 getLight(vec3 normal) {
    vec3 sum = vec3(0);
    for (int i = 0; i < lightCount; ++i) {
        Light light = lights[i];
        vec3 toLight = light.position.w == 0 ? -light.direction.xyz : light.position.xyz - worldPosition;
        float distance = light.position.w == 0 ? 0 : length(toLight);
        if (light.position.w != 0 && distance > light.direction.w) continue;
        toLight = normalize(toLight);
        float strength = max(dot(normal, toLight), 0);
        strength *= smoothstep(light.cone.y, light.cone.x, dot(-toLight, light.direction.xyz));
        if (light.position.w != 0)
            strength /= max(dot(light.attenuation.xyz, vec3(1, distance, distance * distance)), 1e-6);
        sum += light.color.rgb * strength;
    }
    return sum;
}

void main() {
    vec4 color = vertexColor * tint;
    if (hasTexture) color *= texture(colorTexture, uv);
    if (isShaded) {
        vec3 normal = normalize(worldNormal);
        float shade = dot(normal, normalize(vec3(1, 2, 3))) * 0.35 + 0.65;
        if (lightCount > 0) { // in a dimmer surrounding; light adds up where it is linear
            vec3 light = pow(vec3(shade * 0.6), vec3(2.2)) + getLight(normal);
            color.rgb = pow(min(pow(color.rgb, vec3(2.2)) * light, vec3(1)), vec3(1 / 2.2));
        } else {
            color.rgb *= shade;
        }
    }
    if (shape > 0) {
        vec2 p = gl_PointCoord * 2 - 1;
        bool isEdge;
        if (!covers(shape, p, 2 * fwidth(gl_PointCoord.x), isEdge)) discard;
        if (isEdge) color.rgb = vec3(0);
    }
    color.rgb = mix(color.rgb, overlay.rgb, overlay.a);
    if (color.a <= 0) discard;
    outColor = plainColor.a > 0 ? plainColor : color;
}
)";
