/*
 * Turns the browser's events on a canvas into an object's id and the context that goes with a
 * dispatch. A pick leaves its object in `picked`, where `getDispatchContext` finds it, so the
 * context has to be asked for after the pick of the same event. The hover listener uses the same
 * pair to send `pointerout` and `pointerover` as the id under the pointer changes.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'
import { PANEL_CLASS } from '#renderer/scene-engine/complete/css3d/css3d-panel'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import type { EventListenerManager } from '#renderer/scene-engine/complete/services/event-manager-slot'
import type { Object3D, Scene } from 'three'
import type { EventContext } from './event-context.ts'
import type { EventHost } from './event-host.ts'
import { pickObjectAtPointer, resolveHalvixIdFromObject, type IdResolver } from './picking.ts'
import type { SceneEventRuntime } from './scene-events.ts'

type HostSettings = {
  canvas?: HTMLElement | null
  camera?: SceneCamera | null
  scene?: Scene | null
  sceneRuntime?: (Partial<SceneRuntime> & { eventMechanism?: SceneEventRuntime | null }) | null
  manager?: EventListenerManager | null
  sceneToken?: string
  resolveHalvixIdFromObject?: IdResolver
}

/** Aims the pointer's events on a canvas at the objects under it. Keys go to all who listen. */
export function createPointerEventDispatcher(settings: HostSettings): EventHost | null {
  const { canvas, sceneRuntime, resolveHalvixIdFromObject: resolve = resolveHalvixIdFromObject } = settings
  if (!canvas) return null
  const camera = settings.camera ?? sceneRuntime?.camera
  const scene = settings.scene ?? sceneRuntime?.scene
  // Replaced by each pick, with null on a miss. Leaving the canvas picks nothing, so that
  // `pointerout` carries whatever the last pick found.
  let picked: Object3D | null = null

  function resolvePickHalvixId(eventName: string, event: Event) {
    picked =
      camera && scene && event
        ? pickObjectAtPointer(event as PointerEvent, canvas!, camera, scene, {
            eventName,
            resolveFromObject: resolve,
          })
        : null
    return (picked && trimmed(resolve(picked, eventName, scene ?? null))) || null
  }

  function getDispatchContext(): EventContext {
    // Read at each dispatch and not once at the start: the host is made before the binding that
    // sets `eventMechanism`, and an early read would find no manager.
    const bound = sceneRuntime?.eventMechanism
    const sceneToken = settings.sceneToken || bound?.sceneToken
    return {
      ...{ scene, camera, sceneRuntime, object: picked },
      manager: settings.manager ?? bound?.manager ?? null,
      ...(sceneToken && { sceneToken }),
    }
  }

  return {
    canvas,
    document: canvas.ownerDocument,
    isForAll: isKeyPress,
    isCanvasPickEvent(event) {
      // Comes before the bounds check, as a key press has no pointer position to compare.
      if (isKeyPress(event)) return !isTyped(event)
      // page content that stands before the scene has taken it
      if (event.target instanceof Element && event.target.closest(`.${PANEL_CLASS}`)) return false
      // Goes by position and not by target, so an event on other page content over the canvas
      // counts too. The edges belong to the canvas.
      const { left, right, top, bottom } = canvas.getBoundingClientRect()
      const { clientX, clientY } = event as PointerEvent
      return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
    },
    resolvePickHalvixId,
    getDispatchContext,
    createPointerHoverListener(manager) {
      let hovered = ''
      function hover(id: string, nativeEvent: Event) {
        if (id === hovered) return
        const left = hovered
        // Set before anything is sent, so a move that arrives meanwhile is compared with the new
        // id. From `a` to `b` the object `a` hears `pointerout` and then `b` hears `pointerover`;
        // from `a` to empty space only the first is sent.
        hovered = id
        const context = { nativeEvent, ...getDispatchContext() }
        if (left) void manager.dispatchPlatformEvent(left, 'pointerout', context)
        if (id) void manager.dispatchPlatformEvent(id, 'pointerover', context)
      }
      // Picks for `pointerover` even when the result is a `pointerout`, so the object that is left
      // is the one that was entered.
      const move = (event: Event) => hover(resolvePickHalvixId('pointerover', event) ?? '', event)
      const leave = (event: Event) => hover('', event)
      canvas.addEventListener('pointermove', move)
      canvas.addEventListener('pointerleave', leave)
      // Ends hovering silently: the object last hovered gets no `pointerout`.
      return () => {
        canvas.removeEventListener('pointermove', move)
        canvas.removeEventListener('pointerleave', leave)
        hovered = ''
      }
    },
  }
}

const isKeyPress = (event: Event) => event instanceof KeyboardEvent

/** What is typed into a field is no command to the scene. */
function isTyped(event: Event) {
  // The first entry of the path is the innermost element, even inside an open shadow tree, where
  // `event.target` seen from the page would name only its host.
  const [target] = event.composedPath()
  return (
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))
  )
}
