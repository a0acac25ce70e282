/*
 * Starts the page that the query in the address chooses.
 */
import '#renderer/frame/page-policy'
import { startPage } from '#renderer/frame/start-page'
import { choosePage } from './pages.ts'

startPage(choosePage(new URLSearchParams(location.search)))
