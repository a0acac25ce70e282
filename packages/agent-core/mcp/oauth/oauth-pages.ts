/*
 * Builds the HTML that a browser sees during authorization: a short notice, or the form on which
 * the user consents. Both go through `sendPage`, which sets the headers and the frame of the page.
 * Text is escaped where it is put in, and the form carries the request's fields along so that its
 * POST can be checked like the GET before it.
 */
import type { ServerResponse } from 'node:http'
import { escapeHtml } from '#contracts/escape-html'
import { getLocale, t, translate } from '#runtime-core/translation'

const STYLE = `
  :root { color-scheme: light dark; font: 15px/1.6 system-ui, sans-serif }
  body { max-width: 30rem; margin: 14vh auto; padding: 0 1.5rem; overflow-wrap: anywhere }
  h1 { font-size: 1.375rem; line-height: 1.3 }
  small { opacity: 0.7 }
  form { display: flex; gap: 0.5rem; margin-top: 1.5rem }
  button { padding: 0.5rem 1.5rem; border: 1px solid; border-radius: 2rem; font: inherit; cursor: pointer }
  [value='allow'] { background: CanvasText; color: Canvas }
  [value='deny'] { background: none }`

/**
 * Escapes after translating, so markup in a key would show up as text.
 */
const say = (key: string) => escapeHtml(translate(key))

/**
 * `heading` is escaped here but `body` goes in as it is, so callers have to escape what they put
 * into it.
 */
function sendPage(response: ServerResponse, status: number, heading: string, body: string) {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    // no form-action: browsers apply it to the redirect back to the client
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  }).end(`<!doctype html><html lang="${getLocale()}"><meta charset="utf-8"><title>Quorvex OAuth</title>
      <style>${STYLE}</style><h1>${say(heading)}</h1>${body}`)
}

export const sendNotice = (response: ServerResponse, status: number, heading: string, text: string) =>
  sendPage(response, status, heading, `<p>${say(text)}</p>`)

export function sendConsentPage(
  response: ServerResponse,
  clientName: string,
  fields: Partial<Record<string, string>>,
) {
  // The POST is checked from these fields again, so one that is left out here, such as
  // `code_challenge`, would make the consent fail.
  const carried = [
    'response_type',
    'client_id',
    'redirect_uri',
    'code_challenge',
    'code_challenge_method',
    'scope',
    'resource',
    'state',
    'csrf',
  ]
  // Escaped before it enters the sentence, because the translated result is inserted as markup.
  const client = `<strong>${escapeHtml(clientName)}</strong>`
  // A browser sends just the pressed button's `decision`, and anything but `allow` counts as a
  // denial.
  const body = [
    `<p>${t`客户端 ${client} 请求访问你的Quorvex账号。`}</p>`,
    `<p>${say('授权后它可以读取和修改你当前打开的画布与项目文件，直到你在Quorvex里关闭 MCP 开关或撤销授权。')}</p>`,
    `<p>${say('“设备访问”开启时，它还可以在此设备上运行命令、读取和修改文件。')}</p>`,
    `<small>${say('回调地址：')} ${escapeHtml(fields.redirect_uri)}<br>${say('权限范围：')} ${escapeHtml(fields.scope || 'mcp')}</small>`,
    '<form method="post" action="/oauth/authorize">',
    ...carried.map(name => `<input type="hidden" name="${name}" value="${escapeHtml(fields[name])}">`),
    `<button name="decision" value="allow">${say('允许')}</button>`,
    `<button name="decision" value="deny">${say('拒绝')}</button></form>`,
  ]
  sendPage(response, 200, '允许 Agent 操作Quorvex画布？', body.join('\n'))
}
