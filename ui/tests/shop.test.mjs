// A shop in TypeScript, with types that are made from the panel's description of its API.
import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import ts from 'typescript'
import { typesOf } from './apiTypes.mjs'
import { startPanel } from './panel.mjs'
import { addInbound, DAY, GB } from './samples.mjs'

const panel = await startPanel({ withCore: false })
const headers = { Authorization: `Bearer ${panel.token}` }
const call = (path, options) =>
  fetch(`${panel.site}panel/api${path}`, { ...options, headers: { ...headers, ...options?.headers } })

/** Compiles the shop as strictly as TypeScript can, and loads it. */
async function openShop() {
  const folder = mkdtempSync(join(tmpdir(), 'shop-'))
  after(() => rmSync(folder, { recursive: true }))
  copyFileSync(new URL('shop.ts', import.meta.url), join(folder, 'shop.mts'))
  writeFileSync(join(folder, 'api.ts'), typesOf(await (await call('/openapi.json')).json()))
  const program = ts.createProgram([join(folder, 'shop.mts')], {
    strict: true,
    noUncheckedIndexedAccess: true,
    target: ts.ScriptTarget.ES2022,
    module: ts.ModuleKind.ESNext,
    moduleResolution: ts.ModuleResolutionKind.Bundler,
    types: [],
  })
  const { diagnostics } = program.emit()
  const found = [...ts.getPreEmitDiagnostics(program), ...diagnostics]
  assert.equal(
    ts.formatDiagnostics(found, {
      getCanonicalFileName: (name) => name,
      getCurrentDirectory: () => folder,
      getNewLine: () => '\n',
    }),
    '',
  )
  return import(join(folder, 'shop.mjs'))
}

/** What a generated client does: it puts the request together, and reads the answer as it is described. */
async function ask(name, { path = {}, query = {}, body }, key) {
  const [method, pattern] = name.split(' ')
  const filled = pattern.replace(/{(\w+)}/g, (_, part) => encodeURIComponent(path[part]))
  const response = await call(`${filled}?${new URLSearchParams(query)}`, {
    method,
    headers: { ...(body && { 'Content-Type': 'application/json' }), ...(key && { 'Idempotency-Key': key }) },
    body: body && JSON.stringify(body),
  })
  return response.headers.get('Content-Type').startsWith('application/json') ? response.json() : response.blob()
}

test('a shop that was written by the description sells, renews and ends access', async () => {
  const shop = await openShop()
  const inbounds = [await addInbound(panel, 'home', 'vless'), await addInbound(panel, 'tunnel', 'wireguard')]
  const end = Date.now() + 30 * DAY
  assert.equal(await shop.sell(ask, 'anna', 'k3j5x8w2q7', end, inbounds), 'created')
  assert.equal(await shop.sell(ask, 'anna', 'k3j5x8w2q7', end, inbounds), 'unchanged')
  await assert.rejects(shop.sell(ask, 'anna', 'another', end, inbounds), /taken/)
  assert.equal(await shop.linksOf(ask, 'k3j5x8w2q7'), 2)
  assert.equal(await shop.leftFor(ask, 'anna'), 50 * GB)

  const read = async () => (await panel.get('clients/get/anna')).client
  const before = await read()
  assert.equal(await shop.renew(ask, 'anna', ({ expiryTime }) => expiryTime + DAY), undefined)
  assert.deepEqual({ ...(await read()), updatedAt: 0 }, { ...before, expiryTime: end + DAY, updatedAt: 0 })
  await assert.rejects(
    shop.renew(ask, 'anna', () => Math.round(end / 1000)),
    /unit/,
  )
  await assert.rejects(
    shop.renew(ask, 'ben', () => end),
    /missing/,
  )

  for (const order of ['4711', '4711', '4712']) assert.equal(await shop.extend(ask, 'anna', 30, order), 1)
  assert.equal((await read()).expiryTime, end + 61 * DAY)
  assert.equal(await shop.suspend(ask, 'anna'), 1)
  assert.ok((await shop.backUp(ask)) > 10_000)
  await shop.remove(ask, 'anna')
  assert.deepEqual(await shop.misspell(ask, 'ben', inbounds), ['client.expiry'])
})
