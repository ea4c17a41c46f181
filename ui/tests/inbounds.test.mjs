import assert from 'node:assert/strict'
import { createPrivateKey, createPublicKey, X509Certificate } from 'node:crypto'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { operate, testsOf } from './operator.mjs'
import { startPanel, until } from './panel.mjs'
import { addClients, addInbound, enforceLimits } from './samples.mjs'

const onPage = testsOf('panel/inbounds')
const nothing = () => {}

onPage('every transport and security is saved as offered, without what was only tried', nothing, async (on) => {
  const cases = [
    ['ws', 'tls'],
    ['grpc', 'reality'],
    ['httpupgrade', 'none'],
    ['xhttp', 'reality'],
    ['kcp', 'none'],
    ['tcp', 'tls'],
  ]
  for (const [index, [network, security]] of cases.entries()) {
    await on.press('Add inbound')
    await on.field('Transport').selectOption(network)
    await on.field('Security').selectOption(security)
    await on.finish()
    const { streamSettings } = await on.panel.get(`inbounds/get/${index + 1}`)
    const parts = [network, security].filter((part) => part !== 'none').map((part) => `${part}Settings`)
    assert.deepEqual(Object.keys(streamSettings).sort(), ['network', 'security', ...parts].sort())
  }
})

onPage('the form says which apps stay outside, and refuses a path that none reaches', nothing, async (on) => {
  const isTold = (text, state = 'visible') => on.dialog.getByText(text).waitFor({ state })
  const cantConnect = /sing-box, such as Hiddify, can't connect/
  await on.press('Add inbound')
  await on.field('Transport').selectOption('xhttp')
  await isTold(cantConnect)
  await on.field('Transport').selectOption('ws')
  await isTold(cantConnect, 'detached')
  await on.field('Security').selectOption('tls')
  await isTold(/No known authority vouches/)
  await on.unfold('Transport settings')
  await on.field('Path').fill('/a%20b')
  await assert.rejects(on.finish(), /No app can reach a path/)
  await on.field('Path').fill('/a?ed=2048')
  await on.finish()
})

function addTls(panel) {
  const tlsSettings = { alpn: ['http/1.1', 'h2'], certificates: [{ certificateFile: '/a', keyFile: '/b' }] }
  return addInbound(panel, 'main', 'vless', { streamSettings: { network: 'tcp', security: 'tls', tlsSettings } })
}

onPage('a warning is seen while its section is folded', addTls, async (on) => {
  await on.choose('main', 'Edit')
  await on.field('Transport').selectOption('xhttp')
  const warning = on.dialog.getByText('With this choice the transport carries nothing')
  await warning.waitFor()
  await on.unfold('TLS details')
  await on.field('ALPN').waitFor()
  assert.equal(await warning.count(), 1)
})

const addOlder = (panel) => addInbound(panel, 'older')

onPage('a new REALITY inbound admits all apps, and an older one tells that it does not', addOlder, async (on) => {
  const lowest = async (id) => (await on.panel.get(`inbounds/get/${id}`)).streamSettings.realitySettings.minClientVer
  const refusal = on.dialog.getByText('Most apps are refused')
  await on.press('Add inbound')
  await on.field('Apps').waitFor()
  assert.equal(await refusal.count(), 0)
  await on.finish()
  assert.equal(await lowest(2), '1.8.0')

  await on.choose('older', 'Edit')
  await refusal.waitFor()
  await on.finish()
  assert.equal(await lowest(1), undefined)
  await on.choose('older', 'Edit')
  await on.field('Apps').selectOption('All')
  await refusal.waitFor({ state: 'detached' })
  await on.finish()
  assert.equal(await lowest(1), '1.8.0')
})

const addWithAnna = async (panel) => addClients(panel, [await addInbound(panel, 'bare')], ['anna'])

onPage("REALITY's public key follows from the private one, as links tell it", addWithAnna, async (on) => {
  const [link] = await on.panel.get('clients/links/anna')
  await on.choose('bare', 'Edit')
  await on.unfold('REALITY for clients')
  assert.equal(await on.field('Public key').inputValue(), new URL(link).searchParams.get('pbk'))
})

