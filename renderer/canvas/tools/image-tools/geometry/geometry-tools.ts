import { PhArrowClockwise, PhCrop, PhFlipHorizontal } from '@phosphor-icons/vue'

/** What changes a picture's shape. Their labels are translation keys. */
export const imageGeometryTools = [
  { id: 'image:crop', label: '裁剪图片', icon: PhCrop },
  { id: 'image:rotate', label: '旋转图片', icon: PhArrowClockwise },
  { id: 'image:mirror', label: '镜像图片', icon: PhFlipHorizontal },
]
