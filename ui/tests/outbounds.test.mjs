import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { after, test } from 'node:test'
import { visit } from './browser.mjs'
import { freePort, startPanel, until } from './panel.mjs'
import { startProviders } from './providers.mjs'
import { templateOf } from './samples.mjs'

const button = (scope, name) => scope.getByRole('button', { name, exact: true })
const entry = (page, text) => page.getByRole('listitem').filter({ hasText: text })
async function choose(row, item) {
  await button(row, 'Actions').click()
  await row.getByRole('menuitem', { name: item, exact: true }).click()
}
async function save(page) {
  await button(page, 'Save').click()
  await page.getByRole('region', { name: 'Save' }).waitFor({ state: 'detached' })
}
const trojan = (name, port) => `trojan://secret@127.0.0.1:${port}?security=tls&sni=example.com#${name}`

async function openPort() {
  const port = await freePort()
  const server = createServer((peer) => peer.destroy()).listen(port, '127.0.0.1')
  await once(server, 'listening')
  after(() => server.close())
  return port
}

test('a list is subscribed to, its outbounds are tested, and a rule leads to the fastest', async () => {
  const provider = await startProviders()
  provider.list = [trojan('Dead', await freePort()), trojan('Alive', await openPort())].join('\n')
  const panel = await startPanel()
  const outboundTestUrl = 'http://1.1.1.1' // a name would be looked up
  await panel.post('xray/update', { xraySetting: await templateOf(panel), outboundTestUrl })
  const page = await visit('panel/outbound', { panel })
  const dialog = page.getByRole('dialog')

  await button(page, 'Add subscription').click()
  await dialog.getByLabel('Address', { exact: true }).fill('example.com/list')
  await button(dialog, 'Save').click()
  await dialog.getByRole('alert').getByText('http').waitFor()
  await dialog.getByLabel('Address', { exact: true }).fill(`${provider.site}/list`)
  await button(dialog, 'Preview').click()
  await dialog
    .getByText(/private/)
    .first()
    .waitFor()
  await dialog.locator('summary').click()
  await dialog.getByLabel('The address may lie in a private network').check()
  await button(dialog, 'Preview').click()
  await dialog.getByText('2 outbounds').waitFor()
  await button(dialog, 'Save').click()
  await dialog.waitFor({ state: 'detached' }) // it lists the outbounds too
  await entry(page, 'sub1-alive').waitFor()

  await page.getByLabel('What a test measures').selectOption('Only connecting to the server')
  const busy = { success: false, error: 'Another outbound test is already running, please wait' }
  const refusal = { json: { success: true, obj: [busy, busy] } }
  await page.route('**/xray/testOutbounds', (route) => route.fulfill(refusal), { times: 1 })
  await button(page, 'Test all').last().click()
  await entry(page, 'sub1-dead').getByText('refused').waitFor()
  await entry(page, 'sub1-alive').getByText(/\d ms/).waitFor()
  assert.deepEqual(await page.locator('li strong').getByText('sub1-').allInnerTexts(), ['sub1-alive', 'sub1-dead'])
  await page.setViewportSize({ width: 390, height: 844 })
  const { width } = await until(() => entry(page, 'sub1-dead').locator('.summary').boundingBox())
  assert.ok(width > 195, 'on a phone the failure leaves no room for the name')
  await page.setViewportSize({ width: 1280, height: 800 })

  await choose(entry(page, 'sub1-alive'), 'New rule that leads here')
  await dialog.getByLabel('Domains', { exact: true }).fill('news.example')
  await button(dialog, 'Apply').click()
  await save(page)
  assert.deepEqual((await templateOf(panel)).routing.rules.at(-1), {
    type: 'field',
    outboundTag: 'sub1-alive',
    domain: ['news.example'],
  })

  provider.list = 500
  await page.getByRole('link', { name: 'Outbounds' }).click()
  await choose(entry(page, '2 outbounds'), 'Fetch now')
  await entry(page, '2 outbounds').getByText('http 500').waitFor()
  await entry(page, 'sub1-alive').waitFor()
  await choose(entry(page, '2 outbounds'), 'Delete')
  await button(dialog, 'Delete subscription').click()
  await entry(page, 'sub1-alive').waitFor({ state: 'detached' })
  assert.deepEqual(page.faults, [])
})

