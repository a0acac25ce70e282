import type { z } from 'zod'
import { failure } from '#contracts/errors'
import type { Mutator, CommitOptions } from '#renderer/director/document/document-types'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'
import type { Director } from '#renderer/director/model/use-director'
import { assertNobodyWrites, inUsersHands } from '#renderer/keys'

/** Refuses an agent what would take from the user what they drag, steer or write on the open stage. */
export function assertFree(editor: EditorStore | undefined) {
  if (editor?.isHeld()) throw inUsersHands()
  if (editor) assertNobodyWrites(editor.layout.workspace)
}

/** What a function waits for and makes sure of, before it begins. */
export const waits = {
  loaded: (director: Director) => director.loaded(),
  /** Loaded, and no write under way. */
  saved: (director: Director) => director.saved(),
  free: ({ editor }: Director) => assertFree(editor.value),
  /** Free, and nothing else is changing or exporting the stage. */
  ready(director: Director, signal: AbortSignal) {
    assertFree(director.editor.value)
    director.ensureDirectorReady(signal)
  },
  available({ store: { modelError } }: Director) {
    if (modelError.value) throw failure(modelError.value, 409)
  },
}

export type DirectorTool = {
  waits: (keyof typeof waits)[]
  parameters: z.ZodObject
  execute(args: never, signal: AbortSignal): unknown
}

export const tool = <Schema extends z.ZodObject>(
  before: DirectorTool['waits'],
  parameters: Schema,
  execute: (args: z.output<Schema>, signal: AbortSignal) => unknown,
): DirectorTool => ({ waits: before, parameters, execute })

/** Commits as a hand would: the user is told of a failure, and so is the agent. */
export async function commitOrFail(
  { commitDirectorEdit }: Director,
  mutate: Mutator,
  options?: CommitOptions,
) {
  let cause: unknown
  if (!(await commitDirectorEdit(mutate, { ...options, onFailure: error => (cause = error) }))) throw cause
}

export const playhead = ({ editor }: Director) => editor.value?.state.time ?? 0
