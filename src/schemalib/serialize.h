#pragma once
// Saves, loads, copies and compares objects of declared classes.
//
//     KeyValues3 value;
//     CUtlString error;
//     if (!SaveObject(piece, value, &error)) …
//     if (!LoadObject(piece, value, &error)) …
//
// An object is a table with a member for each declared member of its class, those of the base first. What a table
// lacks gets its default, and what it has beyond that is ignored. Owned objects name their class in "_class" when
// their declared class has virtual functions; documents can only make classes that are registered (class_list.h),
// concrete, and derived from the declared one.

#include "schemalib/decl.h"
#include "schemalib/transfer.h"
#include "schemalib/values.h"

#include <memory>
#include <string_view>

// An object with its real class, made from any object of a declared class.
struct ObjectRef {
    void* object;
    const ClassInfo* info;

    ObjectRef(void* object, const ClassInfo& info) : object(object), info(&info) {}
    template <class T>
    requires requires(const T& t) { t.GetClassInfo(); }
    ObjectRef(const T& t) : info(&t.GetClassInfo()) {
        if constexpr (std::is_polymorphic_v<T>)
            object = const_cast<void*>(dynamic_cast<const void*>(&t));
        else
            object = const_cast<T*>(&t);
    }
};
// The whole object that a pointer to the declared class points to.
ObjectRef FindWholeObject(const ClassInfo& declaredClass, const void* object);

// --- Whole objects --------------------------------------------------------------------------------------

// False, with a line for each error, when anything went wrong; the value is null then.
bool SaveObject(ObjectRef object, KeyValues3& value, CUtlString* error = nullptr);

// False, with a line for each error, when anything went wrong; what could be read has been read then.
bool LoadObject(ObjectRef object, const KeyValues3& value, CUtlString* error = nullptr);
// For documents that need services: the caller has added them to the context and reads its errors.
bool LoadObject(ObjectRef object, const KeyValues3& value, CKV3TransferLoadContext& context);
// A whole file's text, of any format.
bool LoadObjectFromText(ObjectRef object, std::string_view text, CUtlString* error = nullptr);

// A new object of the class that the value's "_class" names: T or one derived from it. Null after any error.
template <class T> std::unique_ptr<T> LoadNewObject(const KeyValues3& value, CKV3TransferLoadContext& context) {
    std::unique_ptr<T> object;
    LoadValue(TypeOf<std::unique_ptr<T>>::type, &object, value, context);
    if (!context.m_bSuccess) object.reset();
    return object;
}

// --- Parts of a transfer, for hand-written readers and writers ------------------------------------------

// The members of one class and its bases, to and from the context's current table.
void SaveClass(const void* object, const ClassInfo& info, CKV3TransferSaveContext& context);
void LoadClass(void* object, const ClassInfo& info, CKV3TransferLoadContext& context);
// An object in a value of its own, which may name its class.
void SaveObjectValue(ObjectRef object, bool nameClass, KeyValues3& value, CKV3TransferSaveContext& context);
void LoadObjectValue(ObjectRef object, const KeyValues3& value, CKV3TransferLoadContext& context);

// --- Objects in memory ----------------------------------------------------------------------------------

// Copies and compares the declared members of the class and its bases, with everything that they own. Both objects
// are of that class or derive from it.
void CopyClass(void* to, const void* from, const ClassInfo& info);
bool ClassesAreEqual(const void* object, const void* other, const ClassInfo& info);
// Of the same class, too.
bool ObjectsAreEqual(ObjectRef object, ObjectRef other);

// A new object with equal members, as a pointer to the declared class; null when the object's class can't be made.
void* CloneObject(const ClassInfo& declaredClass, const void* object);

// Moves a pointer to an object up to one of its class's bases.
void* CastToBase(void* object, const ClassInfo& info, const ClassInfo& base);

// The saved form of a new object; null for abstract classes. Made once.
const KeyValues3* GetClassDefaults(const ClassInfo& info);
