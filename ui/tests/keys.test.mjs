import assert from 'node:assert/strict'
import { createPublicKey } from 'node:crypto'
import { test } from 'node:test'
import { load } from './load.mjs'

const { newKeyPair } = await load('src/lib/x25519.ts')

test('public keys fit their private keys', () => {
  for (let round = 0; round < 5; round++) {
    const { privateKey, publicKey } = newKeyPair()
    const der = Buffer.concat([Buffer.from('302e020100300506032b656e04220420', 'hex'), privateKey])
    const known = createPublicKey({ key: der, format: 'der', type: 'pkcs8' }).export({ format: 'der', type: 'spki' })
    assert.deepEqual(Buffer.from(publicKey), known.subarray(-32))
  }
})
