// Named here, so that the first export loads these and not the whole library.
export { BufferTarget, canEncodeVideo, CanvasSource, Mp4OutputFormat, Output } from 'mediabunny'
