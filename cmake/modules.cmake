# module(FOLDER [USES folder...] [BESIDE folder...] [LIBRARIES library...] [TEST_LIBRARIES library...])
#
# Makes the static library of one folder, and the test program of tests/FOLDER where there is one. Folders
# that stand BESIDE each other may include each other's headers; all must be modules.
# Includes are written from the root ("engine/foundation/streams/stream.h"). The include path is a folder of
# links to just those folders that the module may see, so an include of anything else does not compile.

include(GoogleTest)
enable_testing()
# Somebody who only runs the program needn't have it.
find_package(GTest QUIET)

# What `./test thread` builds and runs: the test programs of code with threads.
set(THREADED_TESTS
    platform_base_tests platform_base_scsi_tests engine_foundation_tests engine_pipeline_tests
    Win_Cross_Source_threads_tests Win_Cross_Source_colour_tests Win_Cross_Source_imaging_tests
    Win_Source_framework_capture_tests)
add_custom_target(threaded_tests)

set_property(GLOBAL PROPERTY ALL_MODULES "")

add_library(known_leaks OBJECT tests/support/known_leaks.cpp)
file(GLOB stand_in CONFIGURE_DEPENDS tests/support/engine/*.cpp)
add_library(application_stand_in OBJECT ${stand_in})
target_include_directories(application_stand_in PRIVATE ${CMAKE_SOURCE_DIR})

function(link_visible_folders target)
    set(view ${CMAKE_BINARY_DIR}/include/${target})
    # What the list no longer allows must not stay visible.
    file(REMOVE_RECURSE ${view})
    foreach(folder ${ARGN})
        get_filename_component(parent ${view}/${folder} DIRECTORY)
        file(MAKE_DIRECTORY ${parent})
        file(CREATE_LINK ${CMAKE_SOURCE_DIR}/${folder} ${view}/${folder} SYMBOLIC)
    endforeach()
    target_include_directories(${target} PRIVATE ${view})
endfunction()

# An include that climbs out of its folder ("../../platform/...") would get past that.
function(refuse_climbing_includes target folder)
    add_custom_command(TARGET ${target} PRE_BUILD WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} VERBATIM
        COMMAND sh -c "! grep -rnE '#[ ]*include.*[.][.]/' ${folder} || { echo 'Write includes from the root.'; exit 1; }")
endfunction()

function(module folder)
    cmake_parse_arguments(MODULE "" "" "USES;BESIDE;LIBRARIES;TEST_LIBRARIES" ${ARGN})
    string(REPLACE "/" "_" target ${folder})

    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)

    set(visible ${folder} ${MODULE_BESIDE})
    set(used_targets "")
    foreach(neighbour ${MODULE_BESIDE})
        if(NOT neighbour STREQUAL folder)
            string(REPLACE "/" "_" neighbour_target ${neighbour})
            list(APPEND used_targets ${neighbour_target})
        endif()
    endforeach()
    foreach(used ${MODULE_USES})
        string(REPLACE "/" "_" used_target ${used})
        get_property(seen GLOBAL PROPERTY VISIBLE_${used_target})
        list(APPEND visible ${seen})
        if(TARGET ${used_target})
            list(APPEND used_targets ${used_target})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES visible)
    set_property(GLOBAL PROPERTY VISIBLE_${target} ${visible})

    if(sources)
        add_library(${target} STATIC ${sources})
    else()
        add_library(${target} INTERFACE)
    endif()
    if(sources)
        link_visible_folders(${target} ${visible})
        refuse_climbing_includes(${target} ${folder})
        target_link_libraries(${target} PUBLIC ${used_targets} PRIVATE ${MODULE_LIBRARIES} Threads::Threads)
        set_property(GLOBAL APPEND PROPERTY ALL_MODULES ${target})
    else()
        target_link_libraries(${target} INTERFACE ${used_targets})
    endif()

    test_programs(tests/${folder} ${target} ${target} "${visible}" "${MODULE_LIBRARIES};${MODULE_TEST_LIBRARIES}")
endfunction()

# One test program for the files at the top of a folder, and one for each of its subfolders, so that work on one
# subject builds only that subject's tests. A main.cpp at the top serves them all.
function(test_programs folder name module visible libraries)
    if(NOT GTest_FOUND)
        return()
    endif()
    file(GLOB_RECURSE sources RELATIVE ${CMAKE_SOURCE_DIR}/${folder} CONFIGURE_DEPENDS ${folder}/*.cpp)
    list(REMOVE_ITEM sources main.cpp)
    set(programs "")
    foreach(source ${sources})
        set(program ${name}_tests)
        if(source MATCHES "^([^/]+)/")
            set(program ${name}_${CMAKE_MATCH_1}_tests)
        endif()
        list(APPEND programs ${program})
        list(APPEND ${program}_sources ${folder}/${source})
    endforeach()
    list(REMOVE_DUPLICATES programs)
    file(GLOB main CONFIGURE_DEPENDS ${folder}/main.cpp)
    if(main AND programs)
        add_library(${name}_test_main OBJECT ${main})
        link_visible_folders(${name}_test_main ${visible} tests)
        target_link_libraries(${name}_test_main PRIVATE ${libraries} GTest::gmock)
        set(main $<TARGET_OBJECTS:${name}_test_main>)
    endif()
    foreach(program ${programs})
        test_program(${program} ${folder} "${${program}_sources};${main}" ${module} "${visible}" "${libraries}")
    endforeach()
endfunction()

# A test program brings its own main() in main.cpp where it needs one. Tests of what stands below the
# application get the small stand-in for what the engine asks of it. Tests of what drives devices, and of all
# above that, may use the simulators.
function(test_program target folder sources module visible libraries)
    if(folder MATCHES "^tests/(engine|Win/Cross)/")
        list(APPEND sources $<TARGET_OBJECTS:application_stand_in>)
    endif()
    if(folder MATCHES "^tests/(journeys|Win/|engine/(devices|camera|capture|backstorage|calibration|spare))")
        list(APPEND visible simulators)
        list(APPEND libraries simulators)
    endif()
    add_executable(${target} ${sources} $<TARGET_OBJECTS:known_leaks>)
    link_visible_folders(${target} ${visible} tests)
    target_link_libraries(${target} PRIVATE ${module} ${libraries} GTest::gmock)
    if(NOT EXISTS ${CMAKE_SOURCE_DIR}/${folder}/main.cpp)
        target_link_libraries(${target} PRIVATE GTest::gtest_main)
    endif()
    set(labels "")
    if(target IN_LIST THREADED_TESTS)
        add_dependencies(threaded_tests ${target})
        set(labels LABELS threaded)
    endif()
    gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300 ${labels})
endfunction()
