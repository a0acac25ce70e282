import '#renderer/frame/page-policy'
import { startPage } from '#renderer/frame/start-page'

/** The prompt input with everything it can hold, to look at while developing: /prompt-sample/ on the development server. */
startPage({ load: () => import('./prompt-sample.vue') })
