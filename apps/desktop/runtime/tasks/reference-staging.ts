import { createHash } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { failure, statusOf, unlessMissing } from '#contracts/errors'
import type { ImageFit } from '#contracts/generation/generation-records'
import { msg } from '#contracts/i18n/message'
import { recordOf, type JsonRecord } from '#contracts/json'
import { isReferenceMediaMime } from '#contracts/media/media-formats'
import { fitImage, isPlainlyFit } from '#media-core/pictures/fitted-image'
import { applyImageOrientation, imageOrientation } from '#media-core/pictures/image-orientation'
import { typeForModels } from '#media-core/pictures/still-picture'
import { SingleFlight } from '#runtime-core/single-flight'
import { WORKSPACE_FILE_MAX_BYTES, type WorkspaceFileEntry } from '#workspace-core/file-types'
import type { AccountWork } from './account-work.ts'
import { taskMediaExtension } from './task-media.ts'
import type { TaskServices } from './task-services.ts'

/** The cloud's copy of a project file. */
export type ReferenceReceipt = { path: string; revision: string; url: string }

type Reference = { body: Blob; mime: string; sha256: string }

/** What a copy is called at the cloud; its type goes with every question for it. */
type CloudCopy = { name: string; mime: string }

/** How a request names a project file. */
type NamedFile = {
  path: string
  /** What the page last saw of it. */
  revision?: string
  /** What the model takes, where the file itself may be something else. */
  fit?: ImageFit
}

/** How many copies are known by name: a price is asked for again and again before the order goes out. */
const MOST_COPIES = 100

const CHANGED = '参考素材已更新，请重新读取'

/**
 * Brings the project files that a generation refers to before the cloud, which can't read the project. Equal
 * contents are sent once.
 */
export function createReferenceStaging(
  services: Pick<TaskServices, 'files' | 'cloud' | 'accounts' | 'ensureTools'> & {
    ensureMediaProtocol(): Promise<void>
  },
) {
  const { files, cloud, accounts } = services
  /** By account, sign-in, project, path and revision. */
  const staging = new SingleFlight<ReferenceReceipt>()
  const transfers = new SingleFlight<ReferenceReceipt>()
  /** The copies of files, by the key of their staging. */
  const copies = new Map<string, CloudCopy>()

  async function stage(project: string, { path, revision, fit }: NamedFile): Promise<ReferenceReceipt> {
    const work = accounts.begin('账号已切换')
    const file = await files.locate(path, project)
    if (revision !== undefined && revision !== file.revision) throw failure(CHANGED, 409)
    if (!file.size || !isReferenceMediaMime(file.mime))
      throw failure('参考素材必须是非空的图片、视频或音频文件')
    if (file.size > WORKSPACE_FILE_MAX_BYTES)
      throw failure('参考素材不能超过 200MB，请先在此设备上处理后再提交', 413)

    const key = JSON.stringify([work.account, work.authRevision, project, path, file.revision, fit])
    const sent = work.keep(staging.run(key, () => send(file, { key, fit, work })))
    const receipt = await sent.catch(error => nameReference(error, file.displayName))
    const { revision: present } = await files.stat(path, project)
    if (present !== file.revision) throw failure(CHANGED, 409)
    return receipt
  }

  /** A refusal says what is wrong with the file; for anything else the user hears which one is missing. */
  function nameReference(error: unknown, name: string): never {
    const status = statusOf(error) ?? 0
    if (accounts.signal.aborted || (status >= 400 && status < 500)) throw error
    throw failure(msg`参考素材“${name}”上传失败，请稍后重试`, 424, { cause: error })
  }

  type Sending = { key: string; fit?: ImageFit; work: AccountWork }
  async function send(file: WorkspaceFileEntry, { key, fit, work }: Sending) {
    await services.ensureMediaProtocol()
    const known = copies.get(key)
    const there = known && (await find(known, work))
    if (there) return there

    const reference = await readReference(file, {
      fit,
      signal: work.signal,
      ensureTools: services.ensureTools,
    })
    work.assertCurrent()
    const { body, mime, sha256 } = reference
    const copy = { name: `${sha256}.${taskMediaExtension(mime)}`, mime }
    if (fit) copies.set(key, copy)
    if (copies.size > MOST_COPIES) copies.delete(copies.keys().next().value!)
    const transferKey = JSON.stringify([work.account, work.authRevision, copy.name, mime])
    return transfers.run(transferKey, () => transfer(copy, body, work))
  }

  async function ask(
    method: string,
    { name, mime }: CloudCopy,
    { signal, keep }: AccountWork,
    rawBody?: Blob,
  ) {
    const headers = { 'content-type': mime }
    const address = `/api/imagine/desktop/references/${name}`
    const reply = await keep(cloud.json(address, { method, headers, rawBody, signal }))
    return readReceipt(reply, name, cloud.origin)
  }

  /** The cloud's copy, if it has one. */
  const find = (copy: CloudCopy, work: AccountWork) => ask('POST', copy, work).catch(unlessMissing)

  const transfer = async (copy: CloudCopy, body: Blob, work: AccountWork) =>
    (await find(copy, work)) ?? ask('PUT', copy, work, body)

  return {
    stage,

    /** The request with the cloud's copies in place of the project files that it names. */
    async prepare(project: string, request: JsonRecord): Promise<JsonRecord> {
      const { referenceFiles } = request
      if (!Array.isArray(referenceFiles)) return request
      const staged = referenceFiles.map(async (entry: unknown) => {
        const { fit, ...file } = recordOf(entry) as NamedFile
        const { path, revision } = await stage(project, { ...file, fit })
        return { ...file, path, revision }
      })
      return { ...request, referenceFiles: await Promise.all(staged) }
    },

    /** The project's files that are being sent for the account. */
    paths(account: string, project: string) {
      const keys = staging.keys().map(key => JSON.parse(key) as string[])
      return keys.flatMap(([owner, , place, path]) => (owner === account && place === project ? [path!] : []))
    },

    settled: () => staging.settled(),
  }
}

