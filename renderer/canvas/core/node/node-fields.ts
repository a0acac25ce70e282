import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'

/** In which nodes a rule holds for a field: in all, in all but groups, or in those of some kinds. */
type Where = 'all' | 'all but groups' | readonly string[]

/**
 * What a field of a node's data is, beside what each field is: the canvas's file stores it, a copy has it, and agents read
 * it among the node's `data`. One that is no more than that needs no row.
 */
type NodeField = {
  /** Undo brings it back. All others stay as they are: undo rolls back the graph, not prompts. */
  undone?: Where
  /** It names other nodes or their outputs. In a copy it names copies. */
  links?: Where
}

const CLIPS = ['remote-clipEditNode']
const GENERATED_VIDEO = ['remote-videoGenerationNode']

const nodeFields: Record<string, NodeField> = {
  label: { undone: 'all' },
  rating: { undone: 'all but groups' },
  storyboard: { undone: 'all but groups' },
  storyboardBinding: { undone: 'all but groups' },
  color: { undone: [GROUP_TYPE] },
  collapsed: { undone: [GROUP_TYPE] },

  clipTrims: { undone: CLIPS, links: CLIPS },
  referenceOrder: { undone: CLIPS, links: 'all' },
  clipRatio: { undone: CLIPS },
  clipResolution: { undone: CLIPS },
  sentFrom: { links: CLIPS },
  sentClips: { undone: CLIPS, links: CLIPS },

  imageReferenceRoles: { links: 'all' },
  promptModel: { links: 'all' },
  inpaintPromptModel: { links: 'all' },
  keyframes: { links: GENERATED_VIDEO },
  pinnedFrames: { links: GENERATED_VIDEO },
  segmentRemakeDraft: { links: GENERATED_VIDEO },
  segmentRemakeHistory: { links: GENERATED_VIDEO },
}

/** The fields that undo brings back, beside the node's media (`media-steps.ts`). */
export const undoneFields = (type?: string) => fieldsWith('undone', type)

/** The fields in which a node names others. What a storyboard names has rules of its own: `storyboard-copies.ts`. */
export const linkingFields = (type?: string) => fieldsWith('links', type)

const fieldsWith = (rule: keyof NodeField, type = '') =>
  Object.keys(nodeFields).filter(name => holdsIn(nodeFields[name]![rule], type))

const holdsIn = (where: Where = [], type: string) =>
  where === 'all' || (where === 'all but groups' ? type !== GROUP_TYPE : where.includes(type))
