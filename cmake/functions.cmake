# What the lists of the folders share.

# Precompiles the standard headers that nearly every file needs, and those given. No two compilations of them
# are equal, so ccache knows the result by the file beside it, which tells what it was made from.
function(kx_precompile target)
    set(headers <algorithm> <array> <atomic> <functional> <map> <memory> <mutex> <optional> <span> <string>
        <string_view> <unordered_map> <utility> <vector> ${ARGN})
    target_precompile_headers(${target} PRIVATE ${headers})
    file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum
        "${headers} ${CMAKE_CXX_COMPILER_VERSION} ${GTest_VERSION}")
endfunction()

# Where CMAKE_UNITY_BUILD is on, compiles six to eight neighbours of a subsystem as one file, since headers are
# most of what a file costs. Their internal names must differ then. A file with options of its own stays alone.
function(kx_group_sources target)
    set_target_properties(${target} PROPERTIES UNITY_BUILD_MODE GROUP)
    get_target_property(sources ${target} SOURCES)
    foreach(source ${sources})
        file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR} ${source})
        string(REGEX MATCH "^[^/]+/[^/]+" subsystem ${path})
        cmake_path(GET path PARENT_PATH folder)
        if(NOT subsystem STREQUAL last_subsystem)
            set(number 1)
            set(size 0)
        elseif(size EQUAL 8 OR (size GREATER_EQUAL 6 AND NOT folder STREQUAL last_folder))
            math(EXPR number "${number} + 1")
            set(size 0)
        endif()
        math(EXPR size "${size} + 1")
        set(last_subsystem ${subsystem})
        set(last_folder ${folder})
        string(MAKE_C_IDENTIFIER ${subsystem}_${number} group)
        set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
    endforeach()
endfunction()

# A program that links the engine's objects is the engine, and looks beside itself for the engine's files.
function(kx_place_beside_programs file)
    foreach(folder runtime/typedef tests bench)
        file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/${folder})
        file(CREATE_LINK ${CMAKE_BINARY_DIR}/${file} ${CMAKE_BINARY_DIR}/${folder}/${file} SYMBOLIC)
    endforeach()
endfunction()

# Declares a shared object of ours that the engine loads by name, and that may call the exported functions of
# the engine that loads it. Tests and benchmarks depend on it, and it is installed beside the engine.
#     kx_module(NAME FOLDERS folder... [SOURCES file...] [LIBRARIES library...])
add_custom_target(all_modules)
function(kx_module name)
    cmake_parse_arguments(PARSE_ARGV 1 module "" "" "FOLDERS;SOURCES;LIBRARIES")
    list(TRANSFORM module_FOLDERS APPEND /*.cpp)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${module_FOLDERS})
    add_library(${name} MODULE ${sources} ${module_SOURCES})
    set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
    target_link_libraries(${name} PRIVATE ${module_LIBRARIES})
    kx_precompile(${name})
    kx_group_sources(${name})
    if(KX_SANITIZE MATCHES undefined)
        target_compile_options(${name} PRIVATE -fno-sanitize=vptr) # the engine exports no type information
    endif()
    add_dependencies(${name} builtin_lists)
    add_dependencies(all_modules ${name})
    kx_place_beside_programs(lib${name}.so)
    install(TARGETS ${name} DESTINATION ${home})
endfunction()

# Makes a test or benchmark program an engine of its own, whose functions its modules find by name.
function(kx_link_engine program)
    target_link_libraries(${program} PRIVATE engine)
    set_target_properties(${program} PROPERTIES ENABLE_EXPORTS ON)
    add_dependencies(${program} system_library all_modules)
endfunction()
