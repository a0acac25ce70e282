import { objectDisposers } from '#renderer/scene-engine/scope/object-trees'
import type { Object3D } from 'three'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    archiveUrls: ReturnType<typeof createArchiveUrls>
  }
}

const releases = new WeakMap<Object3D, () => void>()

/** The addresses of what lies in unpacked archives. They go with the archive's group, or with the scene. */
export function createArchiveUrls() {
  const held = new Set<() => void>()
  return {
    hold(group: Object3D, revoke: () => void) {
      const release = () => void (held.delete(release) && revoke())
      held.add(release)
      releases.set(group, release)
    },
    dispose: () => held.forEach(release => release()),
  }
}

objectDisposers.push(object => {
  releases.get(object)?.()
  return false
})
