import type { DeviceContext } from './system-prompts.ts'

/** Files of the device are read only while the user allows that. */
export async function readDeviceContext(
  { directory, enabled }: { directory: string; enabled: boolean },
  agentDirectory: string,
): Promise<DeviceContext> {
  if (!enabled) return { directory, contextFiles: [] }
  const { loadProjectContextFiles } = await import('@earendil-works/pi-coding-agent')
  return { directory, contextFiles: loadProjectContextFiles({ cwd: directory, agentDir: agentDirectory }) }
}
