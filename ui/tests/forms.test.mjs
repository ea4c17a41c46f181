// What the operator types is neither lost nor changed without a word. The keys are really pressed.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { load } from './load.mjs'
import { testsOf } from './operator.mjs'
import { until } from './panel.mjs'
import { addClients, addInbound, changeTemplate, GB, templateOf } from './samples.mjs'

const onInbounds = testsOf('panel/inbounds')
const onClients = testsOf('panel/clients')
const onRouting = testsOf('panel/routing')

const quota = 12_345_678_901 // not a round number of GB
const noon = new Date('2090-06-20T12:00:30').getTime()
const endOf = (day) => new Date(`${day}T23:59:59`).getTime()
const addMain = async (panel) =>
  addClients(
    panel,
    [await addInbound(panel, 'main')],
    [{ email: 'anna', expiryTime: noon, reset: 10, totalGB: quota }, 'ben'],
  )
const clientOf = async (panel, email) => (await panel.get(`clients/get/${email}`)).client
const hasFocus = (element) => element.evaluate((element) => element === document.activeElement)

async function keys(field, ...keys) {
  for (const key of keys) await field.press(key)
}
async function retype(field, text) {
  await keys(field, 'Control+a', 'Backspace')
  await field.pressSequentially(text)
}

onInbounds('a look at other protocols and transports leaves a stored inbound as it is', addMain, async (on) => {
  const before = await on.panel.get('inbounds/get/1')
  await on.choose('main', 'Edit')
  await keys(on.field('Protocol'), 'ArrowDown', 'ArrowDown', 'ArrowUp', 'ArrowUp')
  await keys(on.field('Transport'), 'ArrowDown')
  await on.dialog.getByText('REALITY is off').waitFor()
  await keys(on.field('Transport'), 'ArrowDown', 'ArrowDown', 'ArrowUp', 'ArrowUp', 'ArrowUp')
  await on.dialog.getByText('example.com:443').waitFor()
  await on.finish()
  assert.deepEqual(await on.panel.get('inbounds/get/1'), before)
})

onInbounds('what voids the links of clients is saved only after a question', addMain, async (on) => {
  const before = await on.panel.get('inbounds/get/1')
  const inReality = (act) => () => on.unfold('REALITY').then(act)
  const cases = [
    [() => retype(on.field('Port'), '8443'), 'Port.'],
    [() => keys(on.field('Transport'), 'ArrowDown'), 'Transport, Security'],
    [() => keys(on.field('Protocol'), 'ArrowDown'), 'Protocol'],
    [inReality(() => on.press('New keys')), 'Keys, Short IDs.'],
    [inReality(() => retype(on.field('Disguise as site'), 'other.example:443')), 'Server names.'],
  ]
  for (const [edit, changed] of cases) {
    await on.choose('main', 'Edit')
    await edit()
    await on.press('Save')
    await on.dialog.getByText(`Changed: ${changed}`).waitFor()
    await on.page.keyboard.press('Escape')
    await on.finish('Discard changes')
  }
  assert.deepEqual(await on.panel.get('inbounds/get/1'), before)

  await on.choose('main', 'Edit')
  await cases.at(-1)[0]()
  await on.press('Save')
  await on.agree('update their subscription: 2.', 'Save and invalidate links')
  const { realitySettings } = (await on.panel.get('inbounds/get/1')).streamSettings
  assert.deepEqual(realitySettings.serverNames, ['other.example'])
})

const addTelegram = async (panel) =>
  addClients(
    panel,
    [await addInbound(panel, 'telegram', 'mtproto', { settings: { fakeTlsDomain: 'one.example' } })],
    ['anna'],
  )

onInbounds('a new domain for MTProto is offered to clients by what their links name', addTelegram, async (on) => {
  const edit = async (domain) => {
    await on.choose('telegram', 'Edit')
    await retype(on.field('Disguise as site'), domain)
    await on.press('Save')
  }
  await edit('two.example')
  await on.dialog.getByText('still name one.example').waitFor()
  await on.finish('Cancel')
  await edit('three.example')
  await on.agree('still name one.example', 'Change the links')
  await until(async () => {
    const { secret } = await clientOf(on.panel, 'anna')
    return Buffer.from(secret.slice(34), 'hex').toString() === 'three.example'
  })
})

