import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey } from '#renderer/scene-engine/basics/values'
import type { DeployContext, RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'

/** Sees a group's childless children first, and answers exactly true when it has built one. */
export type GroupChildInterceptor = (
  parent: Object3D,
  record: ObjectRecord,
  context: DeployContext,
) => unknown

const deployers = new Map<string, RecordBuilder>()
const groupChildInterceptors: GroupChildInterceptor[] = []

/** Lets a host build the records of a kind that the engine has no row for. */
export function registerDeployer(objType: string, deployer: RecordBuilder) {
  if (kindKey(objType)) deployers.set(kindKey(objType), deployer)
}

export function registerGroupChildInterceptor(interceptor: GroupChildInterceptor) {
  groupChildInterceptors.push(interceptor)
}

export function deployByRegisteredDeployer(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const deployer = deployers.get(kindOf(record))
  deployer?.(record, parent, context)
  return deployer !== undefined
}

export const interceptGroupChild = (parent: Object3D, record: ObjectRecord, context: DeployContext) =>
  groupChildInterceptors.some(intercept => intercept(parent, record, context) === true)

/** The row of a kind that the format names and only a host can build. */
export const leftToDeployer =
  (objType: string): RecordBuilder =>
  (record, parent, context) =>
    deployByRegisteredDeployer(record, parent, context) ||
    sceneLogger.warn(`[sceneLoad] objType ${objType}: no deployer registered (import from "halvix")`)
