/*
 * Checks which lights keep their shadows when a card has fewer textures than the scene has casting
 * lights.
 */
import { DirectionalLight, Group, PointLight, type Light } from 'three'
import { expect, test } from 'vitest'
import { limitShadows } from './lights.ts'

test('a card with 16 textures draws the shadows of the sun and of the brightest lamps', () => {
  const lamps = [3, 9, 1, 8, 2, 7, 4, 6, 5].map(intensity => new PointLight('#fff', intensity))
  const lights: Light[] = [...lamps, new DirectionalLight('#fff', 0.5)]
  for (const light of lights) light.castShadow = true
  // 16 textures less 8 for materials leave 8 shadows for ten lights: the sun, though weakest, and
  // lamps 9 to 3.
  limitShadows(new Group().add(...lights), { capabilities: { maxTextures: 16 } as never })
  const casting = lights.filter(light => light.castShadow).map(({ intensity }) => intensity)
  expect(casting.sort()).toEqual([0.5, 3, 4, 5, 6, 7, 8, 9])
})
