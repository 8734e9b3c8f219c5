/*
 * Appends raw values and padded texts to a byte string in the order in which a reader of compiled
 * shaders takes them. ShaderFile's methods return the object, so a whole record can be chained,
 * and FeaturesFile puts the records of PutVariable into a complete file.
 */
#pragma once
// Writes small compiled shader files.

#include "kfx/programfile.h"

#include <string>
#include <string_view>

struct ShaderFile {
    std::string bytes;

    // Copies the value's bytes as they lie in memory, so T has to be trivially copyable and
    // numbers get the machine's byte order.
    template <class T> ShaderFile& Put(const T& value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        return *this;
    }
    ShaderFile& Int(int32_t value) { return Put(value); }
    ShaderFile& Zeros(size_t count) { return bytes.append(count, '\0'), *this; }
    // Fills up with zeros to exactly size bytes: "hi" with size 3 gives h, i and one zero. The
    // text must not be longer than size, because the unsigned subtraction would wrap round.
    ShaderFile& Text(std::string_view text, size_t size) {
        bytes.append(text);
        return Zeros(size - text.size());
    }
};

struct ShaderVariable {
    const char* name;
    int type;
    const char* defaultInput = "";
    int usage = 7;
    int source = 0;
    const char* textureSuffix = "";
};

inline ShaderFile& PutVariable(ShaderFile& file, const ShaderVariable& v) {
    file.Text(v.name, 64).Zeros(64 + 8 + 64).Int(v.source);
    // Sources 6 and 7 are the two with an expression in s_shaderVariableSource, so they carry its
    // length and bytes. Without it a variable takes 500 bytes, with it 507.
    if (v.source == 6 || v.source == 7) file.Int(3).Text("abc", 3);
    file.Int(0x534d4253).Int(2).Text("de", 2).Int(0); // a second expression
    file.Int(v.type).Int(v.usage).Zeros(12).Text(v.defaultInput, 64).Zeros(24 * 4 + 8 * 4);
    return file.Text(v.textureSuffix, 32).Zeros(32 + 2 + 4);
}

// A shader that consists of its features program and, with `withPixels`, a pixel program. The digests are those of the
// five programs and of the variable sources.
inline std::string FeaturesFile(const std::vector<ShaderVariable>& variables, bool withPixels = false,
                                const std::array<MD5Value_t, 6>& digests = {}) {
    ShaderFile file;
    file.Text("kcs2", 4).Int(68).Int(0);
    file.Int(1).Int(2).Text("hi", 3).Int(1);
    for (int program = 0; program < 5; ++program) file.Int(program == 0 || (program == 2 && withPixels));
    file.Int(1).Text("F_SNOW", 64).Zeros(64).Int(1).Text("on", 64).Int(1);
    file.Put(digests).Int(18);
    file.Int(0).Int(0).Int(0).Int(0).Int(int(variables.size()));
    for (const ShaderVariable& variable : variables) PutVariable(file, variable);
    return file.Int(0).Int(0).Int(0).Int(0).Int(0).bytes;
}
