# What leaves the build as a program or a shared library, the benchmarks in bench/, and the fuzzers
# in tests/fuzz/.

# The whole application in one library, in the folder DLLS of the program's folder. Nothing but its five entry
# points can be seen from outside.
add_library(liblumivista SHARED $<TARGET_OBJECTS:Win_Source_shell>)
target_link_libraries(liblumivista PRIVATE Win_Source_shell)
target_link_options(liblumivista PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/launcher/exports.map)
set_target_properties(liblumivista PROPERTIES
    PREFIX "" OUTPUT_NAME LumiVista LINKER_LANGUAGE CXX LINK_DEPENDS ${CMAKE_SOURCE_DIR}/launcher/exports.map
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/DLLS)

# The simulated devices, which the port layer loads when LUMIVISTA_SIMULATE names any.
add_library(libsimulators MODULE $<TARGET_OBJECTS:simulators>)
target_link_libraries(libsimulators PRIVATE Qt6::Gui TIFF::TIFF)
target_link_options(libsimulators PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/simulators/exports.map)
set_target_properties(libsimulators PROPERTIES
    PREFIX "" OUTPUT_NAME Simulators LINKER_LANGUAGE CXX LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/DLLS)
add_dependencies(liblumivista libsimulators)

# The debug sheet. It shares only the declaration of the camera preferences with the program.
add_library(libbrannock MODULE $<TARGET_OBJECTS:Win_Projects_Brannock>)
target_link_libraries(libbrannock PRIVATE platform_value_sheet)
target_link_options(libbrannock PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/Win/Projects/Brannock/exports.map)
set_target_properties(libbrannock PROPERTIES
    PREFIX "" OUTPUT_NAME Brannock LINKER_LANGUAGE CXX LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/DLLS)
add_dependencies(liblumivista libbrannock)
if(SANITIZE MATCHES "undefined")
    # That check needs the record's type information, which the program doesn't export.
    target_compile_options(Win_Projects_Brannock PRIVATE -fno-sanitize=vptr)
endif()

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

if(NOT GTest_FOUND)
    return()
endif()
add_dependencies(Win_Cross_Source_transports_tests libsimulators)

