# The tools and libraries of the Windows build. Debian has none of these libraries for MinGW: they are built from its
# sources, once. Needs setup.sh.

mingw=x86_64-w64-mingw32
windows_toolchain=$PWD/cmake/windows.cmake

# with_source PACKAGE COMMAND... PREFIX: runs the command in Debian's source of the package, which is removed afterwards.
with_source() {
    local package=$1 scratch=${*: -1}/source
    shift
    mkdir "$scratch" && fetch_source "$package" "$scratch" && cd "$scratch/tree" && "$@" && rm -rf "$scratch"
}

# archive_one_file SOURCE HEADER... PREFIX: installs a library that is one C file, with the caller's `definitions`.
archive_one_file() {
    local source=$1 headers=("${@:2:$#-2}") prefix=${*: -1}
    mkdir -p "$prefix/include" "$prefix/lib" && cp "${headers[@]}" "$prefix/include" &&
        $mingw-gcc-posix -O2 -w -ffunction-sections "${definitions[@]}" -c "$source" -o one.o &&
        $mingw-ar rcs "$prefix/lib/lib$(basename "$source" .c).a" one.o
}

# With those of Debian's options that a program can notice.
build_sqlite_for_windows() {
    local definitions=(-DSQLITE_ENABLE_{COLUMN_METADATA,FTS5,MATH_FUNCTIONS,PREUPDATE_HOOK,STMTVTAB,UNLOCK_NOTIFY}
        -DSQLITE_{LIKE_DOESNT_MATCH_BLOBS,USE_URI,MAX_VARIABLE_NUMBER=250000})
    mkdir amalgamation && cd amalgamation && ../configure --disable-tcl && make sqlite3.c &&
        archive_one_file sqlite3.c sqlite3.h "$1"
}

build_double_conversion_for_windows() {
    mkdir -p "$1/include/double-conversion" "$1/lib" && cp double-conversion/*.h "$1/include/double-conversion" &&
        $mingw-g++-posix -O2 -w -ffunction-sections -c double-conversion/*.cc &&
        $mingw-ar rcs "$1/lib/libdouble-conversion.a" ./*.o
}

# The variant that passes by value and has no global state. It is known to loop endlessly when compiled with -O2.
build_decimal_for_windows() {
    cd LIBRARY/src && mkdir -p "$1/include" "$1/lib" && cp bid_conf.h bid_functions.h "$1/include" &&
        printf '%s\n' ./*.c | xargs -P "${CMAKE_BUILD_PARALLEL_LEVEL:-$(nproc)}" -n 8 $mingw-gcc-posix -O1 -w -c \
            -DDECIMAL_CALL_BY_REFERENCE=0 -DDECIMAL_GLOBAL_ROUNDING=0 -DDECIMAL_GLOBAL_EXCEPTION_FLAGS=0 &&
        $mingw-ar rcs "$1/lib/libbidgcc000.a" ./*.o
}

# For the tests and the test server only: the product uses the cryptography of Windows.
build_openssl_for_windows() {
    ./Configure mingw64 no-shared no-tests no-module -O1 CC=gcc-posix --cross-compile-prefix=$mingw- \
        --prefix="$1" --libdir=lib && make -j"${CMAKE_BUILD_PARALLEL_LEVEL:-$(nproc)}" build_libs && make install_dev
}

build_googletest_for_windows() {
    cmake -S /usr/src/googletest -B "$1/build" -G Ninja --toolchain "$windows_toolchain" \
        -DCMAKE_CXX_FLAGS="-O1 -DGTEST_HAS_POSIX_RE=1 -I$PWD/testing/windows" \
        -DCMAKE_INSTALL_PREFIX="$1" && cmake --build "$1/build" --target install && rm -rf "$1/build"
}

# Poco spells two headers of Windows with capitals, and a macro of wincrypt.h has the name of one of its enumerators.
build_poco_for_windows() {
    local include=$1/include
    mkdir "$include"
    echo '#include <winsock2.h>' >"$include/Winsock2.h"
    echo '#include <iphlpapi.h>' >"$include/Iphlpapi.h"
    { printf '#include <%s.h>\n' winsock2 ws2tcpip windows wincrypt && echo '#undef TIMESTAMP_REQUEST'; } >"$1/first.h"
    # Windows' headers take half of the time unless they are precompiled, with the options that Poco has.
    $mingw-g++-posix -std=gnu++14 -O3 -D{NDEBUG,UNICODE,_UNICODE,_WIN32_WINNT=0x0A00} -isystem "$include" \
        -x c++-header "$1/first.h" -o "$1/first.h.gch"
    build_poco --toolchain "$windows_toolchain" -DCMAKE_MC_COMPILER="$(command -v $mingw-windmc)" \
        -DCMAKE_CXX_FLAGS="-D_WIN32_WINNT=0x0A00 -isystem $include -include $1/first.h" "$1" && rm "$1/first.h.gch"
}

set_up_windows() {
    set_up_build
    install_packages g++-mingw-w64-x86-64-posix googletest make perl tcl wine wine64 \
        krb5-admin-server krb5-gss-samples krb5-kdc krb5-user
    cached_node windows-node "Node.js for Windows"
    cached googletest-windows "GoogleTest for Windows" build_googletest_for_windows
    cached decimal-windows "the decimal library for Windows" with_source intelrdfpmath build_decimal_for_windows
    cached double-conversion-windows "double-conversion for Windows" \
        with_source double-conversion build_double_conversion_for_windows
    cached lz4-windows "LZ4 for Windows" with_source lz4 archive_one_file lib/lz4.c lib/lz4.h
    cached sqlite3-fts-windows "SQLite for Windows (once, about a minute)" with_source sqlite3 build_sqlite_for_windows
    cached poco-windows "static Poco libraries for Windows (once, about two minutes)" build_poco_for_windows
    cached openssl-windows "OpenSSL for the Windows tests (once, about two minutes)" \
        with_source openssl build_openssl_for_windows
}

# start_wine PREFIX: makes a new Windows installation in the folder. Its server runs until this shell ends.
start_wine() {
    export WINEPREFIX=$1
    wineserver -k 2>/dev/null || true
    rm -rf "$WINEPREFIX"
    mkdir -p "$WINEPREFIX"
    trap 'wineserver -k' EXIT
    wineserver -p </dev/null &>/dev/null
    quietly tools/wine.sh wineboot -i
    quietly tools/wine.sh winecfg -v win10 # Node.js refuses the default, Windows 7
}
