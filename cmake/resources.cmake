# Compiles the folder `resources` (scripts, icons, bitmaps, cursors) into the library `resources`, which
# platform/window looks things up in. A fault in a script stops the build with its file and line.

add_executable(resource_compiler tools/resource_compiler.cpp platform/window/resources/resource_script.cpp
                                 platform/window/resources/dialog_layout.cpp)
target_include_directories(resource_compiler PRIVATE ${CMAKE_SOURCE_DIR})

file(GLOB_RECURSE resource_files RELATIVE ${CMAKE_SOURCE_DIR}/resources CONFIGURE_DEPENDS
     resources/*.rc resources/*.svg resources/*.png)
list(TRANSFORM resource_files PREPEND ${CMAKE_SOURCE_DIR}/resources/ OUTPUT_VARIABLE resource_paths)
set(compiled_resources ${CMAKE_BINARY_DIR}/compiled_resources.cpp)
add_custom_command(OUTPUT ${compiled_resources}
    COMMAND resource_compiler ${compiled_resources} ${CMAKE_SOURCE_DIR}/resources ${resource_files}
    DEPENDS resource_compiler ${resource_paths}
    COMMENT "Compiling the resources")
add_library(resources STATIC ${compiled_resources})
target_include_directories(resources PRIVATE ${CMAKE_SOURCE_DIR})

# What the program finds in its own folder while it runs: texts of the languages, settings, profiles.
file(GLOB_RECURSE program_files RELATIVE ${CMAKE_SOURCE_DIR}/resources/program CONFIGURE_DEPENDS
     resources/program/*)
set(copied_files "")
foreach(file ${program_files})
    add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/${file}
        COMMAND ${CMAKE_COMMAND} -E copy ${CMAKE_SOURCE_DIR}/resources/program/${file} ${CMAKE_BINARY_DIR}/${file}
        DEPENDS ${CMAKE_SOURCE_DIR}/resources/program/${file}
        COMMENT "Copying ${file}")
    list(APPEND copied_files ${CMAKE_BINARY_DIR}/${file})
endforeach()

# The colour profiles that the program installs for its user.
add_executable(make_profiles tools/make_profiles.cpp)
target_link_libraries(make_profiles PRIVATE PkgConfig::LCMS2)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/profiles.stamp
    COMMAND make_profiles ${CMAKE_BINARY_DIR}/Profiles
    COMMAND ${CMAKE_COMMAND} -E touch ${CMAKE_BINARY_DIR}/profiles.stamp
    DEPENDS make_profiles ${copied_files}
    COMMENT "Making the colour profiles")
# The setups that come with the program, made from the engine's own defaults.
add_executable(make_setups tools/make_setups.cpp)
target_include_directories(make_setups PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(make_setups PRIVATE engine_imagemodel)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/setups.stamp
    COMMAND make_setups ${CMAKE_BINARY_DIR}/Settings
    COMMAND ${CMAKE_COMMAND} -E touch ${CMAKE_BINARY_DIR}/setups.stamp
    DEPENDS make_setups
    COMMENT "Making the setups")
add_custom_target(program_folder DEPENDS ${copied_files} ${CMAKE_BINARY_DIR}/profiles.stamp
                                         ${CMAKE_BINARY_DIR}/setups.stamp)
add_dependencies(resources program_folder)
