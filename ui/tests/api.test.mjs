import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'

test('an operation is found, filled in, tried, and copied for a shell', async () => {
  const page = await visit('panel/api-docs')
  await page.getByLabel('Search the API').fill('history metric')
  const operation = page.locator('details').filter({ hasText: '/server/history/{metric}/{bucket}' })
  await operation.locator('summary').click()
  await operation.getByLabel('metric').fill('cpu')
  await operation.getByLabel('bucket').fill('2')
  await operation.getByRole('button', { name: 'Send' }).click()
  await operation.getByRole('status').getByText('200').waitFor()
  assert.match(await operation.locator('pre').innerText(), /"success": true/)

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await operation.getByRole('button', { name: 'Copy as curl' }).click()
  await page.getByText('Copied').waitFor()
  const line = await page.evaluate(() => navigator.clipboard.readText())
  assert.match(line, /^curl -H "Authorization: Bearer \$TOKEN" 'http.*\/panel\/api\/server\/history\/cpu\/2'$/)
})
