export { startPage, type Page } from './frame/start-page.ts'
export * from './i18n/index.ts'
