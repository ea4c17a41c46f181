// What an operator does every day, from an empty panel to a client that is gone again. After each step the settings of
// the inbounds, the tables of the clients and the core must say the same.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { operate } from './operator.mjs'
import { startPanel, until } from './panel.mjs'
import { DAY, GB } from './samples.mjs'

const five = ['vless', 'vmess', 'trojan', 'shadowsocks', 'hysteria']
const others = ['wireguard', 'http', 'mixed', 'tunnel', 'tun'] // "masque" needs a later core
const outsideTheCore = ['mtproto', 'amneziawg', 'tuic']

const panel = await startPanel()

/**
 * `wanted`: what holds for the only client there is; nothing when there is none. In the core he is called as he was when
 * he joined.
 */
async function allAgree(wanted) {
  const part = (client) => ({ email: client.email, enable: client.enable, expiryTime: client.expiryTime })
  const expected = wanted ? [part(wanted)] : []
  const inbounds = await panel.get('inbounds/list')
  const chosen = inbounds.filter(({ protocol }) => five.includes(protocol))
  for (const inbound of inbounds) {
    const here = chosen.includes(inbound) ? expected : []
    assert.deepEqual((inbound.settings.clients ?? []).map(part), here, `settings of ${inbound.protocol}`)
    assert.deepEqual(inbound.clientStats.map(part), here, `traffic of ${inbound.protocol}`)
  }
  const records = await panel.get('clients/list')
  assert.deepEqual(records.map(part), expected, 'records')
  for (const { inboundIds } of records)
    assert.deepEqual(
      inboundIds,
      chosen.map(({ id }) => id),
    )

  const users = wanted?.enable ? chosen.map(({ tag }) => `${tag} anna`) : []
  await until(() => (assert.deepEqual(panel.core.users(), users.sort()), true))
}

test('from inbounds of every protocol to a client that comes, changes and goes', async () => {
  const page = await visit('panel/inbounds', { panel })
  const { dialog, press, field, finish, finishAdding, row, choose, agree, told, lists } = operate(page)

  for (const protocol of [...five, ...others, ...outsideTheCore]) {
    await press('Add inbound')
    await field('Name').fill(`my ${protocol}`)
    if (protocol !== 'vless') await field('Protocol').selectOption(protocol)
    await finish()
    await row(`my ${protocol}`).waitFor()
  }
  await row('my vless').getByText('VLESS · TCP · REALITY').waitFor()
  for (const { protocol, tag } of await panel.get('inbounds/options'))
    if (!outsideTheCore.includes(protocol)) assert.ok(panel.core.lines().includes(`AddInbound ${tag}`), protocol)
  await panel.post('server/restartXrayService') // it takes them all at once too, and no restart is left to come
  await until(() => panel.core.starts().length > 1)
  await allAgree()

  const starts = panel.core.starts()
  await choose('my vless', 'Clients')
  await press('Add client')
  await field('Name').fill('anna')
  assert.ok(await dialog.getByLabel('my vless').isChecked(), 'the inbound that was looked at is chosen')
  for (const protocol of five) await dialog.getByLabel(`my ${protocol}`).check()
  await field('Traffic quota').fill('50')
  await press('+30 days')
  await finishAdding()
  await lists('anna')
  const { client: anna } = await panel.get('clients/get/anna')
  assert.equal(anna.totalGB, 50 * GB)
  await allAgree(anna)
  assert.deepEqual(panel.core.starts(), starts, 'no restart')
  const accounts = panel.core.lines().filter((line) => line.startsWith('AddUser'))
  assert.match(accounts.join('\n'), new RegExp(`"id":"${anna.uuid}","flow":"xtls-rprx-vision"`))

  await choose('anna', 'Links and QR codes')
  await dialog.getByText(`/sub/${anna.subId}`).waitFor()
  await finish('Close')

  await choose('anna', 'Edit')
  await field('Name').fill('anna+1@example.com')
  await finish()
  const renamed = { ...anna, email: 'anna+1@example.com' }
  await lists(renamed.email)
  await allAgree(renamed)

  await choose(renamed.email, 'Disable')
  await agree("can't connect", 'Disable 1 client')
  await row(renamed.email).getByText('Disabled').waitFor()
  await allAgree({ ...renamed, enable: false })

  await choose(renamed.email, 'Extend time and traffic')
  await field('Days to add').fill('30')
  await finish('Extend')
  const renewed = { ...renamed, expiryTime: anna.expiryTime + 30 * DAY }
  await row(renamed.email).getByRole('cell', { name: 'in 60 days' }).waitFor()
  await allAgree({ ...renewed, enable: false })
  await choose(renamed.email, 'Enable')
  await row(renamed.email).getByText('Disabled').waitFor({ state: 'detached' })
  await allAgree(renewed)

  await choose(renamed.email, 'Delete')
  await agree('Delete: anna+1@example.com', 'Delete 1 client')
  await lists()
  await allAgree()
  assert.deepEqual(page.faults, [])
})
