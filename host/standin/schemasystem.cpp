/*
 * Collects the classes and enums that modules install, and hands out type objects that refer to
 * them. The installed infos are shared by all modules, while each module name has a TypeScope with
 * its own types, keyed by kind and name. Fill completes a new type if its class or enum is there
 * already, and each installation runs FillTypes over all scopes again. One mutex guards all these
 * maps. It isn't recursive, so Fill and FillTypes take no lock and rely on their caller to hold
 * it.
 */
#include "standin/schemasystem.h"

#include "morv0/text.h"
#include "schemalib/classinfo.h"
#include "standin/hostschema.h"

#include <map>
#include <mutex>

namespace {

// What is installed, by name, and all types that modules have asked for. Types of a class that is installed later are
// filled in then.
class SchemaSystem final : public ISchemaSystem {
public:
    // The host's own classes come first, so that modules can derive from them. No lock is needed,
    // since nobody else has the object yet.
    SchemaSystem() {
        for (CSchemaEnumInfo& info : GetHostEnums()) m_Enums[info.m_pName] = &info;
        for (CSchemaClassInfo& info : GetHostClasses()) m_Classes[info.m_pName] = &info;
    }

    bool IsReady() override { return true; }
    ISchemaSystemTypeScope* GetTypeScope(const char* module) override {
        std::scoped_lock lock(m_Mutex);
        // The first request makes the scope and later ones get the same. Nodes of a map don't
        // move, so the address stays valid when more modules come.
        return &m_Scopes.try_emplace(module, *this).first->second;
    }

    // They are made when they are declared.
    void InstallAtomicTypes(const char*, const char*, std::span<const SchemaAtomicType_t>) override {}
    void InstallEnums(const char*, const char*, std::span<CSchemaEnumInfo* const> enums) override {
        std::scoped_lock lock(m_Mutex);
        // A name that is already there gets the new info, and FillTypes then points existing types
        // to it. Just the pointer is kept, so the info has to stay in place.
        for (CSchemaEnumInfo* info : enums) m_Enums[info->m_pName] = info;
        FillTypes();
    }

    bool InstallClasses(const char*, const char*, std::span<CSchemaClassInfo* const> classes,
                        CBufferString* error) override {
        std::scoped_lock lock(m_Mutex);
        bool complete = true;
        // Each accepted class is added before the next is checked, so a base may come earlier in
        // the same call. Base, Derived installs both; Derived, Base refuses Derived, still
        // installs Base and returns false.
        for (CSchemaClassInfo* info : classes) {
            // When several bases are missing, the last one is reported.
            const SchemaBaseClass_t* missing = nullptr;
            for (const SchemaBaseClass_t& base : info->m_Bases)
                if (!m_Classes.contains(base.m_pClass->m_pName)) missing = &base;
            if (!missing)
                m_Classes[info->m_pName] = info;
            else if (error)
                error->AppendFormat("%s: its base %s isn't installed\n", info->m_pName, missing->m_pClass->m_pName);
            complete &= !missing;
        }
        // Needed after a partial failure too, for the classes that were accepted.
        FillTypes();
        return complete;
    }
    void FinishClasses(std::span<CSchemaClassInfo* const>) override {}
    void OnModuleInstalled(const char*) override {}

private:
    class TypeScope final : public ISchemaSystemTypeScope {
    public:
        explicit TypeScope(SchemaSystem& system) : m_System(system) {}

