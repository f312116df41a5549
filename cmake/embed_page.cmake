include(${CMAKE_CURRENT_LIST_DIR}/embed.cmake)
file(GLOB_RECURSE files ${ROOT}/*)
write_embedding(${OUTPUT} page_files ${ROOT} ${files})
file(TOUCH ${OUTPUT})
