import assert from 'node:assert/strict'
import { testsOf } from './operator.mjs'
import { addClients, addInbound, GB } from './samples.mjs'

const onPage = testsOf('panel/groups')

async function addFamily(panel) {
  await addClients(panel, [await addInbound(panel, 'main')], [{ email: 'anna', group: 'family', used: GB }, 'ben'])
}

onPage('groups are made, renamed, reset and deleted, and their clients stay', addFamily, async (on) => {
  await on.press('Add group')
  await on.field('Name').fill('trial')
  await on.finish()
  await on.press('Add group')
  await on.field('Name').fill('trial')
  await assert.rejects(on.finish(), { message: 'This name is already in use' })
  await on.finish('Discard changes')

  await on.choose('family', 'Rename')
  await on.field('Name').fill('kith & kin')
  await on.finish()
  await on.lists('kith & kin', 'trial')
  await on.row('kith & kin').getByText('1 GB').waitFor()
  await on.choose('kith & kin', 'Reset traffic')
  await on.agree('The figures of the clients stay.', 'Reset traffic of 1 group')
  await on.row('kith & kin').getByText('0 B').waitFor()

  await on.choose('kith & kin', 'Clients')
  await on.lists('anna')
  await on.row('anna').getByText('1 GB').waitFor()
  await on.page.goBack()

  await on.select('kith & kin', 'trial')
  await on.press('Delete')
  await on.agree('Delete: kith & kin, trial', 'Delete 2 groups')
  await on.page.getByText('No groups yet').waitFor()
  assert.equal((await on.panel.get('clients/get/anna')).client.group, '')
})
