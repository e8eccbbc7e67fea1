# Encrypts the capability table into the program folder. The key is installed beside it: it only keeps the
# table from being edited by accident.
set(VC_DEVICE_TABLE_KEY "VireocastDeviceTableKeyAbc" CACHE STRING "Key of the device capability table")
string(SUBSTRING "${VC_DEVICE_TABLE_KEY}" 0 16 key)
string(HEX "${key}" key)
set(key_file ${CMAKE_CURRENT_BINARY_DIR}/deviceInfoKey)
file(CONFIGURE OUTPUT ${key_file} CONTENT "${VC_DEVICE_TABLE_KEY}\n")
find_program(OPENSSL_COMMAND openssl REQUIRED)
add_custom_command(OUTPUT ${VC_DIST}/deviceInfoINI
    DEPENDS ${CMAKE_CURRENT_LIST_DIR}/deviceInfo.ini ${key_file}
    COMMAND ${CMAKE_COMMAND} -E copy ${key_file} ${VC_DIST}/deviceInfoKey
    COMMAND ${OPENSSL_COMMAND} enc -aes-128-ecb -K ${key} -in ${CMAKE_CURRENT_LIST_DIR}/deviceInfo.ini
        -out ${VC_DIST}/deviceInfoINI
    VERBATIM)
add_custom_target(app_device_table ALL DEPENDS ${VC_DIST}/deviceInfoINI)
