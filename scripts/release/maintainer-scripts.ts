/**
 * What dpkg runs as root around an installation. It deletes the old version while somebody may still work with it: the
 * window would miss its pages, and agents their program. So a running version keeps its files until the next
 * installation that finds it ended. With the package goes what runs: it could neither be used nor started anew.
 */
export function describeMaintainerScripts(folder: string, version: string): Record<string, string> {
  const start = `#!/bin/sh
home=$(readlink -f "$DPKG_ROOT/${folder}") || exit 0
is_running() { ls -l /proc/[0-9]*/exe 2>/dev/null | grep -qF -- "-> $1/"; }
`;
  return {
    // dpkg deletes names that it knows, so the files get second ones.
    preinst: `${start}for old in "$home"/[0-9]*; do
  is_running "$old" || continue
  kept="$home/.\${old##*/}"
  rm -rf "$kept"
  cp -al "$old" "$kept" || rm -rf "$kept"
done
`,
    postinst: `${start}new="$home/${version}"
for old in "$home"/[0-9]*; do
  [ "$old" = "$new" ] || is_running "$old" || rm -rf "$old"
done
for kept in "$home"/.[0-9]*; do
  old="$home/\${kept##*/.}"
  if [ -d "$kept" ] && [ "$old" != "$new" ] && is_running "$old"; then
    rm -rf "$old"
    mv "$kept" "$old"
  fi
  rm -rf "$kept"
done
`,
    prerm: `${start}[ "$1" = remove ] || exit 0
for process in /proc/[0-9]*; do
  case $(readlink "$process/exe") in "$home"/*) ;; *) continue ;; esac
  ! grep -qaF src/main/main.ts "$process/cmdline" || kill "\${process#/proc/}"
done
for _ in $(seq 30); do
  is_running "$home" || exit 0
  sleep 0.5
done
`,
    postrm: `${start}case $1 in remove | purge) rm -rf "$home" ;; esac
`,
  };
}
