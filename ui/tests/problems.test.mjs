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

test('what the core refuses is told once, in the plainer words', async () => {
  const { withRefusal } = await load('src/pages/core/template/problems.ts')
  const found = [
    { path: ['a', 0], message: 'plain', severity: 'warning' },
    { path: ['b'], message: 'other', severity: 'warning' },
  ]
  const refusal = (...path) => ({ path, message: 'raw > words', severity: 'error' })
  const told = (refusal) => withRefusal(found, [refusal]).map(({ message, severity }) => `${severity}: ${message}`)
  assert.deepEqual(told(refusal('a', 0)), ['error: plain', 'warning: other'])
  assert.deepEqual(told(refusal('c')), ['error: raw > words', 'warning: plain', 'warning: other'])
})

test('a save is said to restart the core only when it does', async () => {
  const { needsRestart } = await load('src/pages/core/template/config.ts')
  const [a, b, c] = ['a', 'b', 'c'].map((tag) => ({ tag }))
  const running = { log: {}, outbounds: [a, b] }
  const cases = [
    [{ ...running, outbounds: [b, a] }, false, false],
    [{ ...running, outbounds: [b, a] }, true, true],
    [{ ...running, outbounds: [a, b, c] }, true, false],
    [{ ...running, log: { loglevel: 'debug' } }, false, true],
  ]
  for (const [next, hasReverseClients, expected] of cases)
    assert.equal(needsRestart(running, next, hasReverseClients), expected, JSON.stringify(next))
})
