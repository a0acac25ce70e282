/*
 * Lists what a node puts out and builds a mention from one of these outputs. Ports come from the
 * node's declared source handles and from its stored outputs. Listing and building both get the
 * value through the same reader, so a port is offered by the same rules by which it is later
 * mentioned. Listing never opens a file; a text kept in one is read only when the mention is
 * built.
 */
import type { AgentMention } from '#contracts/agent/chat-message'
import { failure } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'
import { isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import { documentText } from '#creative-core/document-text'
import { documentWords } from '#creative-core/markdown/document-blocks'
import type { MentionOutput } from '#renderer/agent-chat'
import { nodeTextPath } from '#renderer/canvas/core/node/node-asset-paths'
import { isTypedValue, type TypedValue } from '#renderer/canvas/core/ports/typed-values'
import { translateUi } from '#renderer/i18n'
import { mentionNodeLabel, type MentionedNode } from './mention-node-label.ts'

/** A long text is kept in a file of its own. */
export type NodeOutput = TypedValue | { dataType: 'STRING'; textPath: string; value?: undefined }

type Port = { id: string; name: string; dataType: string }

/**
 * Compared with a string's `length`, so an emoji may count as two or more.
 */
const LONGEST_TEXT = 100_000
/** As many bytes tell that a text is too long, in any script. */
export const MENTIONED_TEXT_BYTES = 4 * LONGEST_TEXT + 1

const kindWords = new Map(
  Object.entries({ IMAGE: '图片', VIDEO: '视频', AUDIO: '音频', STRING: '文本', FILE: '文件' }),
)

/**
 * A stored value that fits its type wins, then the text snapshot, then the text's file. The last
 * two serve only text ports: others without a fitting value have no output.
 */
function readNodeOutput(node: MentionedNode, portId: string): NodeOutput | undefined {
  const { outputs, textSnapshot, ...data } = recordOf(node.data)
  const output = recordOf(outputs)[portId]
  if (isTypedValue(output)) {
    if (typeof output.value !== 'object') return output
    const { url, mimeType } = output.value
    // Only these two fields go on into listings and mentions; a duration, for one, is left behind.
    return { dataType: output.dataType, value: { url, mimeType } } as TypedValue
  }
  const declared = sourceHandles(node).find(({ id }) => id === portId)
  // A handle may declare one type or a list of them. A text node's `text` port counts even if no
  // handle declares it.
  if (![declared?.dataType].flat().includes('STRING') && !(isTextNode(node) && portId === 'text')) return
  // An empty snapshot is an answer as well: the file isn't consulted then, and the port is listed
  // as unavailable.
  if (typeof textSnapshot === 'string') return { dataType: 'STRING', value: textSnapshot }
  const textPath = nodeTextPath(node.id, data.textPath)
  if (textPath) return { dataType: 'STRING', textPath }
}

/** A node's outputs, named so that a person can choose among them. */
export function nodeOutputPorts(node: MentionedNode): MentionOutput[] {
  const counts = new Map<string, number>()
  return ports(node).map(port => {
    const output = readNodeOutput(node, port.id)
    // The type of the value that is there goes before the declared one, which may be the first of
    // several.
    const dataType = output?.dataType ?? port.dataType
    const word = kindWords.get(dataType) ?? '输出'
    // Ports with a name of their own are counted too: after one named picture, the first unnamed
    // one is 图片 2.
    counts.set(word, (counts.get(word) ?? 0) + 1)
    // Audio has an address as well, but nothing to show as a picture.
    const media = typeof output?.value === 'object' && dataType !== 'AUDIO' ? output.value : undefined
    return {
      id: port.id,
      name: isPlaceholderLabel(port.name)
        ? `${translateUi(word)} ${counts.get(word)}`
        : translateUi(port.name),
      dataType,
      preview: previewOf(output),
      available: output !== undefined && output.value !== '',
      ...(media && media.url.length <= 4096 && media.mimeType.length <= 128 && { thumbnail: media }),
    }
  })
}

/** A mention holds what the output is now, whatever becomes of the node. */
export async function buildOutputMention(
  node: MentionedNode,
  canvasId: string,
  outputId: string,
  readText: (path: string) => Promise<string>,
): Promise<AgentMention> {
  // An id that is no longer among the ports leaves `output` undefined and ends in the second
  // failure below.
  const port = nodeOutputPorts(node).find(({ id }) => id === outputId)
  const output = port && readNodeOutput(node, outputId)
  const held = output && ('textPath' in output ? await readText(output.textPath) : output.value)
  // The limit applies to what this returns, not to the text as stored.
  const value = typeof held === 'string' ? documentText(held) : held
  if (typeof value === 'string' && value.length > LONGEST_TEXT)
    throw failure('文本引用最多支持 100000 个字符，请缩小内容后重试')
  // `false` and 0 are content and pass; a text of nothing but spaces is not. A text in a file was
  // listed as available unread, so it may turn out empty only here.
  if (!output || value === undefined || (typeof value === 'string' && !value.trim()))
    throw failure('这个输出暂无内容，请重新选择')
  const [nodeName, outputName] = [mentionNodeLabel(node), port.name]
  const canvasName = canvasNameOf(canvasId).slice(0, 255)
  return {
    id: crypto.randomUUID(),
    label: `${nodeName} · ${outputName}`.slice(0, 500),
    source: { kind: 'canvas', canvasId, canvasName, nodeId: node.id, nodeName, outputId, outputName },
    dataType: output.dataType,
    value,
  }
}

export const canvasNameOf = (canvasId: string) => canvasId.replace(/\.json$/i, '')

/**
 * Declared ports come first, then stored outputs that no handle declares. An id in both is listed
 * once, under its handle's label.
 */
function ports(node: MentionedNode): Port[] {
  const declared = sourceHandles(node).map(({ id, label, dataType }) => ({
    id: id as string,
    name: (typeof label === 'string' && label.slice(0, 160)) || (id as string),
    dataType: String([dataType].flat()[0] ?? ''),
  }))
  const others = Object.entries(recordOf(recordOf(node.data).outputs)).flatMap(([id, output]) =>
    isRecord(output) && id !== 'toJSON' && !declared.some(port => port.id === id)
      ? { id, name: id, dataType: String(output.dataType ?? '') }
      : [],
  )
  if (declared.length || others.length) return [...declared, ...others]
  // With no ports otherwise, a text node still offers its text, provided there is a snapshot or a
  // file to take it from.
  return readNodeOutput(node, 'text') ? [{ id: 'text', name: '文本输出', dataType: 'STRING' }] : []
}

/**
 * An address is told by its last part: 'assets/n/a.png' gives 'a.png'. Values are cut before they
 * are worked on, so that a huge one costs little, and texts once more to 160 characters.
 */
function previewOf(output?: NodeOutput) {
  if (!output) return translateUi('暂无输出')
  if ('textPath' in output) return translateUi('文本内容')
  const { value } = output
  return typeof value === 'object'
    ? value.url.slice(-160).split('/').at(-1)!
    : documentWords(String(value).slice(0, 2000)).slice(0, 160)
}

/**
 * Handles come from the canvas's data in any shape. Only those with a string id pass, on which the
 * casts in `ports` rely.
 */
function sourceHandles(node: MentionedNode) {
  const { handles } = recordOf(node.data)
  const all: unknown[] = Array.isArray(handles) ? handles : []
  return all.filter(isRecord).filter(({ type, id }) => type === 'source' && typeof id === 'string')
}

const isTextNode = ({ type }: MentionedNode) => type === 'remote-textNode'
