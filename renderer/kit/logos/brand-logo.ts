// i18n-ignore-file
import { artwork } from './artwork.ts'
import { letterMark, letterMarks } from './letter-marks.ts'
import { providerHosts, providerKeys } from './providers.ts'

/** The mark of a model's brand, else of its provider; "" where nothing is known. All are SVG markup in a square. */
export function modelLogo(model: string, provider = '') {
  // The patterns are in lower case, so "H3" has to become "h3" first.
  const name = model.trim().toLowerCase()
  const brand = modelBrands.find(([pattern]) => pattern.test(name))?.[1]
  // A provider without a mark gives "", and then the model's own text is tried as a provider.
  return brand ? logo(brand) : providerLogo(provider) || providerLogo(model)
}

/** The address tells more than the name: many providers offer the models of others. */
export const providerLogo = (provider: string, endpoint = '') =>
  logo(findProvider(endpoint) ?? findProvider(provider))

/** The mark of an agent application that works on the canvas from outside. */
export const agentClientLogo = (client: string) => logo(agentClients[client.toLowerCase()])

/**
 * Tries the text as a name without spaces, dots, underscores, brackets and hyphens, so "Zhipu GLM"
 * is looked up as "zhipuglm", and then as a URL. What doesn't parse has no host and finds nothing
 * there.
 */
function findProvider(text: string) {
  const key = text.toLowerCase().replace(/[\s._()-]/g, '')
  return providerKeys.get(key) ?? providerOfHost(URL.parse(text.trim())?.hostname)
}

/**
 * The dot before the known host lets subdomains match, but not a host that merely ends in the same
 * letters.
 */
const providerOfHost = (host = '') =>
  providerHosts.find(([known]) => host === known || host.endsWith(`.${known}`))?.[1]

/** A word between separators; a version may follow it directly. */
const word = (words: string) => `(?:^|[/.:_-])(?:${words})(?=$|[-_.:\\d])`
/**
 * Like word, but only at the very beginning: a prefix such as "vendor/" rules it out.
 */
const start = (words: string) => `^(?:${words})(?=$|[-_.:\\d])`

/**
 * The first match wins, so order matters: "deepseek-r1-distill-qwen-32b" shows qwen, which stands
 * before deepseek. A brand without artwork, such as magi, may stand here too and is drawn as
 * letters.
 */
const modelBrands = (
  [
    [`${word('gpt|chatgpt|codex|openai|dall-e|dalle')}|(?:^|/)o[1-9](?=$|[._-])`, 'openai'],
    [word('grok'), 'xai'],
    [`${word('seedream|seedance|doubao')}|豆包`, 'doubao'],
    [`${word('minimax|hailuo')}|海螺|^h3$`, 'minimax'],
    [`${word('qwen|wanx|wanvideo|wan')}|通义|千问`, 'qwen'],
    [word('magi'), 'magi'],
    [word('claude'), 'anthropic'],
    [word('deepseek'), 'deepseek'],
    [`${word('kimi')}|^k[23](?=$|[-_.:])`, 'kimi'],
    [`nano.?banana|${word('banana|gemini')}`, 'google'],
    [word('glm'), 'zhipu'],
    [`${word('mistral')}|${start('mixtral|codestral|ministral|devstral|magistral|pixtral')}`, 'mistral'],
    [word('mimo'), 'mimo'],
    [word('step'), 'stepfun'],
    [`${word('hunyuan')}|^hy[234](?=$|[-_.:]|(?:std|free)$)`, 'hunyuan'],
    [start('qianfan-code'), 'qianfan'],
    [word('ernie'), 'wenxin'],
    [start('spark|astron-code'), 'spark'],
    [word('longcat'), 'longcat'],
    [word('ling'), 'ling'],
    [`${word('llama')}|^muse-(?:wonder|spark)-`, 'meta'],
    ['^kat-coder-', 'kwaikat'],
  ] as const
).map(([pattern, brand]) => [new RegExp(pattern), brand] as const)

/**
 * Keys must be in lower case, since agentClientLogo lowers the client's name before it looks here.
 */
const agentClients: Record<string, string> = {
  'claude-code': 'claudeCode',
  'claude-desktop': 'claudeCode',
  codex: 'codex',
  'gemini-cli': 'geminiCli',
  antigravity: 'antigravity',
  'grok-build': 'xai',
  opencode: 'opencode',
  openclaw: 'openclaw',
  hermes: 'hermes',
  pi: 'pi',
  'oh-my-pi': 'pi',
  portable: 'portable',
  'minimax-code': 'minimax',
  'kimi-code': 'kimi',
  'deepseek-harness': 'deepseek',
  workbuddy: 'workbuddy',
}

/**
 * Each brand's mark, kept once it has been drawn.
 */
const marks = new Map<string, string>()

function logo(brand: string | undefined) {
  if (!brand) return ''
  let mark = marks.get(brand)
  if (mark === undefined) marks.set(brand, (mark = drawLogo(brand)))
  return mark
}

/**
 * Artwork comes first, then the letters set for the brand, then its first letter, so magi becomes
 * "M". The brand is never empty here, as logo returns before that.
 */
function drawLogo(brand: string) {
  const drawn = artwork[brand as keyof typeof artwork]
  if (!drawn) return letterMark(brand, letterMarks[brand] ?? brand[0]!.toUpperCase())
  const box = drawingBoxes[brand]
  // Only the viewBox is replaced; the shapes stay as they are. Brands without a box keep the one
  // they came with.
  return box ? drawn.replace(/viewBox="[^"]*"/, `viewBox="${squareAround(box)}"`) : drawn
}

/**
 * A scale below 1 widens the square around the mark, which makes the mark look smaller.
 */
type DrawingBox = [x: number, y: number, width: number, height: number, scale?: number]

/** Marks that don't fill their drawing evenly, so that all of them look equally large and sit in the middle. */
const drawingBoxes: Record<string, DrawingBox> = {
  anthropic: [0, 0, 24, 24],
  deepseek: [0, 3, 24, 17.66],
  doubao: [1.5, 0, 21.29, 24],
  google: [1, 1, 22, 22],
  xai: [0, 0.5, 24, 23.04],
  kimi: [1.5, 1, 22.47, 21],
  minimax: [0, 2, 24, 20],
  mistral: [0, 3.4, 24, 17.14],
  ollama: [3.5, 1, 17, 22],
  openai: [1, 1, 22, 22, 0.9],
  qwen: [1, 1, 22, 22],
  zhipu: [1, 0, 22, 24],
}

/**
 * Puts a square around the middle of the box, as long as its longer side divided by the scale. For
 * [0, 3, 24, 17.66] the middle is at y = 11.83, so a side of 24 starts at -0.17.
 */
export function squareAround([x, y, width, height, scale = 1]: DrawingBox) {
  const side = Math.max(width, height) / scale
  const edges = [x + width / 2 - side / 2, y + height / 2 - side / 2, side, side]
  return edges.map(edge => Number(edge.toFixed(3))).join(' ')
}
