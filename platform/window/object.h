// The root of the window layer's classes, and what a program can ask about a class while it runs.
#pragma once

#include <memory>
#include <string>
#include <type_traits>
#include <typeinfo>

class CObject {
public:
    CObject() = default;
    CObject(const CObject&) = delete;
    CObject& operator=(const CObject&) = delete;
    virtual ~CObject() = default;
};

// Lets others make an object of a class they don't know: the document template makes its document, frame and
// view so. A class needs no declaration for it, only a constructor without arguments.
struct CRuntimeClass {
    std::string name;
    std::unique_ptr<CObject> (*create)();  // null when the class can't be made without arguments

    // Classes that stored data name by themselves.
    static void Register(const CRuntimeClass& runtimeClass);
    static const CRuntimeClass* Find(const std::string& name);
};

// "CEdit" for the type of a CEdit.
std::string ClassName(const std::type_info& type);

template <class Class>
const CRuntimeClass& RuntimeClass() {
    static const CRuntimeClass runtimeClass = [] {
        CRuntimeClass result{ClassName(typeid(Class)), nullptr};
        if constexpr (std::is_default_constructible_v<Class>)
            result.create = []() -> std::unique_ptr<CObject> { return std::make_unique<Class>(); };
        return result;
    }();
    return runtimeClass;
}
