export const CHANGING_STAGE_TOOLS = [
  ...([
    'editDocument',
    'addStageAsset',
    'applyActorPose',
    'updateStageAsset',
    'editCameras',
    'editStage',
  ] as const),
  ...(['createStageAssembly', 'buildStageAsset', 'animateStageAsset', 'planCameraMove'] as const),
]

/** The tools of the director's assistant: the only ones that a page may define for a node's turn. */
export const DIRECTOR_STAGE_TOOLS = [
  ...CHANGING_STAGE_TOOLS,
  ...([
    'readDocument',
    'inspectDocument',
    'getStageLibrary',
    'readCameras',
    'readStage',
    'getDirectorGuide',
  ] as const),
  ...(['setDirectorRequirements', 'inspectTrajectory', 'reportDirectorLimitation'] as const),
]

export type DirectorToolName = (typeof DIRECTOR_STAGE_TOOLS)[number]
