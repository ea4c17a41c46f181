import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { load } from './load.mjs'
import { password, startPanel, until, username } from './panel.mjs'

const { codeAt } = await load('src/lib/totp.ts')
const visitAccount = async () => visit('panel/account', { panel: await startPanel({ withCore: false }) })

test('one-time codes are those of the standard', () => {
  const secret = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ' // "12345678901234567890"
  const known = [
    [59, '287082'],
    [1111111109, '081804'],
    [20000000000, '353130'],
  ]
  for (const [second, code] of known) assert.equal(codeAt(secret, second * 1000), code)
})

test('a token is shown once, can be switched off and deleted', async () => {
  const page = await visitAccount()
  await page.getByRole('button', { name: 'Create token' }).click()
  const form = page.getByRole('dialog', { name: 'Create token' })
  await form.getByLabel('Name').fill('backup script')
  await form.getByLabel('Read only').check()
  await page.route('**/setting/apiTokens', (route) => route.fulfill({ body: '' })) // the list fails, and not the token
  await form.getByRole('button', { name: 'Create token' }).click()

  const once = page.getByRole('dialog', { name: 'backup script' })
  const token = await once.locator('code').innerText()
  await page.unroute('**/setting/apiTokens')
  assert.equal(token.length, 48)
  const headers = { Authorization: `Bearer ${token}` }
  const knock = async () => (await fetch(new URL('api/setting/apiTokens', page.url()), { headers })).status
  assert.equal(await knock(), 403, 'known, but not for this route')
  await once.getByRole('button', { name: 'I have copied it' }).click()
  await page.reload()
  await page.getByText('backup script').waitFor()
  assert.ok(!(await page.content()).includes(token))

  const enabled = page.getByRole('switch', { name: 'backup script' })
  await enabled.click()
  await page.keyboard.press('Escape')
  assert.deepEqual([await enabled.isChecked(), await knock()], [true, 403])
  await enabled.click()
  await page.getByRole('dialog').getByRole('button', { name: 'Disable token' }).click()
  await until(async () => (await knock()) === 401)
  await page.reload()
  assert.equal(await enabled.isChecked(), false)
  await page.getByRole('button', { name: 'Delete token backup script' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete token' }).click()
  await page.getByText('backup script').waitFor({ state: 'detached' })
})

test('two-factor login starts with a right code only, is asked for at the login, and ends with a code', async () => {
  const page = await visitAccount()
  await page.getByRole('button', { name: 'Set up' }).click()
  const dialog = page.getByRole('dialog')
  const secret = (await dialog.locator('code').innerText()).replaceAll(' ', '')
  /** In two halves, as some apps show and copy it. */
  const code = (milliseconds = 0) => codeAt(secret, Date.now() + milliseconds).replace(/^.../, '$& ')

  await dialog.getByRole('textbox').fill(codeAt(secret, 0))
  await dialog.getByRole('button', { name: 'Turn on' }).click()
  await dialog.getByText('Wrong code').waitFor()
  await dialog.getByRole('textbox').fill(code())
  await dialog.getByRole('button', { name: 'Turn on' }).click()

  // One lost answer must not have the login go without the code, or the right password would be called wrong.
  await page.getByLabel('Two-factor code').waitFor()
  await page.route('**/getTwoFactorEnable', (route) => route.abort(), { times: 1 })
  await Promise.all([page.waitForEvent('requestfailed'), page.reload()])
  await page.getByLabel('User name', { exact: true }).fill(username)
  await page.getByLabel('Password').fill(password)
  await page.getByRole('button', { name: 'Log in' }).click()
  const used = code()
  await page.getByLabel('Two-factor code').fill(used)
  await page.getByRole('button', { name: 'Log in' }).click()
  await page.getByRole('link', { name: 'Account' }).click()
  await page.getByRole('button', { name: 'Turn off' }).click()
  await dialog.getByLabel('Two-factor code').fill(used)
  await dialog.getByRole('button', { name: 'Turn off' }).click()
  await dialog.getByText('This code has been used already.').waitFor()
  await dialog.getByLabel('Two-factor code').fill(code(30_000))
  await dialog.getByRole('button', { name: 'Turn off' }).click()
  await page.getByRole('button', { name: 'Set up' }).waitFor()
})

test('new credentials need the old ones and end the session', async () => {
  const page = await visitAccount()
  const change = page.getByRole('button', { name: 'Change' })
  const fill = async (values) => {
    for (const [label, value] of Object.entries(values)) await page.getByLabel(label, { exact: true }).fill(value)
    await change.click()
  }
  assert.equal(await page.getByLabel('User name').inputValue(), username)
  await fill({ 'Current password': 'x', 'New password': 'abc', 'New password again': 'cab' })
  await page.getByText('The two passwords differ').waitFor()
  await page.getByText('8 characters at least').waitFor()
  await fill({ 'New password': 'new and long', 'New password again': 'new and long' })
  const refusal = page.getByRole('alert').getByText('The current username or password is invalid')
  await refusal.waitFor()
  await page.getByLabel('Current password').fill(password)
  await refusal.waitFor({ state: 'detached' })
  await change.click()
  await page.getByRole('button', { name: 'Log in' }).waitFor()
  await page.getByLabel('User name', { exact: true }).fill(username)
  await page.getByLabel('Password').fill('new and long')
  await page.getByRole('button', { name: 'Log in' }).click()
  await page.getByRole('link', { name: 'Account' }).waitFor()
})

test('who changes the password just as the panel dies is not told that it is wrong', async () => {
  const panel = await startPanel({ withCore: false })
  const page = await visit('panel/account', { panel })
  const fill = (label, value) => page.getByLabel(label, { exact: true }).fill(value)
  const change = page.getByRole('button', { name: 'Change' })
  await page.route(
    '**/updateUser',
    async (route) => {
      await route.fetch()
      await panel.kill()
      await route.abort()
    },
    { times: 1 },
  )
  await fill('Current password', password)
  await fill('New password', 'new and long')
  await fill('New password again', 'new and long')
  await change.click()
  await page.getByRole('alert').getByText('does not answer').waitFor()
  await panel.start()

  // The page finds by itself that the session has ended.
  const login = page.getByRole('dialog', { name: 'Please log in again' })
  await login.getByLabel('User name').fill(username)
  await login.getByLabel('Password').fill('new and long')
  await login.getByRole('button', { name: 'Log in' }).click()
  await login.waitFor({ state: 'detached' })
  await change.click()
  await page.waitForURL(`${panel.site}panel/`)
})
