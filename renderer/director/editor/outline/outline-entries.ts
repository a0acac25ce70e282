import { listAssemblies } from '#director-document/edits/assemblies'
import { numberRepeats, type Translate } from '#director-document/records'
import type { SceneLight, SceneObject } from '#director-document/schema/scene'

export type OutlineEntry = {
  id: string
  name: string
  type: SceneObject['objType']
  hidden: boolean
  parts?: OutlineEntry[]
}

// prettier-ignore
const typeLabels: Record<SceneObject['objType'], string> = {
  mannequin: '人偶', box: '立方体', sphere: '球体', cylinder: '圆柱', cone: '圆锥', ring: '圆环', torus: '圆环体',
  capsule: '胶囊', plane: '平面', external: '外部素材',
}

// prettier-ignore
export const lightLabels: Record<SceneLight['type'], string> = {
  ambient: '环境光', directional: '太阳光', point: '点光源', spot: '聚光灯', hemisphere: '半球光',
}

/** Loose objects, then props with their parts. No two entries have the same name. */
export function outlineEntries(objects: SceneObject[], translate: Translate): OutlineEntry[] {
  const props = listAssemblies(objects)
  const names = numberRepeats([
    ...objects.map(({ name, objType }) => name?.trim() || translate(typeLabels[objType])),
    ...props.map(({ name }) => name.trim() || translate(typeLabels.box)),
  ])
  const entries = objects.map(({ halvixId, objType, hidden = false }, index) => ({
    id: halvixId,
    name: names[index]!,
    type: objType,
    hidden,
  }))
  const byProp = Map.groupBy(entries, (_, index) => objects[index]!.assembly?.id)
  const propEntries = props.map(({ id }, index): OutlineEntry => {
    const parts = byProp.get(id)!
    return {
      id,
      name: names[objects.length + index]!,
      type: 'box',
      hidden: parts.every(({ hidden }) => hidden),
      parts,
    }
  })
  return [...(byProp.get(undefined) ?? []), ...propEntries]
}

/** The query is trimmed and in lower case. */
export const entryMatches = ({ name, type, parts = [] }: OutlineEntry, query: string, translate: Translate) =>
  [`${name} ${translate(typeLabels[type])}`, ...parts.map(part => part.name)].some(text =>
    text.toLowerCase().includes(query),
  )
