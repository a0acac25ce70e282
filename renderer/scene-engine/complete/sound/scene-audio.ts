/*
 * Loads a record's sound, hangs it on its parent or on the camera, and plays it if the record and
 * the session allow. The session's number is noted before loading and compared afterwards, so that
 * a late arrival is dropped. A camera gets one listener, which is kept in its userData and shared
 * by later sounds. The session remembers the cameras it has used, and disposing of it takes the
 * engine's sounds and the listener off them.
 */
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, isFiniteNumber, kindKey, numeric, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject, keepInUserData } from '#renderer/scene-engine/scope/attached-record'
import { isScene } from '#renderer/scene-engine/scope/context-binding'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { Audio, AudioListener, AudioLoader, PositionalAudio, type Camera, type Object3D } from 'three'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    audioSession: ReturnType<typeof createAudioSession>
  }
}

const DISTANCE_MODELS = ['linear', 'inverse', 'exponential'] as const
const AMBIENT_MODES = ['ambient', 'bgm', 'global']
const LISTENER = 'halvixAudioListener'

/** What arrives under another session's number belongs to a scene that is gone. */
export function createAudioSession() {
  let sessionId = 0
  /** They outlive the scene's content, and so would the sounds on them. */
  const cameras = new Set<Camera>()
  return {
    // A getter, so a reader sees the current number and not the one from when the session was
    // made.
    get sessionId() {
      return sessionId
    },
    // Makes sounds that are still loading drop out on arrival. Those already there play on, unlike
    // after dispose.
    invalidateSession: () => ++sessionId,
    /** Read once by each sound, when it has loaded. */
    policy: { paused: false, masterVolume: 1 },
    cameras,
    // The number goes up here too, so that a load which ends later doesn't hang its sound on a
    // silenced camera.
    dispose() {
      sessionId++
      cameras.forEach(silenceCamera)
      cameras.clear()
    },
  }
}

/** A sound from a point in the scene, or everywhere at once. Settles when it is there, or its failure is logged. */
export async function deploySceneAudio(
  record: ObjectRecord,
  parent: Object3D | null,
  { camera, ...options }: Partial<DeployContext>,
) {
  const url = normalizeAssetUrl(trimmed(record.audioUrl) || record.url)
  const name = trimmed(record.name)
  if (!camera) return void sceneLogger.warn('[deploySceneAudio] missing camera, skipped', name)
  if (!url) return void sceneLogger.warn('[deploySceneAudio] missing audioUrl / url, skipped', name)
  const context = completeContext(options.runtimeContext ?? parent)
  const { audioSession } = context
  const session = audioSession.sessionId
  // A parent that is outside any scene from the start is allowed. What counts is whether it has
  // left one while the sound was loading.
  const wasShown = isInScene(parent)
  const listener = listenerOf(camera)
  // Noted before the load, because the camera already carries a listener that dispose must take
  // off, even if the load fails.
  audioSession.cameras.add(camera)
  let buffer
  try {
    buffer = await new AudioLoader(sharedLoadingManager).loadAsync(url)
  } catch (error) {
    return void sceneLogger.warn('[deploySceneAudio] load failed:', url, error)
  }
  // If the number was 3 at the start and invalidateSession has made it 4 since, the loaded buffer
  // is dropped before a sound is made.
  if (audioSession.sessionId !== session || (wasShown && !isInScene(parent))) return undefined

  // Any other mode, or none, gives a positional sound.
  const isAmbient = AMBIENT_MODES.includes(kindKey(record.mode))
  const sound = isAmbient ? new Audio(listener) : new PositionalAudio(listener)
  sound.setBuffer(buffer)
  applySoundRecord(sound, record)
  if (name) sound.name = name
  attachRecordToObject(sound, { ...record, objType: 'audio', mode: isAmbient ? 'ambient' : 'positional' })
  // isEngineSound looks for this mark. Without it, removeEngineSounds would leave the sound
  // hanging on the camera.
  sound.userData.halvixSceneAudio = true
  ;(isAmbient ? camera : parent)?.add(sound)
  registerObject(sound, null, {}, context)

  const { paused, masterVolume } = { ...audioSession.policy }
  // The volume sits on the listener, so it changes every sound heard through this camera.
  listener.setMasterVolume(masterVolume)
  if (!paused && record.autoplay === true) {
    sound.play()
    unlockSound(listener.context)
  }
  return sound
}

