import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { operate } from './operator.mjs'
import { startPanel } from './panel.mjs'

test('an operation is found, filled in, tried, and copied for a shell', async () => {
  const panel = await startPanel({ withCore: false })
  await panel.post('clients/groups/create', { name: 'my family' })
  const page = await visit('panel/api-docs', { panel })
  await page.getByLabel('Search the API').fill('groups emails')
  const operation = page.locator('details').filter({ hasText: '/clients/groups/{name}/emails' })
  await operation.locator('summary').click()
  await operation.getByLabel('name').fill('my family')
  await operation.getByRole('button', { name: 'Send' }).click()
  await operation.getByRole('status').getByText('200').waitFor()
  assert.match(await operation.locator('pre').innerText(), /"success": true/)

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await operation.getByRole('button', { name: 'Copy as curl' }).click()
  await operate(page).told('Copied')
  const line = await page.evaluate(() => navigator.clipboard.readText())
  assert.match(
    line,
    /^curl -H "Authorization: Bearer \$TOKEN" 'http.*\/panel\/api\/clients\/groups\/my%20family\/emails'$/,
  )

  await page.getByLabel('Search the API').fill('clients update')
  const update = page.locator('details').filter({ hasText: '/clients/update/{email}' })
  await update.locator('summary').click()
  assert.match(await update.getByLabel('Body', { exact: true }).inputValue(), /"expiryTime": \d{13},/)
  await update.getByText('What the values mean').click()
  await update.getByText('the quota in bytes; 0: unlimited').waitFor()
})
