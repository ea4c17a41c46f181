// Hosts, balancers, and what a client is handed.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { load } from './load.mjs'
import { testsOf } from './operator.mjs'
import { startPanel, takenBy } from './panel.mjs'
import { addClients, addInbound } from './samples.mjs'

const onInbounds = testsOf('panel/inbounds')
const onHosts = testsOf('panel/subscriptions/hosts')
const onBalancers = testsOf('panel/subscriptions/balancers')
const onClients = testsOf('panel/clients')

async function addTwo(panel) {
  const ids = [await addInbound(panel, 'main'), await addInbound(panel, 'web', 'vmess')]
  await addClients(
    panel,
    ids,
    ['anna', 'ben'].map((email) => ({ email, subId: `of-${email}` })),
  )
}
async function addHosts(panel) {
  await addTwo(panel)
  const groups = [
    {
      remark: 'first',
      inboundIds: [1],
      hosts: ['a.example', '2001:db8::1'],
      port: 443,
      sni: 'old.example',
      isHidden: true,
    },
    { remark: 'second', inboundIds: [2], hosts: ['b.example'] },
    { remark: 'third', inboundIds: [1] },
  ]
  for (const [sortOrder, group] of groups.entries()) await panel.post('hosts/add', { ...group, sortOrder })
}
const rowsOf = async (panel) =>
  (await panel.get('hosts/raw')).map(({ id, address, port }) => `${id} ${address} ${port}`)

onInbounds('a host is added from its inbound, and refused while it has mistakes', addTwo, async (on) => {
  await on.choose('web', 'Hosts')
  await on.press('Add host')
  await on.field('Name').fill('CDN')
  for (const address of ['https://cdn.example', 'cdn.example:70000', '300.1.1.1', '10.0.0.0/33', '[cdn]:443']) {
    await on.field('Addresses').fill(address)
    await assert.rejects(on.finish(), /is not an address/, address)
  }
  await on.field('Addresses').fill('cdn.example, [2001:db8::/64]:8443')
  await on.field('Random addresses from each network').fill('3')
  await on.unfold('TLS')
  await on.field('Server name (SNI)').fill('a.example b.example')
  await on.unfold('Transport')
  await on.field('Finalmask').fill('{"udp":[{"type":"salamander"}]}')
  await assert.rejects(on.finish(), /needs a password/)
  await on.field('Finalmask').fill('[]')
  await assert.rejects(on.finish(), /Another kind of value/)
  await on.field('Finalmask').fill('')
  await on.dialog.getByRole('alert').waitFor({ state: 'hidden' })
  await on.finish()
  await on.lists('CDN')
  assert.deepEqual(await rowsOf(on.panel), ['1 cdn.example 0', '2 2001:db8::/64 8443'])
  const [{ inboundIds, snis, randomCount }] = await on.panel.get('hosts/list')
  assert.deepEqual([inboundIds, snis, randomCount], [[2], ['a.example', 'b.example'], 3])
})

test('names are as long as their forms allow, in any alphabet', async () => {
  const panel = await startPanel({ withCore: false })
  await addTwo(panel)
  const { hostSections } = await load('src/pages/hosts/form.ts')
  const { balancerFields } = await load('src/pages/balancers/balancer.ts')
  const forms = {
    'hosts/add': hostSections({}, []).flatMap(({ fields }) => fields),
    'sub-balancers': balancerFields([]),
  }
  for (const [path, fields] of Object.entries(forms)) {
    for (const { key, longest } of fields.filter(({ longest }) => longest)) {
      const save = (length) => panel.post(path, { remark: 'CDN', inboundIds: [1], [key]: 'я'.repeat(length) })
      await save(longest)
      await assert.rejects(save(longest + 1), `${path} takes a longer ${key}`)
    }
  }
})

