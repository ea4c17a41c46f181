// The page that a client sees, from the real subscription server.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { operate } from './operator.mjs'
import { freePort, startPanel, until } from './panel.mjs'
import { addInbound } from './samples.mjs'

const panel = await startPanel()
const settings = { subListen: '127.0.0.1', subPort: await freePort(), subPath: '/s/', subClashEnable: true }
await panel.post('setting/update', { ...(await panel.post('setting/all')), ...settings, subTitle: '<b>{{EMAIL}}' })
const inbound = { protocol: 'vless', port: await freePort(), enable: true, remark: 'Berlin' }
const { id } = await panel.post('inbounds/add', { ...inbound, settings: { clients: [], decryption: 'none' } })
await panel.post('clients/add', { client: { email: 'anna', subId: 'key', totalGB: 2 ** 30 }, inboundIds: [id] })
await panel.post('setting/restartPanel')

const site = `http://127.0.0.1:${settings.subPort}/`
await until(async () => (await fetch(`${site}s/key`)).ok)

test('a client sees its usage, apps and links, and the figures follow', async () => {
  const page = await visit('s/key', { panel: { site }, loggedIn: false, phone: true })
  assert.equal(await page.locator('h1').textContent(), '<b>anna')
  assert.equal(await page.getByRole('status').textContent(), 'Active')

  const opens = (name) => page.getByRole('link', { name, exact: true }).getAttribute('href')
  const address = (await opens('Add to Happ')).match(/^happ:\/\/add\/(.*)\/s\/key$/)[1]
  const { hostname, port } = new URL(address) // the machine's address, if it has one that others can reach
  assert.equal(port, String(settings.subPort))
  await page.evaluate(() => addEventListener('click', (event) => event.preventDefault(), { once: true })) // no app is here
  await page.getByRole('link', { name: 'Add to Happ' }).click()
  await page.getByText('Happ is not installed').waitFor()

  await page.getByRole('combobox', { name: 'Choose an app' }).selectOption('Clash')
  assert.equal(new URL(await opens('Add to Clash')).searchParams.get('url'), `${address}/clash/key`)
  assert.match(await opens('Get Clash'), /^https:/)
  assert.equal(await page.getByText('is not installed').count(), 0)

  assert.equal(await page.getByRole('img', { name: 'QR' }).count(), 0, 'a phone cannot scan itself')
  await page.getByText('Single links').click()
  const link = page.getByRole('group', { name: 'VLESS · Berlin-anna' })
  await link.getByText(`${hostname}:${inbound.port}`, { exact: true }).waitFor()
  await link.getByRole('button', { name: 'QR code' }).click()
  assert.equal(await page.getByRole('img', { name: 'QR' }).count(), 1)

  await panel.post('clients/updateTraffic/anna', { upload: 2 ** 30, download: 0 })
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByText('Used up').waitFor()
  assert.deepEqual(page.faults, [])
})

