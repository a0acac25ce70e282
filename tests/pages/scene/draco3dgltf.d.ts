/**
 * Types the Draco encoder's factory, leaving the module it yields `unknown`.
 */
declare module 'draco3dgltf' {
  export function createEncoderModule(): Promise<unknown>
}
