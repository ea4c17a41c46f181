import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { operate } from './operator.mjs'
import { startPanel, until } from './panel.mjs'
import { addClients, addInbound, GB } from './samples.mjs'

test('open pages show usage as it rises, who is online, and the client that is cut off', async () => {
  const panel = await startPanel()
  await addClients(panel, [await addInbound(panel, 'main')], [{ email: 'anna', totalGB: 10 * GB }, 'ben'])
  const [{ tag }] = await panel.get('inbounds/list')
  const page = await visit('panel/clients', { panel })
  page.setDefaultTimeout(30_000) // the first reading of the counters comes 10 s after the start
  const { row } = operate(page)
  await row('anna').getByText('0 B').waitFor()

  panel.core.download('anna', tag, 3 * GB)
  await row('anna').getByText('3 GB').waitFor()
  await row('anna').getByText('Online').waitFor()
  await page
    .getByRole('radiogroup')
    .getByText(/Online\s*1/)
    .waitFor()

  // What another change brings anew is older than what was told since.
  await page.evaluate(() => {
    window.seen = new Set()
    const look = () => document.querySelectorAll('tbody tr').forEach((row) => seen.add(row.innerText))
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true, characterData: true })
  })
  await panel.post('clients/bulkDisable', { emails: ['ben'] })
  await row('ben').getByText('Disabled').waitFor()
  assert.doesNotMatch(await page.evaluate(() => [...seen].filter((text) => text.includes('anna')).join()), /\b0 B/)
  await panel.post('clients/bulkEnable', { emails: ['ben'] })

  panel.core.download('anna', tag, 7 * GB)
  await row('anna').getByText('Used up').waitFor()
  await until(() => String(panel.core.users()) === `${tag} ben`)

  await page.getByRole('link', { name: 'Inbounds' }).click()
  await row('main').getByText('10 GB').waitFor()
  panel.core.download('ben', tag, 2 * GB)
  await row('main').getByText('12 GB').waitFor()
  assert.deepEqual(page.faults, [])
})
