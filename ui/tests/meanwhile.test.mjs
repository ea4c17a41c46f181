// A slow line, a second operator and the panel itself: what happens while a form is open, on its way or being saved.
import assert from 'node:assert/strict'
import { testsOf } from './operator.mjs'
import { until } from './panel.mjs'
import { addClients, addInbound, changeTemplate, DAY, enforceLimits, GB, templateOf } from './samples.mjs'

const onInbounds = testsOf('panel/inbounds')
const onClients = testsOf('panel/clients')
const onHosts = testsOf('panel/subscriptions/hosts')
const onBalancers = testsOf('panel/subscriptions/balancers')
const onOutbounds = testsOf('panel/outbound')
const onCore = testsOf('panel/xray')
const onRouting = testsOf('panel/routing')
const onSettings = testsOf('panel/settings')

/**
 * Holds back all requests to this path, as a list may ask again by itself. Call the answer to let them through and wait
 * until the page has dealt with them.
 */
async function hold(page, path) {
  let release
  const released = new Promise((resolve) => (release = resolve))
  const held = []
  await page.route(
    (url) => url.pathname.includes(path),
    async (route) => {
      const key = route.request().headers()['idempotency-key']
      if (key && held.some((one) => one.headers()['idempotency-key'] === key)) return // the page withdraws its repeat
      held.push(route.request())
      await released
      await route.continue()
    },
  )
  return async () => {
    await until(() => held.length)
    release()
    for (const request of held) await (await request.response()).finished()
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  }
}

/** The panel does what the next request to this path asks for, but the page never learns of it. */
const loseAnswer = (page, path) =>
  page.route(`**/${path}`, (route) => route.fetch().then(() => route.fulfill({ body: '' })), { times: 1 })

const quota = 12_345_678_901
async function addSome(panel) {
  const ids = [await addInbound(panel, 'main'), await addInbound(panel, 'web', 'vmess')]
  await addClients(panel, ids.slice(0, 1), [{ email: 'anna', totalGB: quota, used: GB }, 'ben'])
  await panel.post('hosts/add', { remark: 'cdn', inboundIds: ids, hosts: ['a.example'] })
}
const clientOf = async (panel, email) => (await panel.get(`clients/get/${email}`)).client

onInbounds('a stored inbound that comes late does not get into the form for a new one', addSome, async (on) => {
  await on.row('main').waitFor()
  const arrive = await hold(on.page, 'inbounds/get/1')
  await on.choose('main', 'Edit')
  await on.press('Add inbound')
  await on.field('Name').fill('brand new')
  await arrive()
  await on.dialog.getByRole('heading', { name: 'Add inbound' }).waitFor()
  await on.finish()
  await on.lists('main', 'web', 'brand new')
})

onClients('a stored client that comes late does not take the place of what is being typed', addSome, async (on) => {
  const arrive = await hold(on.page, 'clients/get/anna')
  await on.choose('anna', 'Edit')
  await on.press('Add client')
  await on.field('Name').fill('carla')
  await arrive()
  assert.equal(await on.field('Name').inputValue(), 'carla')
})

onClients('a client keeps what was changed elsewhere while its form was open', addSome, async (on) => {
  const extend = (more) => on.panel.post('clients/bulkAdjust', { emails: ['anna'], addBytes: GB, ...more })
  await on.choose('anna', 'Edit')
  await on.unfold('Group and notes')
  await on.field('Comment').fill('new')
  await extend()
  await on.finish()
  const { comment, totalGB } = await clientOf(on.panel, 'anna')
  assert.deepEqual([comment, totalGB], ['new', quota + GB])

  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('50')
  await extend()
  await on.press('Save')
  await on.dialog.getByText('also changed elsewhere').waitFor()
  await on.page.keyboard.press('Escape')
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, quota + 2 * GB)
  await on.press('Save')
  await on.agree('also changed elsewhere', 'Overwrite')
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, 50 * GB)
})

onClients('a client that reaches its quota while that is raised stays on', addSome, async (on) => {
  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('50')
  await on.panel.post('clients/updateTraffic/anna', { upload: 0, download: 20 * GB })
  await enforceLimits(on.panel)
  assert.equal((await clientOf(on.panel, 'anna')).enable, false)
  await on.finish()
  await enforceLimits(on.panel)
  assert.equal((await clientOf(on.panel, 'anna')).enable, true)
})