onPage('new keys replace none that is typed meanwhile, and a failure is told', nothing, async (on) => {
  const typed = Buffer.alloc(32, 64).toString('base64url')
  const asked = []
  await on.press('Add inbound')
  await on.unfold('REALITY')
  const first = await on.field('Private key').inputValue()
  await on.page.route('**/getNewX25519Cert', async (route) => void asked.push(route))

  await on.press('New keys')
  await until(() => asked.length)
  assert.ok(await on.dialog.getByRole('button', { name: 'Save' }).isDisabled())
  await on.field('Private key').fill(typed)
  await asked.pop().continue()
  const again = on.dialog.getByRole('button', { name: 'New keys' }).and(on.page.locator(':enabled'))
  await again.click()
  assert.equal(await on.field('Private key').inputValue(), typed)
  await until(() => asked.length)
  await asked.pop().fulfill({ json: { success: false, msg: 'too busy' } })
  await on.told('too busy')
  await on.page.unroute('**/getNewX25519Cert')
  await again.click()
  await again.waitFor()
  await on.finish()

  const { privateKey, settings } = (await on.panel.get('inbounds/get/1')).streamSettings.realitySettings
  assert.equal(new Set([first, typed, privateKey]).size, 3)
  const jwk = { kty: 'OKP', crv: 'X25519', d: privateKey, x: settings.publicKey }
  assert.equal(createPublicKey(createPrivateKey({ key: jwk, format: 'jwk' })).export({ format: 'jwk' }).x, jwk.x)
})

onPage('a new certificate is for the address of the panel, and its clients know it', nothing, async (on) => {
  await on.press('Add inbound')
  await on.field('Security').selectOption('tls')
  await on.finish()
  const { certificates, settings } = (await on.panel.get('inbounds/get/1')).streamSettings.tlsSettings
  const certificate = new X509Certificate(certificates[0].certificate.join('\n'))
  assert.equal(certificate.subjectAltName, 'IP Address:127.0.0.1')
  assert.ok(certificate.checkPrivateKey(createPrivateKey(certificates[0].key.join('\n'))))
  assert.deepEqual(settings.pinnedPeerCertSha256, [certificate.fingerprint256.replaceAll(':', '').toLowerCase()])
})

const handMade = {
  vless: {
    settings: { clients: [], decryption: 'none', odd: { nothing: null, half: 0.5 } },
    streamSettings: {
      network: 'ws',
      security: 'tls',
      tlsSettings: { certificates: [{ certificateFile: '/a', keyFile: '/b', ocspStapling: 60 }], odd: 1 },
      grpcSettings: { serviceName: 'for later' },
      sockopt: { tcpFastOpen: true },
    },
    sniffing: { enabled: true, domainsExcluded: ['example.com'] },
  },
  trojan: {
    streamSettings: {
      network: 'raw',
      security: 'reality',
      realitySettings: { dest: 'example.com:443', serverNames: ['example.com'], privateKey: 'A'.repeat(43) },
    },
  },
  wireguard: { streamSettings: { sockopt: { mark: 7 } } },
  amneziawg: {},
  http: { listen: '@socket', port: 0 },
}
async function addHandMade(panel) {
  for (const [protocol, members] of Object.entries(handMade)) await addInbound(panel, protocol, protocol, members)
  await addClients(panel, [1, 2, 3, 4], ['anna'])
}

onPage('an edit changes what was edited and nothing else', addHandMade, async (on) => {
  const before = await on.panel.get('inbounds/list')
  const answers = []
  on.page.on('response', (response) => response.url().includes('/api/') && answers.push(response.text().catch(String)))
  for (const name of Object.keys(handMade)) {
    await on.choose(name, 'Edit')
    await on.field('Name').fill(`${name} edited`)
    for (const section of await on.dialog.locator('summary').all()) await section.click()
    await on.finish()
  }
  const edited = before.map((inbound) => ({ ...inbound, remark: `${inbound.remark} edited` }))
  assert.deepEqual(await on.panel.get('inbounds/list'), edited)
  assert.doesNotMatch(String(await Promise.all(answers)), /anna/, 'clients never reach this page')
})

onPage('TCP and UDP share a port, but two of a kind are refused in the form', nothing, async (on) => {
  const add = async (protocol) => {
    await on.press('Add inbound')
    await on.field('Protocol').selectOption(protocol)
    await on.field('Port').fill('8443')
    await on.finish()
  }
  await add('vless')
  await add('hysteria')
  await assert.rejects(add('trojan'), /Port 8443 is already used by “in-8443/)
})

