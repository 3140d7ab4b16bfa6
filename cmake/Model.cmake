# Compiles the modules of the model into the library. It is included beside the library, because a
# target sees only the commands of its own folder.

# In the order in which they are loaded.
set(platform_modules
  platform/PlatformTypes.mox
  platform/BridgingTypes.mox)
set(modules
  model/IgmpSnoopingConfig.mox
  model/IgmpSnoopingLocalStatus.mox
  model/IgmpSnoopingStatus.mox
  model/IgmpSnoopingTypes.mox
  model/IgmpQuerier.mox
  model/IgmpProfile.mox
  model/ProxyTypes.mox
  model/PortVlanPam.mox)

set(generated ${PROJECT_BINARY_DIR}/generated)
file(MAKE_DIRECTORY ${generated})

# run_moxc(DEPFILE OUTPUTS ARGUMENTS...): the compiler writes the dependency file too.
function(run_moxc depfile outputs)
  add_custom_command(
    OUTPUT ${outputs}
    COMMAND moxc --path model --path platform ${ARGN}
    DEPENDS moxc
    DEPFILE ${depfile}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    COMMENT "Compiling the model: ${ARGN}"
    VERBATIM)
  target_sources(IgmpSnooping_code PRIVATE ${outputs})
endfunction()

foreach(module ${platform_modules} ${modules})
  cmake_path(GET module STEM name)
  run_moxc(${generated}/${name}.d
    "${generated}/${name}.h;${generated}/${name}.cpp" --out ${generated} ${module})
endforeach()

run_moxc(${generated}/ModelIndex.cpp.d ${generated}/ModelIndex.cpp
  --index ${generated}/ModelIndex.cpp ${platform_modules} -- ${modules})

target_sources(IgmpSnooping_code PRIVATE
  model/IgmpProfile.cpp
  model/IgmpQuerier.cpp
  model/IgmpSnoopingStatus.cpp
  model/Load.cpp
  model/PortKey.cpp
  model/PortVlanPam.cpp)
target_include_directories(IgmpSnooping_code PUBLIC ${generated})
target_include_directories(IgmpSnooping INTERFACE $<BUILD_INTERFACE:${generated}>)
