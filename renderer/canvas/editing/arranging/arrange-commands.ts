/*
 * Offers two commands that share `settings.arranged`: arranging stores each moved node's position
 * before and after, and undoing reads that record to put them all back or none. Both run as one
 * history batch.
 */
import { failure } from '#contracts/errors'
import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'
import { isMeasured } from '#renderer/canvas/core/groups/group-frames'
import { arrangeCanvas } from './arrange-canvas.ts'

/** Arranging the whole canvas, and taking just that back while everything it moved is still there. */
export const arrangeCommands: CanvasCommand[] = [
  {
    id: 'arrange',
    label: '整理画布',
    alone: true,
    // Nodes with a parent need no size of their own here, as they move with their group.
    applies: ({ graph: { nodes } }) =>
      nodes.value.length > 0 && nodes.value.every(node => node.parentNode || isMeasured(node)),
    async run({ graph, history, signal, settings }) {
      // Cleared first, so a failed run leaves no older record to undo.
      settings.arranged = undefined
      const { snapshot } = await history.batch(() => arrangeCanvas(graph, signal()))
      settings.arranged = snapshot.map(({ id, position }) => ({
        id,
        before: position,
        after: { ...graph.findNode(id)!.position },
      }))
    },
    failed: '整理画布失败',
  },
  {
    id: 'undoArrange',
    label: '撤销整理',
    alone: true,
    applies: ({ settings }) => settings.arranged !== undefined,
    run: ({ graph, history, settings }) =>
      history.batch(() => {
        const moves = settings.arranged!.map(({ id, before, after }) => {
          const node = graph.findNode(id)
          // A node counts only if it is outside any group and exactly where arranging put it; one
          // moved from x 140 to 141 stops the whole undo.
          const stands =
            node && !node.parentNode && node.position.x === after.x && node.position.y === after.y
          return { node: stands && node.draggable !== false ? node : undefined, before }
        })
        // The record is used up even when the check below fails.
        settings.arranged = undefined
        if (!moves.every(({ node }) => node)) throw failure('节点或分组位置已变化，本次整理无法直接撤销', 409)
        for (const { node, before } of moves) node!.position = { ...before }
      }),
    failed: '撤销整理失败',
  },
]
