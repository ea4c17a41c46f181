// The panel names the value that a refusal is about; tests/api/refusals_test.cpp looks whether it does.
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { test } from 'node:test'
import { load } from './load.mjs'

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
    }
  }
})

test('a refusal without a value of the form is told in its own words, at none of the fields', async () => {
  const sections = await sectionsOf.token({ name: 'shop' })
  for (const fault of [undefined, { field: 'port' }])
    assert.equal(refused(sections, { reason: 'no', fault }), undefined)
})
