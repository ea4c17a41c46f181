// What surrounds every page: the menu, the banner about the core, and the way from one page to the next.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { operate } from './operator.mjs'
import { freePort, startPanel, until } from './panel.mjs'
import { addInbound } from './samples.mjs'

const menu = (page) => page.getByRole('navigation', { name: 'Menu' })
const open = (page, name) => menu(page).getByRole('link', { name, exact: true }).click()
const banner = (page) => page.getByRole('status', { name: 'Xray core' })
async function discard(page) {
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Discard changes' }).click()
}
const marked = (page) => menu(page).getByTitle('Unsaved changes').allInnerTexts()

/** The core of a killed panel holds its ports a moment longer. */
async function listenWhenFree(server, port) {
  while (!server.listening) await once(server.listen(port), 'listening').catch(() => {})
}

test('a core that is missing, incomplete or stopped is told on every page, with the inbound at fault', async () => {
  const panel = await startPanel({ withCore: false })
  await addInbound(panel, 'Home')
  const page = await visit('panel/clients', { panel })
  await banner(page).getByText('The core is not installed').waitFor()
  await panel.core.install()
  await banner(page).getByRole('link').waitFor({ state: 'detached' })

  const port = await freePort()
  await addInbound(panel, 'Office', 'vless', { port })
  await panel.kill()
  const squatter = createServer()
  after(() => squatter.close())
  await listenWhenFree(squatter, port)
  await panel.start()

  const { row } = operate(page)
  await banner(page).getByText('Some inbounds are left out').waitFor()
  await open(page, 'Inbounds')
  await banner(page).getByRole('link', { name: 'Inbound Office' }).waitFor()
  await row('Office').getByText(`Another program is using port ${port}`).waitFor()
  assert.doesNotMatch(await row('Home').innerText(), /Refused/)
  assert.doesNotMatch(await page.locator('main').innerText(), /Active|in-\d+/)

  squatter.close()
  await panel.post('server/restartXrayService')
  await banner(page).getByRole('link', { name: 'Details' }).waitFor({ state: 'detached' })
  assert.doesNotMatch(await row('Office').innerText(), /Refused/)
  await panel.post('server/stopXrayService')
  await banner(page).getByText('The core is stopped').waitFor()
})

const endedKey = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgSFZ+MjC4Z5x8K+wh
gum1lSGCEJopZdyvOK76Stf9QFihRANCAAT7m0Z7mQ7a4hxc6hIuxCq20M0M6pZ5
gy4doXnw2wCbc5Bc2uSrIX1ZUqBvXSqEkozhwnKTUyv333zDlt4JBLrn
-----END PRIVATE KEY-----`

/** For "ended.example" and "older.example", until March and February 2020. */
const endedCertificates = [
  `-----BEGIN CERTIFICATE-----
MIIBOjCB4aADAgECAgEHMAoGCCqGSM49BAMCMBgxFjAUBgNVBAMMDWVuZGVkLmV4
YW1wbGUwHhcNMjAwMTAxMDAwMDAwWhcNMjAwMzMxMTIwMDAwWjAYMRYwFAYDVQQD
DA1lbmRlZC5leGFtcGxlMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE+5tGe5kO
2uIcXOoSLsQqttDNDOqWeYMuHaF58NsAm3OQXNrkqyF9WVKgb10qhJKM4cJyk1Mr
9998w5beCQS656McMBowGAYDVR0RBBEwD4INZW5kZWQuZXhhbXBsZTAKBggqhkjO
PQQDAgNIADBFAiBWk2Tkfn5GQamzaoXkkyqrDX8WCdFxV8bu4j5bPA6EMQIhAJOS
0sII/sP9SYaVtvX/TG/TrpAB0kH1B7mM9bdDKWIm
-----END CERTIFICATE-----`,
  `-----BEGIN CERTIFICATE-----
