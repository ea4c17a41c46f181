import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { operate } from './operator.mjs'
import { freePort, membersOf, password, startPanel, until, username } from './panel.mjs'

const panel = await startPanel({ withCore: false })

const save = (page) => page.getByRole('button', { name: 'Save', exact: true })
const saved = (page) => save(page).waitFor({ state: 'detached' })

test('every setting of the panel has its place, and only one', async () => {
  const choices = { subProfileMode: 'custom', subHappPerAppMode: 'on' }
  const { addressOf, tabs } = await load('src/pages/settings/tabs.ts')
  const shown = ['twoFactorEnable', 'twoFactorToken'] // these two belong to the account
  for (const tab of tabs.filter(({ List }) => !List)) {
    const page = await visit(`panel/${addressOf(tab)}`, { panel })
    await page.locator('.setting').first().waitFor()
    const closed = page.locator('details:not([open]) > summary, .setting [type=checkbox]:not(:checked):visible')
    while (await closed.count()) await closed.first().click()
    for (const [key, value] of Object.entries(choices)) {
      for (const choice of await page.locator(`#set-${key}`).all()) await choice.selectOption(value)
    }
    const labels = page.locator('.setting label[for^=set-]:visible')
    shown.push(...(await labels.evaluateAll((all) => all.map((label) => label.htmlFor.slice('set-'.length)))))
    assert.deepEqual(page.faults, [])
  }
  const members = Object.keys(await panel.post('setting/all')).filter((key) => !/^(has[A-Z]|faults$)/.test(key))
  assert.deepEqual(
    members.filter((key) => !shown.includes(key)),
    [],
  )
  assert.equal(shown.length, members.length)
})

test('forms get all that they expect of the settings', async () => {
  const source = readFileSync(new URL('../src/lib/presets.ts', import.meta.url), 'utf8')
  const [expected] = /interface Presets \{[^]*?\n\}/.exec(source)
  const given = await panel.post('setting/defaultSettings')
  assert.deepEqual(
    Array.from(expected.matchAll(/^  (\w+):/gm), ([, key]) => key).filter((key) => !(key in given)),
    [],
  )
})

test('a number has the range that the panel gives it, and a list its choices', async () => {
  const { allSettings } = await load('src/pages/settings/tabs.ts')
  const members = Object.entries(await membersOf(panel, 'setting/update'))
  const limited = members.filter(([, { maximum, enum: choices }]) => maximum || choices)
  assert.ok(limited.length > 10)
  for (const [key, { minimum, maximum, enum: choices }] of limited) {
    const { min = 0, max, options } = allSettings.find((setting) => setting.key === key)
    const offered = typeof options === 'function' ? options() : options
    if (choices) assert.deepEqual(offered.map(({ value }) => value).sort(), choices.sort(), key)
    else assert.deepEqual([min, max], [minimum, maximum], key)
  }
})

