/*
 * Chooses the icon of a tool call, by its name where a pattern fits and otherwise by its kind.
 */
import {
  PhFileText,
  PhGlobeSimple,
  PhLightning,
  PhMagnifyingGlass,
  PhPencilSimpleLine,
  PhSquaresFour,
  PhTerminalWindow,
} from '@phosphor-icons/vue'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { toolCallKind } from './tool-call-texts.ts'

const byKind = { command: PhTerminalWindow, search: PhMagnifyingGlass, read: PhFileText, action: PhLightning }
/**
 * Tried before the kind: webFetch is a read, yet gets the globe. The last two match beginnings, so
 * editDocument gets the pencil.
 */
const byName = [
  [/^(webFetch|browser)$/, PhGlobeSimple],
  [/^getCanvas/, PhSquaresFour],
  [/^(write|edit)/, PhPencilSimpleLine],
] as const

export const toolIcon = (tool: AgentToolCall) =>
  byName.find(([names]) => names.test(tool.name))?.[1] ?? byKind[toolCallKind(tool)]
