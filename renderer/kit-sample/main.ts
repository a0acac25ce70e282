import '#renderer/frame/page-policy'
import { startPage } from '#renderer/frame/start-page'

/** Every control of the kit on one page, to look at while developing: /kit-sample/ on the development server. */
startPage({ load: () => import('./kit-sample.vue') })