/** Where a sound is and how it is heard. */
export function applySoundRecord(sound: Object3D, record: ObjectRecord) {
  // Any object gets its position, while the remaining fields need a sound.
  sound.position.copy(readPosition(record.position))
  if (!(sound instanceof Audio)) return
  if (typeof record.loop === 'boolean') sound.setLoop(record.loop)
  // The volume comes before the gain. Comparing with undefined lets a volume of 0 through as
  // silence.
  const volume = finite(record.volume) ?? finite(record.gain)
  if (volume !== undefined) sound.setVolume(volume)
  // A rate that is missing, zero or negative leaves the present one alone.
  const rate = finite(record.playbackRate) ?? 0
  if (rate > 0) sound.setPlaybackRate(rate)
  // A positional sound is an Audio as well, so it has passed the check above and gets its distance
  // fields on top.
  if (sound instanceof PositionalAudio) applyDistance(sound, record)
}

export function isEngineSound(object: Object3D): object is Audio<GainNode | PannerNode> {
  return object instanceof Audio && object.userData.halvixSceneAudio === true
}

/** False for anything but a sound. */
export function stopSound(object: Object3D) {
  if (!(object instanceof Audio)) return false
  if (object.isPlaying) object.stop()
  // Stopping ends the playback, but the gain node would stay connected to the listener until it is
  // cut here.
  object.gain.disconnect()
  return true
}

/** The sounds that are heard everywhere hang on the camera. */
export function removeEngineSounds(object: Object3D | null | undefined) {
  // The filter makes a new list, so removing children inside the loop doesn't skip any of them.
  for (const sound of object?.children.filter(isEngineSound) ?? []) {
    stopSound(sound)
    sound.removeFromParent()
  }
}

function silenceCamera(camera: Object3D) {
  removeEngineSounds(camera)
  const listener: AudioListener | undefined = camera.userData[LISTENER]
  listener?.removeFromParent()
  listener?.gain.disconnect()
  // With the entry gone, listenerOf makes a fresh listener next time and doesn't hand out the
  // disconnected one.
  delete camera.userData[LISTENER]
}

function listenerOf(camera: Camera): AudioListener {
  const known: AudioListener | undefined = camera.userData[LISTENER]
  if (known) return known
  const listener = new AudioListener()
  keepInUserData(camera, LISTENER, listener)
  camera.add(listener)
  return listener
}

/**
 * Climbs to the topmost ancestor, so an object deep inside a detached group doesn't count as
 * shown.
 */
function isInScene(object: Object3D | null) {
  let root = object
  while (root?.parent) root = root.parent
  return isScene(root)
}

/**
 * Fields are applied one by one, and one that is missing or unusable leaves the sound's present
 * value.
 */
function applyDistance(sound: PositionalAudio, record: ObjectRecord) {
  const { refDistance, rolloffFactor, maxDistance, coneInnerAngle, coneOuterAngle, coneOuterGain } = record
  if (isFiniteNumber(refDistance)) sound.setRefDistance(refDistance)
  if (isFiniteNumber(rolloffFactor)) sound.setRolloffFactor(rolloffFactor)
  if (isFiniteNumber(maxDistance)) sound.setMaxDistance(maxDistance)
  const model = DISTANCE_MODELS.find(name => name === kindKey(record.distanceModel))
  if (model) sound.setDistanceModel(model)
  // The cone is set as a whole: two of its three values without the third change nothing.
  const [inner, outer, gain] = [coneInnerAngle, coneOuterAngle, coneOuterGain].map(numeric)
  if (inner !== undefined && outer !== undefined && gain !== undefined)
    sound.setDirectionalCone(inner, outer, gain)
}

/** A page is silent until the user's first click or key. With it, the sounds that have been started begin. */
function unlockSound(context: BaseAudioContext & Partial<Pick<AudioContext, 'resume'>>) {
  if (context.state !== 'suspended') return
  // One signal takes off all the listeners together, and not before resuming has worked. A gesture
  // that the browser doesn't accept leaves them waiting for the next.
  const listening = new AbortController()
  // The capture phase sees the event even when a handler further down stops it from bubbling.
  const options = { capture: true, signal: listening.signal }
  // a finger counts when it is lifted
  for (const type of ['pointerdown', 'pointerup', 'keydown'])
    window.addEventListener(type, () => context.resume?.().then(() => listening.abort()), options)
}
