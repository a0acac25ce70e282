/*
 * Picks a file's icon. The suffix is tried against the text patterns first; only where none fits
 * does fileKindOf choose among the media icons, with PhFile for the rest.
 */
import {
  PhFile,
  PhFileCode,
  PhFileMd,
  PhFileText,
  PhFilmStrip,
  PhImage,
  PhWaveform,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'
import { fileKindOf } from './file-kind.ts'
import { suffixOf } from './resources.ts'

export const mediaIcons = { image: PhImage, video: PhFilmStrip, audio: PhWaveform, other: PhFile }

const textIcons: [RegExp, Component][] = [
  [/^(md|markdown)$/, PhFileMd],
  [/^txt$/, PhFileText],
  [/^(json|js|ts|css|html|xml|ya?ml|csv)$/, PhFileCode],
]

export const fileIcon = (file: { path: string; mime?: string }): Component =>
  textIcons.find(([suffixes]) => suffixes.test(suffixOf(file.path)))?.[1] ?? mediaIcons[fileKindOf(file)]
