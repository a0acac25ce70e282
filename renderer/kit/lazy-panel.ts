import {
  defineComponent,
  h,
  onActivated,
  ref,
  shallowRef,
  type Component,
  type FunctionalComponent,
} from 'vue'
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

const unreadable = notice('alert', '读取失败，请重试')

/**
 * A component whose code is fetched when it is first shown, and which says so meanwhile. After a failure, which costs
 * nothing around it, the code is fetched again when it is next shown.
 */
export function lazyPanel<Loaded extends Component>(
  loader: () => Promise<{ default: Loaded }>,
  loading: FunctionalComponent = notice('status', '正在加载…'),
) {
  const panel = shallowRef<Loaded>()
  const LazyPanel = defineComponent((_, { slots }) => {
    const failed = ref(false)
    async function load() {
      failed.value = false
      try {
        panel.value ??= (await loader()).default
      } catch (error) {
        console.error(error)
        failed.value = true
      }
    }
    void load()
    onActivated(() => failed.value && load())
    return () => (panel.value ? h(panel.value, null, slots) : h(failed.value ? unreadable : loading))
  })
  return LazyPanel as Component as Loaded
}
