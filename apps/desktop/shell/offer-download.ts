import { copyFile, rename, rm } from 'node:fs/promises'
import type { Download } from '#shell/shell'

/** Offers a finished file under its name; it is gone when the listeners have done with it. */
export async function offerDownload(
  file: string,
  name: string,
  offer: (download: Download) => Promise<unknown>,
) {
  try {
    // another volume takes a copy
    await offer({ name, saveTo: target => rename(file, target).catch(() => copyFile(file, target)) })
  } finally {
    await rm(file, { force: true })
  }
}
