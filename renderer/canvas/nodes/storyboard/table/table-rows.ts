import { computed } from 'vue'
import { msg } from '#contracts/i18n/message'
import { matchStoryboardAssets } from '#creative-core/storyboard/storyboard-assets'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { shorterThanShot } from '#renderer/canvas/node-kit/generation/order-notes'
import {
  missingAssetsText,
  unusedAssetsText,
  type OutputState,
} from '#renderer/canvas/nodes/storyboard/sheet/board-outputs'
import type { StoryboardRow } from '#renderer/canvas/nodes/storyboard/sheet/board-rows'
import type { StoryboardSheet } from '#renderer/canvas/nodes/storyboard/sheet/use-storyboard-sheet'
import { translateUi } from '#renderer/i18n'

export const storyboardStateLabels: Record<OutputState, string> = {
  missing: '未建',
  idle: '待生成',
  running: '生成中',
  saving: '取回中',
  failed: '生成失败',
  pending: '等待取回',
  done: '已完成',
  waiting: '等待首帧',
}

/** At their narrowest, the usual columns fit the node. */
export const storyboardColumnWidths = new Map(
  Object.entries({
    durationSeconds: '80px',
    description: 'minmax(168px, 1.6fr)',
    dialogue: 'minmax(136px, 1.2fr)',
    imagePrompt: 'minmax(200px, 1.5fr)',
    videoPrompt: 'minmax(200px, 1.5fr)',
    shotSize: 'minmax(84px, .55fr)',
    camera: 'minmax(100px, .7fr)',
    movement: 'minmax(116px, .8fr)',
    lens: 'minmax(100px, .6fr)',
    speaker: 'minmax(72px, .5fr)',
    scene: 'minmax(80px, .6fr)',
    segment: 'minmax(72px, .5fr)',
    sound: 'minmax(120px, .8fr)',
    assets: 'minmax(120px, .8fr)',
  }),
)

export type TableRow = ReturnType<typeof tableRows>[number]

/** What the table draws. A row that reads as before is the same object, so an edit draws one row and not two hundred. */
export function useTableRows(sheet: StoryboardSheet) {
  const look = ({ shot: _shot, ...rest }: TableRow) => JSON.stringify(rest)
  return computed<TableRow[]>((before = []) => {
    const drawn = new Map(before.map(row => [row.shot, row]))
    return tableRows(sheet).map(row => {
      const old = drawn.get(row.shot)
      return old && look(old) === look(row) ? old : row
    })
  })
}

function tableRows({ rows, videoUnits, outputs, media }: StoryboardSheet) {
  const { made, slot } = outputs.value
  const units = new Map(videoUnits.value.map(unit => [unit.key, unit]))
  return rows.value.map((row, index) => {
    const { shot, videoUnit, image, video } = row
    const { shots, duration } = units.get(videoUnit)!
    const picture = made(shot.id, 'image') ?? made(videoUnit, 'video')
    const pressing = (['failed', 'running', 'saving', 'pending'] as const).find(state =>
      [image.state, video.state].includes(state),
    )
    const bonds = [
      [shot.id, 'image'],
      [videoUnit, 'video'],
    ] as const
    return {
      ...row,
      picture,
      state: pressing ?? (picture ? 'done' : 'idle'),
      /** The first node that it has. */
      bond: bonds.find(([key, kind]) => slot(key, kind)),
      newScene: shot.scene.trim() !== '' && shot.scene !== rows.value[index - 1]?.shot.scene,
      /** Where several shots share a video. */
      unit:
        shots.length > 1 ? { first: shot === shots[0], last: shot === shots.at(-1), duration } : undefined,
      /** Who and what is in this shot, beside what is in all. */
      cast: [...matchStoryboardAssets(shot.assets, media.value).matches, ...shot.references]
        .map(reference => media.value.find(reference)?.label)
        .filter((name, at, all) => name && all.indexOf(name) === at)
        .join(' · '),
      warnings: shotWarnings(row, slot(videoUnit, 'video')),
    }
  })
}

export const speechWarning = ({ shot, dialogueSeconds }: StoryboardRow) =>
  dialogueSeconds > shot.durationSeconds ? translateUi(msg`台词约需 ${dialogueSeconds} 秒`) : ''

const shotWarnings = (row: StoryboardRow, video: GraphNode | undefined) =>
  [
    row.repeatsFraming ? translateUi('和上一镜景别、机位都相同，衔接容易跳') : '',
    speechWarning(row),
    row.missingAssets.length ? missingAssetsText(row.missingAssets) : '',
    unusedAssetsText(row.unusedAssets),
    video ? shorterThanShot(video) : '',
  ].filter(Boolean)
