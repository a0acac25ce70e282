export type Release = { version: string | null; build: unknown }

/** A build's number as feeds and manifests give it; 0 for none. */
export function desktopBuild(value: unknown) {
  const build = Number(value)
  return Number.isSafeInteger(build) && build > 0 ? build : 0
}

/** Versions have three numbers; of one version, the higher build is newer. */
export function newerDesktopRelease(candidate: Release, current: Release) {
  const [next, now] = [candidate, current].map(({ version, build }) => {
    const parts = /^(\d+)\.(\d+)\.(\d+)$/.exec(version ?? '')
    return parts && [...parts.slice(1).map(Number), desktopBuild(build)]
  })
  if (!next || !now) return false
  const difference = next.findIndex((number, place) => number !== now[place])
  return difference >= 0 && next[difference]! > now[difference]!
}
