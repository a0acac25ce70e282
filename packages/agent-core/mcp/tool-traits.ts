// i18n-ignore-file: written for models
import { isCanvasStop } from '#contracts/agent/canvas-control'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'

type Traits = Pick<AgentToolDefinition, 'name' | 'readOnly' | 'overtakesWrites'>

/** These overtake writes only for some of what they do. */
const readLaneActions: Record<string, string[]> = {
  workspaceFiles: ['list', 'readText'],
  assetMetadata: ['listTags'],
}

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

export function laneOf({ name, overtakesWrites }: Traits, args: JsonRecord) {
  const isReadLaneCall = readLaneActions[name]?.includes(String(args.action)) ?? overtakesWrites
  if (isReadLaneCall || isCanvasStop({ name, args })) return 'read'
  return name === 'switchProject' ? 'switch' : 'write'
}

/** What the catalogue tells of a tool's effects. */
export function traitsOf({ name, readOnly, overtakesWrites }: Traits) {
  const isMixed = particulars[name]?.readWhen
  return {
    sideEffect: isMixed ? 'mixed' : readOnly ? 'read' : 'write',
    ...particulars[name],
    readLane: overtakesWrites ? 'always' : name in readLaneActions ? 'by-arguments' : 'no',
  }
}
