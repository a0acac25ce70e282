import { isCanvasStop, isMediaWork } from '#contracts/agent/canvas-control'
import type { ToolTraits } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import type { Lane } from './lanes.ts'

type KnownTool = ToolTraits & { name: string }

/** Where a call takes its turn. What only reads, and doesn't overtake, is looked at once the writes before it are done. */
export function laneOf({ name, overtakesWrites, takesLong, readOnly }: KnownTool, args: JsonRecord): Lane {
  const overtakes =
    typeof overtakesWrites === 'object' ? overtakesWrites.includes(String(args.action)) : overtakesWrites
  if (overtakes || isCanvasStop({ name, args })) return 'read'
  if (name === 'switchProject') return 'switch'
  if (isMediaWork({ name, args })) return name === 'nodeTools' ? 'film' : 'work'
  if (readOnly) return 'look'
  return takesLong ? 'work' : 'write'
}

/** What the catalogue tells of a tool's effects. */
export function toldTraits({ readOnly, overtakesWrites, effects }: KnownTool) {
  return {
    sideEffect: effects?.readWhen ? 'mixed' : readOnly ? 'read' : 'write',
    ...effects,
    readLane: typeof overtakesWrites === 'object' ? 'by-arguments' : overtakesWrites ? 'always' : 'no',
  }
}
