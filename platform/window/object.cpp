#include "platform/window/object.h"

#include <cxxabi.h>

#include <cstdlib>
#include <map>

std::string ClassName(const std::type_info& type) {
    int status = 0;
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), std::free);
    return name ? name.get() : type.name();
}

static std::map<std::string, CRuntimeClass>& RegisteredClasses() {
    static std::map<std::string, CRuntimeClass> classes;
    return classes;
}

void CRuntimeClass::Register(const CRuntimeClass& runtimeClass) {
    RegisteredClasses().insert_or_assign(runtimeClass.name, runtimeClass);
}

const CRuntimeClass* CRuntimeClass::Find(const std::string& name) {
    const auto found = RegisteredClasses().find(name);
    return found == RegisteredClasses().end() ? nullptr : &found->second;
}
