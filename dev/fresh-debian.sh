#!/bin/bash
# Runs both commands of the README on what is committed here, in a fresh Debian with its own Node.js, npm and browser:
#   sudo dev/fresh-debian.sh trixie
# This takes half an hour and 8 GB below /var/tmp, which are free again afterwards. "sid" is the release with Debian's newest packages.
set -e
root=$(mktemp -d /var/tmp/fresh-debian-XXXXXX)
trap 'rm -rf --one-file-system "$root"' EXIT
debootstrap --variant=minbase "$1" "$root"
git clone -q . "$root/root/quorvel"
# Only these commands see the mounts, which end with them.
unshare --mount bash -ec '
  mount -t proc proc "$0/proc"
  mount -t sysfs sys "$0/sys"
  mount --rbind /dev "$0/dev"
  chroot "$0" env -i HOME=/root LANG=C.UTF-8 PATH=/usr/sbin:/usr/bin:/sbin:/bin bash -ec "
    apt-get update
    apt-get install -y --no-install-recommends ca-certificates nodejs npm git
    cd /root/quorvel
    npm run demo -- --shot /root/demo.png
    npm test"
' "$root"