onPage('a refusal about one field unfolds its section and leads there', nothing, async (on) => {
  await on.press('Add inbound')
  await on.field('Protocol').selectOption('amneziawg')
  await on.unfold('Tunnel')
  const network = on.field('Network of the clients')
  await network.fill('10.8.300.0')
  await on.unfold('Tunnel') // folds it
  await network.waitFor({ state: 'detached' })
  await assert.rejects(on.finish(), /not an IP address/)
  await until(() => network.evaluate((input) => input === document.activeElement))
})

onPage('an address that this server lacks is shown at its field', nothing, async (on) => {
  for (const protocol of ['tuic', 'mtproto']) {
    await on.press('Add inbound')
    await on.field('Protocol').selectOption(protocol)
    await on.unfold('Address, resets and subscription')
    const address = on.field('Listen on')
    await address.fill('192.0.2.1')
    await assert.rejects(on.finish(), /has no such address/)
    assert.equal(await address.getAttribute('aria-invalid'), 'true')
    await on.press('Discard changes')
  }
})

test('a copy that goes to another server takes no address along that leads to this one', async () => {
  const { followNode } = await load('src/pages/inbounds/stream.ts')
  const inbound = { protocol: 'vless', shareAddrStrategy: 'custom', shareAddr: 'here.example.com' }
  await followNode(Object.assign(inbound, { nodeId: 1 }), 0)
  assert.deepEqual([inbound.shareAddrStrategy, inbound.shareAddr], ['node', ''])
  await followNode(Object.assign(inbound, { nodeId: undefined }), 1)
  assert.deepEqual([inbound.shareAddrStrategy, inbound.shareAddr], ['custom', 'here.example.com'])
})

test("the core's own words are found in the panel's refusal of an inbound", async () => {
  const { causeIn } = await load('src/lib/api.ts')
  const { coreWordsOf } = await load('src/lib/steps.ts')
  const sniffing = { enabled: true, destOverride: ['letters'] }
  const refused = addInbound(await startPanel(), 'main', 'vless', { sniffing })
  await assert.rejects(refused, ({ message }) => /letters/.test(coreWordsOf(causeIn(message))))
})

onPage('an inbound that was written for the core is served with its users', nothing, async (on) => {
  const users = [{ id: '5783a3e7-e373-51cd-8642-c83782b807c5', email: 'ann' }]
  const published = { port: '8443', protocol: 'vless', settings: { users, decryption: 'none' } }
  await on.press('Add inbound')
  await on.press('JSON')
  await on.field('JSON').fill(`// one server\n${JSON.stringify(published)}`)
  await on.press('Form')
  assert.equal(await on.field('Port').inputValue(), '8443')
  assert.equal(await on.field('Transport').inputValue(), 'tcp')
  await on.finish()
  const { settings, port } = await on.panel.get('inbounds/get/1')
  assert.equal(port, 8443)
  assert.deepEqual(
    settings.clients.map(({ email, enable }) => [email, enable]),
    [['ann', true]],
  )

  await on.press('Add inbound')
  await on.press('JSON')
  await on.field('JSON').fill(JSON.stringify(published))
  await assert.rejects(on.finish(), { message: 'Port 8443 is already used by “in-8443-tcp”' })
  await on.press('Discard changes')
  await on.choose('in-8443-tcp', 'Edit')
  await on.press('JSON')
  await on.field('JSON').fill(JSON.stringify(published))
  await assert.rejects(on.finish(), /Clients are added and changed on their own page/)
})

onPage('form and JSON show the same, and broken JSON is not sent', nothing, async (on) => {
  await on.press('Add inbound')
  await on.field('Name').fill('from the form')
  await on.press('JSON')
  await on.dialog.getByText('"from the form"').waitFor()
  await on.field('JSON').fill('{"port": ')
  await assert.rejects(on.finish(), /not valid JSON/)
  await on
    .field('JSON')
    .fill('{"remark": "by hand", "protocol": "http", "port": 8080, "total": 0, "settings": {"a": 1}}')
  await on.press('Form')
  assert.equal(await on.field('Name').inputValue(), 'by hand')
  await on.finish()
  assert.deepEqual((await on.panel.get('inbounds/get/1')).settings, { a: 1 })
})

async function addThree(panel) {
  await addClients(panel, [await addInbound(panel, 'main')], ['anna', 'ben'])
  await addInbound(panel, 'Web', 'vmess')
  await addInbound(panel, 'office', 'http')
}

