# Compiles includes that the module list does not allow, each with the include path of its folder: all must fail.
function(expect_refused_include folder header)
    if(header MATCHES "/" AND NOT EXISTS ${CMAKE_SOURCE_DIR}/${header})
        message(FATAL_ERROR "There is no ${header} that an include could find: name another header.")
    endif()
    string(REPLACE "/" "_" target ${folder})
    set(include_path "$<TARGET_PROPERTY:${target},INCLUDE_DIRECTORIES>")
    set(name "Layers.${folder} cannot include ${header}")
    add_test(NAME ${name} COMMAND_EXPAND_LISTS
        COMMAND ${CMAKE_CXX_COMPILER} -std=c++20 -fsyntax-only "-I$<JOIN:${include_path},;-I>"
                -x c++ -include ${header} /dev/null)
    set_tests_properties(${name} PROPERTIES PASS_REGULAR_EXPRESSION "${header}: No such file or directory")
endfunction()

expect_refused_include(engine/foundation QString)
expect_refused_include(engine/foundation platform/base/string.h)
expect_refused_include(engine/imagemodel engine/pipeline/lines/line_handler.h)
expect_refused_include(platform/base platform/window/window.h)
expect_refused_include(platform/window Win/Cross/Source/files/path.h)
expect_refused_include(Win/Cross/Source Win/Source/framework/state_vector.h)
expect_refused_include(Win/Source/framework Win/Source/shell/start/single_instance.h)
expect_refused_include(Win/Source/shell QWidget)
expect_refused_include(launcher platform/base/string.h)
