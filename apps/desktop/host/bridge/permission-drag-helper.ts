import { escapeHtml } from '#contracts/escape-html'
import { recordOf } from '#contracts/json'
import { translate } from '#runtime-core/translation'
import type { PageTransport } from '#shell/shell'

export const DRAG_CHANNELS = {
  drag: 'desktop:computer-drag-helper',
  close: 'desktop:computer-drag-helper-close',
} as const

/** Runs in the helper's page, as source text: it can't read the table above, and is held to it by its type. */
export function dragHelperBridge(transport: PageTransport) {
  const tell = (channel: (typeof DRAG_CHANNELS)[keyof typeof DRAG_CHANNELS]) => () => {
    transport.request(channel).catch(() => {}) // the window may close before the answer
  }
  transport.publish('quorPermissionDrag', {
    drag: tell('desktop:computer-drag-helper'),
    close: tell('desktop:computer-drag-helper-close'),
  })
}

/** A small card with the app's icon to drag. The texts come from the page, and are only ever text. */
export function dragHelperDocument(texts: unknown, icon: string) {
  const given = recordOf(texts)
  const text = (value: unknown, usual: string) =>
    escapeHtml((typeof value === 'string' && value.trim().slice(0, 60)) || usual)
  return `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<style>
  body { display: grid; place-items: center; box-sizing: border-box; height: 100vh; margin: 0; padding: 12px; overflow: hidden;
    border: 1px solid #0002; border-radius: 18px; color: #1d1d1f; font: 12px system-ui; text-align: center; user-select: none;
    app-region: drag; background: #f7f7f9 }
  html { background: linear-gradient(transparent, transparent) }
  img { width: 64px; height: 64px; padding: 9px; border-radius: 18px; background: #fff; cursor: grab; app-region: no-drag }
  button { position: fixed; top: 6px; right: 6px; border: 0; background: none; color: #666; font-size: 16px; app-region: no-drag }
</style>
<button type="button" aria-label="${text(given.close, translate('关闭'))}">×</button>
<strong>${text(given.title, 'Quorvex')}</strong>
<img src="${escapeHtml(icon)}" alt="" draggable="true">
<span>${text(given.hint, translate('拖动到系统设置'))}</span>
<script>
  document.querySelector('button').onclick = () => quorPermissionDrag.close()
  document.querySelector('img').ondragstart = event => {
    event.preventDefault()
    quorPermissionDrag.drag()
  }
</script>`
}
