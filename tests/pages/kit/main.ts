import '#renderer/frame/page-policy'
import { startPage } from '#renderer/frame/start-page'

/** Every control of the kit on one page. */
startPage({ load: () => import('./kit-sample.vue') })