onClients('corrected traffic leaves the other counter as it is by now', addSome, async (on) => {
  await on.choose('anna', 'Correct traffic')
  await on.field('Sent').fill('3')
  await on.panel.post('clients/updateTraffic/anna', { upload: 0, download: 7 * GB })
  await on.finish()
  const { up, down } = await on.panel.get('clients/traffic/anna')
  assert.deepEqual([up, down], [3 * GB, 7 * GB])
})

onInbounds('an inbound keeps what was changed elsewhere while its form was open', addSome, async (on) => {
  await on.choose('web', 'Edit')
  await on.field('Name').fill('site')
  const stored = await on.panel.get('inbounds/get/2')
  await on.panel.post('inbounds/update/2', { ...stored, expiryTime: Date.now() + DAY, total: 9 * GB })
  await on.finish()
  const { remark, total } = await on.panel.get('inbounds/get/2')
  assert.deepEqual([remark, total], ['site', 9 * GB])
})

onHosts('a host group keeps what was changed elsewhere while its form was open', addSome, async (on) => {
  const [{ groupId }] = await on.panel.get('hosts/list')
  await on.choose('cdn', 'Edit')
  await on.field('Name').fill('proxy')
  const stored = await on.panel.get(`hosts/get/${groupId}`)
  await on.panel.post(`hosts/update/${groupId}`, { ...stored, hosts: ['b.example'], isDisabled: true })
  await on.finish()
  const [{ remark, hosts, isDisabled }] = await on.panel.get('hosts/list')
  assert.deepEqual([remark, hosts, isDisabled], ['proxy', ['b.example'], true])
})

const balancer = { remark: 'Auto', strategy: 'random', inboundIds: [1], sortOrder: 1, enabled: true }
async function addBalancer(panel) {
  await addSome(panel)
  await panel.post('sub-balancers', balancer)
}
onBalancers('a balancer keeps what was changed elsewhere while its form was open', addBalancer, async (on) => {
  await on.choose('Auto', 'Edit')
  await on.field('Name').fill('Fastest')
  await on.panel.post('sub-balancers/1', { ...balancer, inboundIds: [1, 2], enabled: false })
  await on.finish()
  const [{ remark, inboundIds, enabled }] = await on.panel.get('sub-balancers')
  assert.deepEqual([remark, inboundIds, enabled], ['Fastest', [1, 2], false])
})

const list = { remark: 'list', url: 'http://127.0.0.1:9/', allowPrivate: true, enabled: false, updateInterval: 600 }
const addList = (panel) => panel.post('xray/outbound-subs', list)
onOutbounds('a list of outbounds keeps what was changed elsewhere while its form was open', addList, async (on) => {
  await on.page.getByRole('button', { name: /^list/ }).click()
  await on.field('Name').fill('mine')
  await on.panel.post('xray/outbound-subs/1', { ...list, updateInterval: 1200 })
  await on.finish()
  const [{ remark, updateInterval }] = await on.panel.get('xray/outbound-subs')
  assert.deepEqual([remark, updateInterval], ['mine', 1200])
})

onClients('nothing can be typed into a form that is being saved', addSome, async (on) => {
  await on.choose('anna', 'Edit')
  const field = on.field('Traffic quota')
  await field.fill('5')
  const arrive = await hold(on.page, 'clients/update/anna')
  await field.press('Enter')
  await on.dialog.locator('button:disabled').first().waitFor()
  await on.page.keyboard.type('0')
  assert.equal(await field.inputValue(), '5')
  await arrive()
  await on.dialog.waitFor({ state: 'detached' })
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, 5 * GB)
})

onClients('an extension whose answer was lost is made once, however often it is asked for', addSome, async (on) => {
  await on.choose('anna', 'Extend time and traffic')
  await on.field('Traffic to add').fill('5')
  await loseAnswer(on.page, 'clients/bulkAdjust')
  await assert.rejects(on.finish('Extend'), /may have been made/)
  await on.finish('Extend')
  await on.told('at the first try')
  await on.row('anna').getByText('16.5 GB').waitFor()
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, quota + 5 * GB)

  await on.choose('anna', 'Extend time and traffic')
  await on.field('Traffic to add').fill('5')
  await on.finish('Extend')
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, quota + 10 * GB, 'this was another extension')
})

