/*
 * Draws a panorama on one rectangle that fills the frame, with a fragment shader that finds the
 * colour of each pixel. A point of the frame is corrected, turned into a ray from the viewer,
 * mapped to a place in the picture, and corrected again there. `show` supplies the picture and its
 * shape, `draw` the view; both write to the uniforms of one material, and `draw` renders at once.
 */
import {
  Camera,
  Mesh,
  PlaneGeometry,
  RepeatWrapping,
  Scene,
  ShaderMaterial,
  type Texture,
  type WebGLRenderer,
} from 'three'
import type { PanoramaMode } from './panorama-view.ts'
import { correctionValues, type PanoramaViewSettings } from './panorama-view.ts'
import { radians } from './directions.ts'

/**
 * The plane's corners lie at ±1, which already are clip coordinates, so the camera's matrices play
 * no part.
 */
const vertexShader = /* glsl */ `
  varying vec2 point;
  void main() {
    point = position.xy;
    gl_Position = vec4(point, 0.0, 1.0);
  }`

/** Each point of the frame finds its own place in the picture: no mesh bends its lines, and no second pass blurs it. */
const fragmentShader = /* glsl */ `
  #include <common>
  uniform sampler2D picture;
  uniform float cylinderAspect, slope, lens, level, crop, stretchCenter, horizon, seam;
  uniform vec2 look, keystone, stretch;
  uniform vec3 wave;
  varying vec2 point;
  const float WIDE = 16.0 / 9.0;

  vec2 correctFrame(vec2 q) {
    q /= crop;
    q = vec2(cos(level) * q.x - sin(level) * q.y / WIDE, sin(level) * q.x * WIDE + cos(level) * q.y);
    q /= 1.0 + dot(keystone, q);
    return q * (1.0 + lens * (pow2(WIDE * q.x) + pow2(q.y)) / (1.0 + WIDE * WIDE));
  }

  vec2 placeInPicture(vec2 q) {
    vec3 ahead = vec3(sin(look.x) * cos(look.y), sin(look.y), -cos(look.x) * cos(look.y));
    vec3 right = vec3(cos(look.x), 0.0, sin(look.x));
    vec3 ray = ahead + slope * (q.x * WIDE * right + q.y * cross(right, ahead));
    float across = length(ray.xz);
    float up = cylinderAspect > 0.0 ? ray.y / across * cylinderAspect / PI2 : atan(ray.y, across) / PI;
    return 0.5 + vec2(atan(ray.x, -ray.z) / PI2, up);
  }

  vec2 correctPicture(vec2 at) {
    float u = at.x - stretch.x * sin(PI2 * (at.x - stretchCenter)) / PI2;
    float h = at.y - stretch.y * (at.y - 0.5) * 4.0 * at.y * (1.0 - at.y);
    float rise = horizon + wave.x * sin(PI2 * wave.y * (u - 0.5) + wave.z);
    return vec2(u, clamp(h + sin(PI * h) * rise, 0.0, 1.0));
  }

  void main() {
    vec2 at = correctPicture(placeInPicture(correctFrame(point)));
    // where the edges meet, neighbours lie a whole turn apart
    vec2 dx = dFdx(at), dy = dFdy(at);
    dx.x -= round(dx.x);
    dy.x -= round(dy.x);
    vec4 color = textureGrad(picture, at, dx, dy);
    if (seam > 0.0) {
      float share = 0.5 * (1.0 - smoothstep(0.0, seam, min(fract(at.x), 1.0 - fract(at.x))));
      color = mix(color, textureGrad(picture, vec2(1.0 - at.x, at.y), dx, dy), share);
    }
    gl_FragColor = vec4(color.rgb, 1.0);
    #include <colorspace_fragment>
  }`

/** A picture around the viewer, in a frame of 16:9. Yaw 0 looks at its middle, yaw 90 three quarters across. */
export function createPanoramaScene(mode: PanoramaMode) {
  const material = new ShaderMaterial({ vertexShader, fragmentShader })
  const surface = new Mesh(new PlaneGeometry(2, 2), material)
  // Culling would judge the plane by a camera that the shader ignores.
  surface.frustumCulled = false
  const scene = new Scene().add(surface)
  const camera = new Camera()
  // Creates a uniform at its first value and afterwards replaces just the value. Names have to be
  // those declared in the shader.
  function set(values: object) {
    for (const [name, value] of Object.entries(values)) (material.uniforms[name] ??= { value }).value = value
  }

  return {
    scene,
    // Without a picture the surface is hidden, so the previous one, still held by its uniform,
    // isn't drawn.
    show(picture?: Texture<HTMLImageElement>) {
      surface.visible = picture !== undefined
      if (!picture) return
      // Corrections can push a place past the left or right edge; repeating brings it in again at
      // the other side, where clamping would smear the edge.
      picture.wrapS = RepeatWrapping
      const { naturalWidth, naturalHeight } = picture.image
      // 0 selects the sphere's mapping in the shader. A cylinder of 4000 × 1000 gives 4, from
      // which its height follows.
      set({ picture, cylinderAspect: mode === 'cylinder' ? naturalWidth / naturalHeight : 0 })
    },
    // Sets all values that depend on the view each time, so one material can serve the preview and
    // captures in turn. `slope` is half the frame's height at distance 1: a `fov` of 60 gives tan
    // 30° ≈ 0.577.
    draw(renderer: WebGLRenderer, view: PanoramaViewSettings) {
      set({
        ...correctionValues(view),
        look: [view.yaw, view.pitch].map(radians),
        slope: Math.tan(radians(view.fov / 2)),
      })
      renderer.render(scene, camera)
    },
  }
}
