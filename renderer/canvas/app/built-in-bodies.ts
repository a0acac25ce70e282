import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { enterKindBody, type BodyLoader } from '#renderer/canvas/core/kinds/kind-bodies'
import GroupNode from '#renderer/canvas/nodes/group/group-node.vue'

/** Which component draws which of the built-in kinds. */
const bodies: Record<string, BodyLoader> = {
  'remote-textNode': () => import('#renderer/canvas/nodes/text/text-node.vue'),
  'remote-storyboardNode': () => import('#renderer/canvas/nodes/storyboard/storyboard-node.vue'),
  'remote-imageNode': () => import('#renderer/canvas/nodes/image/image-node.vue'),
  'remote-imageGenerationNode': () =>
    import('#renderer/canvas/nodes/image-generation/image-generation-node.vue'),
  'remote-videoNode': () => import('#renderer/canvas/nodes/video/video-node.vue'),
  'remote-videoGenerationNode': () =>
    import('#renderer/canvas/nodes/video-generation/video-generation-node.vue'),
  'remote-audioNode': () => import('#renderer/canvas/nodes/audio/audio-node.vue'),
  'remote-director3dNode': () => import('#renderer/canvas/nodes/director/director-node.vue'),
  'remote-clipEditNode': () => import('#renderer/canvas/nodes/clip-edit/clip-edit-node.vue'),
}

export function enterBuiltInBodies() {
  enterKindBody(GROUP_TYPE, { component: GroupNode })
  for (const [type, load] of Object.entries(bodies)) enterKindBody(type, { load })
}
