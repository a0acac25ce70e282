import { folderOf, joinPath, lastSegment } from '#contracts/workspace/workspace-path'

/** Names that Windows keeps for devices. */
const DEVICE = /^(con|prn|aux|nul|(com|lpt)[1-9])(?=\.|$)/i

/** Gives each path of a project one that every system can have, and no two that a disk could take for the same. */
export function portablePlaces() {
  const places = new Map([['', '']])
  const taken = new Set<string>()

  function free(folder: string, name: string) {
    const [, stem = '', ending = ''] = /^(.*?)(\.[^.]{1,10})?$/su.exec(name)!
    for (let number = 1; ; number++) {
      const place = joinPath(folder, number === 1 ? name : `${stem.slice(0, 60)}-${number}${ending}`)
      const key = place.normalize('NFC').toLowerCase()
      if (taken.has(key)) continue
      taken.add(key)
      return place
    }
  }

  return function placeOf(path: string): string {
    const place = places.get(path) ?? free(placeOf(folderOf(path)), portableName(lastSegment(path)))
    places.set(path, place)
    return place
  }
}

/** A name that every system takes. */
export const portableName = (name: string) =>
  name
    .replace(/[\\/:*?"<>|\0-\x1f]/g, '_')
    .replace(/[. ]$/, '_')
    .replace(DEVICE, '$1_')
