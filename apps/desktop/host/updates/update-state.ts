import type { UpdateStatus } from '#contracts/desktop/bridge'

/** What the page is told about updates. Each change reaches it at once. */
export type UpdateState = {
  readonly status: UpdateStatus
  change(changes: Partial<UpdateStatus>): void
}

/** One way to keep an installed app current. */
export type SystemUpdater = {
  /** Looks for a newer release, and fetches it where that is possible. */
  check(): Promise<void>
  /** Puts the fetched release in the app's place, which ends the app. False when only the user can do that now. */
  install(): Promise<boolean>
  /** Where users get the newest release for themselves. */
  manualAddress(): string
}

export function createUpdateState(
  currentVersion: string,
  {
    onChange,
    ...able
  }: Pick<UpdateStatus, 'canCheck' | 'canInstall'> & { onChange(status: UpdateStatus): void },
): UpdateState {
  let status: UpdateStatus = {
    ...able,
    currentVersion,
    state: 'idle',
    version: null,
    percent: null,
  }
  return {
    get status() {
      return status
    },
    change(changes) {
      status = { ...status, ...changes }
      onChange(status)
    },
  }
}
