import '#renderer/shell/frame/page-policy'
import { startPage } from '#renderer/shell/frame/start-page'
import { choosePage } from './pages.ts'

startPage(choosePage(new URLSearchParams(location.search)))
