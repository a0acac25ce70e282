/*
 * Carries generation jobs from payment to stored results, with the database row as the lasting
 * truth about each job. `submit` takes the credits and inserts the row, `start` runs `make` in the
 * background, and `make` finishes through `succeed` or `giveBack`. `cancel` can end a row while
 * that work is still going on. Each ending therefore updates only a row in a fitting status and
 * moves credits only if a row changed, so a late second ending does nothing. The `running` map
 * holds just what a process needs meanwhile: abort controllers, progress and promises.
 */
import { EventEmitter, once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { failure } from '#contracts/errors'
import { fileDigest } from '#runtime-core/file-digest'
import type { Ledger } from '#tools/local-cloud/account/ledger'
import type { Commands } from '#tools/local-cloud/frame/commands'
import { digest, type State } from '#tools/local-cloud/frame/state'
import { createLane } from '#tools/local-cloud/media/lane'
import { renderPlan } from '#tools/local-cloud/media/render'
import { type Ending, endingOnRequest } from './faults.ts'
import type { Order, Plan } from './order.ts'

export type Jobs = ReturnType<typeof createJobs>

/**
 * A row of the jobs table. `plan`, `commands` and `errorExplanation` hold JSON text, and times are
 * ISO strings. `points` is what was taken at the order; `charged` stays 0 until the job succeeds
 * or is cancelled while running.
 */
export type Job = {
  id: string
  account: string
  kind: 'image' | 'video'
  model: string
  modelLabel: string
  prompt: string
  plan: string
  commands: string
  points: number
  charged: number
  status: 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'expired'
  error: string | null
  errorExplanation: string | null
  createdAt: string
  startedAt: string | null
  finishedAt: string | null
  deliveredAt: string | null
  purgedAt: string | null
}

/**
 * A row of the results table. `file` is a bare name inside the results folder; `findResult`
 * replaces it with the full path.
 */
export type Result = {
  id: string
  account: string
  job: string
  mime: string
  file: string
  size: number
  sha256: string
}

/** Results wait this long for the device that ordered them. */
const holdMs = 24 * 60 * 60 * 1000
const reasons = {
  image: { taken: '图片生成', given: '图片生成退还' },
  video: { taken: '视频生成', given: '视频生成退还' },
}

/** Takes orders, makes them one after the other, and keeps the money right whatever happens. */
export function createJobs(state: State, ledger: Ledger) {
  const { sql } = state
  const resultFolder = join(state.directory, 'results')
  const workFolder = join(state.directory, 'work')
  rmSync(workFolder, { recursive: true, force: true }) // what an interrupted start left half done
  for (const folder of [resultFolder, workFolder]) mkdirSync(folder, { recursive: true })
  // A job's id is unique only within its account, so every lookup of a single job needs both. The
  // tables are created only if absent, which lets jobs outlive a restart.
  state.layOut(`
    CREATE TABLE IF NOT EXISTS jobs (
      id TEXT NOT NULL, account TEXT NOT NULL, kind TEXT NOT NULL, model TEXT NOT NULL, modelLabel TEXT NOT NULL,
      prompt TEXT NOT NULL, plan TEXT NOT NULL, commands TEXT NOT NULL, points REAL NOT NULL,
      charged REAL NOT NULL DEFAULT 0, status TEXT NOT NULL DEFAULT 'queued', error TEXT, errorExplanation TEXT,
      createdAt TEXT NOT NULL, startedAt TEXT, finishedAt TEXT, deliveredAt TEXT, purgedAt TEXT,
      PRIMARY KEY (account, id)
    );
    CREATE TABLE IF NOT EXISTS results (
      id TEXT PRIMARY KEY, account TEXT NOT NULL, job TEXT NOT NULL, position INTEGER NOT NULL, mime TEXT NOT NULL,
      file TEXT NOT NULL, size INTEGER NOT NULL, sha256 TEXT NOT NULL,
      FOREIGN KEY (account, job) REFERENCES jobs (account, id)
    );
  `)

  // One `go` releases all the held jobs that wait at that moment. It isn't remembered, so a job
  // that starts waiting later needs another one.
  const letting = new EventEmitter()
  const lanes = { image: createLane(4), video: createLane(3) }
  // An entry stays until its work has settled, which can be a little after the job's row was
  // ended.
  const running = new Map<string, { controller: AbortController; progress: number; work: Promise<void> }>()
  const keyOf = ({ account, id }: { account: string; id: string }) => `${account}/${id}`

  const find = (account: string, id: string) =>
    sql.get`SELECT * FROM jobs WHERE account = ${account} AND id = ${id}` as Job | undefined
  const resultsOf = ({ account, id }: Job) =>
    sql.all`SELECT * FROM results WHERE account = ${account} AND job = ${id} ORDER BY position` as Result[]

  // Returns at once, while the work goes on in the background. The entry is in the map before
  // `make` runs, with a settled promise as placeholder until the real one is known.
  function start(job: Job) {
    const controller = new AbortController()
    const entry = { controller, progress: 0, work: Promise.resolve() }
    running.set(keyOf(job), entry)
    entry.work = make(job, controller.signal, progress => (entry.progress = progress))
      .catch((error: unknown) => {
        // a cancelled job has its ending already, and one that this program's end interrupts goes on at the next start
        if (controller.signal.aborted) return
        // The person only gets a general message, so the actual error has to be kept here.
        console.error(error)
        giveBack(job, { status: 'failed', error: '生成失败，请稍后重试' })
      })
      .finally(() => running.delete(keyOf(job)))
  }

  // The pauses come before the lane, so a waiting or held job takes no place in it. A job under
  // `wait` is still queued and costs nothing to cancel, while `held` and `slow` mark it as running
  // first, which makes a cancellation cost its full points.
  async function make(job: Job, signal: AbortSignal, onProgress: (percent: number) => void) {
    const commands = JSON.parse(job.commands) as Commands
    if ('wait' in commands) await sleep(secondsIn(commands.wait), undefined, { signal })
    if ('held' in commands) {
      markRunning(job)
      await once(letting, 'go', { signal })
    }
    if ('slow' in commands) {
      markRunning(job)
      // The loop goes from 5 to 85 in 17 steps, hence the division: `slow` with 34 seconds sleeps
      // 2 seconds at each step.
      for (let percent = 5; percent < 90; percent += 5) {
        onProgress(percent)
        await sleep(secondsIn(commands.slow) / 17, undefined, { signal })
      }
    }
    await lanes[job.kind](async () => {
      // The job may have been cancelled while it waited for its turn.
      signal.throwIfAborted()
      markRunning(job)
      // An ending that was asked for comes before any folder or rendering, and returns the
      // credits.
      const ending = endingOnRequest(commands)
      if (ending) return giveBack(job, ending)
      // The name is derived from the job's key, so each run of the same job works in the same
      // folder.
      const folder = join(workFolder, digest(keyOf(job)).slice(0, 32))
      await mkdir(folder, { recursive: true })
      try {
        const plan = JSON.parse(job.plan) as Plan
        const pieces = await renderPlan(plan, {
          folder,
          signal,
          onProgress,
          salt: state.seeded ? '' : job.id,
        })
        // The pieces have to be moved out before the `finally` below deletes the folder they were
        // rendered in.
        const results = await Promise.all(pieces.map((piece, position) => store(job, position, piece)))
        // Storing takes time too. Without this check, a job interrupted by `stop` could still be
        // marked as succeeded, as its row is running.
        signal.throwIfAborted()
        succeed(job, results, 'purged' in commands)
      } finally {
        await rm(folder, { recursive: true, force: true })
      }
    })
  }

  // The id follows from account, job and position, so a job that is made again after a restart
  // writes to the same names and leaves no second set of files.
  async function store(job: Job, position: number, piece: { file: string; mime: string }): Promise<Result> {
    const id = digest(`${keyOf(job)}/${position}`).slice(0, 32)
    const file = join(resultFolder, id)
    await rename(piece.file, file)
    const { size } = await stat(file)
    return {
      id,
      account: job.account,
      job: job.id,
      mime: piece.mime,
      file: id,
      size,
      sha256: await fileDigest(file, 'sha256', 'hex'),
    }
  }

  // Only a queued row changes. Repeated calls keep the first `startedAt`, and a cancelled job
  // isn't brought back.
  const markRunning = ({ account, id }: Job) =>
    sql.run`UPDATE jobs SET status = 'running', startedAt = ${now()}
      WHERE account = ${account} AND id = ${id} AND status = 'queued'`

  function succeed({ account, id, kind, points, plan }: Job, results: Result[], purged: boolean) {
    const { chargedShare = 1 } = JSON.parse(plan) as { chargedShare?: number }
    // A share below 1 is rounded to two decimals and the rest goes back: 7 points at a share of
    // 0.333 charge 2.33 and return 4.67.
    const charged = chargedShare < 1 ? Number((points * chargedShare).toFixed(2)) : points
    state.atomically(() => {
      const { changes } =
        sql.run`UPDATE jobs SET status = 'succeeded', charged = ${charged}, finishedAt = ${now()},
        purgedAt = ${purged ? now() : null} WHERE account = ${account} AND id = ${id} AND status = 'running'`
      // The job was ended in the meantime, so it gets neither a refund nor result rows here.
      if (!changes) return
      if (charged < points) ledger.add(account, { reason: reasons[kind].given, delta: points - charged })
      for (const [position, { id: result, mime, file, size, sha256 }] of results.entries())
        sql.run`INSERT INTO results VALUES
          (${result}, ${account}, ${id}, ${position}, ${mime}, ${file}, ${size}, ${sha256})`
    })
  }

  /** Ends a job without a result; its credits go back in the same step. */
  function giveBack({ account, id, kind, points }: Job, ending: Ending | { status: 'cancelled' }) {
    // A cancellation has no error fields, so both columns become null.
    const { error = null, errorExplanation = null } = 'error' in ending ? ending : {}
    state.atomically(() => {
      const { changes } = sql.run`UPDATE jobs SET status = ${ending.status}, error = ${error},
        errorExplanation = ${errorExplanation && JSON.stringify(errorExplanation)}, finishedAt = ${now()}
        WHERE account = ${account} AND id = ${id} AND status IN ('queued', 'running')`
      if (changes) ledger.add(account, { reason: reasons[kind].given, delta: points })
    })
  }

  // Deletes the files but keeps the rows, so an old job can still be described. The dates are
  // compared as text, which works because all of them are UTC in the same ISO format.
  function purge(before: Date) {
    const old = sql.all`SELECT * FROM jobs WHERE status = 'succeeded' AND purgedAt IS NULL
      AND finishedAt < ${before.toISOString()}` as Job[]
    for (const job of old) {
      // Marked before the files go, so a deletion that breaks off leaves no job offering pictures
      // that are missing.
      sql.run`UPDATE jobs SET purgedAt = ${now()} WHERE account = ${job.account} AND id = ${job.id}`
      for (const { file } of resultsOf(job)) rmSync(join(resultFolder, file), { force: true })
    }
  }

  purge(new Date(Date.now() - holdMs))
  // These jobs were paid for before the restart, so they go through `start` and not `submit`. They
  // are made from the beginning, oldest first.
  const unfinished =
    sql.all`SELECT * FROM jobs WHERE status IN ('queued', 'running') ORDER BY createdAt` as Job[]
  for (const job of unfinished) start(job)

  return {
    find,
    purge,

    /** Jobs that were ordered with `!held` go on. */
    letGo: () => letting.emit('go'),

    /** Takes the credits and starts the work. */
    submit(account: string, id: string, order: Order, commands: Commands) {
      // No `await` stands between this check and the booking below, so another request in this
      // process can't spend the same credits in between.
      if (ledger.balance(account) < order.points) throw failure('积分不足，请先充值后生成', 402)
      const { model, modelLabel, prompt, points, plan } = order
      // The insert comes before the booking: an id that the account has already used makes it
      // throw before any credits are taken.
      state.atomically(() => {
        sql.run`INSERT INTO jobs (id, account, kind, model, modelLabel, prompt, plan, commands, points, createdAt)
          VALUES (${id}, ${account}, ${plan.kind}, ${model}, ${modelLabel}, ${prompt}, ${JSON.stringify(plan)},
            ${JSON.stringify(commands)}, ${points}, ${now()})`
        ledger.add(account, { reason: reasons[plan.kind].taken, delta: -points })
      })
      // Read back to get the values that the table fills in, such as the status.
      const job = find(account, id)!
      start(job)
      return job
    },

    /** What waits costs nothing; what is being made is paid for. */
    cancel(job: Job) {
      if (job.status === 'queued') giveBack(job, { status: 'cancelled' })
      else
        sql.run`UPDATE jobs SET status = 'cancelled', charged = points, finishedAt = ${now()}
          WHERE account = ${job.account} AND id = ${job.id} AND status = 'running'`
      // The abort only stops the work. `start` writes no ending for an aborted job, so the row has
      // to get its own above.
      running.get(keyOf(job))?.controller.abort()
      return find(job.account, job.id)!
    },

    /** Credits that are taken for jobs whose outcome is still open. */
    reserved(account: string) {
      // `TOTAL` gives 0 where `SUM` would give null, so an account without open jobs needs no
      // special case.
      const { total } = sql.get`SELECT TOTAL(points) AS total FROM jobs
        WHERE account = ${account} AND status IN ('queued', 'running')` as { total: number }
      return total
    },

    findResult(account: string, id: string) {
      // The account is part of the condition, so a result of another account comes back as
      // undefined, just like an unknown id.
      const result = sql.get`SELECT results.*, purgedAt, commands FROM results
        JOIN jobs ON jobs.account = results.account AND jobs.id = results.job
        WHERE results.id = ${id} AND results.account = ${account}` as
        (Result & Pick<Job, 'purgedAt' | 'commands'>) | undefined
      return result && { ...result, file: join(resultFolder, result.file) }
    },

    markDelivered: ({ account, id }: Job) =>
      sql.run`UPDATE jobs SET deliveredAt = ${now()} WHERE account = ${account} AND id = ${id}`,

    resultsOf,

    /** The job as the app knows it. */
    describe(job: Job) {
      const commands = JSON.parse(job.commands) as Commands
      const { kind, createdAt, finishedAt, points, status } = job
      // A purged job still counts as succeeded but lists no results, since their files are gone.
      const items = status === 'succeeded' && !job.purgedAt ? resultsOf(job).map(describeResult(job)) : []
      const plan = JSON.parse(job.plan) as Plan
      // Progress lives only in memory and reads 0 for a job that isn't being worked on, unless it
      // succeeded. A job cancelled in the queue has no `startedAt`, so its duration counts from
      // its creation.
      return {
        ok: true,
        requestId: job.id,
        status,
        model: job.model,
        modelLabel: job.modelLabel,
        prompt: job.prompt,
        progress: status === 'succeeded' ? 100 : (running.get(keyOf(job))?.progress ?? 0),
        pollAfterMs: 500,
        startedAt: job.startedAt ?? createdAt,
        duration: finishedAt
          ? (Date.parse(finishedAt) - Date.parse(job.startedAt ?? createdAt)) / 1000
          : undefined,
        points,
        reservedPoints: points,
        chargedPoints: job.charged,
        balance: ledger.balance(job.account),
        error: job.error ?? undefined,
        errorExplanation: job.errorExplanation
          ? { ...(JSON.parse(job.errorExplanation) as object), requestId: job.id }
          : undefined,
        parameters: {
          width: plan.width,
          height: plan.height,
          desktopDelivery: 1,
          desktopExpiresAt: new Date(Date.parse(createdAt) + holdMs).toISOString(),
          desktopMediaExpiredAt: job.purgedAt ?? undefined,
          // for a few seconds the service itself doesn't know
          submissionUncertain:
            ('uncertain' in commands && Date.now() - Date.parse(createdAt) < 5000) || undefined,
        },
        delivery: { target: 'desktop', status: job.deliveredAt ? 'saved' : 'pending' },
        ...(kind === 'image' ? { images: items } : { video: items[0] ?? null }),
      }
    },

    // Aborted jobs keep their open status in the database, which is how the next start finds them.
    // Waiting for the work lets each job clear its folder first.
    async stop() {
      const work = [...running.values()]
      for (const { controller } of work) controller.abort()
      await Promise.all(work.map(entry => entry.work))
    },
  }
}

const describeResult =
  ({ finishedAt }: Job) =>
  ({ id, mime }: Result) => ({
    id,
    url: `/api/imagine/desktop/results/${id}`,
    mime,
    watermark: { source: 'platform-download', noWatermarkConfirmed: true },
    createdAt: finishedAt,
  })

/**
 * Always UTC and of the same length, so these strings sort by time.
 */
const now = () => new Date().toISOString()
/**
 * The result is in milliseconds: "3" gives 3000. Missing, unreadable or zero values count as 10
 * seconds and give 10000.
 */
const secondsIn = (rest = '') => (Number(rest) || 10) * 1000
