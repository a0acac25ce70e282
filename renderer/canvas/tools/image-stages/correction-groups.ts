/** The controls of a panorama's corrections. Names are shown, labels are read out; both are translation keys. */
export const correctionGroups = [
  {
    on: 'lensEnabled',
    name: '镜头畸变',
    label: '启用镜头畸变校正',
    ranges: [
      { field: 'lensStrength', name: '校正强度', label: '镜头畸变校正强度', min: 0, max: 100, unit: '%' },
    ],
  },
  {
    on: 'perspectiveEnabled',
    name: '透视与水平',
    label: '启用透视与水平校正',
    ranges: [
      { field: 'horizontalPerspective', name: '水平透视', label: '水平透视校正', min: -40, max: 40 },
      { field: 'verticalPerspective', name: '垂直透视', label: '垂直透视校正', min: -40, max: 40 },
      {
        field: 'levelRotation',
        name: '水平旋转',
        label: '水平旋转校正',
        min: -15,
        max: 15,
        step: 0.1,
        unit: '°',
      },
    ],
  },
  {
    on: 'stretchEnabled',
    name: '环绕拉伸',
    label: '启用环绕拉伸校正',
    ranges: [
      { field: 'horizontalStretch', name: '水平拉伸', label: '环绕水平拉伸', min: -50, max: 50, unit: '%' },
      { field: 'verticalStretch', name: '垂直拉伸', label: '环绕垂直拉伸', min: -50, max: 50, unit: '%' },
      { field: 'stretchCenter', name: '中心方向', label: '环绕拉伸中心方向', min: 0, max: 360, unit: '°' },
    ],
  },
  {
    on: 'horizonEnabled',
    name: '地平线',
    label: '启用地平线校正',
    ranges: [
      {
        field: 'horizonOffset',
        name: '高度偏移',
        label: '地平线高度偏移',
        min: -12,
        max: 12,
        step: 0.5,
        unit: '%',
      },
      {
        field: 'waveAmplitude',
        name: '起伏修正',
        label: '地平线起伏修正',
        min: -12,
        max: 12,
        step: 0.5,
        unit: '%',
      },
      { field: 'wavePhase', name: '起伏方向', label: '地平线起伏方向', min: 0, max: 360, unit: '°' },
    ],
  },
  {
    on: 'seamEnabled',
    name: '首尾接缝',
    label: '启用首尾接缝校正',
    ranges: [
      {
        field: 'seamWidth',
        name: '融合范围',
        label: '首尾接缝融合范围',
        min: 0.5,
        max: 8,
        step: 0.5,
        unit: '%',
      },
    ],
  },
] as const