onClients('what was done without an answer and undone since can be done once more', addSome, async (on) => {
  const disable = async () => {
    await on.choose('anna', 'Disable')
    await on.press('Disable 1 client')
  }
  const isEnabled = async () => (await clientOf(on.panel, 'anna')).enable
  await loseAnswer(on.page, 'clients/bulkDisable')
  await disable()
  await on.told('may have been made')
  await on.choose('anna', 'Enable')
  await until(isEnabled)
  await disable()
  await until(async () => !(await isEnabled()))

  await on.panel.post('clients/bulkEnable', { emails: ['anna'] })
  await loseAnswer(on.page, 'clients/bulkDisable')
  await disable()
  await on.told('may have been made')
  await on.panel.post('clients/bulkEnable', { emails: ['anna'] }) // a partner, of whom this page can't know
  await on.page.evaluate(() => notices.clear())
  await disable()
  await on.told('at the first try')
  assert.equal(await isEnabled(), true)
  await disable()
  await until(async () => !(await isEnabled()))
})

onClients('a save whose line has died goes over another', addSome, async (on) => {
  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('5')
  await on.page.route('**/clients/update/anna*', () => {}, { times: 1 })
  await on.finish()
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, 5 * GB)
})

onClients(
  'what was done before the panel was killed is not done again, and who asks is sent to look',
  addSome,
  async (on) => {
    await on.select('anna', 'ben')
    await on.more('Extend time and traffic')
    await on.field('Traffic to add').fill('5')
    await loseAnswer(on.page, 'clients/bulkAdjust')
    await assert.rejects(on.finish('Extend 2 clients'), /may have been made/)
    await on.panel.kill()
    await on.panel.start()
    await on.finish('Extend 2 clients')
    await on.told('look what came of it')
    assert.equal((await clientOf(on.panel, 'anna')).totalGB, quota + 5 * GB)
    on.page.faults.length = 0 // the panel was away
  },
)

onClients('a panel that is too busy to answer is asked the same once more', addSome, async (on) => {
  const keys = []
  on.page.on('request', (one) => one.url().endsWith('bulkDisable') && keys.push(one.headers()['idempotency-key']))
  const busy = { status: 503, json: { success: false, msg: 'busy' } }
  await on.page.route('**/clients/bulkDisable', (route) => route.fulfill(busy), { times: 1 })
  const disable = async () => {
    await on.choose('anna', 'Disable')
    await on.press('Disable 1 client')
  }
  await disable()
  await on.told('may have been made')
  await disable()
  await on.row('anna').getByText('Disabled').waitFor()
  assert.deepEqual([keys.length, new Set(keys).size], [2, 1])
  on.page.faults.length = 0
})

onCore('settings of the core whose answer was lost count as saved', addSome, async (on) => {
  await on.page.getByLabel('Log level').selectOption('info')
  await loseAnswer(on.page, 'xray/update')
  await on.press('Save')
  await on.page.getByRole('region', { name: 'Save' }).waitFor({ state: 'detached' })
})

onClients('a list asks again when its answer was lost', addSome, async (on) => {
  await on.row('anna').waitFor()
  await loseAnswer(on.page, 'clients/list/paged*')
  await on.page.getByLabel('Search').fill('ben')
  await on.lists('ben')
})

onClients('clients that were made without an answer count as made in the next try', addSome, async (on) => {
  await on.more('Add several clients')
  await on.dialog.getByLabel('main').check()
  await loseAnswer(on.page, 'clients/bulkCreate')
  await assert.rejects(on.finish(), /may have been made/)
  await on.finishAdding()
  await on.told('at the first try')
})

onClients('a form can be left when its save gets no answer, which then disturbs no other', addSome, async (on) => {
  await on.page.clock.install()
  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('5')
  const arrive = await hold(on.page, 'clients/update/anna')
  await on.press('Save')
  await on.dialog.locator('button:disabled').first().waitFor()
  await on.page.clock.fastForward(15_000)
  await on.dialog.getByText('may have been made').waitFor()
  await on.press('Discard changes')
  await on.choose('ben', 'Edit')
  await on.field('Traffic quota').fill('7')
  await arrive()
  await on.row('anna').getByText('5 GB').waitFor()
  assert.equal(await on.field('Traffic quota').inputValue(), '7')
})

