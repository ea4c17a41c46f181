// A main panel and another that is its node.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { operate } from './operator.mjs'
import { startPanel, until } from './panel.mjs'
import { addInbound, addNode } from './samples.mjs'

const refusal = (dialog, words) => dialog.getByRole('alert').getByText(words).waitFor()

test('an operator adds a node in spite of mistakes, and manages it like this server', async () => {
  const [main, node] = await Promise.all([startPanel(), startPanel({ basePath: '/far/' })])
  const page = await visit('panel/nodes', { panel: main })
  const { press, field, dialog, finish, row, told, agree, choose, unfold } = operate(page)

  await page.getByText('A node is another server with this panel.').waitFor()
  await press('Add node')
  await field('Address of its panel').fill('http://203.0.113.7:2053/')
  await dialog.getByText('others on the way can read the token').waitFor()
  await field('Address of its panel').fill('far away')
  await field('API token of its panel').fill('mistyped')
  await field('Name').fill('Frankfurt')
  await press('Save')
  await refusal(dialog, 'This is not the address of a panel')
  await field('Address of its panel').fill(node.site.replace('far/', '100%/'))
  await press('Save')
  await page.getByText('is in a private network or on this very server').waitFor()
  await page.getByText('in each of its inbounds, under “Address in links”').waitFor()
  await press('Connect anyway')
  await refusal(dialog, 'No panel answers there')
  await field('Address of its panel').fill(`${node.site}panel/inbounds?page=2`)
  await press('Save')
  await refusal(dialog, 'That panel refuses the token')
  await field('Address of its panel').fill(node.site.replace(/:\d+/, ':9'))
  await press('Save')
  await refusal(dialog, 'No panel answers there')
  await field('Address of its panel').fill(node.site)
  const watching = await node.post('setting/apiTokens/create', { name: 'watching', scope: 'monitor' })
  await field('API token of its panel').fill(watching.token)
  await press('Save')
  await refusal(dialog, 'This token may only look')
  await field('Address of its panel').fill(main.site)
  await field('API token of its panel').fill(main.token)
  await press('Save')
  await refusal(dialog, 'This is the address of this very panel')
  await field('Address of its panel').fill(node.site)
  await field('API token of its panel').fill(node.token)
  await press('Save')
  await until(async () => !(await dialog.count()))
  await row('Frankfurt').getByText('Online').waitFor()
  await choose('Frankfurt', 'Edit')
  await field('Comment').fill('rented')
  const [{ id }] = await main.get('nodes/list')
  await main.post(`nodes/setEnable/${id}`, { enable: false })
  await finish()
  const [{ remark, enable }] = await main.get('nodes/list')
  assert.deepEqual([remark, enable], ['rented', false], 'what was changed elsewhere stays')
  await main.post(`nodes/setEnable/${id}`, { enable: true })
  await row('Frankfurt').getByText('Online').waitFor()
  await choose('Frankfurt', 'Panel update')
  await agree('updates itself', 'Update 1 panel')
  await told('Frankfurt: no updater installed')

  await page.getByRole('link', { name: 'Inbounds' }).first().click()
  await press('Add inbound')
  await field('Name').fill('abroad')
  await field('Node').selectOption('Frankfurt')
  await finish()
  await row('abroad').locator('td').getByText('Frankfurt').last().waitFor()

  const taken = new URL(node.site).port
  await choose('abroad', 'Edit')
  await field('Port').fill(taken)
  await finish()
  await row('abroad').getByText(`The node refuses it: port ${taken} (tcp) already used`).waitFor()
  await page.getByRole('link', { name: 'Nodes' }).click()
  await row('Frankfurt').getByRole('link', { name: 'Refused inbounds: 1' }).waitFor()
  await page.getByRole('link', { name: 'Overview' }).click()
  await page.getByText('Not everything works').waitFor()
  await node.kill()
  await page.getByRole('link', { name: 'Nodes' }).first().click()
  await row('Frankfurt').getByText('Not reachable').waitFor()
  const phone = await visit('panel/inbounds', { panel: main, phone: true })
  await phone.locator('tbody .name').getByText('Not reachable').waitFor()
  await choose('Frankfurt', 'Delete')
  await agree('Nodes that still have inbounds here are not deleted.', 'Delete 1 node')
  await told('Frankfurt')
  await page.getByRole('link', { name: 'Clients' }).click()
  await press('Add client')
  await field('Name').fill('anna')
  await press('Save')
  await told('The node gets the change as soon as it can be reached.')
})

test('a node that answers still tells what is wrong with its core, and is down only if that serves nobody', async () => {
  const { troublesOf } = await load('src/lib/nodes.ts')
  const cases = [
    ['running', '', ''],
    ['running', 'left out: inbound "a": no port', 'core.trouble.partial inbound "a": no port'],
    ['running', 'left out: outbound "b": no key', 'core.trouble.detours outbound "b": no key'],
    ['running', 'no such geosite', 'core.trouble.outdated no such geosite'],
    ['error', 'exit status 23', 'node.coreDown exit status 23 (down)'],
  ]
  for (const [xrayState, xrayError, told] of cases) {
    const troubles = troublesOf({ enable: true, status: 'online', xrayState, xrayError })
    assert.equal(troubles.map(({ text, reason, isDown }) => `${text} ${reason}${isDown ? ' (down)' : ''}`).join(), told)
  }
})

test('a node whose path looks like a page is added and edited', async () => {
  const [main, node] = await Promise.all([
    startPanel({ withCore: false }),
    startPanel({ withCore: false, basePath: '/panel/' }),
  ])
  const page = await visit('panel/nodes', { panel: main })
  const { press, field, dialog, finish, choose, row } = operate(page)
  const add = async (name) => {
    await press('Add node')
    await field('Address of its panel').fill(node.site)
    await field('API token of its panel').fill(node.token)
    await field('Name').fill(name)
    await press('Save')
    await press('Connect anyway')
  }
  await add('Frankfurt')
  await row('Frankfurt').waitFor()
  await choose('Frankfurt', 'Edit')
  await field('Comment').fill('rented')
  await finish()
  assert.equal((await main.get('nodes/list'))[0].remark, 'rented')

  await page.route('**/nodes/list', (route) => route.abort())
  await add('Paris')
  await refusal(dialog, 'one of your nodes already')
})

test('the certificates of main panels are not forgotten by a stray click', async () => {
  const panel = await startPanel({ withCore: false })
  const page = await visit('panel/nodes', { panel })
  const { press, more } = operate(page)
  await more('Mutual TLS')
  await press('Save')
  await page.getByText('accepts no main panel by its certificate').waitFor()
  await press('Clear')
  await page.getByText('Some changes take effect after a restart').first().waitFor()
})

test('who changes an inbound in the first seconds of an outage of its node hears that it waits', async () => {
  const [main, node] = await Promise.all([startPanel({ withCore: false }), startPanel({ withCore: false })])
  await addNode(main, 'Frankfurt', node)
  const [{ id: nodeId }] = await main.get('nodes/list')
  await addInbound(main, 'abroad', 'vless', { nodeId })
  const page = await visit('panel/nodes', { panel: main })
  const { finish, field, choose, told, row } = operate(page)
  await row('Frankfurt').getByText('Online').waitFor()
  await until(async () => !(await main.get('nodes/list'))[0].configDirty)
  await page.getByRole('link', { name: 'Inbounds' }).first().click()
  await choose('abroad', 'Edit')
  await field('Name').fill('far away')
  node.freeze()
  await finish()
  await told('The node gets the change as soon as it can be reached.')
})
