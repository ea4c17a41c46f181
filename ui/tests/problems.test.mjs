import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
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

test('what is refused stands first and is told once, in the plainer words if they are about the same', async () => {
  const { findProblems, withRefusal } = await load('src/pages/core/template/problems.ts')
  const missing = 'there is no outbound "typo"'
  const config = {
    outbounds: [{ tag: 'a' }],
    routing: {
      rules: [{ domain: ['a.org b.org'], outboundTag: 'a' }, { port: 25, outboundTag: 'typo' }, { outboundTag: 'a' }],
      balancers: [{ tag: 'b', selector: ['a'], fallbackTag: 'typo' }],
    },
  }
  const told = (reason) =>
    withRefusal(config, findProblems(config, []), reason).map(
      ({ path, message, severity }) => `${path.slice(1).join(' ')} ${severity}: ${message}`,
    )
  const warnings = told('')
  assert.equal(warnings.length, 4)
  const cases = [
    [`${missing} (routing.rules[1])`, 'rules 1 error: problem.noTarget', 3],
    [`${missing} (routing.balancers[0])`, `balancers 0 error: ${missing} (routing.balancers[0])`, 4],
    ['this rule has no effective fields', 'rules 2 error: problem.noCondition', 3],
  ]
  for (const [reason, first, others] of cases) {
    const [refused, ...rest] = told(reason)
    assert.equal(refused, first)
    assert.equal(rest.length, others)
    assert.ok(rest.every((one) => warnings.includes(one)))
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

test('the pages and the panel know the same conditions of rules and the same strategies that measure', async () => {
  const { noConditions } = await load('src/pages/core/template/problems.ts')
  const { measuring } = await load('src/lib/outbounds.ts')
  const lists = [
    [noConditions, 'core/config/conditions.cpp', /others\[\] = \{[^}]*/],
    [measuring, 'model/inbounds/hosts.cpp', /measuring\[\] = \{[^}]*/],
  ]
  for (const [names, file, pattern] of lists) {
    const [list] = pattern.exec(readFileSync(new URL(`../../src/${file}`, import.meta.url), 'utf8'))
    assert.deepEqual([...names].sort(), Array.from(list.matchAll(/"(\w+)"/g), ([, name]) => name).sort())
  }
})
