/*
 * Decides where the aurora gathers for a named place and which colours it has. The palette reads
 * the theme's colours from CSS text into parts from 0 to 1, the form that the shader takes, and
 * derives the two companion colours by turning the accent's hue. Text that can't be read falls
 * back to fixed colours, so a palette always comes out.
 */
import { DEFAULT_ACCENT } from '#renderer/appearance'

export type Colour = [red: number, green: number, blue: number]
type Mood = { x: number; y: number; energy: number }

/** Where the light gathers, from the window's top left corner in parts of its size, and how strong it is. */
const auroraMoods: Record<string, Mood> & { home: Mood } = {
  home: { x: 0.78, y: 0.08, energy: 1.1 },
  projects: { x: 0.5, y: -0.04, energy: 0.72 },
  cases: { x: 0.26, y: 0, energy: 0.74 },
  assets: { x: 0.9, y: 0.1, energy: 0.5 },
  history: { x: 0.14, y: 0.02, energy: 0.5 },
  billing: { x: 0.2, y: 0.08, energy: 0.72 },
  account: { x: 0.8, y: 0.26, energy: 0.8 },
  feedback: { x: 0.56, y: -0.04, energy: 0.5 },
  settings: { x: 0.62, y: -0.02, energy: 0.62 },
}

export const auroraMood = (name: string) => auroraMoods[name] ?? auroraMoods.home

const VIOLET: Colour = [0.545, 0.361, 0.965]
const NIGHT: Colour = [0.027, 0.031, 0.043]

/** The light's three colours and the ground, from the theme's. */
export function auroraPalette(accent: string, ground: string, light: boolean) {
  const a = readColour(accent) ?? VIOLET
  // The standard accent has hand-set companions; any other gets them by turning its hue 42 degrees
  // one way and 46 the other.
  const standard = accent.trim().toLowerCase() === DEFAULT_ACCENT
  return {
    a,
    b: standard ? ([0.851, 0.275, 0.937] as Colour) : turnHue(a, 42),
    c: standard ? ([0.231, 0.424, 1] as Colour) : turnHue(a, -46),
    ground: readColour(ground) ?? NIGHT,
    strength: light ? 0.28 : 0.4,
  }
}

function readColour(text: string): Colour | undefined {
  // Six digits are required; a short form such as #f00 is not read.
  const hex = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text.trim())
  if (hex) return hex.slice(1).map(pair => parseInt(pair, 16) / 255) as Colour
  // Takes commas or spaces between the numbers and ignores an alpha value.
  const rgb = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)/.exec(text.trim())
  return rgb ? (rgb.slice(1).map(part => Number(part) / 255) as Colour) : undefined
}

/** Turns a colour around the grey axis. */
export function turnHue([red, green, blue]: Colour, degrees: number): Colour {
  const angle = (degrees * Math.PI) / 180
  const c = Math.cos(angle)
  // The three weights in each row below add up to c + 3p = 1, so greys stay as they are. Red
  // turned by 120 degrees has c = -0.5 and p = u = 0.5, which gives 0, 1, 0.
  const p = (1 - c) / 3
  const u = Math.sin(angle) * Math.sqrt(1 / 3)
  const turned = [
    red * (c + p) + green * (p - u) + blue * (p + u),
    red * (p + u) + green * (c + p) + blue * (p - u),
    red * (p - u) + green * (p + u) + blue * (c + p),
  ]
  // Turning a strong colour can leave the range from 0 to 1.
  return turned.map(part => Math.min(1, Math.max(0, part))) as Colour
}
