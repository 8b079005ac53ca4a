# The programs find each other and their module in their own folder; people find them by links in bin. Whatever is
# made by code is added to the manifest, which tells people what to remove.
include(GNUInstallDirs)
set(program_folder ${CMAKE_INSTALL_LIBDIR}/corvid)
set(programs corvid)
if(TARGET corvid-app)
  list(APPEND programs corvid-app)
endif()
install(TARGETS ${programs} RUNTIME DESTINATION ${program_folder})
install(TARGETS images LIBRARY DESTINATION ${program_folder})
foreach(program IN LISTS programs)
  install(CODE "
    set(links \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}\")
    file(MAKE_DIRECTORY \"\${links}\")
    file(CREATE_LINK \"../${program_folder}/${program}\" \"\${links}/${program}\" SYMBOLIC)
    list(APPEND CMAKE_INSTALL_MANIFEST_FILES \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}/${program}\")")
endforeach()

if(TARGET corvid-app)
  # Desktops find the icon by the name of the entry, which the window tells them.
  set(identifier app.corvid.Corvid)
  set(icons ${PROJECT_SOURCE_DIR}/console/public/icons)
  install(FILES ${icons}/corvid.svg DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable/apps RENAME ${identifier}.svg)
  foreach(size 192 512)
    install(FILES ${icons}/icon-${size}.png DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/${size}x${size}/apps RENAME ${identifier}.png)
  endforeach()
  install(CODE "
    set(program \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}/corvid-app\")
    set(entry \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_DATADIR}/applications/${identifier}.desktop\")
    configure_file(\"${PROJECT_SOURCE_DIR}/src/desktop/corvid.desktop.in\" \"\$ENV{DESTDIR}\${entry}\" @ONLY)
    list(APPEND CMAKE_INSTALL_MANIFEST_FILES \"\${entry}\")")
endif()
