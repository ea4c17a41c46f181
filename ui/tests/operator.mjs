// What an operator does again and again on the pages with a list.
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { startPanel, until } from './panel.mjs'

const exactly = (name) => ({ name, exact: true })

export function operate(page) {
  const dialog = page.getByRole('dialog')
  const press = (name) => page.getByRole('button', exactly(name)).last().click()
  const pick = (name) => page.getByRole('menuitem', exactly(name)).click()
  const row = (name) => page.locator('tbody tr').filter({ has: page.locator('.name').getByText(name, { exact: true }) })
  const names = () => page.locator('tbody .name > :first-child bdi').allInnerTexts()

  /** A slow save warns after a while, but goes on. */
  const hasRefused = async () =>
    (await dialog.getByRole('alert').count()) && !(await dialog.getByRole('progressbar').count())

  /** Presses a button of the dialog, and waits until that has done its work. */
  async function finish(name = 'Save') {
    await dialog.getByRole('button', exactly(name)).last().click()
    await until(async () => !(await dialog.count()) || hasRefused())
    if (await dialog.count()) throw new Error(await dialog.getByRole('alert').first().innerText())
  }

  return {
    dialog,
    press,
    row,
    finish,
    /** Saves new clients, and closes the dialog with their links that follows. */
    async finishAdding() {
      await press('Save')
      await dialog.getByRole('heading', { name: /^(Links of|Copy links)/ }).waitFor()
      await finish('Close')
    },
    field: (label) => dialog.getByLabel(label, { exact: true }),
    unfold: (title) => dialog.locator('summary').getByText(title, { exact: true }).click(),
    /** An item of a row's menu. */
    async choose(name, item) {
      await row(name).getByRole('button', exactly('Actions')).click()
      await pick(item)
    },
    /** An item of the menu above the list. */
    async more(item) {
      await press('More')
      await pick(item)
    },
    /** Agrees to a question that has these words, with the button of this name. */
    async agree(words, action) {
      await dialog.getByText(words).first().waitFor()
      await finish(action)
    },
    async select(...chosen) {
      for (const name of chosen) await row(name).locator('.check input').check()
    },
    /** Waits for a notice, and sends it away so that it hides nothing. */
    async told(words) {
      const find = (words) => [...notices].find((notice) => notice.textContent.includes(words))
      const notice = await until(async () => (await page.evaluateHandle(find, words)).asElement())
      await notice.evaluate((notice) => notice.querySelector('button').click())
    },
    /** Waits until the list shows these, in this order. */
    lists: (...wanted) =>
      until(async () => {
        const shown = await names()
        if (String(shown) !== String(wanted)) throw new Error(`The list shows "${shown}" in place of "${wanted}".`)
        return true
      }),
    /** The file that `act` makes the browser save. */
    async saved(act) {
      const [file] = await Promise.all([page.waitForEvent('download'), act()])
      return { name: file.suggestedFilename(), mimeType: 'application/json', buffer: await readFile(await file.path()) }
    },
  }
}

/** Makes tests of one page. Each has a panel of its own, which `fill` fills first, and may cause no console fault. */
export const testsOf = (path) => (name, fill, body) =>
  test(name, async () => {
    const panel = await startPanel({ withCore: false })
    await fill(panel)
    const page = await visit(path, { panel })
    await body({ panel, page, ...operate(page) })
    assert.deepEqual(page.faults, [])
  })