test('the form has every setting of a host', async () => {
  const { hostSections } = await load('src/pages/hosts/form.ts')
  const offered = hostSections({}, []).flatMap(({ fields }) => fields.map(({ key }) => key))
  const ofTheList = ['groupId', 'sortOrder', 'isDisabled']
  const ofTheApi = ['isHidden', 'nodeGuids', 'shuffleHost'] // stored, but without effect
  const others = [...ofTheList, ...ofTheApi, 'sni'] // the last is the first of the snis
  const taken = await takenBy(await startPanel({ withCore: false }), 'hosts/add')
  assert.deepEqual(
    taken.filter((key) => !offered.includes(key) && !others.includes(key)),
    [],
  )
})

onHosts('a new port reaches all addresses, and an emptied server name is gone', addHosts, async (on) => {
  await on.choose('first', 'Edit')
  await on.field('Port').fill('8443')
  await on.unfold('TLS')
  await on.field('Server name (SNI)').fill('')
  await on.finish()
  assert.deepEqual((await rowsOf(on.panel)).slice(0, 2), ['1 a.example 8443', '2 2001:db8::1 8443'])
  const [{ sni, isHidden }] = await on.panel.get('hosts/list')
  assert.deepEqual([sni, isHidden], ['', true])
})

onHosts('hosts are ordered, copied, switched and deleted', addHosts, async (on) => {
  await on.choose('first', 'Move down')
  await on.lists('second', 'first', 'third')
  await on.page.goto(`${on.page.url()}?inbound=1`)
  await on.choose('third', 'Move up')
  await on.lists('third', 'first')
  await on.press('Clear filter')
  await on.choose('second', 'Duplicate')
  await on.field('Name').fill('copy')
  await on.finish()
  await on.lists('second', 'third', 'first', 'copy')

  await on.row('copy').getByRole('switch').click()
  await on.agree('Clients lose these addresses', 'Disable 1 host')
  await on.row('copy').getByRole('switch', { checked: false }).waitFor()
  await on.select('first', 'second')
  await on.press('Delete')
  await on.agree('Delete: second, first', 'Delete 2 hosts')
  await on.page.getByRole('searchbox').fill('b.example')
  await on.lists('copy')
  await on.page.reload()
  await on.lists('copy')
})

onClients('a client is limited to a host, and freed after that was deleted', addHosts, async (on) => {
  const rules = async () => (await on.panel.get('clients/get/anna')).client.clientHostRuleIds
  await on.choose('anna', 'Edit')
  await on.unfold('Hosts')
  await on.dialog.getByLabel('b.example').check()
  await on.finish()
  assert.deepEqual(await rules(), [3])

  await on.panel.post(`hosts/del/${(await on.panel.get('hosts/byInbound/2'))[0].groupId}`)
  await on.page.reload()
  await on.choose('anna', 'Edit')
  await on.unfold('Hosts')
  await on.dialog.getByText('may get no link').waitFor()
  await on.dialog.getByLabel('Deleted host').click()
  await on.finish()
  assert.equal(await rules(), undefined)
  await on.choose('anna', 'Edit')
  await on.finish()
  assert.equal(await rules(), undefined)
})

onBalancers('a balancer has weights only while its strategy takes them', addTwo, async (on) => {
  const stored = async () => (await on.panel.get('sub-balancers'))[0]
  await on.page.getByText('Xray JSON is off').waitFor()
  await on.press('Add balancer')
  await on.field('Name').fill('Auto')
  await assert.rejects(on.finish(), /at least one inbound/)
  for (const inbound of ['main', 'web']) await on.dialog.getByRole('checkbox', { name: inbound }).check()
  await on.field('Strategy').selectOption('leastLoad')
  await on.field('Weight · web').fill('0')
  await assert.rejects(on.finish(), /above 0/)
  await on.field('Weight · web').fill('2,5')
  await on.finish()

  await on.row('Auto').getByRole('switch').click()
  await on.agree('Apps lose this profile', 'Disable balancer')
  await on.row('Auto').getByRole('switch', { checked: false }).waitFor()
  assert.deepEqual((await stored()).memberWeights, { 2: 2.5 })
  await on.choose('Auto', 'Edit')
  await on.field('Strategy').selectOption('random')
  await on.finish()
  const { memberWeights, enabled } = await stored()
  assert.deepEqual([memberWeights, enabled], [undefined, false])

  await on.choose('Auto', 'Delete')
  await on.agree('Delete: Auto', 'Delete balancer')
  await on.page.getByText('No balancers yet').waitFor()
})

