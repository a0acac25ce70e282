import { isCanvasStop, isMediaWork } from '#contracts/agent/canvas-control'
import type { ToolTraits } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'

type KnownTool = ToolTraits & { name: string }

/** Calls that overtake the writing ones have a lane of their own. */
export function laneOf({ name, overtakesWrites }: KnownTool, args: JsonRecord) {
  const overtakes =
    typeof overtakesWrites === 'object' ? overtakesWrites.includes(String(args.action)) : overtakesWrites
  if (overtakes || isCanvasStop({ name, args })) return 'read'
  if (isMediaWork({ name, args })) return 'media'
  return name === 'switchProject' ? 'switch' : 'write'
}

/** What the catalogue tells of a tool's effects. */
export function toldTraits({ readOnly, overtakesWrites, effects }: KnownTool) {
  return {
    sideEffect: effects?.readWhen ? 'mixed' : readOnly ? 'read' : 'write',
    ...effects,
    readLane: typeof overtakesWrites === 'object' ? 'by-arguments' : overtakesWrites ? 'always' : 'no',
  }
}
