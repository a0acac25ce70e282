/*
 * Keeps the server's MCP status for the settings and changes it on request. Every request goes
 * through run, which lets one be current at a time and alone writes status, busy and error. A
 * reading gives way to whatever comes next, while a change can't be interrupted and is followed by
 * a new reading. Readings also start at once on setup, and when the settings or the connection
 * revision change.
 */
import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { mcpAccessApi, mcpPagesApi } from '#contracts/api/mcp'
import { failure, statusOf } from '#contracts/errors'
import { MCP_SETTINGS_CHANGED, parseMcpStatus, type McpStatus } from '#contracts/mcp/mcp-status'
import { mcpSettings, updateMcpSettings } from '#renderer/app-settings'
import { isCancellation } from '#renderer/kit'
import { mcpConnectionRevision } from '#renderer/page'
import { ask } from '#renderer/requests'
import { workInScope } from '#renderer/scope'

export type McpAccess = ReturnType<typeof useMcpAccess>

/**
 * The keys are also the kinds of work that busy can name.
 */
const FAILED = { loading: '读取 MCP 状态失败', toggling: '更新 MCP 状态失败', generating: '生成令牌失败' }
const invalidReply = () => failure('未收到有效的 MCP 响应，请刷新后重试', 502)
const changedMeanwhile = () => failure('MCP 状态已变化，请刷新后重试', 409)

/** The switch and the token, which are the server's. A change makes a reading that still runs stale. */
export function useMcpAccess() {
  const status = ref<McpStatus>()
  const connectedPages = ref(0)
  const busy = ref<keyof typeof FAILED>()
  const isChanging = computed(() => !!busy.value && busy.value !== 'loading')
  const error = ref('')
  const work = workInScope()
  let running = new AbortController()
  let isGone = false
  onScopeDispose(() => {
    isGone = true
    running.abort()
  })

  /** As `ask` answers it, if it holds together. */
  async function checked(answer: Promise<McpStatus>) {
    const parsed = parseMcpStatus(await answer)
    if (!parsed?.desktop) throw invalidReply()
    return parsed
  }

  // Answers true only if the reply was taken over. False can mean refused, overtaken or failed,
  // and only a failure that the user should see sets error.
  async function run(kind: keyof typeof FAILED, request: (signal: AbortSignal) => Promise<McpStatus>) {
    if (isGone || isChanging.value) return false
    running.abort()
    const { signal } = (running = new AbortController())
    busy.value = kind
    error.value = ''
    try {
      const next = await request(signal)
      // A reply can still arrive after the abort, and must not overwrite what a newer run has set.
      signal.throwIfAborted()
      status.value = next
      // Brings the app's settings in line with the server. The watcher below may then read once
      // more, but with equal values this line does nothing, so it ends there.
      if (next.enabled !== mcpSettings.value.enabled) void updateMcpSettings({ enabled: next.enabled })
      return true
    } catch (thrown) {
      // who isn't signed in looks around, and hears of it when something is pressed
      const isExpected =
        signal.aborted || isCancellation(thrown) || (kind === 'loading' && statusOf(thrown) === 401)
      if (!isExpected) error.value = (thrown as Error).message || FAILED[kind]
      return false
    } finally {
      // An overtaken run leaves busy alone, as it already belongs to the newer one.
      if (!signal.aborted) busy.value = undefined
    }
  }

  const refreshMcpStatus = () =>
    run('loading', async signal => {
      const [{ enabled, connections }, next] = await Promise.all([
        ask(mcpPagesApi.status, {}, { signal, work }),
        checked(ask(mcpAccessApi.read, {}, { signal, work })),
      ])
      // The two answers come from separate requests, so the switch may have been flipped between
      // them.
      if (enabled !== next.enabled) throw changedMeanwhile()
      connectedPages.value = connections.length
      return next
    })

  async function change(...asked: Parameters<typeof run>) {
    // By now run has cleared busy; before that, isChanging would have turned this reading away.
    if (await run(...asked)) await refreshMcpStatus()
  }

  const setCanvasAccess = (enabled: boolean) =>
    change('toggling', async signal => {
      const next = await checked(ask(mcpAccessApi.setEnabled, { enabled }, { signal, work }))
      if (next.enabled !== enabled) throw changedMeanwhile()
      return next
    })

  // the user may have let an agent in through its own link
  useEventListener(window, MCP_SETTINGS_CHANGED, refreshMcpStatus)
  watch([mcpConnectionRevision, () => mcpSettings.value.enabled], refreshMcpStatus, { immediate: true })

  return {
    status,
    connectedPages,
    busy,
    isChanging,
    error,
    refreshMcpStatus,
    setCanvasAccess,
    generateMcpToken: () =>
      change('generating', signal => checked(ask(mcpAccessApi.renewToken, {}, { signal, work }))),
    isGone: () => isGone,

    /** Switches access on if need be, and answers the token; nothing when that failed. */
    async ensureMcpReady() {
      if (isChanging.value) return
      if (!status.value?.enabled) await setCanvasAccess(true)
      // The error may also come from the reading that follows the switch, so a token counts only
      // if that went well too.
      return isGone || error.value ? undefined : status.value?.token
    },
  }
}