const addTunnel = async (panel) => {
  await addInbound(panel, 'routers', 'wireguard')
  await panel.post('setting/update', { happLinkEnable: true })
}

onClients('a new client is shown with its code and its tunnel file', addTunnel, async (on) => {
  const link = 'wireguard://a2V5@example.com:51820?address=10.0.0.2%2F32#routers-anna'
  await on.page.route('**/clients/links/*', (route) => route.fulfill({ json: { success: true, obj: [link] } }))
  await on.press('Add client')
  await on.field('Name').fill('anna@a.very.long.example')
  await on.press('Save')
  await on.dialog.getByRole('img', { name: 'QR' }).waitFor()
  const { subId } = (await on.panel.get('clients/get/anna@a.very.long.example')).client
  await on.dialog.getByText(`/sub/${subId}`).waitFor()
  await on.dialog.locator('.warn').getByRole('link', { name: 'Set up' }).waitFor() // it isn't encrypted

  const file = await on.saved(() => on.press('Configuration file'))
  assert.equal(file.name, 'annaa.very.long.conf')
  assert.match(String(file.buffer), /^PrivateKey = a2V5$/m)
  await on.press('QR code')
  assert.equal(await on.dialog.getByRole('img', { name: 'QR' }).count(), 1, 'one code at a time')

  await on.press('Encrypted link for Happ')
  await on.dialog.getByText("needs Happ's key").waitFor()
})

onClients('the links of many are one text, without those who were not added', addTwo, async (on) => {
  const exported = async () => String((await on.saved(() => on.press('Export'))).buffer).replace(/http:.*\/sub\//g, '')
  await on.select('anna', 'ben')
  await on.more('Copy links')
  await on.field("With the clients' names").check()
  assert.equal(await exported(), 'anna\tof-anna\nben\tof-ben\n')
  await on.page.route('**/clients/links/*', (route) =>
    route.fulfill({ json: { success: true, obj: ['x://1', 'x://2'] } }),
  )
  await on.field('Single links').check()
  assert.equal(await exported(), 'anna\tx://1\nanna\tx://2\nben\tx://1\nben\tx://2\n')
  await on.finish('Close')
  await on.press('Clear selection')

  await addClients(on.panel, [1], ['client-1'])
  await on.more('Add several clients')
  await on.field('How many').fill('2')
  await on.dialog.getByLabel('main').check()
  await on.press('Save')
  await on.dialog.getByText('Copy links: client-2').waitFor()
  assert.equal(await exported(), `${(await on.panel.get('clients/get/client-2')).client.subId}\n`)
})

onClients('nobody hands out an address that apps refuse for its certificate unwarned', addTwo, async (on) => {
  const { certificate, key } = await on.panel.get('server/getNewTlsCert?host=sub.example')
  const [subCertFile, subKeyFile] = ['certificate', 'key'].map((name) => join(on.panel.folder, name))
  writeFileSync(subCertFile, certificate)
  writeFileSync(subKeyFile, key)
  async function seesLinks(settings) {
    await on.panel.post('setting/update', { subCertFile, subKeyFile, ...settings })
    const answer = on.page.waitForResponse(/setting.all$/)
    await on.page.reload()
    await on.choose('anna', 'Links and QR codes')
    await answer
  }
  const warning = on.dialog.getByText("the certificate isn't for other.example")
  await seesLinks({ subDomain: 'other.example' })
  await warning.waitFor()
  await seesLinks({ subURI: 'https://other.example/sub/' }) // a proxy has a certificate of its own
  assert.equal(await warning.count(), 0)
  await seesLinks({ subURI: '', subDomain: 'sub.example' })
  assert.equal(await on.dialog.getByText("the certificate isn't").count(), 0)
})
