// The pages for those who work by keyboard, listen to a screen reader, or need the system's high contrast.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { visit } from './browser.mjs'
import { operate } from './operator.mjs'
import { startPanel, until } from './panel.mjs'
import { addClients, addInbound, addSamples } from './samples.mjs'

const sampled = await startPanel()
await addSamples(sampled, 30)

/** Runs in the page: why the eye can't find what has the focus, if so. */
function hiddenFocus() {
  const control = document.activeElement
  if (control === document.body) return ''
  const around = [control, control.closest('label'), control.closest('.cm-editor')?.parentElement].filter(Boolean)
  const edges = around.map((place) => [place, getComputedStyle(place)])
  const [place, edge] = edges.find(([, { outlineStyle }]) => outlineStyle !== 'none') ?? []
  const name = `${control.tagName} "${control.ariaLabel ?? control.textContent.trim()}"`
  if (!place || parseFloat(edge.outlineWidth) < 2) return `${name} has no edge`
  const reach = parseFloat(edge.outlineWidth) + parseFloat(edge.outlineOffset)
  const inner = place.getBoundingClientRect()
  for (let box = place.parentElement; box && !box.matches('dialog, body'); box = box.parentElement) {
    const { left, right } = box.getBoundingClientRect()
    const isCut = inner.left - reach < left - 1 && inner.right + reach > right + 1
    if (isCut && getComputedStyle(box).overflowX !== 'visible') return `The edge of ${name} is cut off`
  }
  return ''
}

/** Runs in the page: notes what a screen reader tells by itself, which is what comes into a place that was there. */
function listen() {
  window.heard = []
  const note = ({ target }) => {
    const place = (target instanceof Element ? target : target.parentElement)?.closest('[role=status]')
    if (place) heard.push(place.textContent.trim())
  }
  const all = { childList: true, characterData: true, subtree: true }
  new MutationObserver((changes) => changes.forEach(note)).observe(document, all)
}

const pages = {
  'panel/': 'figure',
  'panel/clients': 'tbody tr',
  'panel/inbounds': 'tbody tr',
  'panel/settings/notifications': '.setting',
  'panel/subscriptions': '.setting',
  'panel/routing': 'li',
  'panel/xray/json': '.cm-line',
  'panel/account': 'form',
}

test('whatever the Tab key reaches, and each item of a menu, has an edge while it has the focus', async () => {
  const page = await visit('panel/', { panel: sampled })
  for (const [path, content] of Object.entries(pages)) {
    await page.goto(sampled.site + path)
    await page.locator(content).first().waitFor()
    for (let steps = 0; steps < 40; steps++) {
      await page.keyboard.press('Tab')
      assert.equal(await page.evaluate(hiddenFocus), '', path)
    }
  }
  await page.goto(`${sampled.site}panel/clients`)
  await page.getByRole('button', { name: 'Actions' }).first().press('Enter')
  await page.locator('[role=menuitem]:focus').waitFor()
  for (const item of await page.getByRole('menuitem').all()) {
    assert.equal(await page.evaluate(hiddenFocus), '', await item.innerText())
    await page.keyboard.press('ArrowDown')
  }
})

test('in high contrast one sees what is switched on, chosen or used up', async () => {
  const page = await visit('panel/', { panel: sampled })
  await page.emulateMedia({ forcedColors: 'active' })
  const states = {
    '[role=switch]': (box) => (box.checked = !box.checked),
    '[aria-current]': (link) => link.removeAttribute('aria-current'),
    '[role=radiogroup] label:has(:checked)': (label) => (label.control.checked = false),
    '.bar > i:not([style*=" 0%"])': (used) => (used.style.width = 0),
  }
  const seen = new Set()
  for (const [path, content] of Object.entries(pages)) {
    await page.goto(sampled.site + path)
    await page.locator(content).first().waitFor()
    for (const [state, change] of Object.entries(states)) {
      const [one] = await page.locator(state).elementHandles()
      if (!one) continue
      const around = await one.evaluateHandle((element) => element.parentElement)
      const before = await around.screenshot({ animations: 'disabled' })
      await one.evaluate(change)
      assert.notDeepEqual(await around.screenshot({ animations: 'disabled' }), before, `${path}: ${state}`)
      seen.add(state)
    }
  }
  assert.deepEqual([...seen].sort(), Object.keys(states).sort())
})

