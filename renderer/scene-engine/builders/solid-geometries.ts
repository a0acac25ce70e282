/*
 * Turns the loose geometry fields of a record into a three.js geometry. The table holds one
 * constructor call per kind of solid, and each asks for its numbers through a reader that knows
 * the fields and takes a fallback. The entries thus state just names and defaults, in the order of
 * the constructor's parameters.
 */
import type { JsonRecord } from '#contracts/json'
import { numeric } from '#renderer/scene-engine/basics/values'
import type { SolidKind } from '#renderer/scene-engine/document/record-kinds'
import {
  BoxGeometry,
  CapsuleGeometry,
  ConeGeometry,
  CylinderGeometry,
  RingGeometry,
  SphereGeometry,
  TorusGeometry,
  type BufferGeometry,
} from 'three'

type ReadNumber = (key: string, fallback: number) => number

const TURN = Math.PI * 2

const GEOMETRIES: Record<SolidKind, (number: ReadNumber, openEnded: boolean) => BufferGeometry> = {
  // A side of 0 would give a flat box, so it becomes 1 here. The other solids keep a 0 that is
  // given.
  box: number => new BoxGeometry(number('width', 1) || 1, number('height', 1) || 1, number('depth', 1) || 1),
  sphere: number =>
    new SphereGeometry(
      number('radius', 1),
      number('widthSegments', 32),
      number('heightSegments', 16),
      number('phiStart', 0),
      number('phiLength', TURN),
      number('thetaStart', 0),
      number('thetaLength', Math.PI),
    ),
  // `radius` stands in for either end that is not given: { radius: 2, radiusTop: 0 } gives 0 at
  // the top and 2 at the bottom.
  cylinder: (number, openEnded) =>
    new CylinderGeometry(
      number('radiusTop', number('radius', 1)),
      number('radiusBottom', number('radius', 1)),
      ...mantle(number, openEnded),
    ),
  cone: (number, openEnded) => new ConeGeometry(number('radius', 1), ...mantle(number, openEnded)),
  ring: number =>
    new RingGeometry(
      number('innerRadius', 0.5),
      number('outerRadius', 1),
      number('thetaSegments', 32),
      number('phiSegments', 1),
      number('thetaStart', 0),
      number('thetaLength', TURN),
    ),
  torus: number =>
    new TorusGeometry(
      number('radius', 1),
      number('tube', 0.4),
      number('radialSegments', 16),
      number('tubularSegments', 48),
      number('arc', TURN),
    ),
  // The length is that of the middle part without the caps, so the defaults stand 1 + 2 * 0.5 = 2
  // high.
  capsule: number =>
    new CapsuleGeometry(
      number('radius', 0.5),
      number('length', 1),
      number('capSegments', 4),
      number('radialSegments', 8),
    ),
}

export const buildPrimitiveGeometry = (kind: SolidKind, fields: JsonRecord) =>
  GEOMETRIES[kind]((key, fallback) => numeric(fields[key]) ?? fallback, Boolean(fields.openEnded))

/**
 * The parameters that cylinder and cone share after their radii, in constructor order. `as const`
 * keeps them a tuple, which the spread into the constructors needs.
 */
function mantle(number: ReadNumber, openEnded: boolean) {
  return [
    number('height', number('length', 1)),
    number('radialSegments', 32),
    number('heightSegments', 1),
    openEnded,
    number('thetaStart', 0),
    number('thetaLength', TURN),
  ] as const
}
