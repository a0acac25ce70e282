/*
 * Sets out what goes in and out of a browser session: the actions of an agent, the input of a
 * watching user, and the state and events sent back. Both request schemas are unions told apart by
 * one field, `action` or `type`, and built from small shared rules by two helper functions. The
 * runtime parses requests with them, so the code behind it works with the output types, where
 * defaults are already filled in.
 */
import { z } from 'zod'
import { webAddress } from '#contracts/web-address'

export type BrowserAction = z.output<typeof browserActionSchema>
export type BrowserInput = z.output<typeof browserInputSchema>

export type BrowserSessionState = {
  browserSessionId: string
  /** In a window; else headless. Fixed for the session's life. */
  visible: boolean
  tabId: string
  url: string
  title: string
  canGoBack: boolean
  canGoForward: boolean
  status: 'running' | 'closed'
}

/** `width` and `height` are also the space in which the user's mouse is given. */
export type BrowserFrame = {
  type: 'frame'
  sessionId: string
  tabId: string
  data: string
  mimeType: 'image/jpeg'
  width: number
  height: number
}

export type BrowserEvent =
  | BrowserFrame
  | { type: 'state'; session: BrowserSessionState }
  | { type: 'error'; message: string }
  | { type: 'closed'; sessionId: string }

export const MODIFIERS = ['Alt', 'Control', 'Meta', 'Shift'] as const
export const DIRECTIONS = ['up', 'down', 'left', 'right'] as const

/**
 * `refine` only tests the address, so the text goes on as it was given.
 */
const url = z.string().refine(text => webAddress(text), '仅支持不含账号密码的 HTTP/HTTPS 网页地址')
const id = z.string().min(1).max(100)
const key = z.string().min(1).max(50)
/**
 * Empty text is fine for an agent's `type`; the user's `text` input adds a minimum of one.
 */
const text = z.string().max(20_000)
const offset = z.int().min(0).default(0)

/**
 * Strict, so a field that the action doesn't know is refused: `open` with an `offset` fails. Each
 * action may name its session.
 */
const action = <Name extends string, Shape extends z.ZodRawShape>(name: Name, shape: Shape) =>
  z.strictObject({ action: z.literal(name), browserSessionId: z.uuid().optional(), ...shape })

/** What an agent may ask of its browser. */
export const browserActionSchema = z.discriminatedUnion('action', [
  action('open', { visible: z.boolean().optional(), url: url.optional() }),
  action('navigate', { url }),
  action('snapshot', { offset }),
  action('read', { offset }),
  action('click', { ref: id }),
  action('hover', { ref: id }),
  action('type', { ref: id, text }),
  action('pressKey', { key }),
  action('scroll', { direction: z.enum(DIRECTIONS), amount: z.int().min(1).max(10_000).default(600) }),
  action('screenshot', {}),
  action('tabs', { offset }),
  action('newTab', { url: url.optional() }),
  action('selectTab', { tabId: id }),
  action('closeTab', { tabId: id.optional() }),
  action('close', {}),
])

const input = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.strictObject({ type: z.literal(type), ...shape })
/**
 * Coarse limits on the number alone; with a picture 1280 wide, x = 1280 still passes here.
 */
const inside = z.number().min(0).max(100_000)
const anywhere = z.number().min(-100_000).max(100_000) // a drag may leave the picture
const delta = z.number().min(-10_000).max(10_000)
/**
 * As many as there are names, but repeats aren't ruled out: `['Alt', 'Alt']` passes.
 */
const modifiers = z.array(z.enum(MODIFIERS)).max(4).optional()
const press = {
  button: z.enum(['left', 'right', 'middle']).default('left'),
  clickCount: z.literal([1, 2]).default(1),
  modifiers,
}

/** What a user who watches may do. */
export const browserInputSchema = z.discriminatedUnion('type', [
  input('mouse', { event: z.enum(['move', 'down', 'up']), x: anywhere, y: anywhere, ...press }),
  input('click', { x: inside, y: inside, ...press }),
  input('wheel', { x: inside, y: inside, deltaX: delta, deltaY: delta, modifiers }),
  input('key', { key, event: z.enum(['down', 'up', 'press']).default('press'), modifiers }),
  input('text', { text: text.min(1) }),
  input('release', {}),
  input('navigate', { url }),
  input('back', {}),
  input('forward', {}),
  input('reload', {}),
])

/** Without a path, an installed browser is looked for. */
export const browserConfigSchema = z.strictObject({ executablePath: z.string().trim().max(4096).default('') })
