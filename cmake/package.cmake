# The Debian package, which tools/package makes of the release build.
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGING_INSTALL_PREFIX /)
set(CPACK_DEBIAN_PACKAGE_MAINTAINER "tolvi <tolvi@korvo.invalid>")
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "web panel of a proxy server built on the Xray core")
set(CPACK_DEBIAN_PACKAGE_DESCRIPTION "It runs the core, manages inbounds, clients and their quotas, serves
subscriptions to apps, and keeps other such panels in step. Operators use
it in a browser, over its API, or through a Telegram bot.")
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_DEPENDS "ca-certificates, tzdata")
set(CPACK_DEBIAN_PACKAGE_SUGGESTS "fail2ban, nftables, postgresql-client")
foreach(file conffiles postinst prerm postrm)
  list(APPEND CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA ${CMAKE_SOURCE_DIR}/package/${file})
endforeach()
set(CPACK_DEBIAN_PACKAGE_CONTROL_STRICT_PERMISSION ON)

# The copy without debug information, whose stack traces still have the names of functions.
install(PROGRAMS build/tolvi DESTINATION usr/bin)
install(FILES package/tolvi.service DESTINATION usr/lib/systemd/system)
install(FILES package/files.conf DESTINATION usr/lib/systemd/system/tolvi.service.d)
install(FILES package/variables DESTINATION etc/default RENAME tolvi
        PERMISSIONS OWNER_READ OWNER_WRITE)  # they may hold a password
install(DIRECTORY package/fail2ban DESTINATION etc)
install(FILES README.md package/copyright build/changelog.Debian.gz DESTINATION usr/share/doc/tolvi)
install(DIRECTORY docs DESTINATION usr/share/doc/tolvi)
include(CPack)
