# The Debian package of the engine. CMake reads this whenever it makes one:
#     cmake --build build/engine --target package

set(CPACK_PACKAGE_NAME kxvm126)
set(CPACK_DEBIAN_FILE_NAME kxvm126.deb)
string(TIMESTAMP CPACK_PACKAGE_VERSION %Y%m%d.%H%M%S UTC) # A newer one takes the place of an older one.
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Runs the applications that kxbuild makes, and makes them")
set(CPACK_PACKAGE_CONTACT kxvm)

# The engine, and its own databases. Where the C++ library is older than here it couldn't start.
execute_process(COMMAND dpkg-query -W -f \${Version} libstdc++6 OUTPUT_VARIABLE version COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCH "^[0-9]+" version ${version})
set(CPACK_DEBIAN_PACKAGE_DEPENDS "libffi8, libstdc++6 (>= ${version}), libsqlite3-0")

# What it loads when an application wants to use it.
string(JOIN ", " CPACK_DEBIAN_PACKAGE_RECOMMENDS
    libodbc2                        # database servers
    libcurl4 ca-certificates        # HTTP, and whom HTTPS trusts
    libgsf-1-114                    # compound files; it brings libxml2 along, whose package has many names
    libcups2 libgmime-3.0-0 libssl3 # printers, mail, the request broker's TLS
    libpangocairo-1.0-0 libgdk-pixbuf-2.0-0 libx11-6 libxcursor1 libxrandr2 # windows
    fonts-liberation2 fonts-vlgothic # and their texts
    fonts-morisawa-bizud-mincho)    # Japanese forms