test('all variables of link names are offered', async () => {
  const { variables } = await load('src/pages/settings/fields/variables.ts')
  const source = readFileSync(new URL('../../src/subscription/collect/remark.cpp', import.meta.url), 'utf8')
  const known = Array.from(source.matchAll(/^ {4}\{"([A-Z_]+)",/gm), ([, name]) => name)
  assert.deepEqual(variables.map(({ name }) => name).sort(), known.sort())
})

test('values are checked as the panel checks them', async () => {
  const checks = await load('src/pages/settings/fields/checks.ts')
  const cases = [
    ['address', ['', '10.0.0.1', '::1', '2001:db8::7'], ['10.0.0', '10.0.0.256', 'localhost', '1::2::3']],
    ['prefixes', ['', '10.0.0.0/8, ::1/128,', '10.0.0.1'], ['10.0.0.0/33', 'example.com', '::1%eth0', '10.0.0.1/8/8']],
    ['schedule', ['', '@daily', '@every 1h30m', '0 30 8 * * *', '*/5 * * * 1-5'], ['daily', '@every day', '* *']],
    ['zone', ['', 'Local', 'UTC', 'Europe/Berlin'], ['Berlin', 'Europe/Nowhere']],
    ['mail', ['', 'a@example.com', 'Anna <a@example.com>'], ['a@', 'a b@example.com', 'a@example.com, b@example.com']],
    ['url', ['', 'https://example.com/sub/'], ['example.com', 'ftp://example.com', 'https://']],
    ['json', ['', ' ', '{"enabled": true}'], ['{', 'enabled']],
    ['path', ['/demo/', 'demo'], ['a b', 'a\\b']],
    ['ids', ['', '12', '1, 2,'], ['@keeper', '1 2', '-3']],
  ]
  for (const [name, right, wrong] of cases) {
    const fault = (value) => checks[name]('webBasePath')({ webBasePath: value })
    for (const value of right) assert.equal(fault(value), undefined, `${name} refuses ${value}`)
    for (const value of wrong) assert.ok(fault(value), `${name} takes ${value}`)
  }
  assert.ok(checks.prefixes('list', true)({ list: 'fe80::1%eth0' }) === undefined)
  assert.ok(checks.ports({ webPort: 1, subPort: 1, webListen: '10.0.0.1', subListen: '0.0.0.0' }))
  assert.equal(checks.ports({ webPort: 1, subPort: 1, webListen: '10.0.0.1', subListen: '10.0.0.2' }), undefined)
  assert.ok(checks.path('subPath')({ subPath: 'x', subJsonPath: '/x/', subJsonEnable: true }))
})

test('the form takes the schedules that the panel takes', async () => {
  const { schedule } = await load('src/pages/settings/fields/checks.ts')
  const texts = `@hourly|@daily|@midnight|@weekly|@monthly|@yearly|@annually|@reboot|@Daily|@every 1h30m|@every  90s|@every 1.5h
    |@every|@every 5|@every day|@every 1h 30m|30 8 * * *|0 30 8 * * *|*/5 9-17/2 1,15 jan,JUL-sep mon-Fri|* * * *|* * * * * * *
    |59 23 31 12 6|60 * * * *|* 24 * * *|* * 0 * *|* * 32 * *|* * * 13 *|* * * * 7|? * * * *|1,,2 * * * *|* * * mon *
    |every day at eight sharp|0 0 L * *|CRON_TZ=UTC 0 8 * * *|TZ=UTC 0 8 * * *`
  for (const text of texts.split('|').map((one) => one.trim())) {
    const settings = { ldapSyncCron: text }
    const isTaken = await panel.post('setting/update', settings).then(
      () => true,
      () => false,
    )
    assert.equal(schedule('ldapSyncCron')(settings) === undefined, isTaken, text)
  }
})

test('a faulty value is not sent, what the panel refuses is told, and what was typed stays', async () => {
  const page = await visit('panel/subscriptions', { panel })
  const port = page.getByLabel('Port')
  const old = await port.inputValue()
  await port.fill('70000')
  await save(page).click()
  await page.getByText('A whole number from 1 to 65535').waitFor({ state: 'attached' })
  assert.ok(await port.evaluate((input) => input === document.activeElement))

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByText('Time and lists').waitFor()
  await save(page).click() // leads back to the fault
  await page.getByText('Subscription server').waitFor()
  assert.equal(await port.inputValue(), '70000')
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.keyboard.press('Escape')
  assert.equal(await port.inputValue(), '70000')
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByRole('button', { name: 'Discard changes' }).click()
  assert.equal(await port.inputValue(), old)
})

test('what is wrong with a saved setting is told, and blocks no other', async () => {
  await panel.post('setting/update', { ldapEnable: true, ldapHost: 'ldap.example.com', ldapInboundTags: 'gone' })
  const page = await visit('panel/settings', { panel })
  await page.getByLabel('Rows per page').fill('30')
  await save(page).click()
  await saved(page)
  await page.getByRole('link', { name: 'Please check “Inbounds”.' }).click()
  await page.getByText('No inbound has the tag gone').waitFor()
  await page.getByLabel('gone').click() // takes it off the list
  await save(page).click()
  await saved(page)
  await page.getByText('Please check').waitFor({ state: 'detached' })
  await panel.post('setting/update', { ldapEnable: false, pageSize: 25 })
})

test('what is refused is shown, also in a folded part, until it is changed', async () => {
  const page = await visit('panel/settings', { panel })
  const rare = page.locator('section summary').first()
  const listen = page.getByLabel('Listen on')
  await rare.click()
  await listen.fill('192.0.2.1')
  await rare.click()
  await save(page).click()
  const cause = page.locator('.setting').getByText('The server has no such address')
  await cause.waitFor()
  assert.ok(await listen.evaluate((input) => input === document.activeElement))
  await listen.fill('')
  await cause.waitFor({ state: 'detached' })

  await page.getByLabel('Certificate file').fill('/missing.crt')
  await save(page).click()
  await page.getByText('Fill in both certificate and key').waitFor()
  await page.getByLabel('Key file').fill('/missing.key')
  await save(page).click()
  await page.locator('.setting').getByText('The server has no such file').waitFor()
})

test('a faulty value that a switch hides is not sent with the others', async () => {
  const page = await visit('panel/settings/directory', { panel })
  const { ldapPort } = await panel.post('setting/all')
  await page.locator('#set-ldapEnable').check()
  await page.locator('#set-ldapHost').fill('ldap.example.com')
  await page.locator('#set-ldapPort').fill('38x')
  await page.locator('#set-ldapEnable').uncheck()
  await save(page).click()
  await saved(page)
  const stored = await panel.post('setting/all')
  assert.deepEqual([stored.ldapHost, stored.ldapPort], ['ldap.example.com', ldapPort])
})

test('a secret is shown as set, kept by other changes, and goes only on purpose', async () => {
  const page = await visit('panel/settings/notifications', { panel })
  const saveAll = async () => (await save(page).click(), await saved(page))
  const secret = page.locator('[data-type=secret]')
  await page.getByLabel('Discord bot').check()
  await page.getByLabel('Bot token').fill('very secret')
  await page.getByLabel('Channel ID').fill('7')
  await saveAll()
  await secret.getByText('Set').waitFor()

  await page.getByLabel('Channel ID').fill(String(Date.now()))
  await saveAll()
  await secret.getByText('Set').waitFor()

  await page.getByRole('button', { name: 'Clear', exact: true }).click()
  await page.getByLabel('Discord bot').uncheck()
  await saveAll()
  await page.getByLabel('Discord bot').check()
  assert.equal(await page.getByLabel('Bot token').inputValue(), '')
  await page.getByLabel('Discord bot').uncheck()
})

/** A mail server that knows everybody but one. */
async function mailServer(stranger) {
  const answer = (line) => {
    if (line === 'DATA') return '354 go on'
    if (line.startsWith('RCPT') && line.includes(stranger)) return '550 gone'
    return /^(EHLO|MAIL|RCPT|\.$)/.test(line) ? '250 fine' : ''
  }
  const server = createServer((socket) => {
    socket.write('220 hello\r\n')
    createInterface(socket).on('line', (line) => answer(line) && socket.write(`${answer(line)}\r\n`))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return server
}

test('a test of the mail server tells how far it came', async () => {
  const page = await visit('panel/settings/notifications', { panel })
  const set = (key, value) => page.locator(`#set-${key}`).fill(value)
  await page.getByLabel('Send e-mails').check()
  await set('smtpHost', '127.0.0.1')
  await set('smtpPort', '1')
  await set('smtpFrom', 'panel@example.com')
  await set('smtpTo', 'anna@example.com')
  await page.getByRole('button', { name: 'Save and test' }).last().click()
  await page.getByText("Connection: The mail server can't be reached.").waitFor()

  const mail = await mailServer('ben@example.com')
  await set('smtpPort', String(mail.address().port))
  await set('smtpTo', 'anna@example.com, ben@example.com')
  await page.getByRole('button', { name: 'Save and test' }).last().click()
  await page.getByText('on its way. The mail server does not accept: ben@example.com (550 gone).').waitFor()
  mail.close()
  await page.getByLabel('Send e-mails').uncheck()
  await save(page).click()
  await saved(page)
})

test('the directory is tried again when any of its settings was saved', async () => {
  await panel.post('setting/update', { ldapEnable: true, ldapHost: '127.0.0.1', ldapPort: 1 })
  const page = await visit('panel/settings/directory', { panel })
  await page.locator('#set-ldapUserAttr').fill('uid')
  await save(page).click()
  await page.locator('span[role=status]', { hasText: 'refused' }).waitFor() // a banner may tell it, too
  await panel.post('setting/update', { ldapEnable: false })
})

test('nothing is tested while other settings are refused', async () => {
  const page = await visit('panel/settings', { panel })
  await page.locator('#set-webDomain').fill('http://a.example/')
  await page.getByRole('link', { name: 'Notifications' }).click()
  await page.getByLabel('Telegram bot', { exact: true }).check()
  await page.getByLabel('Bot token').fill(`1:${'t'.repeat(35)}`)
  await page.getByRole('button', { name: 'Save and test' }).click()
  await page.getByRole('status').getByText('Not saved: Only a host name').waitFor()
})

test('a page that begins with settings asks again when they did not come', async () => {
  const pages = { settings: 'Rows per page', account: 'Current password' }
  for (const [path, field] of Object.entries(pages)) {
    const away = (page) => page.route('**/setting/all', (route) => route.fulfill({ status: 502 }), { times: 1 })
    const page = await visit(`panel/${path}`, { panel, prepare: away })
    const again = page.getByRole('button', { name: 'Reload' })
    await until(async () => (await page.getByLabel(field).count()) || again.click({ timeout: 1000 }))
  }
})

test('a test of a bot tells the cause once, until something is changed', async () => {
  const page = await visit('panel/settings/notifications', { panel })
  await page.getByLabel('Telegram bot', { exact: true }).check()
  await page.getByLabel('Bot token').fill(`1:${'t'.repeat(35)}`)
  await page.getByRole('button', { name: 'Save and test' }).click()
  const cause = page.getByText(/^Telegram test failed: .*127\.0\.0\.1:9/) // where nobody answers
  await cause.waitFor()
  await page.getByLabel('Chats of the operators').fill('42')
  await cause.waitFor({ state: 'detached' })
  await page.getByLabel('Telegram bot', { exact: true }).uncheck()
  await save(page).click()
  await saved(page)
})

test('the search finds settings on all pages, by name, help text and key', async () => {
  const page = await visit('panel/settings', { panel })
  await page.keyboard.press('/')
  for (const [word, label] of [
    ['botfather', 'Bot token'],
    ['subClashPath', 'Path'],
    ['ENDING soon', '“Ending soon” before expiry'],
    ['backup', 'Download backup'],
    ['login', 'Two-factor login'],
  ]) {
    await page.getByLabel('Search all settings').fill(word)
    await page.getByText(label, { exact: true }).first().waitFor()
  }
})

test('a changed setting is seen in a second browser, and is still there after a restart from the page', async () => {
  const rows = (page) => page.getByLabel('Rows per page')
  const page = await visit('panel/settings', { panel })
  await rows(page).fill('77')
  await save(page).click()
  await saved(page)
  const second = await visit('panel/settings', { panel })
  assert.equal(await rows(second).inputValue(), '77')
  await second.getByLabel('Time zone').fill('UTC')
  await save(second).click()
  const owed = second.getByText('Some changes take effect after a restart')
  await owed.waitFor()

  await page.getByRole('button', { name: 'Restart panel' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Restart panel' }).click()
  await operate(page).told('The panel is running again')
  await owed.waitFor({ state: 'detached' })
  for (const one of [page, second]) {
    await one.reload()
    assert.equal(await rows(one).inputValue(), '77')
  }
})

test('the page follows the panel to its new port and path', async () => {
  const page = await visit('panel/settings', { panel: await startPanel({ withCore: false }) })
  const port = await freePort()
  await page.getByLabel('Port').fill(String(port))
  await save(page).click()
  await page.route('**/csrf-token', (route) => route.fulfill(), { times: 1 }) // as of a panel that is slow to stop
  await page.getByRole('button', { name: 'Restart now' }).click()
  await page.waitForURL(`http://127.0.0.1:${port}/demo/panel/settings`)

  await page.getByLabel('Path').fill('tajné?')
  await save(page).click()
  await page.getByRole('button', { name: 'Restart now' }).click()
  await page.waitForURL(`http://127.0.0.1:${port}/tajn%C3%A9%3F/`)
  await page.getByLabel('User name').fill(username)
  await page.getByLabel('Password').fill(password)
  await page.keyboard.press('Enter')
  await page.getByRole('link', { name: 'Settings' }).click()
  assert.equal(await page.getByLabel('Path').inputValue(), '/tajné?/')
})
