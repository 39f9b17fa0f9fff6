# What leaves the build as a program or a shared library, and the measurements in bench/.

# The whole application in one library, in the folder DLLS of the program's folder. Nothing but its five entry
# points can be seen from outside.
add_library(liblumivista SHARED $<TARGET_OBJECTS:Win_Source_shell>)
target_link_libraries(liblumivista PRIVATE Win_Source_shell)
target_link_options(liblumivista PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/launcher/exports.map)
set_target_properties(liblumivista PROPERTIES
    PREFIX "" OUTPUT_NAME LumiVista LINKER_LANGUAGE CXX LINK_DEPENDS ${CMAKE_SOURCE_DIR}/launcher/exports.map
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/DLLS)

# The program looks for these beside itself; some are empty until there is something to ship in them.
foreach(folder Colormaps ShellHandlers Misc Firmware Plugins Settings Profiles Language)
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/${folder})
endforeach()

add_library(launcher STATIC launcher/run_lumivista.cpp)
link_visible_folders(launcher launcher)
target_link_libraries(launcher PRIVATE ${CMAKE_DL_LIBS})
add_executable(lumivista launcher/main.cpp)
link_visible_folders(lumivista launcher)
target_link_libraries(lumivista PRIVATE launcher)
add_dependencies(lumivista liblumivista program_folder)

# These run the whole program.
file(GLOB tests CONFIGURE_DEPENDS tests/launcher/*.cpp)
test_program(launcher_tests tests/launcher "${tests}" launcher launcher "Qt6::Widgets;Qt6::Test")
add_dependencies(launcher_tests lumivista)
target_compile_definitions(launcher_tests PRIVATE PROGRAM_FOLDER="${CMAKE_BINARY_DIR}")

find_package(benchmark QUIET)
# The peer that filters are measured beside.
find_path(OPENCV_INCLUDE_DIR opencv2/imgproc.hpp PATH_SUFFIXES opencv4)
find_library(OPENCV_CORE opencv_core)
find_library(OPENCV_IMGPROC opencv_imgproc)
file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
if(benchmark_FOUND)
    get_property(modules GLOBAL PROPERTY ALL_MODULES)
    # Linked last: it only answers for what no module of the application defines.
    file(GLOB stand_in CONFIGURE_DEPENDS tests/support/engine/*.cpp)
    add_library(application_stand_in STATIC EXCLUDE_FROM_ALL ${stand_in})
    target_include_directories(application_stand_in PRIVATE ${CMAKE_SOURCE_DIR})
    foreach(bench ${benches})
        get_filename_component(name ${bench} NAME_WE)
        file(STRINGS ${bench} uses_opencv REGEX "#include <opencv2/")
        if(uses_opencv AND NOT OPENCV_IMGPROC)
            continue()
        endif()
        add_executable(bench_${name} EXCLUDE_FROM_ALL ${bench})
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_link_libraries(bench_${name} PRIVATE ${modules} benchmark::benchmark_main application_stand_in)
        if(uses_opencv)
            target_include_directories(bench_${name} SYSTEM PRIVATE ${OPENCV_INCLUDE_DIR})
            target_link_libraries(bench_${name} PRIVATE ${OPENCV_IMGPROC} ${OPENCV_CORE})
        endif()
    endforeach()
endif()
