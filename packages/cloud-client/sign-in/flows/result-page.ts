/*
 * Builds the small page, in the app's current language, that tells the user in the browser whether
 * the sign-in worked.
 */
import { AGENT_NAME } from '#cloud-client/sign-in/sign-in-provider'
import { escapeHtml } from '#contracts/escape-html'
import { getLocale, translate } from '#runtime-core/translation'

/** What the browser shows when a vendor has sent it back to the app. */
export function signInResultPage(success: boolean) {
  const status = escapeHtml(translate(success ? '完成' : '登录失败'))
  // Styles stay inline and nothing is loaded: the callback server's content policy forbids
  // everything else.
  return `<!doctype html>
<html lang="${escapeHtml(getLocale())}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${AGENT_NAME} · ${status}</title>
<body style="display:grid;place-content:center;height:100vh;margin:0;background:#101014;color:#f2f2f5;font-family:system-ui,sans-serif;text-align:center">
<h1>${AGENT_NAME}</h1>
<p>${status}</p>
</body>
</html>`
}
