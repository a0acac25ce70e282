import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { hasCanvasHeader } from '#creative-core/canvas-document'

/** No way leads back from a canvas's file, such as one that was restored from the trash. Its text would tell nobody that. */
export async function refuseCanvasFile(file: File) {
  if (mayBeCanvas(file.name) && hasCanvasHeader(await file.slice(0, 4096).text()))
    throw failure(
      msg`${file.name} 是一个画布的文件，不能再作为画布打开。请添加它旁边的文字、图片或视频文件。`,
    )
}
