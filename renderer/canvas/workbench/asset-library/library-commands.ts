/*
 * Commands that lead from the selected nodes to the asset library and to characters. `applies` and
 * `run` each read the selection anew, so `run` works on what is selected when it starts.
 */
import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { nodeImageFile } from '#renderer/canvas/node-kit/characters/character-nodes'
import { offerOutputs, savableOutputs, settleNode } from '#renderer/canvas/node-kit/media/savable-outputs'

const selected = ({ graph }: OpenCanvas) => graph.getSelectedNodes.value

/** The ways from the canvas into the asset library and the characters. */
export const libraryCommands: readonly CanvasCommand[] = [
  { id: 'assets', label: '从素材库选择', run: ({ settings }) => (settings.sidePanel = 'assets') },
  {
    id: 'saveAsset',
    label: '保存到素材库',
    // The length test comes first, which is what makes the `!` on the first node hold.
    applies: canvas => selected(canvas).length === 1 && savableOutputs(selected(canvas)[0]!).length > 0,
    async run(canvas) {
      canvas.settings.savedAsset = await offerOutputs(canvas.graph, selected(canvas)[0]!)
    },
    failed: '保存素材失败',
  },
  {
    id: 'saveCharacterAsset',
    label: '存为角色',
    applies: canvas => selected(canvas).some(nodeImageFile),
    async run(canvas) {
      // A mixed selection is fine: nodes without an image file are dropped here.
      const nodes = selected(canvas).filter(nodeImageFile)
      // All nodes must settle before the character gets them; one rejection ends the command
      // without it.
      await Promise.all(nodes.map(node => settleNode(canvas.graph, node)))
      canvas.saveAsCharacter(nodes)
    },
    failed: '素材操作失败',
  },
]