MIIBWjCCAQCgAwIBAgIBCDAKBggqhkjOPQQDAjAYMRYwFAYDVQQDDA1vbGRlci5l
eGFtcGxlMB4XDTIwMDEwMTAwMDAwMFoXDTIwMDIyODEyMDAwMFowGDEWMBQGA1UE
AwwNb2xkZXIuZXhhbXBsZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABPubRnuZ
DtriHFzqEi7EKrbQzQzqlnmDLh2hefDbAJtzkFza5KshfVlSoG9dKoSSjOHCcpNT
K/fffMOW3gkEuuejOzA5MBgGA1UdEQQRMA+CDW9sZGVyLmV4YW1wbGUwHQYDVR0O
BBYEFIiWal3AuwZaU+AzDeOXOw071odTMAoGCCqGSM49BAMCA0gAMEUCIQDPhcSz
NLpHY3qv2LaXGX94sZnRrNbSOHfTdWx1+X6SIwIgX6n6/3qiqo0exBOu1hEYACFG
b+om4lD8pKwjxsZ0HcA=
-----END CERTIFICATE-----`,
]

test('what cuts clients off stands first, with the inbound at fault, and all else in one line', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'authorities-'))
  after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'all.pem')
  writeFileSync(file, endedCertificates.join('\n')) // apps refuse only what an authority has signed
  const panel = await startPanel({ withCore: false, variables: { SSL_CERT_FILE: file } })
  await panel.post('setting/update', { tgBotEnable: true, tgBotToken: `1234567:${'a'.repeat(35)}` })
  await addInbound(panel, 'Home')
  const certificates = endedCertificates.map((one) => ({ certificate: one.split('\n'), key: endedKey.split('\n') }))
  const tls = { network: 'tcp', security: 'tls', tlsSettings: { certificates } }
  for (const name of ['Trial', 'Second', 'Third', 'Fourth'])
    await addInbound(panel, name, 'vless', { streamSettings: tls })
  const page = await visit('panel/nodes', { panel })
  const others = banner(page).getByRole('group')
  await others.locator('summary').getByText("The Telegram bot doesn't work").waitFor()
  await banner(page).getByText('A certificate has ended').waitFor() // the panel looks every 10 s
  assert.match(await banner(page).innerText(), /core is not installed[^]*certificate has ended[^]*Telegram bot/)
  assert.ok(!(await others.getByText('refused').isVisible()))
  await others.locator('summary').click()
  await others.getByText('refused').waitFor()

  const notice = banner(page).locator('.card').filter({ hasText: 'A certificate has ended' })
  await notice.getByRole('link', { name: 'Inbound Trial' }).first().waitFor()
  await notice.getByText('… +1').first().waitFor()
  await notice.getByRole('link', { name: 'Details' }).click()
  const { row } = operate(page)
  for (const name of ['ended', 'older'])
    await row('Trial')
      .getByText(new RegExp(`${name}\\.example, .*2020`))
      .waitFor()
  assert.doesNotMatch(await row('Home').innerText(), /certificate/)
})

test('a list that the panel refuses says why, and comes when it is asked for again', async () => {
  const panel = await startPanel({ withCore: false })
  await addInbound(panel, 'Home')
  const refusal = { json: { success: false, msg: 'Obtain (the disk is broken)', obj: null } }
  const prepare = (page) => page.route('**/inbounds/list/slim*', (route) => route.fulfill(refusal))
  const page = await visit('panel/inbounds', { panel, prepare })
  await page.getByRole('alert').getByText('the disk is broken').waitFor()
  assert.doesNotMatch(await page.locator('main').innerText(), /Nothing found|No inbounds yet/)
  await page.unroute('**/inbounds/list/slim*')
  await page.getByRole('button', { name: 'Try again' }).click()
  await operate(page).row('Home').waitFor()
  await page.getByText('could not be loaded').waitFor({ state: 'detached' })
})

test('on a phone a notice tells its reason on the overview, and elsewhere when it is tapped', async () => {
  const panel = await startPanel()
  await panel.post('setting/update', { tgBotEnable: true, tgBotToken: `1234567:${'a'.repeat(35)}` })
  const page = await visit('panel/', { panel, phone: true })
  const notice = banner(page).getByRole('group').filter({ hasText: 'The Telegram bot' })
  await notice.getByText('refused').waitFor()
  await page.locator('figure').first().waitFor()
  assert.equal(await page.evaluate(() => scrollY), 0)

  await page.goto(`${panel.site}panel/clients`)
  await notice.waitFor()
  assert.ok(!(await notice.getByText('refused').isVisible()))
  await notice.locator('summary').tap()
  await notice.getByRole('link', { name: 'Details' }).tap()
  await page.getByLabel('Bot token').waitFor()
})

test('the operator says which of two panels leads, and is asked again before this one gives something up', async () => {
  const panel = await startPanel({ withCore: false })
  const status = { ...(await panel.get('server/status')), xray: { state: 'running', errorMsg: '', version: '' } }
  let news = { troubles: [{ part: 'copy', reason: 'Frankfurt, Paris' }] }
  const answers = []
  async function prepare(page) {
    const answer = (path, obj) =>
      page.route(path, (route) => route.fulfill({ json: { success: true, msg: '', obj: obj(route.request()) } }))
    await page.addInitScript(() => (window.WebSocket = class {}))
    await answer('**/server/status', () => ({ ...status, ...news }))
    await answer(/(takeOver|stepBack|goOnAlone)$/, (request) => void answers.push(request.url().split('/').at(-1)))
  }
  const page = await visit('panel/clients', { panel, prepare })
  const { press, agree, finish } = operate(page)
  await banner(page).getByText('Frankfurt, Paris').waitFor()
  await press('This one')
  await press('The other one')
  await finish('Cancel')
  await press('The other one')
  await agree('This one leaves them alone', 'The other one')
  await until(() => answers.length > 1)

  news = { lead: 'replaced' }
  await press('Go on by itself')
  const reopened = page.waitForEvent('load') // the panel restarts
  await agree(/forgets the nodes.* WARP, stay off/, 'Go on by itself')
  await reopened
  assert.deepEqual(answers, ['takeOver', 'stepBack', 'goOnAlone'])
  assert.deepEqual(page.faults, [])
})

test("the core's messages are traced to their inbounds", async () => {
  const { complaintOf } = await load('src/lib/core.svelte.ts')
  const inbounds = [
    { remark: 'Web', tag: 'in-443', protocol: 'vless', port: 443 },
    { remark: 'Quick', tag: 'in-443-udp', protocol: 'vless', port: 443, listensOn: 'udp' },
    { remark: 'Off', tag: 'off', protocol: 'vless', port: 443, enable: false },
    { remark: 'Abroad', tag: 'far', protocol: 'vless', port: 443, nodeId: 1 },
    { remark: 'Four', tag: 'four', protocol: 'vless', port: 80, listen: '10.0.0.1' },
    { remark: 'Six', tag: 'six', protocol: 'vless', port: 80, listen: 'fd00::1' },
  ].map((inbound) => ({ enable: true, listensOn: 'tcp', ...inbound }))
  const cases = [
    [
      'failed to listen TCP on 443 > transport/internet/tcp: listen tcp 0.0.0.0:443: bind: address already in use',
      'Web',
    ],
    ['Failed to start: listen udp 0.0.0.0:443: bind: address already in use', 'Quick'],
    ['Failed to start: listen tcp [fd00::1]:80: bind: cannot assign requested address', 'Six'],
    ['Failed to start: listen tcp 127.0.0.1:4430: bind: address already in use', ''],
    [
      'config refused: inbounds "four" and "six" both bind *:80 (tcp)',
      'Four,Six',
      'inbounds "Four" and "Six" both bind *:80 (tcp)',
    ],
    ['Failed to start: failed to build inbound config with tag in-443-udp > infra/conf: bad key', 'Quick', 'bad key'],
    ['Failed to start: app/proxyman/inbound: existing tag found: four', 'Four'],
    ['Failed to start: failed to build outbound config with tag four > bad key', ''],
    [
      'config refused: Failed to start: main: failed to load config files: infra/conf: bad routing > common/geodata: EOF',
      '',
      'bad routing > EOF',
    ],
  ]
  for (const [message, names, cause] of cases) {
    const complaint = complaintOf(message, inbounds)
    assert.equal(String(complaint.inbounds.map(({ remark }) => remark)), names, message)
    if (cause) assert.equal(complaint.cause, cause)
  }
})

test('a page that is opened while the panel is away comes when that is back, and no draft is lost', async () => {
  const panel = await startPanel({ withCore: false })
  const page = await visit('panel/settings', { panel })
  await page.getByLabel('Rows per page').fill('77')
  await panel.kill()
  await page.getByText('No live connection').waitFor()
  await open(page, 'Routing')
  await page.getByText('This page opens as soon as it is back').waitFor()

  await panel.start()
  await page.getByRole('button', { name: 'Add rule' }).waitFor()
  await open(page, 'Settings')
  assert.equal(await page.getByLabel('Rows per page').inputValue(), '77')
})

test('a page that a broken line has kept back comes with the line, also where the live connection outlasted it', async () => {
  const panel = await startPanel({ withCore: false })
  const page = await visit('panel/routing', { panel })
  await page.getByRole('button', { name: 'Add rule' }).waitFor()
  await open(page, 'Inbounds')
  await page.getByText('No inbounds yet').waitFor()
  await page.route('**/panel/api/**', (route) => route.abort())
  await open(page, 'Routing')
  await page.getByText('This page could not be loaded').waitFor()
  await page.unroute('**/panel/api/**')
  await page.getByText('This page could not be loaded').waitFor({ state: 'detached' })
})

test('where connections die without a word, others take their place', async () => {
  const panel = await startPanel({ withCore: false })
  const open = new Set()
  const line = createServer((browser) => {
    const ends = { browser, panel: connect(new URL(panel.site).port, '127.0.0.1') }
    open.add(ends)
    ends.browser.pipe(ends.panel).on('error', () => {})
    ends.panel.pipe(ends.browser).on('error', () => {})
  }).listen(0, '127.0.0.1')
  await once(line, 'listening')
  after(() => (line.close(), open.forEach(({ browser }) => browser.destroy())))
  const site = panel.site.replace(/:\d+/, `:${line.address().port}`)

  const page = await visit('panel/inbounds', { panel: { ...panel, site }, prepare: (page) => page.clock.install() })
  await page.getByText('No inbounds yet').waitFor()
  for (const { browser, panel } of open) {
    browser.unpipe()
    browser.resume()
    panel.unpipe()
    panel.resume()
  }
  await addInbound(panel, 'Home')
  const { row } = operate(page)
  await until(async () => {
    await page.clock.fastForward(5000)
    return row('Home').isVisible()
  })
})

test('a page whose styles did not come is loaded anew, but not at the cost of a draft', async () => {
  const page = await visit('panel/settings', { panel: await startPanel({ withCore: false }) })
  await page.getByLabel('Rows per page').fill('77')
  await page.route('**/*.css', (route) => route.abort())
  await open(page, 'Routing')
  await page.getByRole('alert').getByText('Save your changes first').waitFor()

  await page.unroute('**/*.css')
  await open(page, 'Settings')
  await discard(page)
  await Promise.all([page.waitForEvent('load'), open(page, 'Routing')])
  await page.getByRole('button', { name: 'Add rule' }).waitFor()
})

test('on a slow line a page keeps its heading until the next one is there', async () => {
  const page = await visit('panel/settings', { panel: await startPanel({ withCore: false }), phone: true })
  let arrive
  const arrived = new Promise((resolve) => (arrive = resolve))
  await page.route('**/Routing.js', async (route) => (await arrived, route.continue()))
  await page.getByRole('button', { name: 'Menu' }).click()
  await open(page, 'Routing')
  await page.locator('main > .moving').waitFor()
  await page.getByRole('heading', { name: 'Settings', level: 1 }).waitFor()
  arrive()
  await page.getByRole('heading', { name: 'Routing', level: 1 }).waitFor()
  await page.locator('main > .moving').waitFor({ state: 'detached' })
})

test('the menu marks where unsaved changes are, and the entry of a page that is a tab', async () => {
  const page = await visit('panel/subscriptions', { panel: await startPanel({ withCore: false }) })
  await page.getByLabel('Title').fill('Mine')
  await open(page, 'Routing')
  await page.getByLabel('Resolving domains').selectOption('IPOnDemand')
  assert.deepEqual(await marked(page), ['Subscriptions', 'Routing'])
  await discard(page)
  assert.deepEqual(await marked(page), ['Subscriptions'])

  for (const [entry, tab, address] of [
    ['Clients', 'Groups', 'groups'],
    ['Account', 'API', 'api-docs'],
  ]) {
    await open(page, entry)
    await page.getByRole('navigation', { name: entry }).getByRole('link', { name: tab }).click()
    await page.waitForURL(`**/panel/${address}`)
    assert.equal(await menu(page).locator('[aria-current]').innerText(), entry)
  }
})

test('whoever jumps to a word finds what is called so on any page, before a search for a client', async () => {
  const page = await visit('panel/', { panel: await startPanel({ withCore: false }) })
  await page.locator('figure').first().waitFor()
  const jump = page.getByRole('combobox', { name: 'A page, a client or a setting' })
  for (const [word, first] of [
    ['password', 'New password · Account'],
    ['backup', 'Download backup · Settings'],
    ['log', 'Panel log · Overview'],
    ['token', 'API tokens · Account'],
    ['nodes', 'Nodes'],
  ]) {
    await page.keyboard.press('Control+k')
    await jump.fill(word)
    assert.equal(await page.getByRole('option').first().innerText(), first)
    await page.keyboard.press('Escape')
    await jump.waitFor({ state: 'detached' })
  }
  await page.keyboard.press('Control+k')
  await jump.fill('backup')
  await jump.press('Enter')
  await page.getByRole('button', { name: 'Download backup' }).waitFor()
  await page.keyboard.press('Control+k')
  await jump.fill('backup')
  await page.getByRole('option').first().click()
  await jump.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Download backup' }).waitFor()
})
