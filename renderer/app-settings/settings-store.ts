import { computed, ref, toRaw, watch } from 'vue'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { isRecord, type JsonRecord, listOf, parseJson, recordOf, sameJson } from '#contracts/json'
import { setAppearance, applyCanvasPerformance } from '#renderer/appearance'
import { languageOfAddress, requestLanguage } from '#renderer/i18n'
import { onPageSave } from '#renderer/page'
import { mergeSettings } from './merge-settings.ts'
import {
  readGeneral,
  readMcp,
  readNodeTypes,
  readPersonalization,
  readUi,
  type AppSettings,
  type UiSettings,
} from './section-views.ts'
import { fetchAppSettings, saveAppSettings } from './stored-settings.ts'

/** Also read by the entry page, which paints the background before this code has loaded. */
const STORAGE_KEY = 'quorvex.canvas.settings'

/**
 * The settings record: here, in the page's storage, which other windows follow, and in the main process, whose
 * copy outlives that storage. At the next start the newer one counts.
 */
export const canvasSettings = ref<AppSettings>({})

export const uiSettings = computed(() => readUi(canvasSettings.value))
export const generalSettings = computed(() => readGeneral(canvasSettings.value))
export const mcpSettings = computed(() => readMcp(canvasSettings.value))
export const personalizationSettings = computed(() => readPersonalization(canvasSettings.value))
export const nodeTypeSettings = computed(() => readNodeTypes(canvasSettings.value))

export const updateGeneralSettings = (patch: JsonRecord) => mergeSection('general', patch)
export const updateMcpSettings = (patch: JsonRecord) => mergeSection('mcp', patch)
export const updatePersonalizationSettings = (patch: JsonRecord) => mergeSection('personalization', patch)
export const updateNodeTypeSettings = (patch: JsonRecord) => mergeSection('nodes', patch)

/** Stores what is shown along with the change, stamped as the current look. */
export const updateUiSettings = (patch: Partial<UiSettings>) =>
  mergeSection('ui', { ...uiSettings.value, visualVersion: 2, paletteVersion: 3, ...patch })

function mergeSection(name: string, patch: JsonRecord) {
  canvasSettings.value[name] = { ...storedSection(name), ...patch }
}

function storedSection(name: string) {
  const section = canvasSettings.value[name]
  return recordOf(section)
}

let loading: Promise<void> | undefined
/** What the page began with, until the main process's record has been read. That may be the only one. */
let unread: AppSettings | undefined = {}
let replacing = false

/** Reads the settings once per page, and from then on applies and keeps every change. */
export const loadSettings = () => (loading ??= load())

async function load() {
  replaceSettings(readLocalCopy())
  const addressLanguage = languageOfAddress()
  requestLanguage(addressLanguage ?? uiSettings.value.language)
  unread = structuredClone(toRaw(canvasSettings.value))
  followChanges()
  await readStored()
  if (!addressLanguage) requestLanguage(uiSettings.value.language)
  watch(() => uiSettings.value.language, requestLanguage, { flush: 'sync' })
}

/** Until this has worked, nothing is written. What has changed on the page meanwhile comes along. */
async function readStored() {
  const stored = await fetchAppSettings()
  if (!unread) return
  if (stored === undefined) return sendSoon(RETRY_MS)
  const [base, current] = [unread, canvasSettings.value]
  unread = undefined
  const isOlder = !stored || changedAt(stored) < changedAt(base) // a write had failed, or the app was killed before it
  if (!isOlder) replaceSettings(mergeSettings(stored, base, current))
  if (!sameJson(base, current)) keepChange()
  else if (!isOlder) writeLocalCopy()
  else if (Object.keys(current).length) sendSoon()
}

function followChanges() {
  watch(uiSettings, setAppearance, { flush: 'sync', immediate: true })
  const performance = () => generalSettings.value.canvasPerformance
  watch(performance, applyCanvasPerformance, { flush: 'sync' })
  requestIdleCallback(() => applyCanvasPerformance(performance())) // asks the graphics card, which takes its time
  // A batched watcher would run after `replacing` and echo the changes of other windows back to them.
  watch(canvasSettings, () => replacing || keepChange(), { deep: true, flush: 'sync' })
  window.addEventListener('storage', ({ key }) => {
    if (key === STORAGE_KEY || key === null) replaceSettings(readLocalCopy())
  })
  onPageSave(sendNow)
}

/** Takes over a record that is stored already. */
function replaceSettings(settings: AppSettings | undefined) {
  if (!settings) return
  replacing = true
  canvasSettings.value = settings
  replacing = false
}

/** Whether that works. */
function keepChange() {
  if (unread) return true // later
  replacing = true
  // later than all before, also when the clock was set back
  canvasSettings.value.changedAt = Math.max(Date.now(), changedAt(canvasSettings.value) + 1)
  replacing = false
  sendSoon()
  return writeLocalCopy()
}

const changedAt = (settings: AppSettings) => Number(settings.changedAt) || 0

/**
 * Merges what the updater makes of the record, and fails when it can't be kept. Answers false when the updater
 * has nothing to change.
 */
export async function saveSettings(updater: (settings: AppSettings) => AppSettings | undefined) {
  await loadSettings()
  const changes = updater(canvasSettings.value)
  if (!changes) return false
  replaceSettings({ ...canvasSettings.value, ...changes })
  if (!keepChange()) throw failure('设置没有保存成功，请检查电脑的可用空间和存储权限后重试', 507)
  return true
}

function readLocalCopy() {
  try {
    const copy: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) || '{}')
    return isRecord(copy) ? copy : undefined
  } catch {
    return undefined // damaged; the main process has a copy
  }
}

function writeLocalCopy() {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(canvasSettings.value))
    return true
  } catch {
    return false
  }
}

const QUIET_MS = 400
/** After a read or a write that failed. */
const RETRY_MS = 5000
let timer: ReturnType<typeof setTimeout> | undefined
const inTurn = createQueue()

/** One write for a burst of changes. */
function sendSoon(delay = QUIET_MS) {
  clearTimeout(timer)
  timer = setTimeout(sendNow, delay)
}

/** Writes what has changed; also runs before the window closes, so that the last change is there at the next start. */
function sendNow() {
  if (timer !== undefined) {
    clearTimeout(timer)
    timer = undefined
    // In order: a slow older write must not arrive last.
    void inTurn(async () => {
      if (unread) return readStored()
      if (!(await saveAppSettings(canvasSettings.value)) && timer === undefined) sendSoon(RETRY_MS)
    })
  }
  return inTurn.idle()
}

/** Named values kept with the settings. Reads also find what earlier versions left in the page's own storage. */
export const settingsBackedStorage = {
  getItem(key: string) {
    const stores = storedSection('stores')
    return Object.hasOwn(stores, key) ? JSON.stringify(stores[key]) : localStorage.getItem(key)
  },
  setItem(key: string, text: string) {
    mergeSection('stores', { [key]: JSON.parse(text) })
  },
}

/** A list that the user has made and would miss; whatever else is found there reads as an empty one. */
export const keptList = (key: string) => listOf(parseJson(settingsBackedStorage.getItem(key) ?? ''))

export function keepList<Item>(key: string, list: Item[]) {
  settingsBackedStorage.setItem(key, JSON.stringify(list))
  return list
}
