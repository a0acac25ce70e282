import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import type { AgentMention } from '#contracts/agent/chat-message'
import type { MentionAssetItem } from '#contracts/agent/conversation-requests'
import { failure } from '#contracts/errors'
import { assetMediaKind } from '#contracts/media/file-extensions'
import { filterAsync } from '#contracts/sequential'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import { isNamedById, isPlaceholderLabel } from '#contracts/workspace/placeholder-label'
import { isAppFile } from '#contracts/workspace/project-layout'
import { folderOf, lastSegment } from '#contracts/workspace/workspace-path'
import { translate } from '#runtime-core/translation'

type Entry = Awaited<ReturnType<DesktopWorkspaceFiles['list']>>[number]

const MOST_ITEMS = 200
/** As long as a text may be that is pasted. The model reads a mention anew with every later message. */
const LONGEST_TEXT = 100_000

/** Answers those questions of the chat's mention menu that need the project's files. */
export async function answerMentionQuery(files: DesktopWorkspaceFiles, query: URLSearchParams) {
  const entries = (await files.list()).filter(entry => entry.mime !== 'inode/directory' && !isAppFile(entry))
  const path = query.get('path') ?? ''

  const canvases = () => filterAsync(entries, entry => files.isCanvasFile(entry.path).catch(() => false))

  async function shortText({ path, size }: Entry) {
    if (size > LONGEST_TEXT * 4) return undefined
    const text = String((await files.read(path)).bytes)
    return text.length > LONGEST_TEXT ? undefined : text
  }

  /** By node id; empty for a node whose name tells nothing. */
  async function nodeLabels() {
    const labels = new Map<string, string>()
    for (const canvas of await canvases())
      try {
        for (const { id, data, label } of JSON.parse(String((await files.read(canvas.path)).bytes)).nodes) {
          const name = String(data?.label || label || '').trim()
          labels.set(id, isPlaceholderLabel(name) || isNamedById(name) ? '' : name)
        }
      } catch {
        continue // a broken canvas only names no folders
      }
    return labels
  }

  switch (query.get('operation')) {
    case 'assets': {
      const folder = path.replace(/\/+$/, '') || 'assets'
      const labels = folder === 'assets' ? await nodeLabels() : undefined
      const below = assetsBelow(entries, folder)
      const words = query.get('query')?.trim().toLowerCase() ?? ''
      const items = [...foldersIn(below, folder, labels), ...filesIn(below, folder)]
      return {
        items: items
          .filter(item => `${item.name} ${item.path}`.toLowerCase().includes(words))
          .slice(0, MOST_ITEMS),
      }
    }
    case 'selectAsset': {
      const entry = entries.find(known => known.path === path)
      if (!entry) throw failure('素材不存在', 404)
      const folder = folderOf(path)
      const listed = filesIn(assetsBelow(entries, folder), folder).find(item => item.path === path)
      const { dataType, mimeType } = assetMediaKind(path, entry.mime)
      const text = dataType === 'STRING' ? await shortText(entry) : undefined
      const named = { label: listed?.name ?? lastSegment(path), source: { kind: 'asset', path } } as const
      return {
        id: crypto.randomUUID(),
        ...named,
        // a longer text is a file, which the agent reads in pieces
        ...(text === undefined
          ? { dataType: dataType === 'STRING' ? 'FILE' : dataType, value: { url: path, mimeType } }
          : { dataType, value: text }),
      } satisfies AgentMention
    }
    case 'canvases':
      return (await canvases()).map(({ path: id }) => ({ id, name: id.slice(0, -'.json'.length) }))
    default:
      throw failure('不支持的引用查询')
  }
}

const assetsBelow = (entries: Entry[], folder: string) =>
  entries.filter(({ path }) => path.startsWith('assets/') && path.startsWith(`${folder}/`))

/** `labels` are given where the folders may be those of nodes. */
function foldersIn(below: Entry[], folder: string, labels?: Map<string, string>): MentionAssetItem[] {
  const newest = new Map<string, string>()
  for (const { path, updatedAt } of below) {
    const [segment = '', deeper] = path.slice(folder.length + 1).split('/')
    if (deeper && updatedAt >= (newest.get(segment) ?? '')) newest.set(segment, updatedAt)
  }
  function nameOf(segment: string, time: string) {
    const label = labels?.get(segment)
    if (label !== undefined) return label || `${translate('素材')} · ${timeLabel(time)}`
    return labels && isPlaceholderLabel(segment)
      ? `${translate('已删除的节点')} · ${timeLabel(time)}`
      : segment
  }
  return [...newest].map(([segment, time]) => ({
    type: 'directory',
    path: `${folder}/${segment}`,
    name: nameOf(segment, time),
  }))
}

const KIND_WORDS: Record<string, string> = { IMAGE: '图片', VIDEO: '视频', AUDIO: '音频' }

/** A file whose name tells nothing is called by its kind and time, and numbered where that isn't enough. */
function filesIn(below: Entry[], folder: string): MentionAssetItem[] {
  const files = below
    .filter(({ path }) => !path.includes('/', folder.length + 1))
    .map(entry => {
      const { path, mime, updatedAt } = entry
      const { dataType, mimeType } = assetMediaKind(path, mime)
      const word = translate(KIND_WORDS[dataType] ?? '文件')
      const item = {
        type: 'file' as const,
        path,
        name: assetDisplayName(entry, word),
        dataType,
        mimeType,
        updatedAt,
      }
      return { item, word, fallback: `${word} · ${timeLabel(updatedAt)}` }
    })
  const likeness = ({ item, fallback }: (typeof files)[number]) =>
    `${fallback} ${item.path.split('.').at(-1)!.toLowerCase()}`
  const alike = Map.groupBy(files, likeness)
  return files.map(file => {
    const { item, word, fallback } = file
    const stem = item.name.replace(/\.[a-z\d]{1,12}$/i, '')
    if (stem !== word && !isPlaceholderLabel(stem)) return item
    const others = alike.get(likeness(file))!
    return { ...item, name: others.length > 1 ? `${fallback} · ${others.indexOf(file) + 1}` : fallback }
  })
}

const clock = new Intl.DateTimeFormat('en', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })

const timeLabel = (time: string) =>
  Number.isNaN(Date.parse(time)) ? translate('时间未知') : clock.format(new Date(time))
