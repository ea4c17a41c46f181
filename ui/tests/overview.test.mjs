// The overview on the real program: the machine's figures, the core's state and the panel's log.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { after, test } from 'node:test'
import { visit } from './browser.mjs'
import { startPanel, until } from './panel.mjs'
import { addClients, addInbound, DAY } from './samples.mjs'

const button = (page, name) => page.getByRole('button', { name, exact: true })
const core = (page) => page.getByRole('region', { name: 'Xray core' })
const pointsShown = async (page) =>
  (await page.locator('figure path[fill=none]').last().getAttribute('d')).split('L').length

test('a missing core is explained; once there it is restarted from here', async () => {
  const panel = await startPanel({ withCore: false })
  const page = await visit('panel/', { panel })
  await core(page).getByText('Not installed').waitFor()
  await core(page).getByText(`${panel.core.folder}/xray-linux-`).waitFor()

  await panel.core.install()
  await button(page, 'Restart').click()
  await button(page.getByRole('dialog'), 'Restart').click()
  await until(() => panel.core.starts().length === 2)
  assert.deepEqual(page.faults, [])
})

test('"Ending soon" counts who ends within three days, and leads to its settings while they are off', async () => {
  const panel = await startPanel({ withCore: false })
  await addClients(panel, [await addInbound(panel, 'main')], [{ email: 'anna', expiryTime: Date.now() + DAY }])
  const page = await visit('panel/', { panel })
  await page.getByRole('link', { name: '1 Ending soon' }).waitFor()
  await page.goto(`${panel.site}panel/settings`)
  await page.getByLabel('“Ending soon” before expiry').fill('0')
  await button(page, 'Save').click()
  await button(page, 'Save').waitFor({ state: 'detached' })
  await page.getByRole('link', { name: 'Overview' }).click()
  await page.getByRole('link', { name: 'Set up Ending soon' }).click()
  await page.getByLabel('“Ending soon” before expiry').waitFor()
})

test('the charts go on by themselves, and reach back over a week', async () => {
  const panel = await startPanel()
  const page = await visit('panel/', { panel })
  const atFirst = await pointsShown(page)
  await until(async () => (await pointsShown(page)) > Math.max(atFirst, 2))
  await page.getByText('7 days').click()
  await until(async () => (await pointsShown(page)) <= 2)
  assert.doesNotMatch(await page.locator('main').innerText(), /NaN|undefined|N\/A/)
  assert.deepEqual(page.faults, [])
})

test("the core's state is followed where no live data comes through", async () => {
  const panel = await startPanel()
  const page = await visit('panel/log', { panel })
  await page.addInitScript(() => (window.WebSocket = class {}))
  await page.goto(`${panel.site}panel/`)
  await core(page).getByText('Running').waitFor()
  await panel.post('server/stopXrayService')
  await core(page).getByText('Stopped', { exact: true }).waitFor()
})

test("the panel's log follows what happens, by level and by search", async () => {
  const panel = await startPanel()
  const page = await visit('panel/', { panel })
  await page.getByRole('link', { name: 'Panel log' }).click()
  const started = page.getByText('Web server running')
  await started.waitFor()
  await assert.rejects(panel.get('server/cpuHistory/5'))
  await page.getByText('unsupported bucket').waitFor()

  await page.getByRole('combobox').selectOption('warning')
  await started.waitFor({ state: 'detached' })
  await page.getByRole('searchbox').fill('BUCKET')
  await until(async () => (await page.locator('main li').count()) === 1)
  assert.deepEqual(page.faults, [])
})

test("a container's figures are marked, and those that it hides aren't shown as zero", async () => {
  const panel = await startPanel()
  const page = await visit('panel/log', { panel })
  const answer = (path, obj) => page.route(path, (route) => route.fulfill({ json: { success: true, msg: '', obj } }))
  const status = await panel.get('server/status')
  await answer('**/server/status', { ...status, resourceScope: 'lxc', unavailableMetrics: ['swap', 'cpu'] })
  await answer('**/server/history/**', []) // so the chart has only what the status tells
  await page.addInitScript(() => (window.WebSocket = class {}))
  await page.goto(`${panel.site}panel/`)
  await page.getByText('lxc', { exact: true }).waitFor()
  const hidden = page.locator('section', { hasText: 'Not available in this container' })
  assert.match((await hidden.allInnerTexts()).join(' '), /^CPU\s+–.*Swap\s+–/s)
  const legend = page.locator('figcaption', { hasText: 'CPU' })
  await until(async () => /^CPU\s+–\s+Memory\s+\d/.test(await legend.innerText()))
})

test('who opens the panel by the name of a CDN hears that links have it, where clients need the server itself', async () => {
  const echo = createServer((_, answer) => answer.end('192.0.2.7')).listen(0, '127.0.0.1')
  after(() => echo.close())
  await once(echo, 'listening')
  const variables = { TOLVI_IPV4_ECHO: `http://127.0.0.1:${echo.address().port}` }
  const panel = await startPanel({ variables })
  await addInbound(panel, 'passes', 'vmess')
  const page = await visit('panel/log', { panel })
  const cookies = await page.context().cookies()
  await page.context().addCookies(cookies.map((cookie) => ({ ...cookie, domain: 'cdn.example' })))
  const warning = page.getByText('cdn.example leads to a CDN')
  async function look() {
    await page.goto(`${panel.site.replace('127.0.0.1', 'cdn.example')}panel/`)
    await page.getByText('192.0.2.7').waitFor()
  }
  const inbounds = page.waitForResponse(/inbounds.list.slim/)
  await look()
  await inbounds
  assert.equal(await warning.count(), 0)

  await addInbound(panel, 'main')
  await look()
  await warning.waitFor()
  await page.getByText('Not everything works').waitFor()
  await panel.post('setting/update', { subDomain: 'sub.example' })
  const settings = page.waitForResponse(/setting.all$/)
  await look()
  await settings
  assert.equal(await warning.count(), 0)
})
