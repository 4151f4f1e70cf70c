#!/bin/sh
# Makes libmpdec.a and mpdecimal.h here. Debian has this library only as a part of Python's source package.
set -eu
mkdir -p apt lists/partial cache/archives/partial
[ ! -f /etc/apt/sources.list ] || sed -n 's/^deb /deb-src /p' /etc/apt/sources.list >apt/main.list
[ ! -f /etc/apt/sources.list.d/debian.sources ] ||
    sed 's/^Types:.*/Types: deb-src/' /etc/apt/sources.list.d/debian.sources >apt/debian.sources
export APT_CONFIG="$PWD/apt.conf"
cat >"$APT_CONFIG" <<END
Dir::Etc::SourceList "/dev/null";
Dir::Etc::SourceParts "$PWD/apt";
Dir::State::Lists "$PWD/lists";
Dir::Cache "$PWD/cache";
APT::Sandbox::User "$(id -un)";
END
apt-get -qq update
apt-get -qq --tar-only --download-only source python3.11
tar -xf python3.11_*.orig.tar.* --strip-components=4 --wildcards '*/Modules/_decimal/libmpdec/*.[ch]'
rm bench*.c
printf '#define %s 1\n' HAVE_STDINT_H HAVE_INTTYPES_H CONFIG_64 ASM >pyconfig.h
gcc -O3 -DNDEBUG -I. -c ./*.c
ar -rc libmpdec.a ./*.o