onClients('nothing is asked or sent for a form that was left', addSome, async (on) => {
  await on.page.clock.install()
  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('5')
  await on.panel.post('clients/bulkAdjust', { emails: ['anna'], addBytes: GB })
  let arrive
  const late = new Promise((resolve) => (arrive = resolve))
  await on.page.route('**/clients/get/anna?*', (route) => late.then(() => route.continue()).catch(() => {})) // withdrawn
  await on.press('Save')
  await on.dialog.locator('button:disabled').first().waitFor()
  await on.page.clock.fastForward(15_000)
  await on.press('Discard changes')
  await on.choose('ben', 'Edit')
  arrive()
  await on.told('Not saved')
  assert.equal(await on.page.getByText('also changed elsewhere').count(), 0)
  assert.equal((await clientOf(on.panel, 'anna')).totalGB, quota + GB)
  assert.equal((await clientOf(on.panel, 'ben')).totalGB, 0)
})

onClients('links of other servers are kept beside those that were saved elsewhere', addSome, async (on) => {
  const [first, mine, others] = ['a', 'b', 'c'].map((name) => `vless://${name}@other.example:443#${name}`)
  const stored = async () => (await on.panel.get('clients/get/anna')).externalLinks.map(({ value }) => value)
  const save = (...values) =>
    on.panel.post('clients/anna/externalLinks', {
      externalLinks: values.map((value) => ({ kind: 'link', value, enable: true })),
    })
  await on.choose('anna', 'External links')
  await on.press('Add link')
  await on.field('Link or subscription address').fill(first)
  await save(others)
  await on.finish()
  assert.deepEqual(await stored(), [others, first])

  await on.choose('anna', 'External links')
  await on.field('Link or subscription address').first().fill(mine)
  await save(`${others}2`, first)
  await on.press('Save')
  await on.agree(`${others}2`, 'Overwrite')
  assert.deepEqual(await stored(), [mine, first])
})

// Ann is asked a question; Ben saves something else; Ann agrees.

onClients('who overwrites a value leaves the others that were saved during the question', addSome, async (on) => {
  const { client } = await on.panel.get('clients/get/anna')
  const ben = (more) => on.panel.post('clients/update/anna', { ...client, id: client.uuid, ...more })
  await on.choose('anna', 'Edit')
  await on.field('Traffic quota').fill('50')
  await ben({ totalGB: 13 * GB })
  await on.press('Save')
  await on.dialog.getByText(/Traffic quota: .?13 GB/).waitFor()
  await ben({ totalGB: 13 * GB, comment: 'paid' })
  await on.agree('also changed elsewhere', 'Overwrite')
  const { totalGB, comment } = await clientOf(on.panel, 'anna')
  assert.deepEqual([totalGB, comment], [50 * GB, 'paid'])
})

onInbounds('who agrees to void links leaves what was saved during the question', addSome, async (on) => {
  const stored = await on.panel.get('inbounds/get/1')
  await on.choose('main', 'Edit')
  await on.field('Port').fill('8443')
  await on.press('Save')
  await on.dialog.getByText('Changed: Port.').waitFor()
  await on.panel.post('inbounds/update/1', { ...stored, remark: 'Berlin', total: 9 * GB })
  await on.agree('Changed: Port.', 'Save and invalidate links')
  const { remark, total, port } = await on.panel.get('inbounds/get/1')
  assert.deepEqual([remark, total, port], ['Berlin', 9 * GB, 8443])
})

onCore('who overwrites a part of the template leaves what was saved during the question', addSome, async (on) => {
  await on.page.getByLabel('Log level').selectOption('info')
  await changeTemplate(on.panel, ({ log }) => (log.loglevel = 'error'))
  await on.press('Save')
  await on.dialog.getByText('Log level: error (here: info)').waitFor()
  const news = { domain: ['domain:news.example'], outboundTag: 'direct' }
  await changeTemplate(on.panel, ({ routing }) => routing.rules.push(news))
  await on.agree('also changed elsewhere', 'Overwrite')
  await on.page.getByRole('region', { name: 'Save' }).waitFor({ state: 'detached' })
  const { log, routing } = await templateOf(on.panel)
  assert.deepEqual([log.loglevel, routing.rules.at(-1)], ['info', news])
})

