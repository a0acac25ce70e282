import { flag, get, optionalText, post, text } from './endpoint.ts'

/** Where a project's file lies on this device. */
export type LocalFile = {
  path: string
  /** The path as people read it. */
  display: string
  /** The path leads to a copy: the file itself has no name of its own on the disk. */
  copy: boolean
}

/** A place on the device that is no project file; with `missing` it is the nearest folder that exists. */
export type DevicePath = { path: string; missing: boolean }

const projectFile = { path: text, project: optionalText }

export const deviceFilesApi = {
  /** `prepare` makes a copy for others to open where the file has no name of its own. */
  locate: post('/api/desktop/local-path', { ...projectFile, prepare: flag }).gives<LocalFile>(),
  /** Shows it in the system's file manager, or such a copy. */
  reveal: post('/api/desktop/reveal', projectFile).gives<Pick<LocalFile, 'copy'>>(),
  /** With "reveal" shown as well: the place itself, or its nearest folder when it is gone. */
  devicePath: post('/api/desktop/device-path', { path: text, action: text }).gives<DevicePath>(),
  /** Where what the user has put back from the system's trash lies, since they last heard of it. */
  restored: get('/api/desktop/restored').gives<{ place: string | null }>(),
  /** They have heard of it; with `show`, it is shown in the system's file manager. */
  settleRestored: post('/api/desktop/restored', { show: flag }).gives<{ ok: true }>(),
}
