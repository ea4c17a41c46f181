// What an operator does every day, from an empty panel to a client that is gone again.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'

test('an inbound with REALITY is made, and a client added, seen, disabled and deleted', async () => {
  const name = `road-${Date.now().toString(36)}`
  const page = await visit('panel/inbounds')
  const dialog = page.getByRole('dialog')
  const save = async () => {
    await dialog.getByRole('button', { name: 'Save' }).click()
    await dialog.waitFor({ state: 'detached' })
  }
  const choose = async (row, item) => {
    await row.getByRole('button', { name: 'Actions' }).click()
    await page.getByRole('menuitem', { name: item, exact: true }).click()
  }
  const row = page.locator('tbody tr', { hasText: name })

  await page.getByRole('button', { name: 'Add inbound' }).click()
  await dialog.getByLabel('Name').fill(name)
  assert.equal(await dialog.getByLabel('Security').inputValue(), 'reality')
  await save()
  await row.getByText('vless · tcp · reality').waitFor()

  await choose(row, 'Clients')
  await page.waitForURL(/clients\?inbound=\d+/)
  await page.getByText('Nothing found').waitFor()
  await page.getByRole('button', { name: 'Add client' }).click()
  await dialog.getByLabel('Name').fill(`${name}-anna`)
  assert.ok(await dialog.getByLabel(name).isChecked(), 'the inbound that was looked at is chosen')
  await save()
  await row.getByText(`${name}-anna`).waitFor()

  await choose(row, 'Links and QR codes')
  await dialog.getByText('vless://').waitFor()
  await dialog.getByRole('button', { name: 'Close' }).click()

  await choose(row, 'Disable')
  await row.locator('.off').waitFor()
  await choose(row, 'Delete')
  await dialog.getByRole('button', { name: 'Yes' }).click()
  await page.getByText('Nothing found').waitFor()

  await page.goto(page.url().replace(/clients.*/, 'inbounds'))
  await choose(row, 'Delete')
  await dialog.getByRole('button', { name: 'Yes' }).click()
  await row.waitFor({ state: 'detached' })
  assert.deepEqual(page.faults, [])
})