onCore('nobody is asked about the template on a page that he has opened since', addSome, async (on) => {
  await on.page.getByLabel('Log level').selectOption('info')
  await changeTemplate(on.panel, ({ log }) => (log.loglevel = 'error'))
  const arrive = await hold(on.page, 'panel/api/xray/')
  await on.press('Save')
  await on.page.getByRole('link', { name: 'Clients' }).click()
  await on.choose('anna', 'Edit')
  await on.dialog.waitFor()
  await arrive()
  assert.equal(await on.page.getByRole('dialog').count(), 1)
  assert.equal((await templateOf(on.panel)).log.loglevel, 'error')
})

const addNews = (panel) =>
  changeTemplate(panel, ({ routing }) =>
    routing.rules.push({ comment: 'News', domain: ['full:news.example', 'full:a.example'], outboundTag: 'direct' }),
  )
onRouting('who would overwrite a rule reads which one, and what it says now', addNews, async (on) => {
  const editNews = async (domains) => {
    await on.page.getByRole('button', { name: /News/ }).click()
    await on.field('Domains').fill(domains)
    await on.finish('Apply')
  }
  await editNews('full:news.example\nfull:b.example')
  await changeTemplate(on.panel, ({ routing }) => {
    Object.assign(routing.rules.at(-1), { domain: ['full:news.example', 'full:c.example'], outboundTag: 'blocked' })
  })
  await on.press('Save')
  for (const words of ['News · Domains: full:c.example (here: full:b.example)', 'blocked (here: direct)'])
    await on.dialog.getByText(words).waitFor()
  await on.press('Cancel')

  await changeTemplate(on.panel, ({ routing }) => routing.rules.pop())
  await on.press('Save')
  await on.agree('News: deleted (here: changed)', 'Overwrite')
  await on.page.getByRole('region', { name: 'Save' }).waitFor({ state: 'detached' })
  assert.deepEqual((await templateOf(on.panel)).routing.rules.at(-1).domain, ['full:news.example', 'full:b.example'])
})

onSettings('who changes the same setting as somebody else is asked', addSome, async (on) => {
  const save = () => on.page.getByRole('region', { name: 'Save' }).getByRole('button', { name: 'Save' }).click()
  await on.page.locator('#set-pageSize').fill('40')
  await on.page.locator('#set-expireDiff').fill('5')
  await on.panel.post('setting/update', { pageSize: 60, trafficDiff: 7 })
  await save()
  await on.dialog.getByText(': 60').waitFor()
  await on.page.keyboard.press('Escape')
  assert.equal((await on.panel.post('setting/all')).pageSize, 60)
  await save()
  await on.agree('also changed elsewhere', 'Overwrite')
  await on.page.getByRole('region', { name: 'Save' }).waitFor({ state: 'detached' })
  const { pageSize, expireDiff, trafficDiff } = await on.panel.post('setting/all')
  assert.deepEqual([pageSize, expireDiff, trafficDiff], [40, 5, 7])
})

onClients('a new client whose form was left does not take the place of the next one', addSome, async (on) => {
  await on.page.clock.install()
  await on.press('Add client')
  await on.field('Name').fill('carla')
  await on.dialog.getByLabel('main').check()
  const arrive = await hold(on.page, 'clients/add')
  await on.press('Save')
  await on.dialog.locator('button:disabled').first().waitFor()
  await on.page.clock.fastForward(15_000)
  await on.dialog.getByText('may have been made').waitFor()
  await on.press('Discard changes')
  await on.press('Add client')
  await on.field('Name').fill('dora')
  await arrive()
  await on.row('carla').waitFor()
  await on.page.clock.runFor(1000)
  assert.equal(await on.field('Name').inputValue(), 'dora')
})

