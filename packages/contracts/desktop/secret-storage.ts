/** Protection of small secrets by the operating system. */
export type SecretStorage = {
  available(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  decrypt(bytes: Uint8Array): Promise<DecryptedSecret>
}

/** `shouldReEncrypt` when a better protection has become available since. */
export type DecryptedSecret = { result: string; shouldReEncrypt: boolean }
