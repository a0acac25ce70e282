// i18n-ignore-file: written for models
import { isCanvasStop } from '#contracts/agent/canvas-control'
import type { JsonRecord } from '#contracts/json'

/** They don't wait for writes. */
export const readLaneTools = new Set([
  ...[
    'getToolCatalog',
    'getAppState',
    'listProjects',
    'getInspirationLibraryCatalog',
    'listGenerationModels',
  ],
  ...[
    'quoteGeneration',
    'listWorkspaceProjects',
    'listProjectCanvases',
    'readProjectCanvas',
    'listCharacters',
  ],
  ...['listGenerationHistory', 'listPendingGenerations', 'getAccountStatus', 'listTrash'],
])

const readLaneActions: Record<string, string[]> = {
  workspaceFiles: ['list', 'readText'],
  assetMetadata: ['listTags'],
}

/** An address that is bound to one project doesn't have them. */
export const projectCrossingTools = new Set([
  ...['listWorkspaceProjects', 'listProjectCanvases', 'readProjectCanvas'],
  ...['listCharacters', 'listTrash', 'restoreTrash', 'createProject'],
])

const readOnlyTools = new Set([
  ...readLaneTools,
  ...['webFetch', 'webSearch', 'inspectImage', 'inspectVideo', 'ffprobe', 'getCanvas', 'findCanvasNodes'],
  ...['getCanvasNodes', 'getCanvasEdges', 'getNodeTools', 'getDocument', 'estimateGroup', 'quoteCanvasNode'],
  'inspectCanvasImages',
])

const CHARGEABLE_NODE_FUNCTIONS = ['node:generateImage', 'node:generateVideo', 'node:generateInpaint']
const MODEL_CALLING_NODE_FUNCTIONS = ['node:generateText', 'node:runDirector']

const particulars: Record<string, JsonRecord> = {
  workspaceFiles: {
    readWhen: 'action 为 list、readText 或 readBinary',
    writeWhen: 'action 为 writeText、writeBinary、mkdir、copy、rename 或 remove',
    requiresConfirmation: true,
  },
  searchInspirationLibrary: {
    readWhen: '没有设置 saveReference 和 saveReferences',
    writeWhen: '设置 saveReference 或 saveReferences 时把参考图写入工作区',
    requiresConfirmation: false,
  },
  assetMetadata: {
    readWhen: 'action 为 listTags',
    writeWhen: 'action 为 rename 或 setTags',
    requiresConfirmation: false,
  },
  nodeTools: {
    readWhen: '只读取或修改设置的节点函数，如 node:getConfig、node:setConfig、node:setPrompt',
    writeWhen: '修改节点内容或启动任务的节点函数',
    mayCharge: true,
    chargeableNodeFunctions: CHARGEABLE_NODE_FUNCTIONS,
    modelCallingNodeFunctions: MODEL_CALLING_NODE_FUNCTIONS,
    requiresConfirmation: true,
  },
  writeDocument: { requiresConfirmation: true },
}

export function laneOf(name: string, args: JsonRecord) {
  const isReadLaneCall = readLaneActions[name]?.includes(String(args.action)) ?? readLaneTools.has(name)
  if (isReadLaneCall || isCanvasStop({ name, args })) return 'read'
  return name === 'switchProject' ? 'switch' : 'write'
}

/** What the catalogue tells of a tool's effects. */
export function traitsOf(name: string) {
  const isMixed = particulars[name]?.readWhen
  return {
    sideEffect: isMixed ? 'mixed' : readOnlyTools.has(name) ? 'read' : 'write',
    ...particulars[name],
    readLane: readLaneTools.has(name) ? 'always' : name in readLaneActions ? 'by-arguments' : 'no',
  }
}
