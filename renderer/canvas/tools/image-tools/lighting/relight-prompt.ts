/*
 * Turns stored lighting settings into one English relighting prompt. The settings are parsed
 * first, the key light and an optional rim light are taken from them, and the parts are joined
 * with commas, ending in a bracketed summary of rounded numbers. Both lights go through the same
 * direction phrase, which derives its words and its coordinates from one azimuth and elevation, so
 * the two agree.
 */
import { coordinates, pointAt, type Direction } from '#renderer/canvas/tools/image-stages/directions'
import {
  lightOf,
  parseLightingSettings,
  relightPresetById,
  type Light,
  type LightKind,
} from '#renderer/canvas/tools/image-stages/lighting-settings'

const RULES = [
  'Relight the reference image {{ref 1}} while keeping its original scene, composition, viewpoint and background geometry intact',
  "Retain every person's identity, facial features, hairstyle, clothing, pose and ongoing action",
  'Keep the original subject count, placement and relationships; do not introduce or remove people or objects',
  'Treat all lighting descriptions as illumination effects only; never depict lamps, spotlights, softboxes, reflectors, candles, torches or any lighting equipment',
  'Limit edits to illumination direction, intensity, color, shadow, contrast and atmosphere',
].join('. ')

/** For each fifth of the brightness. */
const EXPOSURES = [
  'very subdued exposure with deep shadows and only faint highlights',
  'restrained brightness with soft highlights and readable dark tones',
  'balanced exposure with natural midtones and preserved highlight detail',
  'bright illumination with open shadows and luminous midtones',
  'intense high-key exposure with radiant highlights and a light overall tone',
]

export function buildRelightPrompt(stored: unknown) {
  const settings = parseLightingSettings(stored)
  const key = lightOf(settings, 'key')
  const rim = settings.rimLight && lightOf(settings, 'rim')
  const numbers = ({ azimuth, elevation, brightness }: Light) =>
    `azimuth:${Math.round(azimuth)}deg elevation:${Math.round(elevation)}deg intensity:${Math.round(brightness)}%`
  // Parts that come out false, undefined or empty are filtered out before joining, so an unknown
  // preset, smart mode switched off or a missing rim leaves no stray comma. Brightness 59 picks
  // exposure 2; 100 would give index 5, hence the cap at 4.
  return [
    RULES,
    relightPresetById(settings.preset)?.prompt,
    settings.smartMode && settings.smartDesc.trim(),
    lightDirectionPhrase(key, 'key'),
    EXPOSURES[Math.min(4, Math.floor(key.brightness / 20))],
    rim &&
      `use an independent source for rim and edge highlights where its specified position permits; do not move this source to the opposite side to create a rim; ${lightDirectionPhrase(rim, 'rim')}; rim intensity ${Math.round(rim.brightness)}%, tinted toward ${rim.color}`,
    `tint the key illumination toward ${key.color}, keeping the subject's original surface colors recognizable`,
    `[relight key ${numbers(key)} rim:${rim ? `on ${numbers(rim)} color:${rim.color}` : 'off'}]`,
  ]
    .filter(Boolean)
    .join(', ')
}

function lightDirectionPhrase({ azimuth, elevation }: Direction, kind: LightKind) {
  // At elevation 0 this yields "above", but the word goes unused there, since the height then has
  // a wording of its own.
  const level = elevation < 0 ? 'below' : 'above'
  const height = elevation
    ? `${Math.abs(elevation)} degrees ${level} the horizontal plane through the subject center`
    : 'at subject-center height'
  // Straight overhead or underneath, azimuth no longer moves the source, so neither a side nor
  // backlighting is mentioned, even at azimuth 135.
  const isUpright = Math.abs(elevation) === 90
  const position = isUpright ? `directly ${level} the subject center` : `${sourceSide(azimuth)}, ${height}`
  return [
    `Place the unseen ${kind} light source ${position}, at azimuth ${azimuth} degrees and elevation ${elevation} degrees.`,
    `Its normalized source position is ${coordinates(pointAt({ azimuth, elevation }))}, where +X is reference-image RIGHT, +Y is UP and +Z points toward the original camera.`,
    'Light travels FROM this position TOWARD the subject center, not in the named source-side direction.',
    Math.abs(azimuth) > 90 && !isUpright
      ? 'This is backlighting: illuminate surfaces facing this rear source and visible silhouette edges, not frontal fill from the camera side.'
      : 'Illuminate surfaces facing this source; shadows fall away from the source according to the scene geometry.',
  ].join(' ')
}

/**
 * The exact angles must be tested before the general case: -180 would otherwise be said to lean
 * LEFT, and 90 to lie on the camera's side. An azimuth of -135 reaches the last line and gives
 * "behind the subject, toward reference-image LEFT".
 */
function sourceSide(azimuth: number) {
  const side = azimuth < 0 ? 'LEFT' : 'RIGHT'
  if (azimuth === 0) return 'on the reference-camera side of the subject'
  if (azimuth === -180) return 'behind the subject, opposite the reference camera'
  if (Math.abs(azimuth) === 90) return `directly to reference-image ${side} of the subject`
  return `${Math.abs(azimuth) > 90 ? 'behind the subject' : 'on the reference-camera side'}, toward reference-image ${side}`
}