# These run the whole program.
file(GLOB tests CONFIGURE_DEPENDS tests/launcher/*.cpp)
test_program(launcher_tests tests/launcher "${tests}" launcher launcher "Qt6::Widgets;Qt6::Test")
add_dependencies(launcher_tests lumivista)
target_compile_definitions(launcher_tests PRIVATE PROGRAM_FOLDER="${CMAKE_BINARY_DIR}")

# Journeys use the whole program as a person does: a test program for each subfolder of tests/journeys.
file(GLOB fixture CONFIGURE_DEPENDS tests/support/program/*.cpp)
get_property(visible GLOBAL PROPERTY VISIBLE_Win_Source_shell)
add_library(program_fixture STATIC ${fixture})
link_visible_folders(program_fixture ${visible} tests)
target_link_libraries(program_fixture PUBLIC Win_Source_shell GTest::gmock PRIVATE Qt6::Widgets Qt6::Test PkgConfig::XCB)
add_dependencies(program_fixture libsimulators libbrannock program_folder)
test_programs(tests/journeys journeys program_fixture "${visible};Win/Source/spare" "TIFF::TIFF;Win_Source_spare")
# Those that are run by hand, for hours.
foreach(user random_user accidents shots)
    file(GLOB sources CONFIGURE_DEPENDS tests/fuzz/${user}/*.cpp)
    add_executable(fuzz_${user} EXCLUDE_FROM_ALL ${sources} tests/support/known_leaks.cpp)
    link_visible_folders(fuzz_${user} ${visible} simulators tests)
    target_link_libraries(fuzz_${user} PRIVATE program_fixture simulators Qt6::Widgets Qt6::Test GTest::gtest_main)
endforeach()
# What tests/hardware/run starts: the journey, and the simulated devices behind a real kernel.
add_executable(hardware_journey tests/hardware/journey.cpp $<TARGET_OBJECTS:known_leaks>)
link_visible_folders(hardware_journey ${visible} simulators tests)
target_link_libraries(hardware_journey PRIVATE program_fixture simulators GTest::gtest_main)
add_executable(hardware_target tests/hardware/target.cpp)
link_visible_folders(hardware_target common engine/devices simulators)
target_link_libraries(hardware_target PRIVATE engine_devices simulators)
# The kernel's header is C.
target_compile_options(hardware_target PRIVATE -fpermissive)
# The debug sheet is none of the window layer's dialogs, so its journey reaches it through Qt.
target_link_libraries(journeys_service_tests PRIVATE Qt6::Widgets)
# Nor are the dialogs for printing.
target_link_libraries(journeys_menus_tests PRIVATE Qt6::Widgets)
target_link_libraries(journeys_viewer_tests PRIVATE Qt6::Widgets)
# A click on a window that takes none can't be made through the fixture.
target_link_libraries(journeys_browser_tests PRIVATE Qt6::Widgets Qt6::Test)
# The session and the desktop speak to the program through Qt.
target_link_libraries(journeys_shell_tests PRIVATE Qt6::Widgets)
target_link_libraries(journeys_start_tests PRIVATE Qt6::Gui)

find_package(benchmark QUIET)
# The peer that filters are measured beside.
find_path(OPENCV_INCLUDE_DIR opencv2/imgproc.hpp PATH_SUFFIXES opencv4)
find_library(OPENCV_CORE opencv_core)
find_library(OPENCV_IMGPROC opencv_imgproc)
file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
get_property(modules GLOBAL PROPERTY ALL_MODULES)
add_library(stand_in_library STATIC EXCLUDE_FROM_ALL $<TARGET_OBJECTS:application_stand_in>)
if(benchmark_FOUND)
    foreach(bench ${benches})
        get_filename_component(name ${bench} NAME_WE)
        file(STRINGS ${bench} uses_opencv REGEX "#include <opencv2/")
        if(uses_opencv AND NOT OPENCV_IMGPROC)
            continue()
        endif()
        add_executable(bench_${name} EXCLUDE_FROM_ALL ${bench})
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        # The stand-in comes last: it only supplies what no module of the application defines.
        target_link_libraries(bench_${name} PRIVATE ${modules} benchmark::benchmark_main stand_in_library)
        if(uses_opencv)
            target_include_directories(bench_${name} SYSTEM PRIVATE ${OPENCV_INCLUDE_DIR})
            target_link_libraries(bench_${name} PRIVATE ${OPENCV_IMGPROC} ${OPENCV_CORE})
        endif()
    endforeach()
endif()

# The fuzzers (see tests/fuzz/run).
if(SANITIZE MATCHES "fuzzer")
    add_custom_target(fuzz)
    file(GLOB fuzzers CONFIGURE_DEPENDS tests/fuzz/*.cpp)
    foreach(fuzzer ${fuzzers})
        get_filename_component(name ${fuzzer} NAME_WE)
        add_executable(fuzz_${name} EXCLUDE_FROM_ALL ${fuzzer} tests/support/known_leaks.cpp)
        target_include_directories(fuzz_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
        # Instrumenting the whole program takes long, and most readers lie low in the engine.
        file(STRINGS ${fuzzer} needs_more
             REGEX "#include \"(tests/)?(Win|platform|engine/(devices|camera|capture|backstorage|calibration))/")
        if(needs_more)
            target_link_libraries(fuzz_${name} PRIVATE stand_in_library ${modules})
        else()
            target_link_libraries(fuzz_${name} PRIVATE stand_in_library engine_rawprocessing)
        endif()
        add_dependencies(fuzz fuzz_${name})
    endforeach()
endif()
