import type { NodeTool, useNodeTools } from './node-tools.ts'

/** Offers a table of functions: what agents are told of each, and what each does. */
export function registerAll<Told extends Record<string, Pick<NodeTool, 'description' | 'parameters'>>>(
  { register }: ReturnType<typeof useNodeTools>,
  told: Told,
  functions: { [Name in keyof Told]: NodeTool<Told[Name]['parameters']>['execute'] },
) {
  for (const [name, texts] of Object.entries(told))
    register({ name, ...texts, execute: functions[name] as NodeTool['execute'] })
}
