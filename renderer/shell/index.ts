export { startPage, type Page } from './frame/start-page.ts'
