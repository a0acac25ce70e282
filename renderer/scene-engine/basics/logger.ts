type LogLine = (message: string, ...values: unknown[]) => void

/** For whoever writes a scene, so in English. A message begins with its area: "[subScene] …". */
export const sceneLogger: Record<'debug' | 'info' | 'warn' | 'error', LogLine> = {
  debug: () => {},
  info: (...line) => console.info(...line),
  warn: (...line) => console.warn(...line),
  error: (...line) => console.error(...line),
}
