/*
 * Tells the page, under one event name, what an empty dock asks for.
 */
import { tellPage } from '#renderer/page'

export const EMPTY_ACTION_EVENT = 'quor-document-empty-action'

export const askFromEmptyDock = (detail: 'create' | 'quickOpen') => tellPage(EMPTY_ACTION_EVENT, detail)
