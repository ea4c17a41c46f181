// Two operators on lines that break all the time: what they do is done, and only once.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { badLine } from './badLine.mjs'
import { visit } from './browser.mjs'
import { operate } from './operator.mjs'
import { password, startPanel, until, username } from './panel.mjs'
import { addClients, addInbound, DAY } from './samples.mjs'

/** As somebody does who is told that no answer came. */
async function insist(act) {
  for (;;) {
    try {
      return await act()
    } catch (error) {
      if (!/does not answer/.test(error.message)) throw error
    }
  }
}

/** Saves a new client; his links follow. */
async function insistOnAdding({ dialog, press, finish }) {
  const links = dialog.getByRole('heading', { name: /^Links of/ })
  const refusal = dialog.getByRole('alert').getByText('does not answer')
  do {
    await press('Save')
    await until(async () => (await links.count()) || (await refusal.count()))
  } while (!(await links.count()))
  await finish('Close')
}

async function logIn(page) {
  await page.getByLabel('User name').fill(username)
  await page.getByLabel('Password').fill(password)
  const refusal = page.getByRole('alert').getByText('does not answer')
  const isIn = () => page.getByRole('navigation', { name: 'Menu' }).isVisible()
  for (let told = true; told;) {
    await page.getByRole('button', { name: 'Log in' }).click()
    await until(async () => (await isIn()) || refusal.isVisible())
    told = !(await isIn())
  }
}

test('a day of work over lines that break is done once', async () => {
  const panel = await startPanel({ withCore: false })
  const inbound = await addInbound(panel, 'main')
  const expiryTime = Date.now() + DAY
  const names = ['anna', 'ben']
  await addClients(
    panel,
    [inbound],
    names.map((email) => ({ email, expiryTime })),
  )

  const lines = []
  async function work(name, index) {
    const line = await badLine(panel, Number(process.env.SEED ?? 1) + index)
    lines.push(line)
    const page = await visit('panel/clients', { panel: { ...panel, site: line.site }, loggedIn: false })
    await logIn(page)
    const on = operate(page)
    for (let time = 0; time < 5; time++) {
      await on.choose(name, 'Extend time and traffic')
      await on.field('Days to add').fill('30')
      await insist(() => on.finish('Extend'))
    }
    await on.press('Add client')
    await on.field('Name').fill(`friend-of-${name}`)
    await insistOnAdding(on)

    await page.goto(`${line.site}panel/subscriptions/hosts`)
    await on.press('Add host')
    await on.field('Name').fill(`host of ${name}`)
    await on.field('Addresses').fill(`${name}.example`)
    await insist(on.finish)
  }
  await Promise.all(names.map(work))

  const clients = await panel.get('clients/list')
  assert.deepEqual(clients.map(({ email }) => email).sort(), ['anna', 'ben', 'friend-of-anna', 'friend-of-ben'])
  for (const client of clients.filter(({ email }) => names.includes(email)))
    assert.equal((client.expiryTime - expiryTime) / DAY, 150, client.email)
  const hosts = await panel.get('hosts/list')
  assert.deepEqual(hosts.map(({ remark }) => remark).sort(), ['host of anna', 'host of ben'])
  assert.ok(lines.every(({ cuts }) => cuts > 2))
})
