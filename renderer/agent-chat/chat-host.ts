import { inject, type InjectionKey } from 'vue'
import type { MentionPicker } from './mentions/mention-picker.ts'

/** What the chat is given by the page that it stands on. Another project is another page, with a chat of its own. */
export type ChatHost = {
  directory: string
  mentions: MentionPicker
  /** On the canvas in front. */
  canvasNodeExists: (id: string) => boolean
  /** The window floats within the page, and keeps above the controls at its bottom. */
  page: () => HTMLElement
  controls: () => HTMLElement | undefined
}

export const chatHost: InjectionKey<ChatHost> = Symbol('chatHost')

export const useChatHost = () => inject(chatHost)!
