// i18n-ignore-file
import { digest } from '#tools/local-cloud/frame/state'

/** A text in Chinese and in English. */
type Both = [zh: string, en: string]
type Tag = { name: string; label: Both }

export type Work = {
  id: string
  media: 'image' | 'video'
  tool: string
  prompt: string
  /** Kept beside the archive for some works, inside it for the others. */
  translations: { 'zh-Hans': string; en: string }
  translated: boolean
  tags: Record<string, string[]>
  createdAt: string
  width: number
  height: number
  /** How many pictures it names; one when absent. */
  pictures?: number
  /** Its files aren't there. */
  lost?: true
  author?: string
}

export type Film = {
  id: string
  title: Both
  category: Both
  theme: string
  summary: Both
  model: string
  prompt: Both
}

const subjects: Tag[] = [
  { name: 'fox', label: ['红狐狸', 'A red fox'] },
  { name: 'lighthouse', label: ['海边灯塔', 'A lighthouse by the sea'] },
  { name: 'teapot', label: ['青瓷茶壶', 'A celadon teapot'] },
  { name: 'dancer', label: ['旋转的舞者', 'A dancer in a spin'] },
  { name: 'train', label: ['穿山的列车', 'A train through the mountains'] },
  { name: 'balloon', label: ['热气球', 'A hot-air balloon'] },
  { name: 'garden', label: ['玻璃温室', 'A glass greenhouse'] },
]
const scenes: Tag[] = [
  { name: 'snow', label: ['雪后的清晨', 'on a morning after snow'] },
  { name: 'night', label: ['霓虹夜色', 'in a neon night'] },
  { name: 'desert', label: ['金色沙丘', 'among golden dunes'] },
  { name: 'rain', label: ['细雨之中', 'in soft rain'] },
]
/**
 * Each key here must equal the one in a work's tags, because tagLabels joins it with the tag's
 * name, as in scene:rain.
 */
const tagCategories = { subject_type: subjects, scene: scenes }

/**
 * A work picks by its number modulo 3, so a list with fewer than three names would leave some
 * works without a tool.
 */
const tools = {
  image: ['GPT Image 2', 'Nano Banana', 'Seedream 5.0'],
  video: ['Seedance 2.0', 'Seedance 2.5', 'Kling 3.0'],
}
const shapes = [
  [480, 640],
  [640, 640],
  [640, 360],
  [480, 720],
] as const

/** The pictures of the greenhouse are what a collection has beside its usual works. */
const oddities: Record<string, Partial<Work>> = {
  snow: {
    author: 'glasshouse',
    prompt: 'A glass greenhouse on a morning after snow, cinematic light\nCredit: @glasshouse',
  },
  night: { lost: true },
  desert: { prompt: '' },
  rain: { pictures: 3 },
}

/** Every subject in every scene, once as a picture and once as a clip. */
export const works: Work[] = (['image', 'video'] as const).flatMap((media, kind) =>
  subjects.flatMap((subject, row) =>
    scenes.map((scene, column): Work => {
      // Counts from 0 to 27 within one medium: teapot is row 2 and rain column 3, which gives 2 *
      // 4 + 3 = 11.
      const number = row * scenes.length + column
      // Clips share one size. Pictures step through the shapes along both rows and columns: teapot
      // in rain takes (2 + 3) % 4 = 1, the square of 640.
      const [width, height] = media === 'video' ? [640, 360] : shapes[(row + column) % shapes.length]!
      const translations = {
        'zh-Hans': `${subject.label[0]}，${scene.label[0]}，电影感光影，细节丰富`,
        en: `${subject.label[1]} ${scene.label[1]}, cinematic light, rich detail`,
      }
      // The medium adds 0 or 1000 to the id, so pictures and clips can't collide while a medium
      // has at most a thousand works. The sum is a BigInt because it lies beyond the integers that
      // a number holds exactly. Work 11 gets day 1 + 121 % 28 = 10, at 8:00 UTC as a picture and
      // at 9:00 as a clip. The oddities are spread last so that they replace the usual fields; the
      // translations keep the usual text.
      return {
        id: String(1_900_000_000_000_000_000n + BigInt(kind * 1000 + number)),
        media,
        tool: tools[media][number % 3]!,
        prompt: translations.en,
        translations,
        translated: number % 2 === 0,
        tags: { subject_type: [subject.name], scene: [scene.name] },
        // eleven days apart, so that neighbours in the gallery differ
        createdAt: new Date(Date.UTC(2026, 5, 1 + ((number * 11) % 28), 8 + kind)).toISOString(),
        width,
        height,
        ...(media === 'image' && subject.name === 'garden' && oddities[scene.name]),
      }
    }),
  ),
)

/** What a tag is called, by its value in the catalogue. */
export const tagLabels = new Map<string, Both>(
  Object.entries(tagCategories).flatMap(([category, tags]) =>
    tags.map(({ name, label }) => [`${category}:${name}`, label]),
  ),
)

export const themes = [
  { id: 'story', category: ['故事短片', 'Short stories'] },
  { id: 'product', category: ['产品展示', 'Products'] },
]

/**
 * The helper below is hoisted, but it reads themes at once, so themes has to stand above this
 * list.
 */
export const films: Film[] = [
  film('first-snow', ['初雪', 'First snow'], 'story', [
    '红狐狸走过初雪的森林',
    'A red fox crosses the first snow',
  ]),
  film('night-train', ['夜行列车', 'Night train'], 'story', [
    '列车穿过霓虹城市',
    'A train passes a neon city',
  ]),
  film('celadon', ['青瓷', 'Celadon'], 'product', [
    '茶壶在晨光里缓缓转动',
    'A teapot turns in morning light',
  ]),
  film('greenhouse', ['温室', 'Greenhouse'], 'product', [
    '镜头推进玻璃温室',
    'The camera moves into a greenhouse',
  ]),
]

function film(id: string, title: Both, theme: string, prompt: Both): Film {
  // A theme id that isn't in themes throws here, while the module loads.
  const category = themes.find(entry => entry.id === theme)!.category as Both
  return { id, title, category, theme, summary: prompt, model: 'seedance-2.0', prompt }
}

/**
 * The works hold no clock time or random value, so the digested text is the same at every start
 * and changes when a work is edited.
 */
export const archiveVersion = digest(JSON.stringify(works))
export const showcaseVersion = digest(JSON.stringify([films, themes]))