const addProxies = async (panel) => (await addInbound(panel, 'office', 'http'), await addInbound(panel, 'unused'))

onInbounds(
  'a new port is asked about where accounts use the old one, and not where nobody does',
  addProxies,
  async (on) => {
    await on.choose('unused', 'Edit')
    await retype(on.field('Port'), '8443')
    await on.finish()

    await on.choose('office', 'Edit')
    await retype(on.field('Port'), '8080')
    await on.press('Save')
    await on.agree('Accounts that need the new ones: 1.', 'Save and cut off accounts')
    assert.equal((await on.panel.get('inbounds/get/1')).port, 8080)
  },
)

const addMonthly = (panel) => addInbound(panel, 'main', 'vless', { trafficReset: 'monthly', trafficResetDay: 15 })

onInbounds('a mistyped number that is then hidden keeps its stored value', addMonthly, async (on) => {
  const cases = [
    ['2x', 15],
    ['', 15],
    ['45', 15],
    ['20', 20],
  ]
  const reset = on.dialog.locator('select', { hasText: 'Every month' })
  for (const [typed, stored] of cases) {
    await on.choose('main', 'Edit')
    await on.unfold('Address, resets and subscription')
    await reset.selectOption('monthly')
    await retype(on.field('Day of the month'), typed)
    await reset.selectOption('daily')
    await on.finish()
    assert.equal((await on.panel.get('inbounds/get/1')).trafficResetDay, stored, typed)
  }
})

onInbounds('a new inbound begins with what works, and tells when it is open to all', addMain, async (on) => {
  await on.press('Add inbound')
  await on.field('Security').selectOption('tls')
  await on.unfold('TLS certificate')
  await on.field('Certificate file').pressSequentially('/a.pem')
  await on.field('Key file').pressSequentially('/b.pem')
  await on.field('Transport').selectOption('ws')
  await on.unfold('Address, resets and subscription')
  await on.field('Tag').fill((await on.panel.get('inbounds/get/1')).tag)
  await assert.rejects(on.finish(), /tag is already in use/)
  await on.field('Tag').clear()
  await on.finish()
  const { alpn, settings } = (await on.panel.get('inbounds/get/2')).streamSettings.tlsSettings
  assert.deepEqual([alpn, settings.pinnedPeerCertSha256], [['http/1.1'], undefined])

  await on.press('Add inbound')
  await on.field('Protocol').selectOption('http')
  await retype(on.field('Accounts'), '')
  await on.dialog.getByText('open to everybody').waitFor()
  await on.field('Protocol').selectOption('mixed')
  await retype(on.field('Accounts'), '')
  await assert.rejects(on.finish(), /fill in/)
  await retype(on.field('Accounts'), 'bob')
  await assert.rejects(on.finish(), /name:password/)
  await retype(on.field('Accounts'), 'bob:one, two:3')
  await on.finish()
  const accounts = [{ user: 'bob', pass: 'one, two:3' }]
  assert.deepEqual((await on.panel.get('inbounds/get/3')).settings, { auth: 'password', accounts, udp: true })
})

const addOlder = async (panel) => {
  const wsSettings = { path: '/old ', host: '' }
  const streamSettings = JSON.stringify({ network: 'ws', security: 'none', wsSettings })
  const inbound = { remark: 'older', protocol: 'vmess', enable: true, port: 8080, settings: '{}', streamSettings }
  await panel.post('inbounds/import', { data: JSON.stringify(inbound) })
}