onPage('an inbound is copied, exported, deleted and imported', addThree, async (on) => {
  await on.choose('main', 'Duplicate')
  await on.field('Name').fill('copy')
  await on.finish()
  const [original, , , copy] = await on.panel.get('inbounds/list')
  assert.deepEqual([copy.settings.clients, copy.streamSettings], [[], original.streamSettings])

  const file = await on.saved(() => on.choose('main', 'Export'))
  await on.choose('main', 'Delete')
  await on.agree('This affects 2 clients. Left without any server: 2.', 'Delete 1 inbound')
  await on.lists('Web', 'office', 'copy')
  await on.more('Import')
  await on.field('From a file').setInputFiles(file)
  await on.finish('Import')
  await on.row('main').getByRole('link', { name: '2' }).waitFor()

  await on.choose('main', 'Delete its clients')
  await on.agree('Delete all clients of main?', 'Delete 2 clients')
  await on.told('Deleted: 2')
  await on.row('main').getByRole('link', { name: '0' }).waitFor()
})

onPage('a new inbound is shown on whatever page it is, and offers the first client', addThree, async (on) => {
  await on.panel.post('setting/update', { pageSize: 2 })
  await on.page.goto(`${on.panel.site}panel/inbounds?search=main`)
  await on.lists('main')
  await on.press('Add inbound')
  await on.field('Name').fill('fourth')
  await on.finish()
  await on.lists('office', 'fourth')
  await on.row('fourth').locator('a:focus', { hasText: 'Add the first client' }).press('Enter')
  assert.ok(await on.dialog.getByLabel('fourth').isChecked())
})

onPage('fallbacks need a place to go, and keep their order', addThree, async (on) => {
  await on.choose('main', 'Fallbacks')
  await on.press('Add fallback')
  await on.press('Save')
  await on.dialog.getByText('Please fill in').waitFor()
  await on.field('Address and port').fill('8080')
  await on.press('Add fallback')
  await on.field('Goes to').last().selectOption({ index: 1 })
  await on.field('Path').last().fill('/web')
  await on.press('Move up')
  await on.finish()
  const stored = await on.panel.get('inbounds/1/fallbacks')
  assert.deepEqual(
    stored.map(({ childId, path, dest }) => [childId, path, dest]),
    [
      [2, '/web', ''],
      [0, '', '8080'],
    ],
  )
})

onPage('a fallback says when no client gets through it', addThree, async (on) => {
  await on.press('Add inbound')
  await on.field('Name').fill('with REALITY')
  await on.finish()
  await on.choose('main', 'Fallbacks')
  await on.press('Add fallback')
  const warning = on.dialog.getByText('TLS or REALITY of its own')
  await on.field('Goes to').selectOption({ index: 3 })
  await warning.waitFor()
  await on.field('Goes to').selectOption({ index: 1 })
  await warning.waitFor({ state: 'detached' })
})

onPage('switches and deletions show in a second browser', addThree, async (on) => {
  const other = operate(await visit('panel/inbounds?filter=active&sort=name', { panel: on.panel }))
  await other.lists('main', 'office', 'Web')
  await on.row('office').getByRole('switch').click()
  await on.agree('Disable: office', 'Disable 1 inbound')
  await other.lists('main', 'Web')

  await on.select('main', 'Web')
  await on.press('Disable')
  await on.agree('Disable: main, Web', 'Disable 2 inbounds')
  await on.told('Disabled: main, Web')
  await other.lists()
  await on.press('Enable')
  await other.lists('main', 'Web')

  await addClients(on.panel, [2], ['carla'])
  await other.row('Web').getByRole('link', { name: '1' }).waitFor()
  await on.press('Delete')
  await on.agree('This affects 3 clients.', 'Delete 2 inbounds')
  await other.lists()
})

onPage('an old address, whose filter and node are gone, finds all', addThree, async (on) => {
  const page = await visit('panel/inbounds?filter=expired&node=9', { panel: on.panel })
  await operate(page).lists('main', 'Web', 'office')
  await page.getByRole('radio', { name: 'All', checked: true }).waitFor({ state: 'attached' })
})

async function addUsed(panel) {
  const ids = [
    await addInbound(panel, 'main', 'vless', { up: 2048 }),
    await addInbound(panel, 'web', 'vmess', { up: 2048 }),
  ]
  await addClients(panel, ids, ['anna', 'ben'])
  await addInbound(panel, 'old', 'http', { expiryTime: 1000 })
  await enforceLimits(panel)
}

