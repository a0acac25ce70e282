import { defineAsyncComponent, h, type Component, type FunctionalComponent } from 'vue'
import { translateUi } from '#renderer/i18n'

const style = {
  display: 'grid',
  flex: 1,
  placeContent: 'center',
  minHeight: '180px',
  margin: 0,
  color: 'var(--color-muted)',
}

const notice = (role: string, text: string): FunctionalComponent =>
  Object.assign(() => h('p', { role, style }, translateUi(text)), { inheritAttrs: false })

/** A component whose code is fetched when it is first shown, and which says so meanwhile. */
export const lazyPanel = <Loaded extends Component>(loader: () => Promise<{ default: Loaded }>) =>
  defineAsyncComponent<Loaded>({
    // a failure stays here: what stands around it goes on working
    loader: () => loader().catch(() => ({ default: notice('alert', '读取失败，请重试') as Loaded })),
    loadingComponent: notice('status', '正在加载…'),
    delay: 0,
  })
