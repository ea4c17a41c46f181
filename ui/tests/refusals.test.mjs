// The panel names the value that a refusal is about; tests/api/refusals_test.cpp looks whether it does.
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { test } from 'node:test'
import { load } from './load.mjs'
import { membersOf, startPanel, takenBy } from './panel.mjs'

const panel = await startPanel({ withCore: false })
const forms = JSON.parse(await readFile(new URL('refusals.json', import.meta.url)))
const { refused } = await load('src/parts/form.ts')
const { setLanguage } = await load('src/lib/i18n.svelte.ts')

const inbounds = ['vless', 'wireguard'].map((protocol, index) => ({
  id: index + 1,
  protocol,
  port: index,
  remark: protocol,
  enable: true,
  tlsFlowCapable: true,
}))

/** The sections of each form with these values. */
const sectionsOf = {
  client: async (values) => {
    const { clientSections } = await load('src/pages/clients/form.ts')
    const { newClient } = await load('src/pages/clients/client.ts')
    return clientSections({ ...newClient([]), ...values }, { inbounds, groups: [], hosts: [] }, {})
  },
  inbound: async (values) => (await load('src/pages/inbounds/form.ts')).inboundSections(values, []),
  host: async (values) => (await load('src/pages/hosts/form.ts')).hostSections(values, inbounds),
  balancer: async (values) => {
    const { balancerFields } = await load('src/pages/balancers/balancer.ts')
    return [{ values, fields: balancerFields(inbounds) }]
  },
  node: async (values) => (await load('src/pages/nodes/form.ts')).nodeSections({ url: '', ...values }, [], () => {}),
  token: async (values) => [{ values, fields: (await load('src/pages/account/tokens.ts')).tokenFields }],
  setting: async (values) => {
    const { allSettings } = await load('src/pages/settings/tabs.ts')
    return [{ values, fields: allSettings.map((setting) => ({ ...setting, when: undefined })) }]
  },
}

test('each refusal of the panel is told at a field of its form', async () => {
  await setLanguage('en-US')
  for (const [form, { values, refused: cases }] of Object.entries(forms)) {
    for (const [changes, field, rule] of cases) {
      const sections = await sectionsOf[form]({ ...values, ...changes })
      const found = refused(sections, { reason: 'no', fault: { field, rule, param: 'anna' } })
      const [told] = Object.values(found?.faults ?? {})
      assert.ok(told, `the form "${form}" has no field for ${field}`)
      assert.doesNotMatch(told, /[{}]/, `${form}, ${field}: a value is missing`)
      if (rule === 'format') assert.notEqual(told, 'no', `${form}, ${field}: only the panel's own words tell it`)
    }
  }
})

test('a refusal without a value of the form is told in its own words, at none of the fields', async () => {
  const sections = await sectionsOf.token({ name: 'shop' })
  for (const fault of [undefined, { field: 'port' }])
    assert.equal(refused(sections, { reason: 'no', fault }), undefined)
})

/** What forms leave out: the panel notes it, a list or another dialog changes it, or only callers of the API use it. */
const others = {
  inbound: [
    ...['id', 'up', 'down', 'lastTrafficResetTime', 'nodeId', 'originNodeGuid', 'certificates', 'clientStats'],
    ...['enable', 'fallbackParent', 'settings', 'streamSettings', 'sniffing'],
  ],
  host: ['groupId', 'sni', 'isDisabled', 'isHidden', 'sortOrder', 'nodeGuids', 'shuffleHost', 'security: reality'],
  balancer: ['id', 'enabled', 'memberWeights', 'createdAt', 'updatedAt'],
  node: ['id', 'enable', 'clearApiToken'],
  token: [],
}

test('each form offers all that the panel takes of its record, and every choice', async () => {
  for (const [form, left] of Object.entries(others)) {
    const { path, values } = forms[form]
    const fields = (await sectionsOf[form](values)).flatMap(({ fields }) => fields)
    const lacks = []
    for (const [key, { enum: choices = [] }] of Object.entries(await membersOf(panel, path.slice(1)))) {
      const field = fields.find((field) => field.key.replace(/-.*/, '') === key || field.names?.includes(key))
      if (!field) lacks.push(key)
      const isAsked = typeof field?.options === 'function' && !choices.length // the panel has its options
      if (field?.key !== key || !field.options || isAsked) continue
      const options = typeof field.options === 'function' ? await field.options() : field.options
      const isOffered = (choice) => !choice || options.some(({ value }) => value === choice)
      lacks.push(...choices.filter((choice) => !isOffered(choice)).map((choice) => `${key}: ${choice}`))
      const bare = options.filter(({ value, label }) => !value || value === label)
      if (bare.length < options.length) lacks.push(...bare.map(({ value }) => `a text for "${key}: ${value}"`))
    }
    assert.deepEqual(
      lacks.filter((one) => !left.includes(one)),
      [],
      `the form "${form}" lacks these`,
    )
  }
})

/** Fields whose values are sent within another member, or in another shape. */
const wrapped = {
  client: ['inboundIds', 'days', 'renewal'],
  inbound: ['decryption', 'encryption', 'enabled', 'destOverride', 'routeOnly'],
  balancer: ['weight-1', 'weight-2'],
}

test('the panel takes what each form sends', async () => {
  for (const [form, { path, values }] of Object.entries(forms)) {
    const taken = await takenBy(panel, path.slice(1).replace('ben', '{email}'))
    const fields = (await sectionsOf[form](values)).flatMap(({ fields }) => fields)
    const ignored = fields.filter(({ key, names = [key] }) => !names.some((name) => taken.includes(name)))
    assert.deepEqual(
      ignored.map(({ key }) => key),
      wrapped[form] ?? [],
      `the panel ignores these of the form "${form}"`,
    )
  }
})

test('a token can have every right that the panel knows, with words for each', async () => {
  await setLanguage('en-US')
  const { site, token } = panel
  const { msg } = await (
    await fetch(`${site}panel/api/setting/apiTokens/create`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ name: 'shop', scope: 'unknown' }),
    })
  ).json()
  const rights = [...msg.matchAll(/'([\w-]+)'/g)].map(([, right]) => right)
  const { tokenFields } = await load('src/pages/account/tokens.ts')
  const offered = tokenFields.find(({ key }) => key === 'scope').options()
  assert.deepEqual(offered.map(({ value }) => value).sort(), rights.sort())
  assert.ok(offered.every(({ value, label, note }) => label !== value && note))
})
