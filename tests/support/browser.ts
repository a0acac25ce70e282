import { launch } from 'puppeteer-core'
import { findChromium } from '#shell/chromium/find-chromium'

/** A plain headless browser, beside the app or in its place. */
export const launchBrowser = (args: string[] = []) =>
  launch({
    executablePath: findChromium(),
    pipe: true,
    args: process.getuid?.() === 0 ? ['--no-sandbox', ...args] : args,
  })
