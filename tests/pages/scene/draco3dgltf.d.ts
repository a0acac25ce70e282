declare module 'draco3dgltf' {
  const draco3d: { createEncoderModule(): Promise<unknown> }
  export default draco3d
}
