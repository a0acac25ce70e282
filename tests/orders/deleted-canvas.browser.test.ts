import { afterAll, expect, test } from 'vitest'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

const { desk, page, ask, show, signIn } = await openCanvasDesk()
afterAll(() => desk[Symbol.asyncDispose]())

test('who deletes a canvas is told of its orders, which end with it: those that wait cost nothing', async () => {
  await signIn()
  await show('film.json', { nodes: [text('waits', 0, 0), text('runs', 600, 0)] })
  await show('other.json', { nodes: [text('stays', 0, 0)] })
  const order = async (node: string, prompt: string) => {
    const requestId = crypto.randomUUID()
    const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: `assets/${node}` }
    const request = { providerId: 'quorvex', model: 'gpt-image-2', prompt, size: '256x256', count: 1 }
    await ask('POST', '../generate', { ...request, ...names })
  }
  await order('waits', '!wait 600\n山')
  await order('runs', '!held\n海')
  await order('stays', '!wait 600\n云')
  const jobs = async () => {
    const { items } = await ask<{ items: GenerationJob[] }>('GET', '../history')
    return Object.fromEntries(items.map(({ prompt = '', ...job }) => [prompt.at(-1), job]))
  }
  await expect.poll(async () => (await jobs()).海?.status).toBe('running')

  await control(page, 'film', 'tab').click({ button: 'right' })
  await control(page, '删除画布', 'menuitem').click()
  await page.locator('[role=alertdialog] ::-p-text(还有 2 个生成没有完成)').wait()
  await control(page, '删除', 'button', '[role=alertdialog]').click()
  await page.locator('.el-message ::-p-text(画布已删除)').wait()
  expect(await jobs()).toMatchObject({
    山: { status: 'cancelled', chargedPoints: 0 },
    海: { status: 'cancelled', chargedPoints: 2 },
    云: { status: 'queued' },
  })
})
