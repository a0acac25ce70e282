export type Replacement = {
  /** The app that has yet to end. */
  pid: number
  /** Its folder, which the new version takes. */
  bundle: string
  /** The old version, as part of a file name. */
  label: string
  archive: string
  /** A folder to unpack into; it is emptied and removed. */
  work: string
  log: string
}

/**
 * The shell script that puts a new version of a macOS app in the place of the old one once that has ended. Whatever
 * goes wrong, an app that works stands there and is opened again.
 */
export function macReplaceScript({ pid, bundle, label, archive, work, log }: Replacement) {
  return `#!/bin/sh
exec >>${quoted(log)} 2>&1
say() { echo "[quorvex-update] $*"; }

work=${quoted(work)}
target=${quoted(bundle)}
staged="$target.new"
backup="$target.previous-"${quoted(label)}
trap 'rm -rf "$work"' EXIT

say "$(date) waiting for pid ${pid}"
while kill -0 ${pid} 2>/dev/null; do sleep 1; done

# the old version still stands in its place
give_up() {
  say "$1"
  rm -rf "$staged"
  open "$target"
  exit 1
}

roll_back() {
  say 'rolling back to the previous app'
  if ! { rm -rf "$target" && mv "$backup" "$target"; }; then
    say "rollback failed, previous app kept at $backup"
    exit 1
  fi
  xattr -cr "$target"
  if open "$target"; then say 'previous app restored and started'
  else say 'opening the previous app failed'
  fi
  exit 1
}

# compares letter by letter: in a pattern, the brackets of "Quorvex (1).app" would mean something else
runs() {
  ps -A -ww -o args= | while IFS= read -r line; do
    case "$line" in *"$target/Contents/MacOS/"*) echo yes; break ;; esac
  done | grep -q yes
}

rm -rf "$work"
mkdir -p "$work"
ditto -x -k ${quoted(archive)} "$work" || give_up 'unzip failed'

new=
for folder in "$work"/*.app; do
  if [ -d "$folder" ]; then new=$folder; break; fi
done
[ -n "$new" ] || give_up 'no .app inside archive'

# a folder that can't be removed would take the app in, not its place
rm -rf "$staged" && mv "$new" "$staged" || give_up 'cannot stage the new app'
xattr -cr "$staged"
# unpacking takes a while, in which the user may have opened the old version, or another user has it open
if runs; then give_up 'the app was opened again'; fi
rm -rf "$backup" && mv "$target" "$backup" || give_up 'cannot move the current app aside'
if ! mv "$staged" "$target"; then
  say 'cannot put the new app in place'
  rm -rf "$staged"
  roll_back
fi
xattr -cr "$target"
if ! open "$target"; then
  say 'open failed'
  roll_back
fi

sleep 6
runs || sleep 3
if ! runs; then
  say 'the new version did not start'
  roll_back
fi
say 'new version is running, removing the backup'
rm -rf "$backup"
say done
`
}

const quoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`
