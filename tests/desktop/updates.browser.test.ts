/*
 * Takes the app through updates and through closing its window, as if it were installed on a Mac
 * or on Windows. Every test gets a desk of its own, with its own home folder and release server,
 * so nothing installed or published carries over. A test publishes a release on the desk's cloud,
 * follows the page until it offers the update, presses the button and then checks how the process
 * ended and what is on disk.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestDesk, type StartOptions, type TestApp, type TestDesk } from '#tests/support/app'
import { control } from '#tests/support/control'
import { installMacApp, macAppFiles, macArchive, macPrograms } from '#tests/support/mac-programs'

let desk: TestDesk
beforeEach(async () => {
  desk = await openTestDesk()
})
afterEach(() => desk[Symbol.asyncDispose]())

const settings = { page: '/?lang=en' }
const press = ({ page }: TestApp, name: string) => control(page, name).click()
/**
 * Waits until the text is on the page and fails when it doesn't come in time.
 */
const shown = ({ page }: TestApp, text: string) => page.locator(`::-p-text(${text})`).wait()
const state = async ({ page }: TestApp) =>
  (await page.evaluate(() => window.quorDesktop!.updateStatus())).state
/**
 * Opens the panel by the page's own event. The top bar is awaited first, because an event sent
 * before anyone listens is lost.
 */
async function openAbout({ page }: TestApp) {
  await page.waitForSelector('.top-bar')
  await page.evaluate(() =>
    window.dispatchEvent(new CustomEvent('quor-desktop-settings', { detail: { panel: 'about' } })),
  )
}

test('a Mac app saves, ends and is replaced; while it can not save, it stays', async () => {
  const bundle = join(desk.home, 'Applications/Quorvex.app')
  // Reads the file at every call, so it tells which bundle is in place at that moment.
  const version = () => readFileSync(join(bundle, 'version'), 'utf8').trim()
  installMacApp(bundle, macAppFiles('old'))
  // The executable lies inside the bundle, which ties the running app to the folder that is to be
  // replaced. The PATH leads to the programs set up for this desk.
  const app = await desk.start({
    settings,
    installed: { platform: 'darwin', executable: join(bundle, 'Contents/MacOS/Quorvex') },
    env: { PATH: macPrograms(desk.home) },
  })
  const { page } = app
  await openAbout(app)
  // Nothing is published yet, so this check fails. After the release below the page gets to the
  // ready update without another press.
  await press(app, 'Check for updates')
  await shown(app, "Couldn't check for updates")
  await desk.cloud.releases.publish('99.0.0', {
    [`Quorvex-99.0.0-${process.arch}.zip`]: macArchive(macAppFiles('new')),
  })
  await shown(app, 'The update is ready')

  await page.evaluate(() => {
    // The handler is registered once and looks at this flag each time, so the same handler can
    // fail first and succeed later.
    const work = window as unknown as { fails: boolean }
    work.fails = true
    window.quorDesktop!.registerSaveHandler(() => {
      if (work.fails) throw new Error('Disk full')
      localStorage.savedWork = 'yes'
    })
  })
  await press(app, 'Restart to update')
  await expect.poll(() => app.asked.map(({ name }) => name)).toEqual(['ask'])
  // After the failed save the old bundle is still in place and the update is still ready, so the
  // next press can use it.
  expect([version(), await state(app)]).toEqual(['old', 'ready'])

  await page.evaluate(() => ((window as unknown as { fails: boolean }).fails = false))
  await press(app, 'Restart to update')
  expect(await app.exited).toBe(0)
  // The bundle is replaced after the app has ended, so its exit alone doesn't prove that the new
  // one is there.
  await expect.poll(version).toBe('new')
  // The bundle must be alone in its folder: nothing set aside during the replacement may stay
  // behind.
  await expect.poll(() => readdirSync(join(bundle, '..'))).toEqual(['Quorvex.app'])
  const next = await desk.start()
  // The handler wrote this value only on the second press, so finding it proves that the save was
  // done before the app ended.
  expect(await next.page.evaluate(() => localStorage.savedWork)).toBe('yes')
})

