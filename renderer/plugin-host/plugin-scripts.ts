import { failure } from '#contracts/errors'
import type { Message } from '#contracts/i18n/message'
import { pluginExportNames, type PluginKind } from '#contracts/plugins/plugin-script'
import { untilAborted } from '#contracts/until-aborted'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { scopeSignal } from '#renderer/scope'

export type ScriptRun = {
  kind: PluginKind
  /** Under which the script is to register itself. */
  name: string
  text: string
  signal: AbortSignal
  /** What to say when it doesn't run. `thrown` is what it threw, if it got that far. */
  failed: (thrown: string) => string | Message
}

/** For one load of a plug-in, up to its registration: ends after 30 seconds, or when the page leaves the project. */
export const pluginLoadSignal = () => AbortSignal.any([scopeSignal(), AbortSignal.timeout(30_000)])

/** The text of a script, past every cache. */
export async function fetchPluginScript(
  url: string,
  signal: AbortSignal,
  failed: (status: number) => Message,
) {
  const reply = await fetch(url, { cache: 'no-store', headers: workspaceRequestHeaders(), signal })
  if (reply.ok) return reply.text()
  await reply.body?.cancel()
  throw failure(failed(reply.status), reply.status)
}

/**
 * Runs a plug-in as a script of the page, with all its rights, and gives what it has registered under its name; nothing
 * when it hasn't. Runs under one name must not overlap.
 */
export async function runPluginScript({ kind, name, text, signal, failed }: ScriptRun): Promise<unknown> {
  signal.throwIfAborted()
  const registry = () => pageGlobal(pluginExportNames(kind)[0])
  delete registry()[name]

  const script = document.createElement('script')
  const { promise: ran, resolve, reject } = Promise.withResolvers<unknown>()
  const ended = new AbortController()
  const listening = { signal: ended.signal }
  // a script that throws still counts as loaded: only the window hears of it
  function hearError(event: ErrorEvent) {
    if (document.currentScript !== script) return
    event.preventDefault()
    reject(failure(failed(String(event.error?.message ?? event.message)), 422, { cause: event.error }))
  }
  window.addEventListener('error', hearError, listening)
  script.addEventListener('error', () => reject(failure(failed(''))), listening)
  script.addEventListener('load', resolve, listening)
  script.src = URL.createObjectURL(new Blob([text], { type: 'text/javascript;charset=utf-8' }))
  try {
    document.head.append(script)
    await untilAborted(ran, signal)
    return Object.hasOwn(registry(), name) ? registry()[name] : undefined
  } catch (error) {
    delete registry()[name]
    throw error
  } finally {
    ended.abort()
    script.remove()
    URL.revokeObjectURL(script.src)
  }
}

/** An object on the window through which the page and scripts meet. What stands in it already stays. */
export function pageGlobal(name: string) {
  const globals = globalThis as unknown as Record<string, Record<string, unknown> | undefined>
  return (globals[name] ??= {})
}
