# One set of compiler rules for everything: C++20, all warnings, quick rebuilds.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

option(WARNINGS_ARE_ERRORS "Stop the build at a compiler's warning" OFF)
add_compile_options(-Wall -Wextra $<$<BOOL:${WARNINGS_ARE_ERRORS}>:-Werror> -Wnon-virtual-dtor -Wno-unused-parameter)

set(SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")
if(SANITIZE)
    # The compiler warns of impossible things in code that the sanitizers have rewritten. Real warnings stop
    # the other builds.
    add_compile_options(-Wno-error -Wno-stringop-overflow -Wno-array-bounds)
    add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g1)
    add_link_options(-fsanitize=${SANITIZE})
    add_compile_definitions(_GLIBCXX_ASSERTIONS)
endif()

# ccache finds the same file again in another clone when paths count from the source folder.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
                                    CCACHE_NOHASHDIR=1 ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
