import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { kindKey, recordsOf } from '#renderer/scene-engine/basics/values'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { Material, Mesh, MeshStandardMaterial } from 'three'
import { ADDITION, Brush, DIFFERENCE, Evaluator, INTERSECTION, SUBTRACTION } from 'three-bvh-csg'
import { buildBoxOrPrimitive, type SolidStep } from '#renderer/scene-engine/builders/solids'

const OPERATIONS = new Map([
  ['subtract', SUBTRACTION],
  ['sub', SUBTRACTION],
  ['intersect', INTERSECTION],
  ['inter', INTERSECTION],
  ['difference', DIFFERENCE],
  ['diff', DIFFERENCE],
])

/** In this order, whatever the record's. */
const OPERAND_LISTS = { joins: 'union', inters: 'intersect', holes: 'subtract' }

let evaluator: Evaluator | undefined

/** Operands are placed in the same frame as the solid, not relative to it. */
export const combineSolid: SolidStep = (mesh, record, context) => {
  for (const [list, operation] of Object.entries(OPERAND_LISTS))
    for (const entry of recordsOf(record[list])) {
      // without its type, or one that grows in would be flat just now
      const operand = buildBoxOrPrimitive({ ...entry, type: undefined }, context)
      const { geometry, material } = applyCsgOperation(mesh, operand, operation)
      disposeObjectTree(operand)
      mesh.geometry.dispose()
      Object.assign(mesh, { geometry, material })
    }
}

/** The result stands where the first mesh stands, and has only its materials. Any other name means union. */
function applyCsgOperation(first: Mesh, second: Mesh, operation: string) {
  const brushes = [brushOf(first, first.material), brushOf(second, first.material)] as const
  // joining groups of one material fails on a solid that has several, until the evaluator has seen larger ones
  evaluator ??= Object.assign(new Evaluator(), { consolidateGroups: false })
  const result = evaluator.evaluate(...brushes, OPERATIONS.get(kindKey(operation)) ?? ADDITION)
  const mesh = new Mesh(
    trackDisposable(result.geometry),
    Array.isArray(first.material) ? result.material : first.material,
  )
  first.matrixWorld.decompose(mesh.position, mesh.quaternion, mesh.scale)
  return ensureMeshMaterials(mesh, first.material)
}

/** Makes sure that every group of the geometry finds a material. */
function ensureMeshMaterials(mesh: Mesh, fallbacks?: Material | Material[]) {
  if (mesh.material instanceof Material) return mesh
  const isMaterial = (value: unknown) => value instanceof Material
  const fallback = [fallbacks].flat().find(isMaterial) ?? new MeshStandardMaterial({ color: 0xcccccc })
  const given = mesh.material
  if (!Array.isArray(given)) return Object.assign(mesh, { material: fallback })
  const length = Math.max(given.length, ...mesh.geometry.groups.map(group => (group.materialIndex ?? 0) + 1))
  mesh.material = Array.from({ length }, (_, index) => (isMaterial(given[index]) ? given[index] : fallback))
  return mesh
}

function brushOf(mesh: Mesh, material: Mesh['material']) {
  const brush = new Brush(mesh.geometry, material)
  mesh.updateWorldMatrix(true, false)
  mesh.matrixWorld.decompose(brush.position, brush.quaternion, brush.scale)
  brush.updateMatrixWorld()
  return brush
}
