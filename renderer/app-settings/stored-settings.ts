import { appSettingsApi } from '#contracts/api/settings'
import type { JsonRecord } from '#contracts/json'
import { ask } from '#renderer/requests'

const patience = (ms: number) => ({ anyAccount: true, signal: AbortSignal.timeout(ms) })

/** The main process's copy of the settings: null when it has none, nothing when it couldn't be read. */
export const fetchAppSettings = () =>
  ask(appSettingsApi.read, {}, patience(5000)).then(
    ({ settings }) => settings,
    () => undefined, // the page has a copy of its own
  )

/** Whether the main process has them now, or never will: only a full disk and a lost request are worth another try. */
export const saveAppSettings = (settings: JsonRecord) =>
  ask(appSettingsApi.save, { settings }, patience(10_000)).then(
    () => true,
    error => error.status < 500,
  )
