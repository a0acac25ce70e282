// i18n-ignore-file
export type DirectorRequest = { mode: 'scene' | 'animation'; instruction: string }

/** A line that makes the model call a tool. */
export const call = (tool: string, input: object = {}) => `!call ${tool} ${JSON.stringify(input)}`
/**
 * Fixes y at 0, so the scripts name only x and z: `at(0, -1.6)` is `{ x: 0, y: 0, z: -1.6 }`.
 */
const at = (x: number, z: number) => ({ x, y: 0, z })

/** Both work on an empty stage. */
export const directorScripts = {
  scene: [
    call('buildStageAsset', { kind: 'bar', position: at(0, -1.6) }),
    ...[-1, 1].map(x => call('buildStageAsset', { kind: 'barstool', position: at(x, -0.75) })),
    call('addStageAsset', { kind: 'actor', position: at(0, 0.3) }),
    call('addStageAsset', { kind: 'actor', bodyType: 'female', position: at(0.6, 0.3) }),
    call('editStage', { lightingPreset: '月光', lighting: { globalIntensity: 0.6 } }),
    call('editCameras', { operations: [{ action: 'add', shotPresetId: 'overShoulder' }] }),
    call('setDirectorRequirements', { subjectObjectIds: ['$5.objectIds.0'], expectedActorCount: 2 }),
    call('inspectDocument', { timestamps: [0] }),
    '!say Two people at a bar, by moonlight.',
  ],
  animation: [
    call('addStageAsset', { kind: 'actor', position: at(0, 6) }),
    call('planCameraMove', {
      kind: 'orbit',
      subjectObjectId: '$1.objectIds.0',
      startShotPresetId: 'frontWide',
      angleDegrees: 90,
      duration: 3,
    }),
    call('inspectTrajectory', { interval: 1 }),
    '!say The camera circles a new person.',
  ],
}

/** The assistant's prompt is a line of JSON, with the user's own words in it. */
export function directorRequestIn(text = '') {
  // The match ends at the quote that closes the instruction, so members after it are dropped and
  // the added `}` completes the object. Escapes are matched in pairs, so `\"` inside the
  // instruction does not end it. The `m` flag finds the line below other text too; without a match
  // the result is undefined.
  const [line] = /^\{"mode":"(?:scene|animation)","instruction":"(?:[^"\\]|\\.)*"/m.exec(text) ?? []
  return line ? (JSON.parse(`${line}}`) as DirectorRequest) : undefined
}

/**
 * Answers an instruction that holds no commands with the script for its mode, fenced for copying.
 */
export function directorSample({ mode, instruction }: DirectorRequest) {
  // One Han character anywhere in the instruction selects the Chinese text.
  const about = /\p{Script=Han}/u.test(instruction)
    ? '我是本地云的示例模型：只执行以 `!` 开头的命令，不理解语言。把下面几行一起发给我，可以看到助手如何在空舞台上工作：'
    : "I'm the local cloud's sample model: I follow commands that begin with `!`, and understand no words. Send me these lines together to see the assistant work on an empty stage:"
  // The empty entry becomes a blank line before the fence, and each command keeps a line of its
  // own.
  return [about, '', '```', ...directorScripts[mode], '```'].join('\n')
}
