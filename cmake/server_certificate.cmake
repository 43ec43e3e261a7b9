# The certificate by which the library knows its messaging server, as server_certificate.inc.

set(KMX_SERVER_CERTIFICATE "" CACHE FILEPATH
  "DER certificate of the messaging server: an RSA key and a serial number of 4 bytes")

set(certificate ${KMX_SERVER_CERTIFICATE})
if(NOT certificate)
  set(certificate ${CMAKE_SOURCE_DIR}/security/key_nego/development_certificate.der)
  if(NOT KMX_TESTS)
    message(WARNING "This library will trust the development server, whose private key is public. "
      "Set KMX_SERVER_CERTIFICATE for one that ships.")
  endif()
endif()

set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${certificate})
file(READ ${certificate} bytes HEX)
string(REGEX REPLACE "(..)" "0x\\1," bytes "${bytes}")
file(CONFIGURE OUTPUT generated/server_certificate.inc CONTENT "@bytes@" @ONLY)
set_source_files_properties(security/key_nego/server_certificate.cpp PROPERTIES
  INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR}/generated)
