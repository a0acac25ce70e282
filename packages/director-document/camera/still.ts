import type { CameraAnchor, CameraView } from '#director-document/schema/camera'

/** Through a saved camera or from a view of its own; without either, through the plan's camera or the scene's. */
export type Still = { anchor?: CameraAnchor; view?: CameraView; time: number }

/** What an editor shows. An agent without one knows only the time. */
export type Screen = {
  playhead: number
  /** Whether the picture is a camera's. Otherwise the director circles the stage. */
  throughCamera?: boolean
  /** The view of the picture, unless the plan's camera or the scene's own shows it. */
  shown?: CameraView
  /** The saved camera whose properties are open. */
  selected?: CameraAnchor
  /** The saved camera through which films are made. */
  filming?: CameraAnchor
}

/**
 * What a still shows, whoever asks for it. A saved camera's own button takes what its small picture shows. "shot" takes
 * the large picture, and "camera" the chosen camera; beside the stage, both mean the selected one.
 */
export function chooseStill(wanted: 'shot' | 'camera' | CameraAnchor, screen: Screen): Still {
  if (typeof wanted === 'object') return { anchor: wanted, time: wanted.time ?? 0 }
  const { playhead: time, throughCamera, shown, selected, filming } = screen
  const isShot = wanted === 'shot'
  if (isShot && throughCamera) return { anchor: shown && (filming ?? selected), view: shown, time }
  const anchor = selected ?? (isShot ? undefined : filming)
  return anchor ? { anchor, time } : { view: isShot || throughCamera ? shown : undefined, time }
}