const onWindows: StartOptions = { settings, installed: { platform: 'win32' } }

test('on Windows a new version installs itself, and a new build is offered for download', async () => {
  const { version } = JSON.parse(readFileSync('package.json', 'utf8'))
  const app = await desk.start(onWindows)
  await openAbout(app)
  // The same version with another build number is only offered as a download. Version 99.0.0
  // further down is newer and goes the way of a restart.
  await desk.cloud.releases.publish(`${version} 7`)
  await press(app, 'Open the download page')
  const installer = `${desk.cloud.origin}/desktop-downloads/updates/Quorvex-${version}-Windows-x64.exe`
  await expect.poll(() => app.asked).toEqual([{ name: 'openExternal', args: [installer] }])
  await desk.cloud.releases.publish('99.0.0')
  await shown(app, 'The update is ready')
  await press(app, 'Restart to update')
  await expect.poll(() => app.log()).toContain('The installer runs')
  expect(await app.exited).toBe(0)
})

test('a window that is closed on Windows waits in the tray; without updates, closing it ends the app', async () => {
  const app = await desk.start(onWindows)
  const session = await app.page.createCDPSession()
  const windowState = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
  // The promise is dropped with void, so the test doesn't wait for an answer from a window that
  // may be going away.
  const close = ({ page }: TestApp) => page.evaluate(() => void window.quorDesktop!.close())
  await expect.poll(app.trayMenu).toEqual(['Open', 'Quit Quorvex'])
  await close(app)
  await expect.poll(windowState).toBe('minimized')
  // The place of the window is on disk already while it waits in the tray, not only after the app
  // has ended.
  expect(existsSync(join(desk.data, 'window.json'))).toBe(true)
  app.useTray('Open')
  await expect.poll(windowState).toBe('normal')

  // Changing the language of the document is enough for the tray menu to follow.
  await app.page.evaluate(() => (document.documentElement.lang = 'zh-CN'))
  await expect.poll(app.trayMenu).toEqual(['打开', '退出Quorvex'])
  await close(app)
  await app.page.evaluate(() => {
    // The handler takes itself off before it throws. The first quit therefore fails, asks the user
    // and brings the window back, while the second finds no handler in its way and ends with 0.
    const off = window.quorDesktop!.registerSaveHandler(() => {
      off()
      throw new Error('Disk full')
    })
  })
  app.useTray('退出Quorvex')
  await expect.poll(() => app.asked.length).toBe(1)
  await expect.poll(windowState).toBe('normal')
  app.useTray('退出Quorvex')
  expect(await app.exited).toBe(0)

  // The same start with updates switched off: there is no tray menu to come back from, so closing
  // has to end the app.
  const without = await desk.start({ ...onWindows, env: { QUOR_DESKTOP_DISABLE_UPDATES: '1' } })
  expect(without.trayMenu()).toEqual([])
  await close(without)
  expect(await without.exited).toBe(0)
})

test('what can be pressed in the top rows does not drag the window', async () => {
  const { page } = await desk.start({ settings, installed: { platform: 'darwin' } })
  // Both rows must be on the page, or one of them would go unchecked.
  await page.waitForSelector('.announcement + * .top-bar')
  const regions = await page.evaluate(() => {
    // Collects the different values among the elements. One button that still drags would add a
    // second value and fail the comparison.
    const regionsOf = (elements: Iterable<Element>) => [
      ...new Set([...elements].map(element => getComputedStyle(element).getPropertyValue('app-region'))),
    ]
    const rows = document.querySelectorAll('.announcement, .top-bar')
    return [regionsOf(rows), regionsOf([...rows].flatMap(row => [...row.querySelectorAll('a, button')]))]
  })
  expect(regions).toEqual([['drag'], ['no-drag']])
})
