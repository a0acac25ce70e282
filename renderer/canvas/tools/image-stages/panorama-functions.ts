// i18n-ignore-file: agents read it
import { z } from 'zod'

/** What agents are told of the functions of an open panorama. */
const between = (least: number, most: number) => z.number().min(least).max(most)

/**
 * Takes no arguments. `usePanorama` adds the `execute`, which answers even before the picture is
 * shown and tells so in `ready`.
 */
export const getPanoramaViewTool = {
  name: 'getPanoramaView',
  description: '读取已打开全景预览的视角、画面校正与截图设置；不调用生成模型。',
  parameters: z.object({}),
}

/**
 * Every field is optional, and those left out keep their value. Names must match
 * `PanoramaViewSettings`, because the changes are merged straight into the view. The range of
 * `fov` is the widest for both modes; `usePanorama` checks the narrower limits of the open
 * picture. `yaw` has no bounds as it is wrapped later: 450 becomes 90.
 */
export const setPanoramaViewTool = {
  name: 'setPanoramaView',
  description:
    '修改已打开全景预览的视角、FOV、镜头畸变、透视、环绕拉伸、地平线和接缝校正，以及截图张数与合图/分图方式，复用界面预览。截图仍使用校正结果。',
  parameters: z
    .object({
      yaw: z.number(),
      pitch: between(-85, 85),
      fov: between(1, 100),
      captureCount: z.literal([1, 4, 12]),
      captureLayout: z.enum(['combined', 'separate']),
      lensEnabled: z.boolean(),
      lensMode: z.enum(['barrel', 'pincushion']),
      lensStrength: between(0, 100),
      perspectiveEnabled: z.boolean(),
      horizontalPerspective: between(-40, 40),
      verticalPerspective: between(-40, 40),
      levelRotation: between(-15, 15),
      stretchEnabled: z.boolean(),
      horizontalStretch: between(-50, 50),
      verticalStretch: between(-50, 50),
      stretchCenter: between(0, 360),
      horizonEnabled: z.boolean(),
      horizonOffset: between(-12, 12),
      waveAmplitude: between(-12, 12),
      wavePhase: between(0, 360),
      waveCount: z.int().min(1).max(4),
      seamEnabled: z.boolean(),
      seamWidth: between(0.5, 8),
      showOriginal: z.boolean(),
      showGrid: z.boolean(),
    })
    .partial(),
}
