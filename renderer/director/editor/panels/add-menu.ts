import {
  PhCube,
  PhFlashlight,
  PhLightbulb,
  PhSphere,
  PhSun,
  PhTriangle,
  PhUploadSimple,
  PhVideoCamera,
} from '@phosphor-icons/vue'
import { vector } from '#director-document/math/vectors'
import type { SceneObject } from '#director-document/schema/scene'
import type { EditorStore } from '#renderer/director/editor/store/editor-store'
import { translateUi } from '#renderer/i18n'
import type { MenuItem } from '#renderer/kit'
import { pickModel } from './pick-model.ts'

export function addMenu({ host, anchors }: EditorStore): MenuItem[] {
  const entry = (key: string, icon: MenuItem['icon'], onSelect: () => unknown) => ({
    key,
    label: translateUi(key),
    icon,
    onSelect,
  })
  // all three are a metre high, and stand on the floor
  const solid = (
    name: string,
    icon: MenuItem['icon'],
    objType: SceneObject['objType'],
    geometry: SceneObject['geometry'],
  ) =>
    entry(name, icon, () => {
      const material = { type: 'standard' as const, color: '#8b8f9a', roughness: 0.75 }
      return host.addObjects([
        {
          halvixId: crypto.randomUUID(),
          name: translateUi(name),
          objType,
          geometry,
          position: vector(0, 0.5, 0),
          material,
        },
      ])
    })

  return [
    {
      ...solid('球体', PhSphere, 'sphere', { radius: 0.5, widthSegments: 32, heightSegments: 24 }),
      heading: translateUi('添加元素'),
    },
    solid('立方体', PhCube, 'box', { width: 1, height: 1, depth: 1 }),
    solid('棱锥', PhTriangle, 'cone', { radius: 0.5, height: 1, radialSegments: 32 }),
    { ...entry('太阳光', PhSun, () => host.addLight('directional')), heading: '' },
    entry('点光源', PhLightbulb, () => host.addLight('point')),
    entry('聚光灯', PhFlashlight, () => host.addLight('spot')),
    { ...entry('机位', PhVideoCamera, anchors.recordOnTimeline), heading: '' },
    entry('导入 GLB', PhUploadSimple, () => pickModel(host)),
  ]
}
