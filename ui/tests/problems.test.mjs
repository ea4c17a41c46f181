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
