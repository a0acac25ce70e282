import { withImage } from '#renderer/media'

/** Puts a picture on the system's clipboard, as PNG: programs take nothing else from there. */
export async function copyPicture(file: Blob) {
  const png = file.type === 'image/png' ? file : await toPng(file)
  if (window.quorDesktop)
    await window.quorDesktop.writeClipboardImage(new Uint8Array(await png.arrayBuffer()))
  else await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
}

const toPng = (file: Blob) =>
  withImage(file, image => {
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
    canvas.getContext('2d')!.drawImage(image, 0, 0)
    return canvas.convertToBlob({ type: 'image/png' })
  })
