import { getCurrentScope, onScopeDispose, shallowReactive } from 'vue'
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { useCanvasGraph, useGraphNodeId, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { isPluginType } from '#renderer/canvas/core/kinds/plugin-kinds'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { parseToolArguments } from './tool-arguments.ts'

/** A function that a node offers to agents and to other nodes, for as long as its body is there. */
export type NodeTool<Schema extends z.ZodObject = z.ZodObject> = {
  /** Lower camel case; callers put "node:" before it. */
  name: string
  /** For agents, in Chinese. */
  description: string
  parameters: Schema
  execute: (args: z.output<Schema>, context: { signal: AbortSignal }) => unknown
}

/** What agents are told of a function. */
export type NodeToolEntry = {
  nodeId: string
  nodeLabel: string
  name: string
  description: string
  parameters: JsonRecord
}

type ToolRecord = Omit<NodeToolEntry, 'nodeLabel' | 'parameters'> & {
  schema: z.ZodObject
  execute: (args: unknown, signal: AbortSignal) => Promise<unknown>
}

/** By node, then by full name, in the order in which they were registered last. */
const registry = perCanvas('nodeTools', () => ({
  /** How often the functions of a node have changed. */
  changes: new Map<string, number>(),
  byNode: shallowReactive(new Map<string, Map<string, ToolRecord>>()),
}))

/** In a node's body, while it is set up: lets it offer functions. Each answer takes its function back. */
export function useNodeTools(nodeId = useGraphNodeId(), graph = useCanvasGraph()) {
  if (!nodeId) throw failure('当前组件不属于画布节点')
  const tools = registry(graph)
  const noteChange = () => tools.changes.set(nodeId, (tools.changes.get(nodeId) ?? 0) + 1)

  return {
    register<Schema extends z.ZodObject>({ name, description, parameters, execute }: NodeTool<Schema>) {
      if (!getCurrentScope()) throw failure('请在节点 setup 中注册 nodeTools')
      if (!/^[a-z][a-zA-Z0-9]{0,63}$/.test(name)) throw failure('节点函数名必须使用小驼峰，最多 64 个字符')
      // plug-ins come without types
      const described = typeof description === 'string' && description.trim()
      if (!described || typeof execute !== 'function' || !(parameters instanceof z.ZodObject))
        throw failure('节点函数需要说明、对象参数和执行方法')
      const fullName = `node:${name}`
      const isOurs = !isPluginType(graph.findNode(nodeId)?.type)
      const schema = isOurs ? closed(parameters) : parameters
      const record: ToolRecord = {
        nodeId,
        name: fullName,
        description: description.trim(),
        schema,
        async execute(args, signal) {
          const parsed = await parseToolArguments(fullName, schema, args, { onlyRejected: true })
          signal.throwIfAborted()
          return execute(parsed, { signal })
        },
      }
      const own = tools.byNode.get(nodeId) ?? new Map<string, ToolRecord>()
      own.delete(fullName) // a new registration comes last
      own.set(fullName, record)
      tools.byNode.set(nodeId, own)
      noteChange()

      const unregister = () => {
        if (own.get(fullName) !== record) return
        own.delete(fullName)
        if (!own.size && tools.byNode.get(nodeId) === own) tools.byNode.delete(nodeId)
        noteChange()
      }
      onScopeDispose(unregister)
      return unregister
    },
  }
}

/** The functions of all nodes on a canvas. */
export function canvasNodeTools(graph: CanvasGraph) {
  const tools = registry(graph)

  function* list(nodeIds: Iterable<string>, names?: readonly string[]): Generator<NodeToolEntry> {
    for (const nodeId of new Set(nodeIds)) {
      const node = graph.findNode(nodeId)
      if (!node) continue
      for (const { name, description, schema } of tools.byNode.get(nodeId)?.values() ?? []) {
        if (names && !names.includes(name)) continue
        yield { nodeId, nodeLabel: nodeDisplayLabel(node), name, description, parameters: jsonSchema(schema) }
      }
    }
  }

  return {
    /** Changes whenever a function of these nodes comes or goes. */
    versionOf: (nodeIds: readonly string[]) =>
      nodeIds.reduce((sum, nodeId) => sum + (tools.changes.get(nodeId) ?? 0), 0),
    list,
    /** The function's answer; null where it gives none. */
    async call(
      { nodeId, name, args }: { nodeId: string; name: string; args: unknown },
      signal = new AbortController().signal,
    ) {
      signal.throwIfAborted()
      const record = tools.byNode.get(nodeId)?.get(name)
      if (!record) throw failure(msg`节点未注册函数 ${name}，请先通过 getNodeTools 查询可用节点函数`)
      if (!graph.findNode(nodeId)) throw failure('节点函数已卸载或不属于本轮画布')
      const answer = await record.execute(args, signal)
      signal.throwIfAborted()
      return answer ?? null
    },
  }
}

const closedForms = new WeakMap<z.ZodObject, z.ZodObject>()

/** Refuses fields that it doesn't name: passed over, a setting would seem to be made. */
function closed<Schema extends z.ZodObject>(schema: Schema) {
  const known = closedForms.get(schema) ?? (schema.def.catchall ? schema : schema.strict())
  closedForms.set(schema, known)
  return known as Schema
}

const schemas = new WeakMap<z.ZodObject, JsonRecord>()

function jsonSchema(schema: z.ZodObject) {
  const known = schemas.get(schema) ?? z.toJSONSchema(schema, { target: 'draft-7', io: 'input' })
  schemas.set(schema, known)
  return known
}
