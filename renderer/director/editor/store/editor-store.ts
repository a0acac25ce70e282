/*
 * Puts one open editor together from its modules and hands it to the components below through
 * Vue's provide and inject. The modules are made in the order of their needs, taking earlier ones
 * as arguments, and they meet in one shared state object, so what one writes there the watchers of
 * another can answer. The returned store exposes modules as they are, plus a few actions that span
 * several of them or forward to one.
 */
import { inject, provide, type InjectionKey } from 'vue'
import { chooseStill } from '#director-document/camera/still'
import { useTimeline } from '#renderer/director/editor/timeline/use-timeline'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { useAnchors } from './anchors.ts'
import { editorContext } from './editor-context.ts'
import { createEditorState } from './editor-state.ts'
import { useGizmo } from './gizmo.ts'
import { useLayout } from './layout.ts'
import { useLookThrough } from './look-through.ts'
import { usePlayback } from './playback.ts'
import { useRecording } from './recording.ts'
import { lightIndexOf, useSelection } from './selection.ts'
import { useStageLoading } from './stage-loading.ts'
import { useThumbnails } from './thumbnails.ts'
import { useView } from './view.ts'

export type EditorStore = ReturnType<typeof createEditorStore>

const storeKey: InjectionKey<EditorStore> = Symbol('director editor')

/** In any component of an open editor. */
export const useEditor = () => inject(storeKey)!

export function provideEditorStore(host: EditorHost) {
  const store = createEditorStore(host)
  provide(storeKey, store)
  return store
}

/** One open editor. Each module knows only those before it. */
function createEditorStore(host: EditorHost) {
  const state = createEditorState(host)
  const layout = useLayout(host, state)
  const view = useView(host, state)
  const playback = usePlayback(host, state, view)
  const recording = useRecording(host, state, view, playback)
  const anchors = useAnchors(host, state, view, recording, layout)
  const lookThrough = useLookThrough(state, view, anchors)
  // The order counts: playback advances the playhead first, held keys walk the camera next, and
  // the view's own step comes last, when both are done.
  const loading = useStageLoading(host, state, view, () => {
    for (const part of [playback, lookThrough, view]) part.beforeFrame()
  })
  const selection = useSelection(host, state, anchors, recording, loading)
  useGizmo(host, state, view, anchors, selection)
  const thumbnails = useThumbnails(host, state)
  const timeline = useTimeline(host, state, playback, recording)

  return {
    ...{ host, state, layout, view, playback, recording, anchors, selection, thumbnails, timeline },
    getContext: () => editorContext(host, state, view, recording, timeline.getViewContext()),
    selectAnchor: anchors.select,
    seekTime: playback.seekTime,
    pauseForAgent: state.halt,
    /** Somebody drags something in it, or walks through it. */
    isHeld: () => state.lookingThrough || layout.workspace?.matches(':active') === true,
    resumeRecordingTarget: recording.resumeRecordingTarget,

    removeSelected() {
      const id = host.selectedObjectId
      // A selected camera goes first, before the object id is looked at. An index of 0 or more
      // marks a light, and the selection is cleared only once the host reports that the light was
      // removed. Only an id that is neither a light's nor empty reaches removeObject.
      if (state.selectedAnchor) anchors.remove(state.selectedAnchor.id)
      else if (lightIndexOf(id) >= 0)
        void host.removeLight(lightIndexOf(id)).then(removed => removed && layout.clearSelection())
      else if (id) void host.removeObject(id)
    },

    stillRequest: (wanted: Parameters<typeof chooseStill>[0]) =>
      [chooseStill(wanted, view.screen()), host.aspect] as const,
    videoRequest: () => [host.aspect, state.filmingAnchor] as const,
  }
}
