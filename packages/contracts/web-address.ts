/** An address on the web as we follow or hand on one: HTTP or HTTPS, and no user name or password in it. */
export function webAddress(text: string, base?: string | URL): URL | null {
  const url = URL.parse(text, base)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null
}