onInbounds('what is pasted is taken as it was meant, and what was stored stays', addOlder, async (on) => {
  const streamOf = async (id) => (await on.panel.get(`inbounds/get/${id}`)).streamSettings
  await on.press('Add inbound')
  await on.field('Name').fill('Home ')
  await on.unfold('REALITY')
  await on.field('Disguise as site').fill('\u2066example.com:443\u2069 ')
  await on.field('Private key').fill(`${Buffer.alloc(32, 64).toString('base64url')}\n`)
  await on.finish()
  const { realitySettings } = await streamOf(2)
  assert.deepEqual([realitySettings.target, realitySettings.serverNames], ['example.com:443', ['example.com']])

  await on.choose('older', 'Edit')
  await retype(on.field('Port'), '8081')
  await on.finish()
  assert.equal((await streamOf(1)).wsSettings.path, '/old ')
  await on.choose('older', 'Edit')
  await on.unfold('Transport settings')
  await retype(on.field('Path'), ' /new ')
  await retype(on.field('Host'), 'a.example ')
  await on.finish()
  const { path, host } = (await streamOf(1)).wsSettings
  assert.deepEqual([path, host], ['/new', 'a.example'])
})

onClients('blanks stay in a password, and a name with one is offered with a hyphen', addMain, async (on) => {
  await addInbound(on.panel, 'second', 'trojan')
  await on.press('Add client')
  await on.field('Name').fill('Anna Smith ')
  await on.dialog.getByLabel('second').check()
  await on.unfold('Access data')
  await on.field('Password').fill(' two words ')
  await assert.rejects(on.finish(), /not allowed/)
  await on.press('Use “Anna-Smith”')
  await on.finishAdding()
  assert.equal((await clientOf(on.panel, 'Anna-Smith')).password, ' two words ')
})

onInbounds('Escape closes a menu and gives the focus back to its button', addMain, async (on) => {
  const button = on.row('main').getByRole('button', { name: 'Actions' })
  await button.press('Enter')
  await on.page.getByRole('menuitem', { name: 'Edit' }).press('Escape')
  await until(() => hasFocus(button))
})

onInbounds('Escape, the cross and Back ask before they throw away what was typed', addMain, async (on) => {
  const question = on.dialog.getByText('Close without saving?')
  const escape = () => on.page.keyboard.press('Escape')
  const back = () => on.page.evaluate(() => history.back())
  await on.page.getByRole('link', { name: 'Routing' }).click()
  await on.page.getByRole('link', { name: 'Inbounds' }).click()

  for (const leave of [escape, back]) {
    await on.press('Add inbound')
    await on.dialog.waitFor()
    await leave()
    await on.dialog.waitFor({ state: 'detached' })
  }

  await on.press('Add inbound')
  await on.field('Name').pressSequentially('mine')
  for (const leave of [escape, escape, back, back, () => on.press('Close')]) {
    await leave()
    await question.waitFor()
    await (leave === back ? back() : escape())
    await question.waitFor({ state: 'detached' })
    assert.equal(await on.field('Name').inputValue(), 'mine')
  }
  await escape()
  await on.agree('Close without saving?', 'Discard changes')

  await on.choose('main', 'Fallbacks')
  await on.press('Add fallback')
  await escape()
  await on.agree('Close without saving?', 'Discard changes')

  await back()
  await on.page.waitForURL(/routing$/)
})

onClients('a date alone lasts to the end of its day, and half a date is refused', addMain, async (on) => {
  await on.press('Add client')
  await on.field('Name').waitFor()
  await on.page.keyboard.type('bob')
  await on.field('Traffic quota').pressSequentially('1,5')
  await on.field('Expiry').pressSequentially('0131')
  await on.press('JSON')
  await assert.rejects(on.finish(), /incomplete/)
  await on.page.keyboard.type('01312091')
  await on.finishAdding()
  const { expiryTime, totalGB } = await clientOf(on.panel, 'bob')
  assert.deepEqual([expiryTime, totalGB], [endOf('2091-01-31'), 1.5 * GB])
  assert.ok(await hasFocus(on.page.getByRole('button', { name: 'Add client' })))

  await on.choose('bob', 'Edit')
  await keys(on.field('Expiry'), 'Backspace')
  await assert.rejects(on.finish(), /incomplete/)
  await on.press('Never')
  await on.finish()
  assert.equal((await clientOf(on.panel, 'bob')).expiryTime, 0)
})

