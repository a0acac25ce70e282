/*
 * Sends a request from inside the page, so that it carries the page's cookies along with the token
 * and owner of its session. An answer that isn't ok throws with its own text.
 */
import type { Page } from 'puppeteer-core'

/** A request as the page's own clients make it. Gives the body of the answer; bytes travel as base64. */
export async function requestAsPage(
  page: Page,
  method: string,
  address: string,
  sent?: { bytes: string | Buffer; type?: string },
) {
  const answer = await page.evaluate(
    async (method, address, type, bytes) => {
      // Read anew for each request, so the headers fit whoever is signed in now.
      const { session } = await (await fetch('/api/imagine/session')).json()
      const headers = {
        ...(type && { 'content-type': type }),
        'x-quorvex-workspace': '1',
        'x-csrf-token': session.csrf,
        'x-workspace-owner': session.user.workspaceKey || 'user:local',
      }
      const body = bytes && Uint8Array.from(atob(bytes), byte => byte.charCodeAt(0))
      const reply = await fetch(address, { method, headers, body })
      if (!reply.ok) throw new Error(await reply.text())
      // `btoa` takes only characters up to 255, hence one character for each byte.
      return btoa(Array.from(await reply.bytes(), byte => String.fromCharCode(byte)).join(''))
    },
    method,
    address,
    sent?.type,
    sent && Buffer.from(sent.bytes as string).toString('base64'),
  )
  return Buffer.from(answer, 'base64')
}
