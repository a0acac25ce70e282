import { until, useIntervalFn } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from 'vue'
import { isConversationPath, NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type { AgentConversationSummary } from '#contracts/agent/conversation-requests'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { failure, statusOf } from '#contracts/errors'
import { warn } from '#renderer/agent-chat/outgoing/use-writing'
import { type AgentClient, reasonOf } from '#renderer/agent-chat/server/agent-client'
import type { ConversationDraft, Written } from '#renderer/agent-chat/drafts/conversation-draft'
import {
  draftOf,
  forgetDraft,
  giveBack,
  lastWrittenIn,
  moveDraft,
  setAside,
  unsentTitle,
} from '#renderer/agent-chat/drafts/kept-drafts'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { isConversationName, NAME_RULE, shownName } from './conversation-name.ts'

/** A conversation that the user has opened. Only one is shown, and there is no strip of them. */
export type AgentChatTab = {
  key: number
  name: string
  /** Absent on the blank tab, until its first message. */
  file?: string
  parentFile?: string
  /** What its conversation begins with when it is shown. */
  session?: ConversationView
  draft: ConversationDraft
  running?: boolean
  admitting?: boolean
  attention?: boolean
}

const LOOK_EVERY_MS = 5000

/** One at a time. Only a list gives way to another. */
type Operation = { abort: AbortController; lists: boolean; blocks: boolean }

/** The project's conversations, and those of them that are open. */
export function useConversationTabs(client: AgentClient) {
  const tabs = shallowRef<AgentChatTab[]>([])
  const activeKey = ref(0)
  const activeTab = computed(() => tabs.value.find(({ key }) => key === activeKey.value))
  const history = ref<AgentConversationSummary[]>([])
  /** One that has no message yet goes by what waits to be sent there; without that, there is nothing to come back to. */
  const shown = computed(() =>
    history.value.flatMap(row => {
      if (!row.blank || row.name !== NEW_CONVERSATION_NAME) return row
      const name = unsentTitle(client.directory, row.file)
      return name || row.file === activeTab.value?.file ? { ...row, name: name || row.name } : []
    }),
  )
  const isLive = (tab: AgentChatTab) => tab === activeTab.value || tab.admitting
  const loaded = ref(false)
  /** Why the first list couldn't be read; a message key. */
  const problem = ref('')
  const operation = shallowRef<Operation>()
  const changing = computed(() => operation.value?.lists === false)
  let lastKey = 0

  activate(addTab())
  void look()
  useIntervalFn(() => void (isAtWork() && look()), LOOK_EVERY_MS)
  onScopeDispose(() => operation.value?.abort.abort())

  /** Only what is shown has a stream, as there can't be many: how the others are doing is in the list. */
  const isAtWork = () =>
    history.value.some(({ file, status }) => status && file !== activeTab.value?.file) ||
    tabs.value.some(tab => tab.running && !isLive(tab))

  async function look() {
    const reply = await client.list(false, AbortSignal.timeout(LOOK_EVERY_MS)).catch(() => undefined)
    if (!reply || operation.value) return // the next look tells
    history.value = reply.data
    for (const tab of tabs.value) {
      // one that is shown tells by itself
      if (isLive(tab)) continue
      const status = reply.data.find(({ file }) => file === tab.file)?.status
      Object.assign(tab, { running: status !== undefined, attention: status === 'inputRequired' })
    }
  }

  function addTab(view?: ConversationView) {
    const { name = NEW_CONVERSATION_NAME, file, parentFile } = view ?? {}
    const tab = shallowReactive<AgentChatTab>({
      key: ++lastKey,
      name,
      file,
      parentFile,
      draft: draftOf(client.directory, file),
    })
    tabs.value = [...tabs.value, tab]
    return tab
  }

  function activate(tab: AgentChatTab, view?: ConversationView) {
    for (const each of tabs.value) each.session = each === tab ? view : undefined
    activeKey.value = tab.key
  }

  /** Without a view, the blank tab. */
  function openTab(view?: ConversationView) {
    const known = tabs.value.find(({ file, admitting }) => (view ? file === view.file : !file && !admitting))
    activate(known ?? addTab(view), view)
    loaded.value = true
  }

  /** With the tabs of their sub-agents. */
  function dropTabs(goes: (tab: AgentChatTab) => unknown) {
    const files = tabs.value.filter(goes).map(({ file }) => file)
    if (!files.length) return
    tabs.value = tabs.value.filter(({ file }) => !files.includes(file))
    dropTabs(({ parentFile }) => parentFile && files.includes(parentFile))
  }

  async function run(
    failed: string,
    work: (signal: AbortSignal) => Promise<void>,
    kind = { lists: false, blocks: true },
  ) {
    if (kind.lists ? operation.value : changing.value) return
    operation.value?.abort.abort()
    const own = (operation.value = { ...kind, abort: new AbortController() })
    try {
      await work(own.abort.signal)
    } catch (error) {
      if (own.abort.signal.aborted) return
      if (kind.lists && !loaded.value) problem.value = reasonOf(error, failed)
      else showErrorToast(error, failed)
    } finally {
      if (operation.value === own) operation.value = undefined
    }
  }

  /** The first list also opens the newest conversation, unless a new one is about to begin. */
  function list(withLatest: boolean) {
    const first = !loaded.value
    async function read(signal: AbortSignal) {
      const { data: rows, session } = await client.list(first && withLatest, signal).catch(error => {
        if (statusOf(error) !== 401) throw error
        return { data: [], session: null } // whoever is signed out hears so when they send
      })
      history.value = rows
      const listed = new Map(rows.map(({ file, name }) => [file, name]))
      for (const tab of tabs.value) tab.name = listed.get(tab.file ?? '') ?? tab.name
      dropTabs(tab => tab.file && !listed.has(tab.file) && !tab.parentFile && !tab.running && !tab.admitting)
      if (!first && activeTab.value) return
      const latest = rows.find(({ file }) => file === session?.file)
      const written = withLatest ? lastWrittenIn(client.directory, latest?.modified) : undefined
      const view =
        written && written !== session?.file ? await client.get(written).catch(() => session) : session
      openTab((written !== '' && view) || undefined)
    }
    return run('读取历史对话失败', read, { lists: true, blocks: first })
  }

  /** The blank tab is the new conversation: the server hears of it with its first message. */
  function begin(written?: Written) {
    operation.value?.abort.abort()
    setBegunAside()
    for (const { file, admitting, draft } of tabs.value)
      if (!file && !admitting) giveBack(client.directory, draft)
    if (written) addToDraft(draftOf(client.directory), written)
    // its input shows what is in the draft, and takes the keyboard, when it is made
    tabs.value = tabs.value.filter(({ file, admitting }) => file || admitting)
    openTab()
  }

  /** A conversation that is being created keeps its draft, and the next one gets a draft of its own. */
  function setBegunAside() {
    for (const { file, admitting, draft } of tabs.value) if (!file && admitting) setAside(draft)
  }

  async function open(file: string) {
    if (file !== activeTab.value?.file) await run('读取对话失败', async () => openTab(await client.get(file)))
  }

  async function rename(file: string, name: string) {
    if (!isConversationName(name)) return warn(NAME_RULE)
    const named = () => [...tabs.value, ...history.value].filter(each => each.file === file)
    if (name === shownName(named()[0]?.name ?? name)) return
    await run('重命名对话失败', async () => {
      const saved = await client.rename(file, name)
      for (const each of named()) each.name = saved.name
    })
  }

  const remove = (file: string) =>
    run('删除对话失败', async () => {
      if (!isConversationPath(file)) throw failure('对话文件名无效')
      const { files = [] } = await client.remove(file)
      const gone = new Set<unknown>([file, ...files])
      history.value = history.value.filter(row => !gone.has(row.file))
      dropTabs(tab => gone.has(tab.file) || gone.has(tab.parentFile))
      for (const each of gone) forgetDraft(client.directory, String(each))
      if (!activeTab.value) await openNewest()
      ElMessage.success(translateUi('对话已删除'))
    })

  async function openNewest() {
    openTab()
    const [newest] = shown.value
    if (!newest) return
    const view = await client.get(newest.file).catch(cause => {
      throw failure('对话已删除，下一条对话暂时无法读取，请从历史记录重新打开', 502, { cause })
    })
    openTab(view)
  }

  /** The server has a file for the tab's conversation. */
  function stored(tab: AgentChatTab, file: string) {
    tab.file = file
    moveDraft(tab.draft, file)
    if (history.value.some(row => row.file === file)) return
    history.value.unshift({
      file,
      name: tab.name,
      modified: new Date().toISOString(),
      messageCount: 0,
      blank: true,
    })
  }

  /** How a conversation is doing that is at hand. */
  function tell(tab: AgentChatTab, state: Pick<AgentChatTab, 'running' | 'admitting' | 'attention'>) {
    Object.assign(tab, state)
    if (tab.file || tab.admitting || tab === activeTab.value) return
    tabs.value = tabs.value.filter(each => each !== tab)
    setBegunAside() // it may be in front
    giveBack(client.directory, tab.draft)
  }

  /** The first message names a conversation, as it does on the server. */
  function sent(tab: AgentChatTab, text: string) {
    if (tab.name !== NEW_CONVERSATION_NAME) return
    for (const each of [tab, ...history.value]) if (each.file === tab.file) each.name = text.slice(0, 80)
  }

  /** The files of those that wait for the user behind the one in front. */
  const waiting = computed(() =>
    history.value.flatMap(({ file, status }) =>
      status === 'inputRequired' && file !== activeTab.value?.file ? file : [],
    ),
  )

  return {
    activeTab,
    /** Tabs whose conversations are at hand: the one in front, and those that a message is just going into. */
    live: computed(() => tabs.value.filter(isLive)),
    attention: computed(() => Boolean(activeTab.value?.attention) || waiting.value.length > 0),
    working: computed(() => Boolean(activeTab.value?.running) || isAtWork()),
    waiting,
    loading: computed(() => operation.value !== undefined),
    disabled: computed(() => !loaded.value || Boolean(operation.value?.blocks)),
    unread: computed(() => (loaded.value ? '' : problem.value)),
    history: shown,
    ...{ loaded, changing, list, open, rename, remove, stored, tell, sent },
    async begin(written?: Written) {
      while (changing.value) await until(changing).toBe(false)
      begin(written)
    },
  }
}

/** What was there stays: it is followed by what another part of the app hands over. */
function addToDraft(draft: ConversationDraft, { content, mentions, attachments }: Written) {
  draft.content = [draft.content.trimEnd(), content].filter(Boolean).join(mentions.length ? ' ' : '\n')
  draft.mentions = [...draft.mentions, ...mentions]
  draft.attachments = [...draft.attachments, ...attachments]
}
