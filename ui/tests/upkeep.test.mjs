// The core and its data files from a mirror, backups, and the panel's update.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { visit } from './browser.mjs'
import { writeGeodata } from './geodata.mjs'
import { operate } from './operator.mjs'
import { build, password, startPanel, until, username } from './panel.mjs'
import { addClients, addInbound } from './samples.mjs'

function stop(server) {
  server.close() // returns nothing in Node 18
  server.closeAllConnections()
}

const sha256 = (bytes) => createHash('sha256').update(bytes).digest('hex')

/** It serves every repository alike. Downloads wait for `gate`; while `tampers` is set, their digests are wrong. */
async function startMirror() {
  const folder = mkdtempSync(join(tmpdir(), 'mirror-'))
  writeGeodata(folder)
  writeFileSync(join(folder, 'xray'), `#!/bin/bash\nexec -a "$0" ${join(build, 'standin_core')} "$@"\n`)
  execFileSync('python3', ['-m', 'zipfile', '-c', 'core.zip', 'xray', 'geoip.dat', 'geosite.dat'], { cwd: folder })

  const mirror = { asked: [], gate: undefined, tampers: false }
  const server = createServer(async ({ url }, response) => {
    mirror.asked.push(url)
    if (url === '/releases') return response.end('[{"tag_name": "v26.7.28"}, {"tag_name": "v26.10.1"}]')
    if (url === '/panel') return response.end('{"stable": {"version": "99.0.0"}, "dev": {}}')
    if (url.includes('/latest/'))
      return response.writeHead(302, { Location: url.replace('latest/download', 'download/1') }).end()
    await mirror.gate
    const [, name, suffix] = /(\w+\.dat|\.zip)(.*)$/.exec(url)
    const bytes = readFileSync(join(folder, name === '.zip' ? 'core.zip' : name))
    const digest = sha256(mirror.tampers ? '' : bytes)
    response.end({ '.dgst': `SHA2-256= ${digest}`, '.sha256sum': `${digest}  ${name}` }[suffix] ?? bytes)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  after(() => (stop(server), rmSync(folder, { recursive: true })))
  const host = `http://127.0.0.1:${server.address().port}`
  mirror.variables = {
    TOLVI_CORE_RELEASES: `${host}/releases`,
    TOLVI_DOWNLOAD_HOST: host,
    TOLVI_PANEL_RELEASES: `${host}/panel`,
    TOLVI_UPDATER: 'false',
  }
  return mirror
}

test('one button brings the newest core, and a bad download of another leaves it running', async () => {
  const mirror = await startMirror()
  const panel = await startPanel({ withCore: false, variables: mirror.variables })
  const page = await visit('panel/', { panel })
  const { press, dialog } = operate(page)
  let open
  mirror.gate = new Promise((resolve) => (open = resolve))
  await press('Install')
  await page.getByRole('progressbar', { name: 'Downloading and checking the core…' }).waitFor()
  open()
  await press('Version 26.7.28')
  assert.ok(mirror.asked.some((url) => url.includes('/v26.10.1/')))

  mirror.tampers = true
  await dialog.getByRole('listitem').filter({ hasText: 'Installed' }).getByRole('button').click()
  await dialog.getByText('All connections are cut').waitFor()
  await press('Install')
  await page
    .getByRole('alert')
    .getByText(/^Xray update aborted/)
    .waitFor()
  assert.equal((await panel.get('server/status')).xray.state, 'running')
  assert.deepEqual(page.faults, [])
})

test('a missing data file is downloaded at its warning, and all of them on their page', async () => {
  const panel = await startPanel({ withCore: false, variables: (await startMirror()).variables })
  const page = await visit('panel/routing', { panel })
  const { press } = operate(page)
  await press('Download')
  await page.getByText('geoip.dat is missing').waitFor({ state: 'detached' })
  await page.getByRole('link', { name: 'Geodata' }).click()
  await page.getByText('geoip:private').waitFor()
  await press('Update all')
  await page.getByText('geosite_RU.dat').waitFor()
  assert.deepEqual(page.faults, [])
})

test('a backup is restored into another panel, after a wrong file was refused', async () => {
  const source = await startPanel({ withCore: false })
  await addClients(source, [await addInbound(source, 'main')], [{ email: 'anna' }])
  const first = await visit('panel/settings/backup', { panel: source })
  const [backup] = await Promise.all([first.waitForEvent('download'), operate(first).press('Download backup')])
  assert.match(backup.suggestedFilename(), /^127\.0\.0\.1_.*\.db$/)

  const target = await startPanel({ basePath: '/other/' })
  const page = await visit('panel/settings/backup', { panel: target })
  const { press, dialog, field, row, agree } = operate(page)
  async function restore(file) {
    await field('From a file').setInputFiles(file)
    await press('Restore')
    await dialog.getByText('Replace all inbounds').waitFor()
    await press('Restore')
  }
  await press('Restore')
  await restore({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('milk') })
  await dialog.getByText(/^Invalid file: expected a SQLite database/).waitFor()
  await dialog.getByText('A copy for trying').click()
  await Promise.all([page.waitForEvent('load'), restore(await backup.path())])
  await page.getByLabel('User name', { exact: true }).fill(username) // logins end with the data that they were made with
  await page.getByLabel('Password').fill(password)
  await page.getByRole('button', { name: 'Log in' }).click()
  await page.getByRole('link', { name: 'Clients' }).click()
  await row('anna').waitFor()
  assert.ok(target.core.users().some((user) => user.endsWith(' anna')))

  const notice = page.getByText("This panel runs on a copy of another one's database")
  await notice.waitFor()
  await press('Take over')
  await agree('Let this panel lead the nodes', 'Take over')
  await notice.waitFor({ state: 'detached' })
})

test('on a slow line a backup shows how much has gone, and can be kept back', async () => {
  const panel = await startPanel({ withCore: false })
  await addClients(panel, [await addInbound(panel, 'main')], [{ email: 'anna' }])
  const page = await visit('panel/settings/backup', { panel, prepare: (page) => page.clock.install() })
  const { press, dialog, field } = operate(page)
  const line = await page.context().newCDPSession(page)
  const limits = { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: 100_000 }
  await line.send('Network.emulateNetworkConditions', limits)

  await press('Restore')
  const buffer = Buffer.concat([Buffer.from('SQLite format 3\0'), Buffer.alloc(5_000_000)])
  await field('From a file').setInputFiles({ name: 'panel.db', mimeType: 'application/octet-stream', buffer })
  await press('Restore')
  await dialog.getByText('Replace all inbounds').waitFor()
  await press('Restore')
  await page.clock.fastForward(1000)
  await until(
    async () => (await dialog.getByRole('progressbar', { name: 'Uploading…', exact: true }).getAttribute('value')) > 0,
  )
  await page.clock.fastForward(15_000)
  await until(() => dialog.getByRole('button', { name: 'Discard changes' }).isEnabled())
  assert.equal(await dialog.getByText('may have been made').count(), 0, 'the panel has not been asked yet')
  await press('Discard changes')
  await dialog.waitFor({ state: 'detached' })
  assert.deepEqual(await page.evaluate(() => [...window.notices].map((notice) => notice.textContent)), [])
  assert.deepEqual(page.faults, [])
})

test('the bot sends a backup to the operators, if there is one that can', async () => {
  const sent = []
  const telegram = createServer((request, response) => {
    const method = request.url.split('/').at(-1)
    if (method === 'getUpdates') return // a poll without updates is held
    request.resume().on('end', () => {
      sent.push(method)
      const result = method === 'getMe' ? { id: 1, is_bot: true, username: 'panel_bot' } : { message_id: 1 }
      response.end(JSON.stringify({ ok: true, result }))
    })
  }).listen(0, '127.0.0.1')
  await once(telegram, 'listening')
  after(() => stop(telegram))
  const host = `http://127.0.0.1:${telegram.address().port}`
  const panel = await startPanel({ withCore: false, variables: { TOLVI_TELEGRAM_API: host } })

  await panel.post('setting/update', { tgBotEnable: true, tgBotToken: `1234567:${'a'.repeat(35)}` })
  const page = await visit('panel/settings/backup', { panel })
  const { press, told } = operate(page)
  await press('Send to Telegram')
  await page.getByText('Without a chat nobody gets').waitFor()
  await panel.post('setting/update', { tgBotChatId: '42' })
  await page.reload()
  await press('Send to Telegram')
  await told('The bot sends the backup')
  await until(() => sent.includes('sendDocument'))
})

test('the page follows a panel that takes the address of its backup', async () => {
  const source = await startPanel({ withCore: false })
  const first = await visit('panel/settings/backup', { panel: source })
  const backup = await operate(first).saved(() => operate(first).press('Download backup'))
  await first.close()
  await source.kill()

  const page = await visit('panel/settings/backup', { panel: await startPanel({ withCore: false }) })
  const { press, dialog, field } = operate(page)
  await press('Restore')
  await field('From a file').setInputFiles(backup)
  await dialog.getByRole('switch').click()
  await press('Restore')
  await dialog.getByText('Replace all inbounds').waitFor()
  await press('Restore')
  await page.waitForURL(`${source.site}**`)
})

test('an update of the panel is offered, and its failure is told', async () => {
  const panel = await startPanel({ withCore: false, variables: (await startMirror()).variables })
  const page = await visit('panel/settings/backup', { panel })
  const { press, dialog } = operate(page)
  await press('Update')
  await dialog.waitFor()
  await press('Update')
  await page.getByText('The update failed').waitFor()
  await page.getByRole('switch', { name: 'Development builds' }).click()
  await page.getByText('No newer version is known.').waitFor()
})
