import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'

const protocols = [
  ...['vless', 'vmess', 'trojan', 'shadowsocks', 'wireguard', 'hysteria', 'http', 'mixed', 'tunnel', 'tun'],
  ...['mtproto', 'amneziawg', 'tuic', 'masque'],
]

async function add(page, name, protocol) {
  await page.getByRole('button', { name: 'Add inbound' }).click()
  const form = page.getByRole('dialog')
  await form.getByLabel('Name').fill(name)
  await form.getByLabel('Protocol').selectOption(protocol)
  await form.getByRole('button', { name: 'Save' }).click()
  await form.waitFor({ state: 'detached' })
}

test('an inbound of each protocol can be saved as it is offered', async () => {
  const mark = `new-${Date.now().toString(36)}`
  const page = await visit(`panel/inbounds?search=${mark}`)
  for (const protocol of protocols) {
    await add(page, `${mark}-${protocol}`, protocol)
    await page.locator('tbody tr', { hasText: `${mark}-${protocol}` }).waitFor()
  }
  await page.getByLabel('Select all on this page').check()
  await page.getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('button', { name: 'Yes' }).click()
  await page.getByText(`Done: ${protocols.length}`).waitFor()
  await page.getByText('Nothing found').waitFor()
})

test('a port that another inbound has is refused before sending', async () => {
  const page = await visit('panel/inbounds')
  const taken = await page.locator('tbody tr td:nth-child(3)').first().innerText()
  await page.getByRole('button', { name: 'Add inbound' }).click()
  const form = page.getByRole('dialog')
  await form.getByLabel('Port', { exact: true }).fill(taken)
  await form.getByRole('button', { name: 'Save' }).click()
  await form.getByText('Another inbound has this port').waitFor()
})

test('what the form shows can be edited as JSON', async () => {
  const page = await visit('panel/inbounds')
  await page.getByRole('button', { name: 'Add inbound' }).click()
  const form = page.getByRole('dialog')
  await form.getByLabel('Name').fill('from the form')
  await form.getByRole('button', { name: 'JSON' }).click()
  await form.getByText('"from the form"').waitFor()
  await form.getByRole('button', { name: 'Form' }).click()
  assert.equal(await form.getByLabel('Name').inputValue(), 'from the form')
})
