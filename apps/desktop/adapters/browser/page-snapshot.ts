import type { ElementHandle, Page, SerializedAXNode } from 'puppeteer-core'
import { failure } from '#contracts/errors'

type PlacedNode = { node: SerializedAXNode; depth: number }

const PAGE_SIZE = 60
const MAX_TEXT = 500
const MAX_DEPTH = 8

/** A page as a list of what it offers, and the refs by which an agent names its elements. */
export class PageSnapshot {
  #version = 0
  #nodes: PlacedNode[] | null = null
  #refs = new Map<string, ElementHandle>()

  /** Whatever may have changed the page calls this: the agent has to look again. */
  drop() {
    this.#version++
    this.#nodes = null
    this.#refs.forEach(dispose)
    this.#refs.clear()
  }

  /** Offset 0 looks anew; later offsets go on in the same look. */
  async read(page: Page, offset: number) {
    if (!offset) this.drop()
    const version = this.#version
    if (!offset) {
      const root = await page.accessibility.snapshot({ includeIframes: true })
      if (version !== this.#version) throw pageChanged()
      this.#nodes = root ? flatten(root, 0) : []
    }
    if (!this.#nodes) throw failure('页面已变化，请从 offset: 0 重新读取快照')
    const total = this.#nodes.length
    if (offset > total) throw failure('快照 offset 超出内容范围')

    const shown = this.#nodes.slice(offset, offset + PAGE_SIZE)
    // a node whose element has gone is listed without a ref
    const handles = await Promise.all(shown.map(({ node }) => node.elementHandle().catch(() => null)))
    if (version !== this.#version) {
      handles.forEach(dispose)
      throw pageChanged()
    }
    const lines = shown.map((placed, index) => lineOf(placed, this.#keep(handles[index], offset + index + 1)))
    const nextOffset = offset + lines.length < total ? offset + lines.length : null
    const notices = [
      '名称和数值超过 500 字符时已截断；完整正文使用 read。',
      nextOffset ? '快照已分页，继续调用 snapshot 并使用 nextOffset。' : '',
    ]
    return { snapshot: lines.join('\n'), offset, nextOffset, total, notice: notices.join('') }
  }

  /** The element of a ref, and the address of the link that it lies in. */
  async element(ref: string) {
    const handle = this.#refs.get(ref)
    const found = await handle
      ?.evaluate(
        element => element.isConnected && { link: element.closest?.('a[href]')?.getAttribute('href') },
      )
      .catch(() => null) // its document has gone
    if (!handle || !found) throw failure('元素引用已失效，请重新读取 snapshot 后操作')
    return { handle, link: found.link }
  }

  #keep(handle: ElementHandle | null | undefined, position: number) {
    if (!handle) return ''
    const ref = `r${this.#version}_${position}`
    dispose(this.#refs.get(ref))
    this.#refs.set(ref, handle)
    return ref
  }
}

function flatten(node: SerializedAXNode, depth: number, list: PlacedNode[] = []) {
  list.push({ node, depth })
  for (const child of node.children ?? []) flatten(child, depth + 1, list)
  return list
}

function lineOf({ node: { role, name = '', value, disabled, checked }, depth }: PlacedNode, ref: string) {
  const quoted = (text: string | number) => JSON.stringify(String(text).slice(0, MAX_TEXT))
  const words = [
    ref && `[${ref}]`,
    role,
    quoted(name),
    value !== undefined && `value=${quoted(value)}`,
    disabled && 'disabled',
    checked !== undefined && `checked=${checked}`,
  ]
  return '  '.repeat(Math.min(depth, MAX_DEPTH)) + words.filter(Boolean).join(' ')
}

const pageChanged = () => failure('页面已变化，请重新读取快照')

/** A handle of a page that has gone needs no freeing. */
const dispose = (handle?: ElementHandle | null) => void handle?.dispose().catch(() => {})
