# Compiles files into the program byte by byte. The table of a list is read with base/resources.h.

# Writes an assembler file whose symbol `table` lists name, begin and end of every file.
function(write_embedding output table root)
    set(data "")
    set(rows "")
    set(number 0)
    foreach(file IN LISTS ARGN)
        cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${root} OUTPUT_VARIABLE name)
        string(APPEND data
            "name${number}: .asciz \"${name}\"\n.balign 16\nbegin${number}: .incbin \"${file}\"\nend${number}: .byte 0\n")
        string(APPEND rows ".quad name${number}, begin${number}, end${number}\n")
        math(EXPR number "${number} + 1")
    endforeach()
    file(CONFIGURE OUTPUT ${output} @ONLY CONTENT
        ".section .rodata\n${data}.section .data.rel.ro,\"aw\"\n.balign 8\n.global ${table}\n${table}:\n${rows}.quad 0, 0, 0\n.section .note.GNU-stack,\"\",@progbits\n")
endfunction()

# Files of the source tree, under their path below `root`.
function(embed_files target table root)
    set(output ${CMAKE_BINARY_DIR}/${target}-${table}.S) # the tests have a page of their own
    write_embedding(${output} ${table} ${root} ${ARGN})
    set_source_files_properties(${output} PROPERTIES OBJECT_DEPENDS "${ARGN}")
    target_sources(${target} PRIVATE ${output})
endfunction()

# The page: npm builds it below the build folder, then everything there is embedded.
function(embed_page target)
    set(web ${CMAKE_SOURCE_DIR}/web)
    set(built ${CMAKE_BINARY_DIR}/page)
    set(output ${CMAKE_BINARY_DIR}/page_files.S)
    file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS ${web}/src/* ${web}/public/*)
    # The page reads some of what the server has in such files.
    file(GLOB_RECURSE shared_facts CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*.json)
    add_custom_command(OUTPUT ${web}/node_modules/.installed
        COMMAND ${CMAKE_SOURCE_DIR}/scripts/setup-page
        DEPENDS ${web}/package-lock.json
        COMMENT "Installing the page's packages"
        VERBATIM)
    add_custom_command(OUTPUT ${output}
        COMMAND ${CMAKE_COMMAND} -E env VITE_RELEASE_SITE=${LUMETRA_RELEASE_SITE}
            ${CMAKE_SOURCE_DIR}/scripts/npm run --silent build -- --outDir ${built} --emptyOutDir
        COMMAND ${CMAKE_COMMAND} -DOUTPUT=${output} -DROOT=${built} -P ${CMAKE_SOURCE_DIR}/cmake/embed_page.cmake
        DEPENDS ${page_sources} ${shared_facts} ${web}/index.html ${web}/vite.config.ts ${web}/package.json
            ${web}/node_modules/.installed
        WORKING_DIRECTORY ${web}
        COMMENT "Building the page"
        VERBATIM)
    target_sources(${target} PRIVATE ${output})
endfunction()
