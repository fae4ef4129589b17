# talvo_models(test script.py)
#
# Runs the script when it or the generator has changed, before the test program is built. The script writes
# the model files that the test needs (tools/models/model_file.py is the manual); the test finds them with
# TestModel("name.hdf5") of "models/test_models.h".
function(talvo_models test script)
  talvo_run_models(${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${test}.models ${CMAKE_CURRENT_SOURCE_DIR}/${script})
  target_sources(${test} PRIVATE ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${test}.models/complete)
  target_include_directories(${test} PRIVATE ${CMAKE_SOURCE_DIR}/tools)
endfunction()

# talvo_run_models(folder script): fills the folder with what the script writes. Depend on "folder/complete".
function(talvo_run_models folder script)
  file(GLOB generator CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tools/models/*.py)
  add_custom_command(
    OUTPUT ${folder}/complete
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${folder}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}
    COMMAND ${CMAKE_COMMAND} -E chdir ${folder}
            ${CMAKE_COMMAND} -E env PYTHONPATH=${CMAKE_SOURCE_DIR}/tools/models ${Python_EXECUTABLE} -B ${script}
    COMMAND ${CMAKE_COMMAND} -E touch ${folder}/complete
    DEPENDS ${script} ${generator}
    COMMENT "Writing model files to ${folder}"
    VERBATIM)
endfunction()
