# What leaves the build as a program or a shared library, and the measurements in bench/.

find_package(benchmark QUIET)
file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
if(benchmark_FOUND)
    get_property(modules GLOBAL PROPERTY ALL_MODULES)
    # Linked last: it only answers for what no module of the application defines.
    file(GLOB stand_in CONFIGURE_DEPENDS tests/support/engine/*.cpp)
    add_library(application_stand_in STATIC EXCLUDE_FROM_ALL ${stand_in})
    target_include_directories(application_stand_in PRIVATE ${CMAKE_SOURCE_DIR})
    foreach(bench ${benches})
        get_filename_component(name ${bench} NAME_WE)
        add_executable(bench_${name} EXCLUDE_FROM_ALL ${bench})
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_link_libraries(bench_${name} PRIVATE ${modules} benchmark::benchmark_main application_stand_in)
    endforeach()
endif()
