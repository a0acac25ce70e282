// i18n-ignore-file
/** What a model reads about fields, in the JSON Schemas that are made of the rules. */
export const fieldNotes = {
  assembly: '整体道具的共享变换；使用 updateStageAsset 修改，不直接编辑此字段',
  pose: '仅 mannequin：关节相对父关节的局部 XYZ 旋转，弧度，省略为自然站姿',
  posePresetHeight: '人偶预设已计入根位置的高度偏移，手调关节后切换预设时用于还原高度',
  bodyType: '仅 mannequin：体型，省略为标准男性',
  hiddenParts: '仅 mannequin：隐藏从指定关节到手或脚末端的部位，省略时显示完整人偶',
  trackJoint: '仅人偶关节动画填写；不填时控制整个物体',
  keyframeHeight: '仅整体轨道：记录的姿势预设高度；position 已包含该偏移，供编辑器插值记账，不再次叠加到渲染',
  keyframeRotation: 'XYZ 欧拉角，单位为弧度',
}
