/*
 * Makes the shader material that shows a 3D texture as glowing fog inside a box. The vertex shader
 * passes on where the box's surface lies in the world; the fragment shader rebuilds the view ray
 * through that point, moves it into the box's space and gathers colour along it from front to
 * back. The size fixes the box's bounds in the shader, so it must match the geometry of the mesh
 * that wears the material.
 */
import { clamp } from '#renderer/scene-engine/basics/values'
import { DoubleSide, GLSL3, Matrix4, ShaderMaterial, Vector3, type Data3DTexture, type Side } from 'three'
import type { HeatSize } from './heat-sizes.ts'

type VolumeLook = {
  steps?: number
  alphaGain?: number
  opacity?: number
  side?: Side
  transparent?: boolean
  depthWrite?: boolean
}

/**
 * Serves both as the loop's constant bound in the shader and as the upper limit of the `steps`
 * uniform.
 */
const MAX_STEPS = 256

const vertexShader = /* glsl */ `
out vec3 worldPosition;

void main() {
  vec4 world = modelMatrix * vec4(position, 1.0);
  worldPosition = world.xyz;
  gl_Position = projectionMatrix * viewMatrix * world;
}`

/**
 * Entry and exit come from cutting the ray with the box's three pairs of faces. Entry is never
 * below 0, so from inside the box the march starts at the eye; the tiny addend avoids dividing by
 * zero on rays parallel to a face. Opacity depends on the length of a segment, so more steps
 * refine the picture without thickening it: density 1 over a segment of 0.01 gives 1 - exp(-0.14),
 * about 0.13. The march stops once more than 0.97 is covered.
 */
const fragmentShader = /* glsl */ `
precision highp sampler3D;

uniform sampler3D volume;
uniform mat4 worldToLocal;
uniform vec3 eye;
uniform vec3 halfSize;
uniform int steps;
uniform float alphaGain;
uniform float globalOpacity;
in vec3 worldPosition;
out vec4 fragmentColor;

void main() {
  vec3 ray = worldPosition - eye;
  if (isOrthographic) {
    // its rays are parallel, and start in the camera's plane
    vec3 axis = vec3(viewMatrix[0].z, viewMatrix[1].z, viewMatrix[2].z);
    ray = axis * dot(ray, axis);
  }
  vec3 origin = (worldToLocal * vec4(worldPosition - ray, 1.0)).xyz;
  vec3 direction = normalize((worldToLocal * vec4(ray, 0.0)).xyz);
  vec3 toLow = (-halfSize - origin) / (direction + 1e-20);
  vec3 toHigh = (halfSize - origin) / (direction + 1e-20);
  vec3 nearer = min(toLow, toHigh);
  vec3 farther = max(toLow, toHigh);
  float entry = max(max(nearer.x, nearer.y), max(nearer.z, 0.0));
  float exit = min(min(farther.x, farther.y), min(farther.z, 1e12));
  if (exit <= entry) discard;

  float segment = (exit - entry) / float(steps);
  vec4 gathered = vec4(0.0);
  for (int i = 0; i < ${MAX_STEPS} && i < steps && gathered.a <= 0.97; i++) {
    vec3 place = origin + direction * (entry + (float(i) + 0.5) * segment);
    vec3 color = textureLod(volume, (place + halfSize) / (2.0 * halfSize), 0.0).rgb;
    float density = max(color.r, max(color.g, color.b));
    if (density <= 0.002) continue;
    float alpha = clamp(1.0 - exp(-density * alphaGain * globalOpacity * segment * 14.0), 0.0, 1.0);
    gathered += (1.0 - gathered.a) * alpha * vec4(color, 1.0);
  }
  if (gathered.a < 0.001) discard;
  fragmentColor = gathered;
}`

/** Marches a ray through the box for each fragment. Its mesh must keep `worldToLocal` and `eye` up to date. */
export function createHeatVolumeMaterial(texture: Data3DTexture, size: HeatSize, look: VolumeLook = {}) {
  // These defaults stand in for undefined, which is what createHeatVolumeMesh passes on for
  // settings that the record leaves out.
  const {
    steps = 96,
    alphaGain = 1,
    opacity = 1,
    side = DoubleSide,
    transparent = true,
    depthWrite = false,
  } = look
  // halfSize is in the box's own units, before the mesh's scale, because the ray is moved into
  // that space first. Steps are whole and from 4 to 256, so the segment's division can't meet a
  // zero.
  const uniforms = {
    volume: { value: texture },
    worldToLocal: { value: new Matrix4() },
    eye: { value: new Vector3() },
    halfSize: { value: new Vector3(size.width, size.height, size.depth).divideScalar(2) },
    steps: { value: clamp(Math.round(steps), 4, MAX_STEPS) },
    alphaGain: { value: alphaGain },
    globalOpacity: { value: opacity },
  }
  const material = new ShaderMaterial({
    glslVersion: GLSL3,
    vertexShader,
    fragmentShader,
    side,
    transparent,
    depthWrite,
  })
  // Three draws a transparent double-sided mesh twice, back faces first, when forceSinglePass is
  // false, so it is true for that combination. Assigning the uniforms also gives the result their
  // exact types, which lets the mesh reach `eye` and `worldToLocal` by name.
  return Object.assign(material, { uniforms, forceSinglePass: transparent && side === DoubleSide })
}
