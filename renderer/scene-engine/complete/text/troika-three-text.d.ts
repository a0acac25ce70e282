/** The part that the labels use. The package brings no types of its own that the compiler finds. */
declare module 'troika-three-text' {
  import type { Mesh } from 'three'

  export class Text extends Mesh {
    text: string
    font: string | null
    fontSize: number
    color: string
    textAlign: 'left' | 'center' | 'right'
    anchorX: string
    anchorY: string
    maxWidth: number
    lineHeight: number | 'normal'
    letterSpacing: number
    outlineWidth: number
    outlineColor: string
    outlineOpacity: number
    fillOpacity: number
    curveRadius: number
    gpuAccelerateSDF: boolean
    /** Lays the text out, later. */
    sync(done?: () => void): void
    dispose(): void
  }
  export function preloadFont(options: { font: string; characters: string }, done: () => void): void
}
