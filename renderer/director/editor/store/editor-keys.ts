import { undoDirection } from '#renderer/keys'
import { DIAL, TEXT_ENTRY } from '#renderer/kit'
import { commandKey } from '#renderer/shortcuts'
import type { EditorStore } from './editor-store.ts'

/** Fields that leave undo to the stage. The panels' own do so once they have handed on what was typed there. */
const LEAVES_UNDO = `${DIAL}, .director-input input`
/** The panels that have keys of their own. */
const PANELS =
  '.animationTimeline, .directorPanel, .cameraInspector, .environmentInspector, .objectProperties'

type Key = {
  applies(event: KeyboardEvent, editor: EditorStore): unknown
  run(editor: EditorStore, event: KeyboardEvent): unknown
}

const withCommand = ({ ctrlKey, metaKey }: KeyboardEvent) => ctrlKey || metaKey
const is = (event: KeyboardEvent, ...names: string[]) => names.includes(commandKey(event))
const onStage =
  (...names: string[]): Key['applies'] =>
  (event, { state }) =>
    state.viewMode === 'stage' && !withCommand(event) && !event.altKey && is(event, ...names)

/** The first that applies acts. */
const keys: Key[] = [
  { applies: undoDirection, run: ({ host }, event) => host.history(undoDirection(event)!) },
  { applies: event => event.shiftKey && is(event, 'a'), run: ({ layout }) => (layout.leftPage = 'library') },
  { applies: onStage('f'), run: ({ view }, { shiftKey }) => view.focus(shiftKey ? '' : view.selectedId()) },
  { applies: onStage('w'), run: ({ state }) => (state.gizmoMode = 'translate') },
  { applies: onStage('e'), run: ({ state }) => (state.gizmoMode = 'rotate') },
  { applies: onStage('r'), run: ({ state }) => state.selectedAnchor || (state.gizmoMode = 'scale') },
  { applies: onStage('delete', 'backspace'), run: editor => editor.removeSelected() },
]

export function onEditorKey(editor: EditorStore, event: KeyboardEvent) {
  const { state } = editor
  const target = event.target as Element
  const field = target.closest(TEXT_ENTRY)
  if (field && !(undoDirection(event) && field.matches(LEAVES_UNDO))) return
  if (undoDirection(event)) event.preventDefault() // also while the stage takes none: the browser would undo in the field
  if (target.closest(PANELS) && !withCommand(event)) return
  // of quick presses, each takes a step; a held key must not go on once it is let go
  const follows = editor.host.isStepping && undoDirection(event) && !event.repeat
  if (state.lookingThrough || (state.removalLocked && !follows) || state.live?.gizmo.dragging) return
  const key = keys.find(({ applies }) => applies(event, editor))
  if (!key) return
  event.preventDefault()
  event.stopPropagation()
  void key.run(editor, event)
}