/** An earlier version has stored the end of a day without its seconds. */
async function addInTehran(panel) {
  await panel.post('setting/update', { timeLocation: 'Asia/Tehran' })
  const expiryTime = Date.parse('2090-04-30T23:59:00+03:30')
  await addClients(panel, [await addInbound(panel, 'main')], [{ email: 'anna', expiryTime, resetDay: 1 }])
}

onClients("a day ends by the panel's clock, wherever the browser is", addInTehran, async (on) => {
  const session = await on.page.context().newCDPSession(on.page)
  for (const [timezoneId, day] of [
    ['Pacific/Kiritimati', '15'],
    ['Pacific/Honolulu', '16'],
  ]) {
    await session.send('Emulation.setTimezoneOverride', { timezoneId })
    await on.page.reload()
    await on.choose('anna', 'Edit')
    await on.dialog.getByText('Asia/Tehran').waitFor()
    await on.field('Expiry').focus()
    await on.page.keyboard.type(`03${day}2091`)
    await on.finish()
    const { expiryTime } = await clientOf(on.panel, 'anna')
    assert.equal(expiryTime, Date.parse(`2091-03-${day}T23:59:59+03:30`), timezoneId)
  }
})

onClients('fields stay under the cursor while they are retyped', addMain, async (on) => {
  await on.choose('anna', 'Edit')
  await keys(on.field('Traffic quota'), 'End', '5', 'Backspace')
  await on.field('Expiry').focus()
  await on.page.keyboard.type('03152091')
  await on.unfold('Limits and renewal')
  await retype(on.field('Period'), '07')
  for (const days of ['0', '1,5']) {
    await retype(on.field('Days from the first use on'), days)
    await assert.rejects(on.finish(), /whole number/)
  }
  await retype(on.field('Days from the first use on'), '')
  await keys(on.field('Automatic renewal'), 'ArrowDown', 'ArrowUp')
  await on.finish()
  const { expiryTime, reset, totalGB } = await clientOf(on.panel, 'anna')
  assert.deepEqual([expiryTime, reset, totalGB], [new Date('2091-03-15T12:00').getTime(), 7, quota])
})

async function addInJalali(panel) {
  await addMain(panel)
  await panel.post('setting/update', { datepicker: 'jalali' })
}

onClients('a day of the Persian calendar must be whole, and must exist', addInJalali, async (on) => {
  await on.choose('ben', 'Edit')
  await on.field('Day').selectOption('31')
  await on.field('Month').selectOption('7')
  for (const year of ['', '14', '۱۴۷۰']) {
    await retype(on.field('Year'), year)
    await assert.rejects(on.finish(), /incomplete or invalid/)
  }
  await on.field('Month').selectOption('1')
  await on.finish()
  assert.equal((await clientOf(on.panel, 'ben')).expiryTime, endOf('2091-04-20'))
})

const addJoined = (panel) =>
  changeTemplate(panel, ({ routing }) =>
    routing.rules.push({ domain: ['a.example, b.example'], outboundTag: 'direct' }),
  )

onRouting('the entries of a rule are taken apart, and each is checked', addJoined, async (on) => {
  await on.page.getByText('Several domains share one line').waitFor()
  await on.press('Add rule')
  const cases = [
    ['Domains', 'https://example.com', 'example.com, ads.example.org full:a.example\nregexp:^a{1,3} b$'],
    ['IP addresses', '300.1.1.1', '10.0.0.0/8,2001:db8::1; !geoip:private'],
    ['Port', '80 443', '80, 443'],
  ]
  for (const [label, wrong, right] of cases) {
    await retype(on.field(label), wrong)
    await assert.rejects(on.finish('Apply'), label === 'Port' ? /Only ports/ : new RegExp(`“${wrong}” is not`))
    await retype(on.field(label), right)
  }
  await on.finish('Apply')
  await on.press('Save')
  await on.page.getByRole('region', { name: 'Save' }).getByText('Unsaved').waitFor({ state: 'detached' })
  const { domain, ip } = (await templateOf(on.panel)).routing.rules.at(-1)
  assert.deepEqual(domain, ['example.com', 'ads.example.org', 'full:a.example', 'regexp:^a{1,3} b$'])
  assert.deepEqual(ip, ['10.0.0.0/8', '2001:db8::1', '!geoip:private'])
})

