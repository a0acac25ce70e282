/**
 * A failed call of one of these can't have changed anything. A log also names tools that are no longer offered, or not on
 * this device, so no definition would tell.
 */
const READ_ONLY_TOOLS: ReadonlySet<string> = new Set([
  'getCanvas',
  'getCanvasNodes',
  'getCanvasEdges',
  'findCanvasNodes',
  'getNodeTools',
  'getAppState',
  'listWorkspaceFiles',
  'readWorkspaceFile',
  'read',
  'ls',
  'find',
  'grep',
  'webSearch',
  'webFetch',
  'probeMedia',
  'ffprobe',
  'inspectImage',
  'inspectCanvasImages',
  'inspectVideo',
  'analyzeAudioSilence',
  'inspectReference',
  'getDocument',
  'readDocument',
  'openDocument',
  'listGenerationModels',
  'quoteGeneration',
  'getSubAgents',
  'waitSubAgents',
  'report',
  'askUser',
])

/** Whether a call that was cut off may have changed something. */
export function hasLastingEffect({ name, args = {} }: { name: string; args?: Record<string, unknown> }) {
  if (name === 'searchInspirationLibrary') return Boolean(args.saveReference || args.saveReferences)
  return !READ_ONLY_TOOLS.has(name)
}
