import { expect, test } from 'vitest'
import { nextTick, reactive, shallowReactive } from 'vue'
import { deleteSegment, glueSegment, splitSegment, startWith } from './audio-edit.ts'
import { useAudioEdit } from './use-audio-edit.ts'

function openEditor(...ranges: [number, number][]) {
  const player = reactive({
    currentTime: 0,
    playing: false,
    seekTo: (time: number) => void (player.currentTime = time),
    pause: () => void (player.playing = false),
  })
  const editing = useAudioEdit(
    () => player,
    () => 10,
    shallowReactive(startWith(ranges.map(([start, end]) => ({ start, end })))),
  )
  // The selected segment has a star, and ranges glued into one segment are joined by a plus.
  const look = () =>
    editing.segments.value
      .map(
        (parts, index) =>
          `${index === editing.selected.value ? '*' : ''}${parts.map(({ start, end }) => `${start}-${end}`).join('+')}`,
      )
      .join(' ')
  return {
    ...editing,
    player,
    look,
    // A refused change is undefined, which commit ignores, so the text stays as it was.
    does: (change: typeof splitSegment) => (editing.commit(change(editing.edit.value)), look()),
  }
}

test('segments are split, glued and deleted, and each step can be taken back', () => {
  const { seek, does, look, undo, redo, playhead, canRedo } = openEditor()
  // Nearer to the start than the shortest piece allowed, so nothing is split.
  seek(0.005)
  expect(does(splitSegment)).toBe('*0-10')
  seek(2)
  expect(does(splitSegment)).toBe('0-2 *2-10')
  seek(5)
  expect(does(splitSegment)).toBe('0-2 2-5 *5-10')
  seek(3)
  expect(does(deleteSegment)).toBe('0-2 *5-10')
  expect(playhead.value).toBe(2)
  seek(0)
  expect(does(glueSegment)).toBe('*0-2+5-10')
  // Second 3 of the result is second 6 of the source: two from 0-2, then one from 5 on.
  seek(3)
  expect(does(splitSegment)).toBe('0-2+5-6 *6-10')
  undo()
  undo()
  undo()
  expect([look(), playhead.value]).toEqual(['0-2 *2-5 5-10', 3])
  redo()
  // The redone step comes back as it was left, after seek(0), so it's 0-2 that is selected and
  // deleted.
  expect(does(deleteSegment)).toBe('*5-10')
  expect(canRedo.value).toBe(false)
})

test('playing skips what is cut, and stops at the end of what is kept', async () => {
  const { player, playhead, selected } = openEditor([0, 2], [5, 6])
  const playTo = async (time: number) => {
    Object.assign(player, { playing: true, currentTime: time })
    await nextTick()
    return [player.currentTime, playhead.value, selected.value, player.playing]
  }
  expect(await playTo(1)).toEqual([1, 1, 0, true])
  expect(await playTo(2.01)).toEqual([5, 2, 1, true])
  expect(await playTo(6.01)).toEqual([6.01, 3, 1, false])
})