onClients('a slow list shows what has come, however often the clients change', addSome, async (on) => {
  await on.row('anna').waitFor()
  // Each answer takes longer than the time to the next question.
  await on.page.route('**/clients/list/paged*', async (route) => {
    const response = await route.fetch()
    await new Promise((resolve) => setTimeout(resolve, 2500))
    await route.fulfill({ response }).catch(() => {}) // the test may be over
  })
  let isOver = false
  const changing = (async () => {
    for (let tgId = 1; !isOver; tgId++) {
      await on.panel.post('clients/update/ben', { ...(await clientOf(on.panel, 'ben')), id: undefined, tgId })
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
  })()
  try {
    await on.page.getByLabel('Search').fill('ben')
    await on.lists('ben')
    await on.page.locator('.scroll[aria-busy=false]').waitFor({ timeout: 5000 })
  } finally {
    isOver = true
    await changing
  }
})

const isGone = 'Somebody may have deleted it meanwhile'

onClients(
  'who saves a client that somebody has deleted is told so, and can still read what he typed',
  addSome,
  async (on) => {
    await on.choose('ben', 'Edit')
    await on.field('Traffic quota').fill('50')
    await on.panel.post('clients/del/ben')
    await assert.rejects(on.finish(), new RegExp(isGone))
    assert.equal(await on.field('Traffic quota').inputValue(), '50')
  },
)

const rename = async (panel, email, to) =>
  panel.post(`clients/update/${email}`, { ...(await clientOf(panel, email)), id: undefined, email: to })

onClients(
  'who edits or deletes a client whom somebody has renamed meanwhile means him, and nobody else',
  addSome,
  async (on) => {
    await on.choose('ben', 'Edit')
    await on.field('Traffic quota').fill('50')
    await rename(on.panel, 'ben', 'benjamin')
    await rename(on.panel, 'anna', 'ben')
    await on.finish()
    await on.lists('benjamin', 'ben')
    const quotas = ['benjamin', 'ben'].map(async (name) => (await clientOf(on.panel, name)).totalGB)
    assert.deepEqual(await Promise.all(quotas), [50 * GB, quota])

    await on.select('ben')
    await on.press('Delete')
    await on.dialog.getByText('Delete: ben').first().waitFor()
    await rename(on.panel, 'ben', 'anna')
    await rename(on.panel, 'benjamin', 'ben')
    await on.press('Delete 1 client')
    await on.lists('ben')
  },
)

onClients('what is asked about a client is done to him, though another has his name by then', addSome, async (on) => {
  const before = [await clientOf(on.panel, 'anna'), await clientOf(on.panel, 'ben')]
  const idOf = { anna: before[0].id, ben: before[1].id }
  const current = (name) => on.panel.get(`clients/get/x?id=${idOf[name]}`)
  /** The two change names. */
  async function swap() {
    const [anna, ben] = [(await current('anna')).client.email, (await current('ben')).client.email]
    await rename(on.panel, anna, 'x')
    await rename(on.panel, ben, anna)
    await rename(on.panel, 'x', ben)
  }
  await on.choose('anna', 'New link and keys')
  await on.dialog.getByRole('button', { name: 'New link and keys' }).waitFor()
  await swap()
  await on.press('New link and keys')
  await on.dialog.getByRole('heading', { name: /^Links of/ }).waitFor()
  const { subId } = (await current('anna')).client
  await on.dialog.getByText(subId).first().waitFor()
  assert.notEqual(subId, before[0].subId)
  assert.equal((await current('ben')).client.subId, before[1].subId)
  await on.finish('Close')

  await on.choose('ben', 'Edit') // who is anna
  for (const inbound of ['main', 'web']) await on.dialog.getByLabel(inbound).click()
  for (const step of ['attach', 'detach'])
    await on.page.route(`**/${step}*`, (route) => swap().then(() => route.continue()), { times: 1 })
  await on.finish()
  assert.deepEqual([(await current('anna')).inboundIds, (await current('ben')).inboundIds], [[2], [1]])
})

const addGroup = async (panel) => {
  await addSome(panel)
  await panel.post('clients/groups/create', { name: 'trial' })
}

onClients('who moves clients into a group that somebody has renamed does not bring it back', addGroup, async (on) => {
  await on.select('anna')
  await on.more('Set group')
  await on.panel.post('clients/groups/rename', { oldName: 'trial', newName: 'test' })
  await on.field('Group').fill('trial')
  await assert.rejects(on.finish('Change 1 client'), /Somebody may have deleted it/)
  await on.field('Group').fill('fresh')
  await on.finish('Change 1 client')
  const groups = await on.panel.get('clients/groups')
  assert.deepEqual(
    groups.map(({ name }) => name),
    ['fresh', 'test'],
  )
})

onClients('an inbound that somebody deletes is not ticked any more', addSome, async (on) => {
  await on.press('Add client')
  await on.field('Name').fill('carla')
  for (const name of ['main', 'web']) await on.dialog.getByLabel(name).check()
  await on.panel.post('inbounds/del/2')
  await on.dialog.getByLabel('web').waitFor({ state: 'detached' })
  await on.finishAdding()
  assert.deepEqual((await on.panel.get('clients/get/carla')).inboundIds, [1])
})

onHosts('who saves a host group that somebody has deleted is told so', addSome, async (on) => {
  const [{ groupId }] = await on.panel.get('hosts/list')
  await on.choose('cdn', 'Edit')
  await on.field('Name').fill('proxy')
  await on.panel.post(`hosts/del/${groupId}`)
  await assert.rejects(on.finish(), new RegExp(isGone))
})

async function addHosts(panel) {
  await addInbound(panel, 'main')
  for (const remark of 'abcd') await panel.post('hosts/add', { groupId: remark, remark, inboundIds: [1] })
}
onHosts('who moves a host group moves nothing else, whatever the order is by then', addHosts, async (on) => {
  const order = async () => (await on.panel.get('hosts/list')).map(({ remark }) => remark).join(' ')
  const partner = async (route) => {
    await on.panel.post('hosts/add', { groupId: 'new', remark: 'new', inboundIds: [1] })
    await on.panel.post('hosts/reorder', { ids: ['d', 'a', 'new', 'c', 'b'] })
    await route.continue()
  }
  await on.page.route('**/hosts/reorder*', partner, { times: 1 })
  await on.choose('b', 'Move up')
  await until(async () => (await order()) === 'd b a new c')
})

onBalancers('a switch changes nothing but itself', addBalancer, async (on) => {
  await on.row('Auto').waitFor()
  const arrive = await hold(on.page, 'panel/api/sub-balancers') // the list learns of nothing
  await on.panel.post('sub-balancers/1', { ...balancer, inboundIds: [1, 2] })
  await on.row('Auto').getByRole('switch').click()
  await on.press('Disable balancer')
  await arrive()
  await until(async () => !(await on.panel.get('sub-balancers'))[0].enabled)
  assert.deepEqual((await on.panel.get('sub-balancers'))[0].inboundIds, [1, 2])
})

onSettings('what is typed while the settings are saved stays', addSome, async (on) => {
  const [rows, expiry] = ['#set-pageSize', '#set-expireDiff'].map((id) => on.page.locator(id))
  await rows.fill('40')
  const arrive = await hold(on.page, 'setting/update')
  await on.press('Save')
  await expiry.fill('5')
  await arrive()
  await on.page.getByText('Changed: 1.').waitFor()
  assert.deepEqual([await rows.inputValue(), await expiry.inputValue()], ['40', '5'])
  assert.equal((await on.panel.post('setting/all')).pageSize, 40)
})

onSettings('a refusal is told to who types on meanwhile, and does not take the cursor away', addSome, async (on) => {
  await on.page.locator('#set-webDomain').fill('http://a.example/')
  const arrive = await hold(on.page, 'setting/update')
  await on.press('Save')
  const expiry = on.page.locator('#set-expireDiff')
  await expiry.fill('5')
  await arrive()
  await on.page.getByText('Not saved: Only a host name').waitFor()
  assert.ok(await expiry.evaluate((input) => input === document.activeElement))
})

onClients('an edit that was refused leaves nothing behind', addSome, async (on) => {
  const moves = []
  on.page.on('request', (request) => /(at|de)tach\b/.test(request.url()) && moves.push(request.url()))
  await on.choose('anna', 'Edit')
  await on.dialog.getByLabel('web').check()
  await on.field('Name').fill('ben')
  await assert.rejects(on.finish(), /already in use/)
  await on.press('Discard changes')
  assert.deepEqual((await on.panel.get('clients/get/anna')).inboundIds, [1])
  assert.deepEqual(moves, [], 'leaving an inbound may restart the core')
})
