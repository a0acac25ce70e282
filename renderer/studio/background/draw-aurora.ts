/*
 * Sets up a WebGL2 program that fills the canvas with the aurora, and returns the functions that
 * feed and run it. The uniforms keep their values between frames, so `resize` and `paint` are
 * needed only when the size or the theme changes, while `draw` sets what moves. Both must have run
 * before the first `draw` for it to show the right picture. After `end` the drawing can't be used
 * again.
 */
import type { auroraPalette } from './aurora-look.ts'
import { fragmentShader, vertexShader } from './aurora-shader.ts'

export type AuroraState = { x: number; y: number; energy: number; pointerX: number; pointerY: number }
export type AuroraDrawing = NonNullable<ReturnType<typeof openAuroraDrawing>>

/** Draws frames of the light on a canvas; nothing where WebGL2 is missing. */
export function openAuroraDrawing(canvas: HTMLCanvasElement) {
  const gl = canvas.getContext('webgl2', {
    antialias: false,
    alpha: false,
    depth: false,
    stencil: false,
    powerPreference: 'low-power',
  })
  const program = gl?.createProgram()
  if (!gl || !program) return undefined
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertexShader],
    [gl.FRAGMENT_SHADER, fragmentShader],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  // Shaders that failed to compile make the linking fail too, so this one check covers both.
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return undefined
  gl.useProgram(program)

  const corners = gl.createBuffer()
  gl.bindBuffer(gl.ARRAY_BUFFER, corners)
  // One triangle reaching to 3 covers the whole view, which spans -1 to 1; what sticks out is
  // clipped.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW)
  const corner = gl.getAttribLocation(program, 'corner')
  gl.enableVertexAttribArray(corner)
  gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0)
  const uniform = (name: string) => gl.getUniformLocation(program, name)
  // Looked up once, as these are set for each frame.
  const place = {
    focus: uniform('focus'),
    pointer: uniform('pointer'),
    energy: uniform('energy'),
    time: uniform('time'),
  }

  return {
    /** A third of the window's resolution is plenty for soft light. */
    resize() {
      const { clientWidth, clientHeight } = canvas
      // A canvas 1200 wide gets 400 pixels; from 1680 on it stays at 560. The lower limit keeps a
      // hidden canvas from having no pixels.
      canvas.width = Math.min(560, Math.max(2, Math.round(clientWidth / 3)))
      canvas.height = Math.max(2, Math.round((canvas.width * clientHeight) / (clientWidth || 1)))
      // The viewport doesn't follow the canvas size by itself.
      gl.viewport(0, 0, canvas.width, canvas.height)
      gl.uniform2f(uniform('resolution'), canvas.width, canvas.height)
    },
    paint({ strength, ...colours }: ReturnType<typeof auroraPalette>) {
      gl.uniform1f(uniform('strength'), strength)
      // The palette's keys must be the names of the shader's vec3 uniforms; strength is a single
      // number and is set apart.
      for (const [name, colour] of Object.entries(colours)) gl.uniform3fv(uniform(name), colour)
    },
    draw({ x, y, energy, pointerX, pointerY }: AuroraState, seconds: number) {
      gl.uniform2f(place.focus, x, y)
      gl.uniform2f(place.pointer, pointerX, pointerY)
      gl.uniform1f(place.energy, energy)
      gl.uniform1f(place.time, seconds)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
    },
    end() {
      gl.deleteBuffer(corners)
      gl.deleteProgram(program)
      // Frees the context at once instead of at garbage collection, as browsers limit how many may
      // live. The same canvas gives back this lost context if asked again.
      gl.getExtension('WEBGL_lose_context')?.loseContext()
    },
  }
}
