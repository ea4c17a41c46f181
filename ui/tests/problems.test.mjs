import assert from 'node:assert/strict'
import { test } from 'node:test'
import { load } from './load.mjs'

test('a refusal at a rule keeps the step that names the value', async () => {
  const { placeRefusal } = await load('src/pages/core/template/problems.ts')
  const config = { routing: { rules: [{ domain: ['geosite:nope'] }] } }
  const cases = [
    ['bad entry: geosite:nope > no such code > EOF', 'bad entry: geosite:nope: no such code: EOF'],
    ['reading a file > EOF', 'reading a file: EOF'],
    ['bad rule > no such port', 'no such port'],
  ]
  for (const [steps, told] of cases) {
    const [{ message }] = placeRefusal(config, `config files: [a.json] > can't build routing > ${steps}`)
    assert.equal(message, told)
  }
})