        CSchemaType* GetBuiltinType(int number) override {
            // The number is the index of the row, so the order matters: 7 gives int32 with 4
            // bytes. The size serves as the alignment as well.
            static constexpr struct {
                const char* name;
                int size;
            } kBuiltins[SCHEMA_BUILTIN_COUNT] = {{"void", 0},
                                                 {"", 0},
                                                 {"char", 1},
                                                 {"int8", 1},
                                                 {"uint8", 1},
                                                 {"int16", 2},
                                                 {"uint16", 2},
                                                 {"int32", 4},
                                                 {"uint32", 4},
                                                 {"int64", 8},
                                                 {"uint64", 8},
                                                 {"float32", 4},
                                                 {"float64", 8},
                                                 {"bool", 1}};
            // Numbers outside the table give null, as does a row without a name. The range has to
            // be tested before the row is read.
            if (number < 0 || number >= SCHEMA_BUILTIN_COUNT || !*kBuiltins[number].name) return nullptr;
            const auto& builtin = kBuiltins[number];
            return Get({.kind = SchemaTypeKind::Builtin,
                        .name = builtin.name,
                        .size = builtin.size,
                        .alignment = builtin.size});
        }
        // The target goes into the name, int32 becoming int32*, so asking again for the same
        // target finds the same type.
        CSchemaType* GetPointerType(const CSchemaType* target) override {
            return Get({.kind = SchemaTypeKind::Pointer,
                        .name = target->name + "*",
                        .size = sizeof(void*),
                        .alignment = alignof(void*),
                        .inner = target});
        }
        // Three elements of int32 with 4 bytes each give int32[3] with 12 bytes. The element's
        // size is passed in, so it needn't be known from the element's type, which may belong to a
        // class that isn't installed yet.
        CSchemaType* GetFixedArrayType(const CSchemaType* element, int count, int elementSize, int alignment) override {
            return Get({.kind = SchemaTypeKind::FixedArray,
                        .name = element->name + '[' + std::to_string(count) + ']',
                        .size = count * elementSize,
                        .alignment = alignment,
                        .count = count,
                        .inner = element});
        }
        CSchemaType* DeclareAtomicType(const char* name, int size, int alignment,
                                       const CSchemaType* argument) override {
            return Get({.kind = SchemaTypeKind::Atomic,
                        .name = TemplateName(name, argument),
                        .size = size,
                        .alignment = alignment,
                        .inner = argument});
        }
        // The unnamed number has no effect. As with atomic types, the element is part of the name,
        // so each element type gives a type of its own.
        CSchemaType* DeclareCollectionType(const char* name, int size, int alignment, int, const CSchemaType* element,
                                           SchemaCollectionFn collection) override {
            return Get({.kind = SchemaTypeKind::Collection,
                        .name = TemplateName(name, element),
                        .size = size,
                        .alignment = alignment,
                        .inner = element,
                        .collection = collection});
        }
        // Also works for a class that isn't installed yet: Fill adds the info, size and alignment
        // once it is.
        CSchemaType* DeclareClass(const char* name) override {
            return Get({.kind = SchemaTypeKind::Class, .name = name});
        }
        CSchemaType* DeclareEnum(const char* name) override {
            return Get({.kind = SchemaTypeKind::Enum, .name = name});
        }
        // Searches what all modules have installed, whichever scope is asked.
        CSchemaClassInfo* FindClass(const char* name) override { return m_System.Find(m_System.m_Classes, name); }
        CSchemaEnumInfo* FindEnum(const char* name) override { return m_System.Find(m_System.m_Enums, name); }

        void FillTypes() {
            for (auto& [key, type] : m_Types) m_System.Fill(type);
        }

    private:
        // X with int32 gives X< int32 >, with the spaces; without an argument the name stays as it
        // is.
        static std::string TemplateName(const char* name, const CSchemaType* argument) {
            return argument ? std::string(name) + "< " + argument->name + " >" : name;
        }
        // The first declaration of a kind and name decides. A later one with another size or
        // alignment gets the existing type, unchanged. The kind is in the key so that a class and
        // an enum of the same name stay apart.
        CSchemaType* Get(const CSchemaType& wanted) {
            std::scoped_lock lock(m_System.m_Mutex);
            auto [place, isNew] = m_Types.try_emplace({wanted.kind, wanted.name}, wanted);
            if (isNew) m_System.Fill(place->second);
            return &place->second;
        }

        SchemaSystem& m_System;
        // Other types point to these through inner, and callers hold their addresses, so entries
        // must not be erased or moved.
        std::map<std::pair<SchemaTypeKind, std::string>, CSchemaType> m_Types; // never moved
    };

    // The map is passed by reference and searched under the lock, since another thread may be
    // installing.
    template <class Info> Info* Find(const std::map<std::string, Info*>& infos, const char* name) {
        std::scoped_lock lock(m_Mutex);
        auto found = infos.find(name);
        return found == infos.end() ? nullptr : found->second;
    }

    // Can run repeatedly on the same type and takes over the latest info. Types that are neither
    // classes nor enums are left as declared. An enum's size is also its alignment.
    void Fill(CSchemaType& type) {
        if (auto found = m_Classes.find(type.name); type.kind == SchemaTypeKind::Class && found != m_Classes.end()) {
            type.classInfo = found->second;
            type.size = found->second->m_nSize;
            type.alignment = found->second->m_nAlignment;
        }
        if (auto found = m_Enums.find(type.name); type.kind == SchemaTypeKind::Enum && found != m_Enums.end()) {
            type.enumInfo = found->second;
            type.size = type.alignment = found->second->m_nSize;
        }
    }
    void FillTypes() {
        for (auto& [module, scope] : m_Scopes) scope.FillTypes();
    }

    std::mutex m_Mutex;
    std::map<std::string, CSchemaClassInfo*> m_Classes;
    std::map<std::string, CSchemaEnumInfo*> m_Enums;
    std::map<std::string, TypeScope> m_Scopes; // by the module's file name
};

} // namespace

std::shared_ptr<ISchemaSystem> MakeSchemaSystem(StandInHost&) { return std::make_shared<SchemaSystem>(); }
