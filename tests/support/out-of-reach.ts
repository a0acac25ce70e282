import type { Page } from 'puppeteer-core'

/** The buttons among these that are outside the window, or that something else lies on, by their names. */
export const outOfReach = (page: Page, buttons: string) =>
  page.$$eval(buttons, all =>
    all.flatMap(button => {
      const { left, right, top, height, width } = button.getBoundingClientRect()
      const isFree = [left + 2, left + width / 2, right - 2].every(x =>
        button.contains(document.elementFromPoint(x, top + height / 2)),
      )
      return !width || isFree ? [] : button.ariaLabel || button.textContent!.trim()
    }),
  )
