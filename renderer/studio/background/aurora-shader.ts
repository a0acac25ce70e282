/** One triangle that covers the view. */
export const vertexShader = `#version 300 es
in vec2 corner;
void main() { gl_Position = vec4(corner, 0.0, 1.0); }`

/** Ribbons of warped noise, lit around the focus and faintly under the pointer. */
export const fragmentShader = `#version 300 es
precision highp float;
uniform vec2 resolution, focus, pointer;
uniform float time, energy, strength;
uniform vec3 a, b, c, ground;
out vec4 colour;

float hash(vec2 v) { return fract(sin(dot(v, vec2(127.1, 311.7))) * 43758.5453); }

float noise(vec2 p) {
  vec2 i = floor(p), f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  return mix(
    mix(hash(i), hash(i + vec2(1, 0)), f.x),
    mix(hash(i + vec2(0, 1)), hash(i + vec2(1, 1)), f.x), f.y);
}

float fbm(vec2 p) {
  float sum = 0.0, amplitude = 0.5;
  for (int octave = 0; octave < 4; octave++) {
    sum += amplitude * noise(p);
    amplitude *= 0.5;
    p = vec2(1.6 * p.x - 1.2 * p.y, 1.2 * p.x + 1.6 * p.y);
  }
  return sum;
}

void main() {
  vec2 uv = vec2(gl_FragCoord.x, resolution.y - gl_FragCoord.y) / resolution;
  float aspect = resolution.x / resolution.y;
  vec2 p = vec2(uv.x * aspect, uv.y) * 1.55 + (pointer - 0.5) * 0.09;
  float t = time * 0.045;

  vec2 q = vec2(fbm(p + t), fbm(p + vec2(5.2, 1.3) - 0.8 * t));
  vec2 r = vec2(fbm(p + 2.6 * q + vec2(1.7, 9.2) + 0.6 * t), fbm(p + 2.6 * q + vec2(8.3, 2.8) - 0.5 * t));
  float ribbon = smoothstep(0.34, 0.86, fbm(p + 2.2 * r) + 0.22 * length(q));

  vec3 light = mix(a, b, clamp(1.5 * r.x - 0.15, 0.0, 1.0));
  light = mix(light, c, clamp(1.5 * q.y - 0.42, 0.0, 1.0));

  vec2 d = (uv - focus) * vec2(aspect, 1.25), h = (uv - pointer) * vec2(aspect, 1.0);
  float glow = 0.1 * exp(-9.0 * dot(h, h));
  float amount = (ribbon * exp(-1.7 * dot(d, d)) * 1.05 + glow) * energy * strength;
  colour = vec4(mix(ground, light, clamp(amount, 0.0, 1.0)), 1.0);
}`
