type SceneLayer = 'world' | 'land' | 'sun' | 'figure' | 'sparks'

/** What each layer goes through, again and again. */
type SceneMotion = Partial<Record<SceneLayer, PropertyIndexedKeyframes>>

const world = (...transform: string[]): SceneMotion => ({ world: { transform } })
const slide = (x: number, y: number) => world(`translate(${-x}%, ${-y}%)`, `translate(${x}%, ${y}%)`)
const tint = (filter: string): SceneMotion => ({ world: { filter: ['none', filter] } })
const sparks = (from: string, to: string) => ({ opacity: [0, 1, 1], transform: [from, to] })

/** By the `motion` of camera moves and effects. */
export const sceneMotions: Record<string, SceneMotion> = {
  static: { figure: { translate: ['-14px', '14px'] } },
  pushIn: world('scale(1)', 'scale(1.7)'),
  pullOut: world('scale(1.7)', 'scale(1)'),
  panLeft: slide(12, 0),
  panRight: slide(-12, 0),
  tiltUp: slide(0, 12),
  tiltDown: slide(0, -12),
  truck: { land: { translate: ['12%', '-12%'] } },
  follow: { land: { scale: [1, 1.5] }, figure: { translate: ['0 0', '0 -2px', '0 0', '0 -2px', '0 0'] } },
  orbit: {
    land: { translate: ['-12%', '12%'] },
    sun: { translate: ['-70px', '20px'] },
    figure: { scale: ['1 1', '0.6 1', '1 1'] },
  },
  craneUp: world('scale(1.3) translateY(-8%)', 'scale(1) translateY(10%)'),
  craneDown: world('scale(1) translateY(10%)', 'scale(1.3) translateY(-8%)'),
  handheld: world(
    'none',
    'translate(2px, -2px) rotate(1deg)',
    'translate(-2px, 1px)',
    'translate(1px, 2px) rotate(-1deg)',
    'none',
  ),
  dollyZoom: { land: { scale: [1.7, 0.9] }, sun: { scale: [1.8, 0.7] } },
  dive: world('scale(0.9) translateY(12%)', 'scale(2) translateY(-6%)'),
  roll: world('scale(1.2) rotate(-20deg)', 'scale(1.2) rotate(20deg)'),

  particles: { figure: { opacity: [1, 0] }, sparks: sparks('scale(0.2)', 'translate(16%, -16%)') },
  ink: tint('grayscale(1) contrast(1.8) blur(0.6px)'),
  levitate: {
    figure: { translate: ['0 0', '0 -20px'] },
    sparks: sparks('translateY(20%)', 'translateY(-10%)'),
  },
  miniature: { ...tint('saturate(2)'), land: { filter: ['none', 'blur(2px)'] }, figure: { scale: [1, 0.5] } },
  freeze: { ...slide(5, 0), land: { translate: ['6%', '-6%'] }, sparks: { opacity: [1, 1] } },
  speedramp: { figure: { translate: ['-55px', '-6px', '0px', '6px', '55px'] } },
  glitch: {
    world: {
      transform: ['none', 'none', 'skewX(12deg) translateX(5px)', 'none', 'translateX(-6px)', 'none'],
      filter: ['none', 'none', 'hue-rotate(120deg)', 'none', 'hue-rotate(-90deg)', 'none'],
      easing: 'steps(1)',
    },
  },
  light: {
    ...tint('brightness(0.6) sepia(0.6)'),
    sun: { translate: ['-100px 20px', '-45px -6px', '14px 26px'] },
  },
  morph: { figure: { scale: ['1 1', '0 1', '1 1'], color: ['#27304a', '#27304a', '#e0457b'] } },
  shatter: {
    world: { opacity: [1, 0.35], scale: [1, 1.2] },
    sparks: sparks('scale(0.3)', 'scale(1.8) rotate(30deg)'),
  },
  portal: { sun: { translate: ['0 0', '-42px 32px'], scale: [1, 4] }, figure: { scale: [1, 0.2] } },
  grow: { land: { scale: ['1 0.8', '1 1.7'], filter: ['saturate(0.3)', 'saturate(1.8)'] } },
  rain: {
    ...tint('brightness(0.65) saturate(0.6)'),
    sparks: sparks('translateY(-60%) scaleY(3)', 'translateY(60%) scaleY(3)'),
  },
  neon: {
    land: { filter: ['none', 'brightness(0.3)'] },
    figure: { filter: ['none', 'drop-shadow(0 0 2px #0ff) drop-shadow(0 0 5px #f0f)'] },
  },
  double: { figure: { scale: [1, 2.6], opacity: [1, 0.45] } },
  giant: {
    sun: {
      scale: [1, 5],
      translate: ['-20px 60px', '-20px 14px'],
      filter: ['brightness(0.4)', 'brightness(0.4)'],
    },
  },
}
