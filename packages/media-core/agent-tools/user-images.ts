/*
 * Builds the content of a user's message from its text and its pictures. imagesIn collects
 * candidates from attachments and then mentions; includeUserImages reads them in that order
 * through readPicture and puts a label before each. What goes into the content is the short
 * reference, while the pictures themselves are kept only to add up their size.
 */
import type { ToolContentPart } from '#contracts/agent/tool-definition'
import { isRecord } from '#contracts/json'
import {
  bytesOf,
  type ImagePart,
  type MediaSource,
  MOST_IMAGE_BYTES,
  oneLine,
  textPart,
} from './model-media.ts'
import { NOTES } from './tool-texts.ts'
import { readPicture } from './stored-pictures.ts'
import { isProjectPath } from './workspace-image.ts'

type Message = { attachments?: unknown[]; mentions?: unknown[] }

const MOST_IMAGES = 8
const IMAGE_NAME = /\.(a?png|jpe?g|webp|gif|bmp|tiff?|avif|hei[cf])$/i

/** A message's text, and by name the pictures that it attaches or mentions, as far as they fit. */
export async function includeUserImages(
  text: string,
  message: Message,
  source: MediaSource,
): Promise<string | ToolContentPart[]> {
  const wanted = imagesIn(message)
  if (!wanted.length) return text

  const parts = [textPart(text)]
  const images: ImagePart[] = []
  // Holds failed paths too, so an unreadable picture also counts towards the eight and isn't tried
  // twice.
  const tried = new Set<unknown>()
  for (const { path, label } of wanted) {
    if (tried.has(path)) continue
    // Reached only by a ninth different path; with exactly eight, no note of further pictures is
    // added.
    if (tried.size === MOST_IMAGES) return [...parts, textPart(NOTES.moreImages)]
    tried.add(path)
    const name = oneLine(label || path || NOTES.unnamedImage)
    const picture = await (isProjectPath(path) ? readPicture(source, path) : Promise.reject()).catch(
      () => void source.signal?.throwIfAborted(), // the others are still worth seeing
    )
    if (picture) images.push(picture.image)
    // The sum already includes this picture, which is left out of the parts when it is the one too
    // many.
    if (bytesOf(images) > MOST_IMAGE_BYTES) return [...parts, textPart(NOTES.moreImages)]
    parts.push(
      ...(picture ? [textPart(NOTES.image(name)), picture.reference] : [textPart(NOTES.unreadImage(name))]),
    )
  }
  return parts
}

function imagesIn({ attachments = [], mentions = [] }: Message) {
  const attached = attachments
    .filter(isRecord)
    .filter(
      file =>
        String(file.mimeType || file.mime).startsWith('image/') ||
        IMAGE_NAME.test(String(file.name || file.path)),
    )
    .map(({ path, name }) => ({ path, label: name }))
  // A mention's own value wins over its source; without either the path is no project path, and
  // the picture is told as unread.
  const mentioned = mentions
    .filter(isRecord)
    .filter(({ dataType }) => dataType === 'IMAGE' || dataType === 'MASK')
    .map(({ value, source, label }) => ({
      path: (isRecord(value) && value.url) || (isRecord(source) && source.path),
      label,
    }))
  return [...attached, ...mentioned]
}