test('what has the focus hands it on when it goes', async () => {
  const panel = await startPanel({ withCore: false })
  await addClients(panel, [await addInbound(panel, 'Home')], ['anna', 'hugo', 'leila', 'minh', 'olga'])
  const page = await visit('panel/clients?sort=email', { panel })
  const { lists, row, select } = operate(page)
  const isAt = (control) => until(() => control.evaluate((element) => element === document.activeElement))
  const actions = (name) => row(name).getByRole('button', { name: 'Actions' })
  async function remove(name) {
    await actions(name).press('Enter')
    await page.locator('[role=menuitem]:focus').waitFor()
    await page.keyboard.press('End')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').getByRole('button', { name: 'Delete 1 client' }).press('Enter')
  }
  await lists('anna', 'hugo', 'leila', 'minh', 'olga')
  await remove('hugo')
  await isAt(actions('leila'))
  await remove('olga')
  await isAt(actions('minh'))

  await select('anna', 'leila')
  await page.getByRole('region').getByRole('button', { name: 'Delete' }).press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete 2 clients' }).press('Enter')
  await lists('minh')
  await isAt(page.getByRole('button', { name: 'Filter' }))
  await remove('minh')
  await isAt(page.getByRole('button', { name: 'Add the first client' }))
})

test('in a form, what has just done its work hands the focus to no other control', async () => {
  const panel = await startPanel({ withCore: false })
  for (let index = 1; index <= 9; index++) await addInbound(panel, `Home ${index}`)
  const page = await visit('panel/clients?add=1', { panel })
  const { dialog, field } = operate(page)
  await dialog.getByText('Home 3').waitFor()
  const ticked = () => dialog.locator('[role=group] :checked').count()
  await dialog.getByRole('button', { name: 'Select all 9' }).press('Enter')
  assert.equal(await ticked(), 9)
  await dialog.getByText('9 selected').waitFor()
  await dialog.getByRole('button', { name: 'Clear selection' }).press('Enter')
  await page.waitForTimeout(1200) // whatever waits for an answer may have the focus back within a second
  await page.keyboard.press('Enter')
  assert.equal(await ticked(), 0)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Space')
  assert.equal(await ticked(), 1)
})

test('a screen reader tells what a search finds, how many are selected, and what a question asks', async () => {
  const panel = await startPanel({ withCore: false })
  await addClients(panel, [await addInbound(panel, 'Home')], ['anna', 'hugo', 'hugo-2'])
  const page = await visit('panel/clients', { panel, prepare: (page) => page.addInitScript(listen) })
  const { lists, select } = operate(page)
  const hears = (words) => until(() => page.evaluate((words) => heard.includes(words), words))
  await lists('hugo-2', 'hugo', 'anna')
  await page.getByLabel('Search').fill('hugo')
  await hears('1–2 of 2')
  await select('hugo')
  await hears('1 selected')
  await page.getByLabel('Search').fill('nobody')
  await hears('Nothing found')
  await page.getByRole('region').getByRole('button', { name: 'Delete' }).click()
  const about = (dialog) => document.getElementById(dialog.getAttribute('aria-describedby')).textContent
  assert.match(await page.getByRole('dialog').evaluate(about), /from all inbounds/)
})

test('a screen reader tells what became of a single client, which the page shows by itself', async () => {
  const panel = await startPanel({ withCore: false })
  await addClients(panel, [await addInbound(panel, 'Home')], ['anna', 'hugo'])
  const page = await visit('panel/clients', { panel, prepare: (page) => page.addInitScript(listen) })
  const { choose, field, finish } = operate(page)
  const hears = (words) =>
    until(() => page.evaluate((words) => heard.some((one) => words === one.replace(/[\u2066-\u2069]/g, '')), words))
  await choose('hugo', 'Disable')
  await finish('Disable 1 client')
  await hears('Disabled: hugo')
  await choose('anna', 'Edit')
  await field('Traffic quota').fill('5')
  await finish()
  await hears('Changed: anna')
})