onClients('a refusal is told until something is changed', addMain, async (on) => {
  const told = (text) => on.dialog.getByRole('alert').getByText(text)
  const mended = (text) => told(text).waitFor({ state: 'detached' })
  await on.more('Import')
  await on.field('The exported clients').fill('[')
  await on.press('Import')
  await told('This is not valid JSON').waitFor()
  await on.field('The exported clients').fill('[]')
  await mended('This is not valid JSON')
  const choose = (name) =>
    on.field('From a file').setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('x') })
  await choose('a.txt')
  await on.press('Import')
  await told('This is not valid JSON').waitFor()
  await choose('b.txt')
  await mended('This is not valid JSON')
  await on.press('Discard changes')

  await on.choose('anna', 'External links')
  await on.press('Add link')
  await on.field('Link or subscription address').fill('gopher://a')
  await on.press('Save')
  await told('gopher').waitFor()
  await on.field('Link or subscription address').fill('https://a.example/')
  await mended('gopher')
})

onInbounds("why an inbound can't be imported is told in the words of its form", addMain, async (on) => {
  const { port } = await on.panel.get('inbounds/get/1')
  const copy = { protocol: 'vless', port, settings: '{"decryption":"none"}', remark: 'copy' }
  await on.more('Import')
  await on.field('The inbound as JSON').fill(JSON.stringify({ ...copy, enable: true }))
  await on.press('Import')
  await on.dialog.getByText(`Port ${port} is already used by “main”`).waitFor()
})

test('a search takes letters as people do, and a shortcut works on every keyboard', async () => {
  const { contains } = await load('src/lib/search.ts')
  for (const [text, sought] of ['José jose', 'jose JOSÉ', 'علی علي', 'Łódź lodz', '۱۲ 12'].map((pair) =>
    pair.split(' '),
  ))
    assert.ok(contains(text, sought), `${text} ${sought}`)
  assert.ok(!contains('jose', 'josef'))

  const { isShortcut } = await load('src/lib/shortcut.ts')
  const pressed = (key, code, more = { ctrlKey: true }) => isShortcut({ key, code, ...more }, 'k')
  for (const [key, code] of ['k KeyK', 'K KeyK', 'л KeyK', 'ن KeyK', 'k KeyV'].map((pair) => pair.split(' ')))
    assert.ok(pressed(key, code), key)
  for (const [key, code] of ['t KeyK', 'л KeyG', 'ArrowUp ArrowUp'].map((pair) => pair.split(' ')))
    assert.ok(!pressed(key, code), key)
  assert.ok(!pressed('k', 'KeyK', {}))
})

test('an amount is read as it is meant, or not at all', async () => {
  const { bytesOf, decimalOf } = await load('src/lib/parse.ts')
  const cases = { '1,5': 1.5, ' 1500 ': 1500, 0.125: 0.125, '-.5': -0.5, '۱۲٫۵': 12.5, '１０': 10 }
  for (const [text, number] of Object.entries(cases)) assert.equal(decimalOf(text), number, text)
  for (const text of ['1,500', '1.500', '1,000.5', '1 5', '5 MB', '1e3', '-']) assert.ok(isNaN(decimalOf(text)), text)
  const amounts = {
    10: 10 * GB,
    '10 GB': 10 * GB,
    '1,5gb': 1.5 * GB,
    '512 MiB': GB / 2,
    '۲ T': 2048 * GB,
    '3 ГБ': 3 * GB,
  }
  for (const [text, bytes] of Object.entries(amounts)) assert.equal(bytesOf(text), bytes, text)
  for (const text of ['ten', '10 apples', 'GB', '1 b']) assert.ok(isNaN(bytesOf(text)), text)
})
