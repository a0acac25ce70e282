import '#renderer/frame/page-policy'
import { startPage } from '#renderer/frame/start-page'

/** The prompt input with everything it can hold. */
startPage({ load: () => import('./prompt-sample.vue') })
