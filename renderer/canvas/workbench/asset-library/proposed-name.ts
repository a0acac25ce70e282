import type { SavableOutput } from '#renderer/canvas/core/services/canvas-services'

/** A node's name, with the ending of what it holds. */
export function proposedName(name: string, { output: { dataType, value }, sourcePath }: SavableOutput) {
  const ofText = sourcePath ? '.md' : '.txt'
  const ofValue = dataType === 'STRING' ? ofText : '.json'
  const ending = typeof value === 'object' ? (/\.[^/\\.]*$/.exec(value.url)?.[0] ?? '') : ofValue
  return name.endsWith(ending) ? name : name + ending
}
