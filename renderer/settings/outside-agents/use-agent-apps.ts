/*
 * Lists the agent apps with what the desktop bridge found out about each, and carries out the ways
 * to connect one. Each new access.status makes the bridge look at the apps again, and the rows are
 * computed from its answer. Writing a config or preparing a plugin goes through withToken, which
 * first has access switched on and gets the token. Copying goes through copyWithDialog, which
 * keeps the text in manualCopy if the clipboard refuses it.
 */
import { ElMessage } from 'element-plus'
import { computed, ref, shallowRef, watch } from 'vue'
import type { BridgeRequests } from '#contracts/desktop/bridge'
import { msg } from '#contracts/i18n/message'
import {
  canvasPluginClientIds,
  mcpClientApps,
  packageClientIds,
  type AgentAppId,
} from '#contracts/mcp/agent-apps'
import { agentDocs } from '#contracts/mcp/agent-docs'
import { mcpClientConfigSnippet } from '#contracts/mcp/server-entry'
import { translateUi } from '#renderer/i18n'
import { copyText, untilNextRun } from '#renderer/kit'
import { WEBSITE } from '#renderer/page'
import type { McpAccess } from './use-mcp-access.ts'

export type ManualCopy = { text: string; label: string; sensitive: boolean }

/** The first that fits a file's name counts. */
const FILE_NAMES: [AgentAppId, RegExp][] = [
  ['portable', /cursor/i],
  ['claude-code', /claude/i],
  ['codex', /codex/i],
  ['workbuddy', /work.?buddy/i],
  ['deepseek-harness', /deepseek/i],
  ['antigravity', /antigravity/i],
]

/**
 * missing has no note of its own, so such a row falls back to saying that the app was detected, or
 * to nothing.
 */
const NOTES = {
  current: { text: '已配置', tone: 'is-success' },
  outdated: { text: '需要更新', tone: 'is-warning' },
  missing: undefined,
}

/** The agent apps that the section offers, and the ways to connect one. */
export function useAgentApps(access: McpAccess, initialClient: () => string | undefined) {
  // May be undefined, so reading goes through optional calls; applyClientConfig and
  // prepareClientPlugin need it to be there.
  const desktop = window.quorDesktop
  const endpoint = `${location.origin}/mcp`
  const found = shallowRef<ReturnType<BridgeRequests['mcpAgents']>>([])
  const expanded = ref<AgentAppId>()
  const applying = ref(false)
  /** What the clipboard didn't take. */
  const manualCopy = ref<ManualCopy>()

  // An id that isn't among the offered apps closes whatever was expanded.
  watch(initialClient, id => (expanded.value = canvasPluginClientIds.find(known => known === id)), {
    immediate: true,
  })
  watch(access.status, async status => {
    // Taken before the await, so that a newer status can mark this run stale while the bridge is
    // still answering.
    const signal = untilNextRun()
    // the rows keep their notes when that fails
    const agents = await desktop?.mcpAgents({ endpoint, token: status?.token ?? '' }).catch(() => undefined)
    if (agents && !signal.aborted) found.value = agents
  })

  const rows = computed(() =>
    canvasPluginClientIds
      .map(id => {
        const { label, file } = mcpClientApps[id]
        // For example, a detected app with a current config but no token at hand ends up without a
        // state: isCurrent is false and the note says only that it was detected.
        const { detected = false, config } = found.value.find(({ client }) => client === id) ?? {}
        // without a token to compare, the entry may hold another account's, whose agents are turned away
        const state = config?.state === 'current' && !access.status.value?.token ? undefined : config?.state
        return {
          id,
          label,
          detected,
          location: config?.path ?? `${label} · ${file}`,
          isCurrent: state === 'current',
          note: NOTES[state ?? 'missing'] ?? (detected ? { text: '已检测到', tone: '' } : undefined),
          hasPackage: !!desktop && packageClientIds.some(other => other === id),
        }
      })
      .sort((one, other) => Number(other.detected) - Number(one.detected)),
  )

  // Says nothing once the scope of access is gone, as work that was started there may end later.
  const tell = (type: 'success' | 'warning' | 'error', message: string) =>
    access.isGone() || ElMessage({ type, message })

  async function copyWithDialog(text: string, key: string, sensitive: boolean) {
    const label = translateUi(key)
    try {
      await copyText(text)
      tell('success', translateUi(msg`${label}已复制`))
    } catch {
      manualCopy.value = { text, label, sensitive }
    }
  }

  /** `work` answers what to say when it has succeeded. */
  async function withToken(failed: string, work: (token: string) => Promise<string>) {
    // One flag covers all apps, so a second press is ignored while a config or plugin is under
    // way.
    if (applying.value) return
    applying.value = true
    try {
      const token = await access.ensureMcpReady()
      // Without a token nothing is said here, because access keeps its own error.
      if (token) tell('success', await work(token))
    } catch (error) {
      tell('error', translateUi((error as Error).message || failed))
    } finally {
      applying.value = false
    }
  }

  return {
    endpoint,
    rows,
    expanded,
    applying,
    manualCopy,

    applyClientConfig: (client: AgentAppId) =>
      withToken('写入配置失败', async token => {
        const { restart } = await desktop!.applyMcpConfig({ client, endpoint, token })
        // Not waited for. The fresh status sets off the watcher above, which reads the configs
        // again, so the row can show what was just written.
        void access.refreshMcpStatus()
        return restart
          ? translateUi(msg`重新打开 ${mcpClientApps[client].label} 后生效`)
          : translateUi('已配置')
      }),

    prepareClientPlugin: (client: AgentAppId) =>
      withToken('无法生成插件包', async token => {
        await desktop!.prepareCanvasPlugin({ client, endpoint, token })
        return translateUi('插件已准备好。按使用文档完成安装。')
      }),

    async copyClientConfig(client: AgentAppId) {
      const token = await access.ensureMcpReady()
      if (!token) return
      // A launcher that can't be had doesn't stop the copy; the snippet is then made with null, or
      // with undefined where there is no desktop.
      const launcher = await desktop?.mcpLauncher().catch(() => null)
      await copyWithDialog(
        mcpClientConfigSnippet(
          client,
          { endpoint, token, launcher },
          import.meta.env.VITE_OPENCODE_SCHEMA_URL,
        ),
        '连接配置',
        true,
      )
    },

    copyAgentInstruction: () =>
      copyWithDialog(
        translateUi(msg`按 ${agentDocs(WEBSITE).guide} 使用画布。先确认能读取当前画布，再等待我的指令。`),
        'Agent 接入说明',
        false,
      ),
    copyToken: () => copyWithDialog(access.status.value?.token ?? '', 'MCP 访问令牌', true),

    /** Only its name is looked at. */
    recognizeAgentFile(file?: File) {
      if (!file) return
      // The order of FILE_NAMES decides when two patterns fit: “claude-cursor.json” counts as
      // portable, not as claude-code.
      const id = FILE_NAMES.find(([, pattern]) => pattern.test(file.name))?.[0]
      if (!id) return void tell('warning', translateUi('没有识别到对应的 Agent，请从下面选择'))
      expanded.value = id
      tell('success', translateUi(msg`已识别 ${mcpClientApps[id].label}`))
    },
  }
}