type Reading = { fit?: ImageFit; signal: AbortSignal; ensureTools: () => Promise<void> }

/** Cameras store pictures lying on their side, and models look at the bare pixels. */
async function readReference(
  { diskPath, mime, blob, size }: WorkspaceFileEntry,
  { fit: limits, signal, ensureTools }: Reading,
): Promise<Reference> {
  const path = diskPath! // folders have no size
  const type = await typeForModels(path, mime)
  // a model that names no types may not know an animation
  const fit = type === mime || limits?.mimes ? limits : { ...limits, png: true }
  const wantsCopy = fit && !isPlainlyFit({ mime: type, size }, fit)
  if (wantsCopy) await ensureTools()
  const copy = wantsCopy && (await fitImage(path, type, fit, signal))
  if (copy) {
    const body = new Blob([new Uint8Array(copy.bytes)])
    return { body, mime: copy.mime, sha256: await hashOf(body, signal) }
  }
  const turned = mime.startsWith('image/') && (await imageOrientation(path).catch(() => 1)) !== 1
  if (turned) await ensureTools()
  const upright = turned ? await applyImageOrientation(await readFile(path), { signal }) : undefined
  const body = upright ? new Blob([new Uint8Array(upright.bytes)]) : await openAsBlob(path)
  const sha256 = (!upright && blob) || (await hashOf(body, signal))
  return { body, mime: upright?.mime ?? mime, sha256 }
}

async function hashOf(body: Blob, signal: AbortSignal) {
  const hash = createHash('sha256')
  await pipeline(body.stream(), hash, { signal })
  return hash.digest('hex')
}

function readReceipt(reply: unknown, name: string, origin: string): ReferenceReceipt {
  const { path, revision, url = '' } = (reply ?? {}) as Partial<ReferenceReceipt>
  const address = URL.parse(url, origin)
  const complete =
    path === `desktop-transfers/${name}` &&
    typeof revision === 'string' &&
    revision !== '' &&
    address?.origin === origin &&
    address.pathname === '/api/imagine/reference' &&
    address.searchParams.get('t')
  if (!complete) throw failure('参考素材上传回执不完整')
  return { path, revision, url: address.href }
}
