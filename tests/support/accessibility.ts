import axe from 'axe-core'
import type { Page } from 'puppeteer-core'
import { expect } from 'vitest'

/** Fails on what axe finds critical or serious on the screen as it is now, or in one part of it. */
export async function expectAccessible(page: Page, within = 'html') {
  await page.evaluate(`if (!window.axe) { ${axe.source} }`)
  const findings = await page.evaluate(async within => {
    // what is still fading in has no contrast yet
    const ending = document
      .getAnimations()
      .filter(
        ({ effect, timeline }) => timeline === document.timeline && effect?.getTiming().iterations === 1,
      )
    await Promise.allSettled(ending.filter(one => one.playState === 'running').map(one => one.finished))
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(within, {
      resultTypes: ['violations'],
      iframes: false,
      preload: false,
      rules: { 'label-content-name-mismatch': { enabled: true } },
    })
    return violations
      .filter(({ impact }) => impact === 'critical' || impact === 'serious')
      .flatMap(({ id, nodes }) =>
        nodes.map(({ target, failureSummary }) => `${id} at ${target.join(' ')}: ${failureSummary}`),
      )
  }, within)
  expect(findings).toEqual([])
}