test('a test that takes long is begun once, however often the page asks for its outcome', async () => {
  const tests = []
  const server = createServer((peer) => tests.push(peer)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  after(() => server.close())
  const panel = await startPanel()
  const template = await templateOf(panel)
  const settings = { servers: [{ address: '127.0.0.1', port: server.address().port }] }
  template.outbounds.push({ tag: 'slow', protocol: 'socks', settings })
  await panel.post('xray/update', { xraySetting: template, outboundTestUrl: 'http://1.1.1.1' })
  const page = await visit('panel/outbound', { panel, prepare: (page) => page.clock.install() })
  let asked = 0
  page.on('request', (request) => (asked += request.url().endsWith('testOutbounds')))

  await button(page, 'Test all').click()
  await until(() => tests.length)
  await page.clock.fastForward(5000)
  await until(() => asked > 1)
  tests[0].destroy()
  await entry(page, 'slow').locator('.bad').waitFor()
  assert.equal(tests.length, 1)
})

test('WARP and NordVPN give outbounds, and WARP another address', async () => {
  const provider = await startProviders()
  const panel = await startPanel({ variables: provider.variables })
  const page = await visit('panel/outbound', { panel })
  const dialog = page.getByRole('dialog')
  const outboundOf = async (tag) => (await templateOf(panel)).outbounds.find((one) => one.tag === tag)
  async function add(name) {
    await button(page, 'Add outbound').click()
    await page.getByRole('menuitem', { name }).click()
  }

  await add('WARP')
  await dialog.getByLabel('Domains that go through it').fill('music.example')
  await button(dialog, 'Add outbound').click()
  await entry(page, 'warp').waitFor()

  await add('NordVPN')
  await dialog.getByLabel('Access token').fill('mistyped')
  await button(dialog, 'Sign in').click()
  await dialog.getByText('401').waitFor()
  await dialog.getByLabel('Access token').fill(provider.nordToken)
  await button(dialog, 'Sign in').click()
  await dialog.getByLabel('Country').selectOption('Germany')
  await dialog.getByText('Germany #2').waitFor({ state: 'attached' })
  await button(dialog, 'Add outbound').click()
  await entry(page, 'nord-germany2').waitFor()
  await save(page)

  const warp = await outboundOf('warp')
  assert.deepEqual(warp.settings.address, ['172.16.0.1/32', 'fd00::1/128'])
  assert.deepEqual(warp.settings.reserved, [1, 2, 1])
  assert.equal((await outboundOf('nord-germany2')).settings.peers[0].endpoint, '198.51.100.3:51820')
  assert.equal((await templateOf(panel)).routing.rules.at(-1).outboundTag, 'warp')

  await choose(entry(page, 'warp'), 'Address and license')
  await dialog.getByLabel('License').fill('wrong')
  await button(dialog, 'Save').click()
  await dialog.getByText('Not allowed').waitFor()
  await dialog.getByLabel('License').fill(provider.license)
  await dialog.getByLabel('New WARP address every').fill('7')
  await button(dialog, 'Save').click()
  await dialog.waitFor({ state: 'detached' })
  assert.equal((await panel.post('setting/all')).warpUpdateInterval, 7)

  await choose(entry(page, 'warp'), 'Address and license')
  await button(dialog, 'New exit address').click()
  await button(dialog, 'New exit address').last().click()
  await until(async () => (await outboundOf('warp')).settings.address[0] === '172.16.0.2/32')
  assert.deepEqual(page.faults, [])
})

test('a provider that fails leaves a way on', async () => {
  const provider = await startProviders()
  const panel = await startPanel({ variables: provider.variables })
  const page = await visit('panel/outbound', { panel })
  const dialog = page.getByRole('dialog')
  const refusal = (msg) => (route) => route.fulfill({ json: { success: false, msg, obj: null } })
  async function open(name) {
    await button(page, 'Add outbound').click()
    await page.getByRole('menuitem', { name }).click()
  }

  for (const [name, path] of Object.entries({ WARP: 'warp', NordVPN: 'nord' })) {
    await page.route(`**/xray/${path}/data`, refusal('The account is sealed'), { times: 1 })
    await open(name)
    await dialog.getByText('The account is sealed').waitFor()
    if (name === 'NordVPN') break
    await button(dialog, 'Sign out').click()
    await button(dialog, 'Sign out').last().click()
    await dialog.getByText('The account is sealed').waitFor({ state: 'detached' })
    await button(dialog, 'Cancel').click()
  }
  await dialog.getByLabel('Access token').fill(provider.nordToken)
  await button(dialog, 'Sign in').click()

  await page.route('**/xray/nord/servers', refusal('No servers today'), { times: 1 })
  await dialog.getByLabel('Country').selectOption('Japan')
  await dialog.getByText('No servers today').waitFor()
  await button(dialog, 'Add outbound').click()
  await dialog.getByText('Please fill in').waitFor()

  let answerLate
  const late = new Promise((resolve) => (answerLate = resolve))
  const servers = [{ name: 'Late', technologies: [{ metadata: [{ name: 'public_key', value: 'key' }] }] }]
  const lateList = { json: { success: true, obj: JSON.stringify({ servers }) } }
  await page.route('**/xray/nord/servers', async (route) => (await late, route.fulfill(lateList)), { times: 1 })
  await dialog.getByLabel('Country').selectOption('Germany')
  await dialog.getByLabel('Country').selectOption('Japan')
  await dialog.getByText('Germany #2').waitFor({ state: 'attached' })
  const answered = page.waitForResponse('**/xray/nord/servers')
  answerLate()
  await (await answered).finished()
  await button(dialog, 'Add outbound').click()
  await entry(page, 'nord-germany2').waitFor()
  assert.deepEqual(page.faults, [])
})
