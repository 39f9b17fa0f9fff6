# What leaves the build as a program or a shared library, and the measurements in bench/.

find_package(benchmark QUIET)
file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
if(benchmark_FOUND)
    get_property(modules GLOBAL PROPERTY ALL_MODULES)
    foreach(bench ${benches})
        get_filename_component(name ${bench} NAME_WE)
        add_executable(bench_${name} EXCLUDE_FROM_ALL ${bench})
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_link_libraries(bench_${name} PRIVATE ${modules} benchmark::benchmark_main)
    endforeach()
endif()
