import type { SilenceOptions, SilenceSplit } from '#contracts/media/silence'

/** A located project file, as far as media work looks at it. */
export type MediaFile = {
  path: string
  revision: string
  mime: string
  /** SHA-256 of the content, where it is known. */
  blob?: string
  diskPath: string | null
}

export type MediaRequest = {
  /** Ends when the reader leaves. */
  signal?: AbortSignal
  /** Fails when the reader may no longer have the file: its revision or the account has changed. */
  check?(): unknown
}

/** A finished file to serve in place of the project's. */
export type MediaCopy = { diskPath: string; mime: string; size: number; revision: string }

export type SilenceAnalysis = SilenceSplit &
  SilenceOptions & { duration: number; method: 'peak_dbfs'; peakDb: number | null }

/** 128 levels from 0 to 1, and the length in seconds. */
export type Waveform = { peaks: number[]; duration: number }

/** What is derived from project files for the page. */
export type MediaFiles = {
  /** A JPEG whose longest side is at most `size`; of a video, its first frame. */
  preview(file: MediaFile, request: MediaRequest & { size: 320 | 1024 }): Promise<MediaCopy>
  /** A copy that the page can play; undefined where the file itself has to do. */
  playback(
    file: MediaFile,
    request: MediaRequest & { quality?: 'standard' | 'source' },
  ): Promise<MediaCopy | undefined>
  waveform(file: MediaFile, request: MediaRequest): Promise<Waveform>
  silence(
    file: MediaFile,
    request: MediaRequest & { options?: Partial<SilenceOptions> },
  ): Promise<SilenceAnalysis>
}
