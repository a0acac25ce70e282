import type { Page } from 'puppeteer-core'

/**
 * The control that a screen reader would call by this name: a button, if no other role is said. `within` is the
 * selector of the part of the page that it is in.
 */
export const control = (page: Page, name: string, role = 'button', within = '') =>
  page.locator(`${within} ::-p-aria([role="${role}"][name="${name}"])`.trim())

/** Presses it once it takes a press: one that has just changed its meaning doesn't. */
export const pressControl = (page: Page, name: string, role = 'button', within = '') =>
  control(page, name, role, within)
    .filter(({ ariaDisabled }: Element) => ariaDisabled !== 'true')
    .click()
