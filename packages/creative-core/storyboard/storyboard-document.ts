import { isRecord, recordOf, type JsonRecord } from '#contracts/json'

export const STORYBOARD_TYPE = 'remote-storyboardNode'

export const storyboardShotLimit = 200
/** Characters in one field. */
export const storyboardTextLimit = 20_000
export const storyboardColumnLimit = 20
export const LONGEST_SHOT_SECONDS = 600

/** The text fields of a shot, in the order of an export. Their labels are translation keys. */
const textFieldLabels = {
  scene: '场次',
  segment: '片段',
  shotSize: '景别',
  camera: '机位',
  movement: '运镜',
  lens: '焦段与光圈',
  description: '画面描述',
  dialogue: '台词/旁白',
  speaker: '说话人',
  sound: '音效',
  imagePrompt: '分镜图提示词',
  videoPrompt: '视频提示词',
  assets: '资产标记',
}
export type StoryboardTextField = keyof typeof textFieldLabels
export const storyboardTextFields = Object.keys(textFieldLabels) as StoryboardTextField[]
export const storyboardFieldLabels = { durationSeconds: '时长', ...textFieldLabels }
export type StoryboardField = keyof typeof storyboardFieldLabels
export const storyboardFields = Object.keys(storyboardFieldLabels) as StoryboardField[]

/** What a reference is for, in the order of menus. */
export const storyboardAssetLabels = {
  character: '角色',
  scene: '场景',
  prop: '道具',
  costume: '服装',
  style: '风格',
  motion: '动态',
  audio: '音频',
  other: '其他',
}
export type StoryboardAssetKind = keyof typeof storyboardAssetLabels
export const storyboardAssetKinds = Object.keys(storyboardAssetLabels) as StoryboardAssetKind[]

/** Without a handle, the node's first media output. */
export type StoryboardReference = { nodeId: string; handle?: string; role: StoryboardAssetKind }

export type StoryboardShot = Record<StoryboardTextField, string> & {
  id: string
  durationSeconds: number
  references: StoryboardReference[]
  /** By the id of a column of the user's own. */
  custom: Record<string, string | number>
}

export const storyboardColumnTypes = ['text', 'number', 'option'] as const
export type StoryboardColumn = {
  id: string
  label: string
  type: (typeof storyboardColumnTypes)[number]
  options: string[]
}

/** "direct": a video for each segment, from its text. "keyframe": a picture for each shot, and a video from that. */
export type StoryboardRoute = 'direct' | 'keyframe'

export const storyboardDefaultSettings = {
  ratio: '16:9',
  duration: 5,
  route: 'direct' as StoryboardRoute,
  charactersPerSecond: 4,
  wordsPerSecond: 2.7,
  imageModel: '',
  videoModel: '',
  imageTemplate: '',
  videoTemplate: '',
}
export type StoryboardSettings = typeof storyboardDefaultSettings

/** An output on the canvas, as an input names it that it arrives at. */
export type SyncedReference = { source: string; sourceHandle: string; dataType: string }

/** The board's half of the bond with a generating node. */
export type StoryboardOutputBinding = {
  nodeId: string
  /** What the board last wrote there. Where the node has something else, the user has edited it. */
  syncedPrompt: string
  /** What the numbers in that prompt stand for. Boards of earlier versions don't say it. */
  syncedReferences?: SyncedReference[]
  syncedLabel?: string
  syncedDuration?: number
  /** How a video is made: the board's route, or what was chosen for its shots alone. */
  route?: StoryboardRoute
  /** The shots that a video shows. Boards of earlier versions don't say it. */
  shots?: string[]
}

/** A video that shows other shots than the clips do now. It is of the first that it names. */
export type AsideVideo = StoryboardOutputBinding & { shots: string[] }

/** A table of shots. It is only ever replaced, never changed in place: steps of undo and rows on the screen share it. */
export type StoryboardDocument = {
  /** New at every change. */
  revision: string
  episode: number
  title: string
  screenplay: string
  sourceNodeId?: string
  /** For every shot. */
  references: StoryboardReference[]
  shots: StoryboardShot[]
  /** The fields of which the list spoke from which the shots were read. Boards of earlier versions don't say it. */
  listed: StoryboardTextField[]
  settings: StoryboardSettings
  columns: StoryboardColumn[]
  hiddenFields: string[]
  fieldOrder: string[]
  /** By shot, and by the first shot of a clip. */
  images: Record<string, StoryboardOutputBinding>
  videos: Record<string, StoryboardOutputBinding>
  asideVideos: AsideVideo[]
}

/** A whole board from whatever a node holds. Shots that are whole stay the same objects. */
export function normalizeStoryboard(stored: unknown): StoryboardDocument {
  const given = recordOf(stored)
  const board = withDefaults(given, {
    revision: 'initial',
    episode: 1,
    title: '',
    screenplay: '',
    references: [],
    shots: [] as unknown[],
    listed: [] as StoryboardTextField[],
    settings: {},
    columns: [],
    hiddenFields: [],
    fieldOrder: [],
    images: {},
    videos: {},
    asideVideos: [],
  })
  return {
    ...board,
    shots: board.shots.filter(isRecord).map(wholeShot),
    settings: withDefaults(board.settings, storyboardDefaultSettings),
    ...(typeof given.sourceNodeId === 'string' && { sourceNodeId: given.sourceNodeId }),
  }
}

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : value === null ? 'null' : typeof value)

/** Takes what is of the same kind as its default, and nothing else. */
const withDefaults = <Fields extends object>(given: JsonRecord, defaults: Fields) =>
  Object.fromEntries(
    Object.entries(defaults).map(([key, usual]) => [
      key,
      kindOf(given[key]) === kindOf(usual) ? given[key] : usual,
    ]),
  ) as Fields

const emptyShot = {
  ...Object.fromEntries(storyboardTextFields.map(field => [field, ''])),
  durationSeconds: storyboardDefaultSettings.duration,
  references: [],
  custom: {},
}

function wholeShot(shot: JsonRecord) {
  const isWhole = Object.entries(emptyShot).every(([key, usual]) => kindOf(shot[key]) === kindOf(usual))
  return (isWhole ? shot : { ...shot, ...withDefaults(shot, emptyShot) }) as StoryboardShot
}