test('operators who write a page of their own are told all that it gets, and ours expects nothing else', async () => {
  const html = await (await fetch(`${site}s/key`, { headers: { Accept: 'text/html' } })).text()
  const given = Object.keys(JSON.parse(/__SUB_PAGE_DATA__=(.*?);<\/script>/.exec(html)[1])).sort()
  const read = (path) => readFileSync(new URL(path, import.meta.url), 'utf8')
  const documented = read('../../docs/subscription-page.md')
    .match(/^\| `.*?\|/gm)
    .join()
    .match(/\w+/g)
  assert.deepEqual(given, documented.sort())
  const [expected] = /interface SubscriptionData \{[^]*?\n\}/.exec(read('../src/pages/subscription/data.ts'))
  assert.deepEqual(
    Array.from(expected.matchAll(/^  (\w+):/gm), ([, key]) => key).filter((key) => !given.includes(key)),
    [],
  )
})

test('each system has apps of different names, which get the address and can be installed by anybody', async () => {
  const { appsFor } = await load('src/pages/subscription/apps.ts')
  const urls = { subUrl: 'https://a.example/s/key', subClashUrl: 'https://a.example/clash/key' }
  const data = { ...urls, subTitle: 'a b', links: ['vless://a', 'vpn://b'] }
  const getsAddress = /^[\w-]+:\/\/.*https:\/\/a\.example\/(s|clash)\/key/
  for (const system of ['Linux; Android 15', 'iPhone', 'Windows NT 10.0']) {
    const apps = appsFor(data, `Mozilla/5.0 (${system})`)
    assert.equal(new Set(apps.map(({ name }) => name)).size, apps.length, `two apps of one name on ${system}`)
    for (const { name, link, home } of apps) {
      assert.match(decodeURIComponent(link), getsAddress, `${name} on ${system}`)
      assert.match(home, /^https:(?!.*\/releases)/, `${name} on ${system}`)
    }
  }
})

test('whoever has only links that those apps do not know gets the apps for them', async () => {
  const { appsFor } = await load('src/pages/subscription/apps.ts')
  const data = { subUrl: 's', subClashUrl: 'c', sId: 'i' }
  const told = (...links) => appsFor({ ...data, links }, 'iPhone').map(({ name, link }) => `${name} ${link}`)
  assert.deepEqual(told('tg://a'), ['Telegram tg://a'])
  assert.deepEqual(told('vpn://b', 'vpn://c'), ['AmneziaVPN vpn://b', 'Clash clash://install-config?url=c&name=i'])
  assert.deepEqual(told('tuic://d'), ['Hiddify hiddify://import/s#i', told('vpn://b')[1]])
})

test('a client whose servers are left out of subscriptions reads so', async () => {
  const inboundIds = [await addInbound(panel, 'hidden', 'trojan', { excludeFromSub: true })]
  await panel.post('clients/add', { client: { email: 'bert', subId: 'none' }, inboundIds })
  const page = await visit('s/none', { panel: { site }, loggedIn: false, phone: true })
  await page.getByText('This page has no servers for your apps.').waitFor()
  assert.equal(await page.getByRole('link', { name: 'Add to' }).count(), 0)
})

/** Runs in the page: takes away what phones of 2019 lack. */
function beOld() {
  delete String.prototype.replaceAll
  delete Array.prototype.at
  delete Object.hasOwn
  delete window.structuredClone
  delete Intl.DisplayNames
  delete Intl.RelativeTimeFormat
  delete HTMLElement.prototype.showPopover
}

test('an old phone shows the page, also in the dark', async () => {
  const prepare = (page) => page.addInitScript(beOld)
  const page = await visit('s/key', { panel: { site }, loggedIn: false, phone: true, dark: true, prepare })
  const colours = await page.evaluate(async () => {
    const [{ href }] = document.querySelectorAll('link[rel=stylesheet]')
    return (await (await fetch(href)).text()).match(/light-dark/g)
  })
  assert.equal(colours, null)
  assert.equal(await page.evaluate(() => getComputedStyle(document.documentElement).color), 'rgb(228, 233, 237)')
  await page.getByRole('combobox', { name: 'Language' }).selectOption('de-DE')
  await page.getByRole('heading', { name: 'Zu einer App hinzufügen' }).waitFor()
  assert.deepEqual(page.faults, [])
})

test('with a limit of devices, a client sees who is counted', async () => {
  const { email, subId, uuid: id } = (await panel.get('clients/get/anna')).client
  const served = { email, subId, id, totalGB: 2 ** 40, enable: true } // only then the limit holds
  const allow = (limitHwid) => panel.post('clients/update/anna', { ...served, limitHwid })
  await allow(1)
  const fetched = async (headers) => (await fetch(`${site}s/key`, { headers })).status
  assert.deepEqual([await fetched({}), await fetched({ 'X-HWID': 'of-a-phone-1' })], [404, 200])
  const page = await visit('s/key', { panel: { site }, loggedIn: false, phone: true })
  await page.getByText('1 / 1').waitFor()
  await page.getByText('All places are taken').waitFor()
  assert.equal(await page.getByRole('status').textContent(), 'Active')
  assert.equal(await fetched({ 'X-HWID': 'of-a-phone-2' }), 404)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByRole('status').filter({ hasText: 'can remove one of the others' }).waitFor()
  await allow(0)
})

test('who adds a tunnel to his app reads there that each device needs an access of its own', async () => {
  const inboundIds = [await addInbound(panel, 'tunnel', 'wireguard')]
  await panel.post('clients/add', { client: { email: 'ben', subId: 'tunnel' }, inboundIds })
  const told = async (path) =>
    (await visit(path, { panel: { site }, loggedIn: false, phone: true })).getByText('Ask for one for each').count()
  assert.deepEqual([await told('s/key'), await told('s/tunnel')], [0, 1])
})

test('the operator sees why another subscription gives nothing', async () => {
  const externalLinks = [{ kind: 'subscription', value: 'http://127.0.0.1:1/sub' }]
  await panel.post('clients/anna/externalLinks', { externalLinks })
  await fetch(`${site}s/key`)
  await until(async () => (await panel.get('clients/get/anna')).externalLinks[0].lastFetchAt)
  const page = await visit('panel/clients', { panel })
  await operate(page).choose('anna', 'External links')
  await page.getByRole('dialog').getByText('connection refused').waitFor()
})
