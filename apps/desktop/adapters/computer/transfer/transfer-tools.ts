/*
 * Turns the project's file transfers into tools for the agent. Each goes through `tool`, which
 * ties a name to its schema, its description and a function, and checks the arguments before that
 * function runs. Copying is left to `importFromDevice` and `exportToDevice`, with device paths
 * first resolved against `cwd`. The other two tools ask `localFiles` where a project file lies on
 * the device.
 */
import { z } from 'zod'
import { type DeviceTool, jsonResult } from '#adapters/computer/device-tool'
import { localPath } from '#adapters/computer/local-path'
import { descriptions } from '#adapters/computer/tool-texts'
import type { LocalFileLocations } from '#adapters/device/local-file-locations'
import { toolParameters } from '#contracts/agent/tool-parameters'
import { parseRequest } from '#adapters/device/parse-request'
import { MIME_TYPE } from '#contracts/media/media-formats'
import { exportToDevice, importFromDevice, type TransferScope } from './transfer-files.ts'

export type TransferOptions = TransferScope & {
  cwd: string
  localFiles: LocalFileLocations
  /** Shows a path in the file manager. */
  reveal(path: string): void
}

const path = z.string().min(1)
/**
 * Each key must also exist in `descriptions`. Unknown arguments are refused. The pattern on `mime`
 * is metadata that parsing doesn't enforce; `importFromDevice` tests the type itself.
 */
const schemas = {
  importLocalFile: z.strictObject({
    source: path,
    mime: z.string().meta({ pattern: MIME_TYPE.source }).optional(),
  }),
  exportWorkspaceFile: z.strictObject({ path, destination: path.optional() }),
  locateLocalFiles: z.strictObject({ paths: z.array(path).min(1).max(50) }),
  revealLocalFile: z.strictObject({ path }),
}

/** The tools that carry files between this device and a project. */
export function workspaceTransferTools({ cwd, localFiles, reveal, ...scope }: TransferOptions): DeviceTool[] {
  const { project } = scope
  const onDevice = (path: string) => localFiles(path, project, { prepare: true })

  return [
    {
      ...tool('importLocalFile', ({ source, mime }, signal) =>
        importFromDevice(scope, localPath(cwd, source), mime, signal),
      ),
      bringsFiles: true,
    },
    tool('exportWorkspaceFile', ({ path, destination }, signal) =>
      exportToDevice(scope, path, destination && localPath(cwd, destination), signal),
    ),
    tool('locateLocalFiles', async ({ paths }, signal) => {
      const items = []
      const unavailable = []
      // The set drops repeats and keeps the order: a, b, a gives two answers.
      for (const path of new Set(paths)) {
        // Stands outside the `try`, or a cancelled call would be listed as an unavailable file.
        signal.throwIfAborted()
        try {
          const { path: localPath, mime, size, copy } = await onDevice(path)
          items.push({ path, localPath, mime, size, copy })
        } catch (error) {
          // One path that fails doesn't cost the caller the others.
          unavailable.push({ path, reason: (error as Error).message })
        }
      }
      return { project, items, unavailable }
    }),
    tool('revealLocalFile', async ({ path }, signal) => {
      const { path: localPath, copy } = await onDevice(path)
      // The call may have been cancelled while the file was being located; no window should open
      // then.
      signal.throwIfAborted()
      reveal(localPath)
      return { path, project, localPath, copy, revealed: true }
    }),
  ]
}

function tool<Name extends keyof typeof schemas>(
  name: Name,
  run: (args: z.output<(typeof schemas)[Name]>, signal: AbortSignal) => Promise<unknown>,
): DeviceTool {
  return {
    name,
    description: descriptions[name],
    parameters: toolParameters(schemas[name]),
    // The cast bridges a gap in the types: `run` takes the output of the schema with this name,
    // and that same schema has just parsed the arguments.
    execute: async (_callId, args, signal) =>
      jsonResult(await run(parseRequest<unknown>(schemas[name], args) as never, signal)),
  }
}
