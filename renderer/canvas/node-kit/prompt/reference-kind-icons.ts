/*
 * Gives the icon component for a reference by its kind.
 */
import { PhImage, PhMusicNotes, PhTextT, PhVideoCamera } from '@phosphor-icons/vue'

export const referenceKindIcons = {
  IMAGE: PhImage,
  VIDEO: PhVideoCamera,
  AUDIO: PhMusicNotes,
  STRING: PhTextT,
}
