// "Saved" means that it works: where it can't, the page says at once what is wrong.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { operate, testsOf } from './operator.mjs'
import { freePort, startPanel, until } from './panel.mjs'
import { addClients, addInbound, changeTemplate } from './samples.mjs'

const onClients = testsOf('panel/clients?sort=email')
const onInbounds = testsOf('panel/inbounds')
const onNotifications = testsOf('panel/settings/notifications')
const onSettings = testsOf('panel/settings')
const nothing = () => {}

const save = (page) => page.getByRole('button', { name: 'Save', exact: true })
const saved = (page) => save(page).waitFor({ state: 'detached' })

async function addNamesakes(panel) {
  const clients = [
    { email: 'adam', subId: 'one' },
    { email: 'ben', subId: 'x-ada-x' },
    { email: 'carla', subId: 'three', group: 'Adana' },
  ]
  await addClients(panel, [await addInbound(panel, 'main')], clients)
}

onClients('a search finds what the list shows; ids and keys are searched apart', addNamesakes, async (on) => {
  await on.page.getByRole('searchbox').fill('ada')
  await on.lists('adam', 'carla')
  await on.page.getByLabel('Select all on this page').check()
  await on.press('Delete')
  await on.agree('Delete: adam, carla', 'Delete 2 clients')
  await on.page.getByText('Nothing found').waitFor()

  await on.page.getByRole('link', { name: 'Also in IDs and keys' }).click()
  await on.lists('ben')
  await on.page.getByText('In IDs and keys: ada').waitFor()
  await on.page.getByRole('searchbox').fill('be') // a name again
  await on.lists('ben')
  await on.page.getByText('In IDs and keys: ada').waitFor({ state: 'detached' })
})

onNotifications('a channel that lacks a part is not switched on', nothing, async ({ page, panel }) => {
  const needs = { 'Telegram bot': 1, 'Discord bot': 2, 'Send e-mails': 3 }
  for (const [channel, count] of Object.entries(needs)) {
    await page.getByLabel(channel, { exact: true }).check()
    await until(async () => (await page.getByText('Please fill in').count()) === count)
    await save(page).click()
    await page.getByLabel(channel, { exact: true }).uncheck()
  }
  const { tgBotEnable, discordBotEnable, smtpEnable } = await panel.post('setting/all')
  assert.deepEqual([tgBotEnable, discordBotEnable, smtpEnable], [false, false, false])

  await page.getByLabel('Telegram bot', { exact: true }).check()
  await page.getByText('Without a chat nobody gets notices').waitFor()
  await page.getByLabel('Bot token').fill(`1:${'t'.repeat(35)}`)
  await page.getByLabel('Chats of the operators').fill('42')
  await save(page).click()
  await page
    .getByText(/127\.0\.0\.1:9/)
    .first()
    .waitFor() // nobody has asked for the test
})

onSettings('a domain that leads elsewhere is asked about', nothing, async ({ page, panel, agree, dialog }) => {
  const domain = page.getByLabel('Domain')
  await domain.fill('panel.invalid')
  await save(page).click()
  await dialog.getByText('not in your address bar').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  assert.equal((await panel.post('setting/all')).webDomain, '')

  await domain.fill('127.0.0.1') // as in the address bar
  await save(page).click()
  await saved(page)
  await domain.fill('panel.invalid')
  await save(page).click()
  await agree('takes it back', 'Save anyway')
  await page.getByRole('button', { name: 'Restart now' }).click()
  await dialog.getByText('answers under its new name only').waitFor()
  await dialog.getByRole('link', { name: 'http://panel.invalid' }).waitFor()
  page.faults = [] // the panel refuses the old name
})

onInbounds('a transport without REALITY gets TLS, and no security says what it means', nothing, async (on) => {
  for (const [index, network] of ['ws', 'httpupgrade', 'kcp'].entries()) {
    await on.press('Add inbound')
    await on.field('Transport').selectOption(network)
    await on.dialog.getByText('TLS takes its place').waitFor()
    await on.finish()
    assert.equal((await on.panel.get(`inbounds/get/${index + 1}`)).streamSettings.security, 'tls')
  }
  await on.press('Add inbound')
  for (const protocol of ['vless', 'trojan']) {
    await on.field('Protocol').selectOption(protocol)
    await on.field('Security').selectOption('none')
    await on.dialog.getByText('Others on the way can read everything').waitFor()
  }
  await on.field('Protocol').selectOption('vmess')
  await on.dialog.getByText('Others on the way can read everything').waitFor({ state: 'detached' })
})

test('subscriptions that nobody can fetch are told on each page, and beside their code', async () => {
  const panel = await startPanel()
  await addClients(panel, [await addInbound(panel, 'main')], ['anna'])
  const page = await visit('panel/', { panel })
  await page.getByText('Everything works').waitFor()

  const { subPort } = await panel.post('setting/all')
  await panel.kill()
  const other = createServer().listen(subPort)
  await once(other, 'listening')
  await panel.start()
  await page.getByText("Subscriptions can't be fetched").waitFor()
  await page.getByText('Not everything works').waitFor()
  await page.getByText(`Another program is using port ${subPort}.`).waitFor()
  await page.getByRole('link', { name: 'Clients', exact: true }).first().click()
  await page.getByRole('button', { name: 'Links and QR codes', exact: true }).click()
  await page.getByRole('dialog').getByText('QR codes lead nowhere').waitFor()

  other.close()
  await page.getByText('QR codes lead nowhere').first().waitFor({ state: 'detached' })
})

test('a port that the environment sets is shown, and can not be changed here', async () => {
  const port = await freePort()
  const panel = await startPanel({ withCore: false, port, variables: { TOLVI_PORT: String(port) } })
  await panel.post('setting/update', { webPort: await freePort() })
  const page = await visit('panel/settings', { panel })
  await page.getByText('Set on the server with TOLVI_PORT').waitFor()
  assert.equal(await page.locator('#set-webPort').innerText(), String(port))
  assert.equal(await page.locator('input#set-webPort').count(), 0)
})

test('a saved repair starts a core that has failed', async () => {
  const panel = await startPanel()
  const orders = join(panel.core.folder, 'standin.json')
  writeFileSync(orders, JSON.stringify({ orders: { run: [{ print: 'no', status: 23, always: true }] } }))
  process.kill(panel.core.starts().at(-1), 'SIGKILL')
  const page = await visit('panel/xray', { panel })
  const state = page.getByRole('region', { name: 'Xray core' })
  await state.getByText('Nobody can connect').waitFor()

  rmSync(orders)
  await page.getByLabel('Log level').selectOption('info')
  await save(page).click()
  await state.getByText('Running', { exact: true }).waitFor()
})

test('each of two panels on one server speaks to its own core', async () => {
  const [first, second] = [await startPanel(), await startPanel({ withCore: false })]
  const ports = (await changeTemplate(first, nothing)).inbounds
  await changeTemplate(second, (template) => (template.inbounds = ports))
  await second.core.install()

  const page = await visit('panel/inbounds', { panel: second })
  const { press, finish, field, row } = operate(page)
  await press('Add inbound')
  await field('Name').fill('mine')
  await finish()
  await row('mine').waitFor()
  const added = (panel) => panel.core.lines().some((line) => line.startsWith('AddInbound in-'))
  await until(() => added(second))
  assert.ok(!added(first))
})
