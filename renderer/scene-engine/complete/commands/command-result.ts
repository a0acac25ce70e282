import { isRecord, type JsonRecord } from '#contracts/json'
import { trimmed } from '#renderer/scene-engine/basics/values'
import type { SceneDocument } from '#renderer/scene-engine/document/scene-document'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import type { Scene, WebGLRenderer } from 'three'

export const COMMAND_ENVELOPE_VERSION = 1

/** One named operation on a scene, as agents, scripts and hosts ask for it. */
export type SceneCommand = { v: number; op: string; args: JsonRecord }

/** A document command needs no live scene. */
export type CommandMode = 'runtime' | 'document'

export type CommandResult = {
  ok: boolean
  op: string
  mode: CommandMode
  data?: JsonRecord
  error: string | null
  warnings?: string[]
}

/** What the commands of one caller work on. Some replace its fields. */
export type CommandContext = {
  scene: Scene | null
  camera: SceneCamera | null
  renderer: WebGLRenderer | null
  controls: SceneControls | null
  document: SceneDocument | null
  /** The host's own: `selectionId` for "camera.fit", and `enablePageScripts` for "scene.load". */
  options: JsonRecord
}

export const RUNTIME_COMMAND_OPS = `scene.load scene.export scene.list object.add object.remove object.patch
  object.get object.reconcile material.patch camera.fit`.split(/\s+/)
const DOCUMENT_COMMAND_OPS = ['scene.validate', 'scene.applyPatch']

export const commandExecuteMode = (op: unknown): CommandMode =>
  DOCUMENT_COMMAND_OPS.includes(trimmed(op)) ? 'document' : 'runtime'

export function commandResult(op: string, fields: Partial<Omit<CommandResult, 'op'>> = {}): CommandResult {
  const { ok = false, mode = commandExecuteMode(op), data, error = null, warnings } = fields
  return {
    ok,
    op: trimmed(op),
    mode,
    ...(data !== undefined && { data }),
    error,
    ...(Array.isArray(warnings) && { warnings }),
  }
}

export const createCommandContext = (fields: Partial<CommandContext> = {}): CommandContext => ({
  scene: fields.scene ?? null,
  camera: fields.camera ?? null,
  renderer: fields.renderer ?? null,
  controls: fields.controls ?? null,
  document: fields.document ?? null,
  options: { ...fields.options },
})

/** Makes a command of a record that may lack all but its `op`. */
export function readCommand(value: unknown): SceneCommand {
  if (!isRecord(value)) throw new Error('command must be a JSON object.')
  if (!trimmed(value.op)) throw new Error('command requires non-empty "op".')
  const v = typeof value.v === 'number' && Number.isFinite(value.v) ? value.v : COMMAND_ENVELOPE_VERSION
  return { v, op: trimmed(value.op), args: isRecord(value.args) ? value.args : {} }
}