onPage('a switch asks before it cuts service, and shows what the panel says', addUsed, async (on) => {
  const enabled = async () => (await on.panel.get('inbounds/list')).map(({ enable }) => enable)
  await on.row('main').getByRole('switch').click()
  await on.agree('This affects 2 clients.', 'Cancel')
  await on.row('main').getByRole('switch', { checked: true }).waitFor()
  assert.deepEqual(await enabled(), [true, true, false])

  await on.select('main', 'web')
  await on.press('Disable')
  await on.agree('This affects 2 clients.', 'Disable 2 inbounds')
  await on.row('main').getByRole('switch', { checked: false }).click()
  await on.row('main').getByRole('switch', { checked: true }).waitFor()
  await on.row('old').getByRole('switch').click()
  await on.told('used up: old')
  assert.deepEqual(await enabled(), [true, false, false])
})

onPage('an inbound that was used up goes on when it gets more time', addUsed, async (on) => {
  const isEnabled = async () => (await on.panel.get('inbounds/get/3')).enable
  await on.choose('old', 'Edit')
  await on.field('Name').fill('older')
  await on.finish()
  assert.equal(await isEnabled(), false)
  await on.choose('older', 'Edit')
  await on.unfold('Address, resets and subscription')
  await on.field('Expiry').fill('2090-03-10')
  await on.finish()
  await on.row('older').getByRole('switch', { checked: true }).waitFor()
  assert.equal(await isEnabled(), true)
})

onPage('traffic is reset for what the search finds, and shows so at once', addUsed, async (on) => {
  await on.page.getByLabel('Search').fill('main')
  await on.lists('main')
  await on.more('Reset traffic of 1 inbound')
  await on.agree('Reset traffic: main', 'Reset traffic of 1 inbound')
  await on.row('main').getByText('0 B').waitFor()
  assert.equal((await on.panel.get('inbounds/get/2')).up, 2048)
})

onPage('an empty list offers its first row; only a search finds nothing', nothing, async (on) => {
  await on.press('Add the first inbound')
  await on.finish()
  await on.page.getByLabel('Search').fill('no such thing')
  await on.page.getByText('Nothing found').waitFor()
  assert.equal(await on.page.getByText('No inbounds yet').count(), 0)
})

onPage('the first inbound leads to its first client', nothing, async (on) => {
  await on.press('Add inbound')
  await on.field('Name').fill('main')
  await on.finish()
  await on.press('Add the first client')
  assert.ok(await on.dialog.getByLabel('main').isChecked())
  await on.finishAdding()
  await on.page.getByRole('link', { name: 'Inbounds' }).click()
  await on.row('main').getByRole('link', { name: '1', exact: true }).waitFor()
  assert.equal(await on.page.getByText('Add the first client').count(), 0)
})

onPage("every setting of the panel's own servers is in their forms, and a faulty one is told", nothing, async (on) => {
  const settingsOf = async (id) => (await on.panel.get(`inbounds/get/${id}`)).settings
  async function start(protocol, ...sections) {
    await on.press('Add inbound')
    await on.field('Protocol').selectOption(protocol)
    for (const section of sections) await on.unfold(section)
  }

  await start('tuic', 'More settings')
  await on.field('End a silent connection after').fill('30')
  await on.field('Quick reconnection (0-RTT)').uncheck()
  await on.finish()
  const tuic = await settingsOf(1)
  assert.deepEqual([tuic.max_idle_time, tuic.zero_rtt_handshake, tuic.log_level], [30, false, 'info'])

  await start('mtproto', 'More settings')
  await on.field('Address of the site').fill('192.0.2.5')
  await on.field('Connections at most').fill('500')
  await on.finish()
  const mtproto = await settingsOf(2)
  assert.deepEqual([mtproto.domainFronting.ip, mtproto.throttleMaxConnections], ['192.0.2.5', 500])

  await start('amneziawg', 'Tunnel', 'Disguise of the packets')
  await on.field('Network of the clients').fill('10.9.0.0')
  await on.field('New key after (s)').fill('often')
  await on.press('Save')
  await on.dialog.getByText('Not a number or a range').waitFor()
  await on.field('New key after (s)').fill('200-100')
  await on.press('Save')
  await on.dialog.getByText('invalid rekeyAfterTime').waitFor()
  await on.press('New random values')
  await on.finish()
  const { subnetIp, jc, publicKey } = (await settingsOf(3)).server
  assert.ok(subnetIp === '10.9.0.0' && jc >= 3 && publicKey)
})
