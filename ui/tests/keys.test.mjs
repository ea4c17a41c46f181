import assert from 'node:assert/strict'
import { createPrivateKey, createPublicKey, X509Certificate } from 'node:crypto'
import { test } from 'node:test'
import { load } from './load.mjs'

const { newKeyPair } = await load('src/lib/x25519.ts')
const { selfSigned } = await load('src/lib/certificate.ts')

test('public keys fit their private keys', () => {
  for (let round = 0; round < 5; round++) {
    const { privateKey, publicKey } = newKeyPair()
    const der = Buffer.concat([Buffer.from('302e020100300506032b656e04220420', 'hex'), privateKey])
    const known = createPublicKey({ key: der, format: 'der', type: 'pkcs8' }).export({ format: 'der', type: 'spki' })
    assert.deepEqual(Buffer.from(publicKey), known.subarray(-32))
  }
})

test('a server can use the certificate that is signed by itself', () => {
  const { certificate, key, hash } = selfSigned('vpn.example.com')
  const read = new X509Certificate(certificate.join('\n'))
  assert.ok(read.verify(read.publicKey))
  const known = createPrivateKey(key.join('\n'))
  assert.ok(read.checkPrivateKey(known))
  // OpenSSL can do without parts that the library of the TUIC server needs, but writes them into a new key.
  const whole = createPrivateKey({ key: known.export({ format: 'jwk' }), format: 'jwk' })
  assert.equal(`${key.join('\n')}\n`, whole.export({ format: 'pem', type: 'pkcs8' }))
  assert.equal(read.checkHost('vpn.example.com'), 'vpn.example.com')
  assert.equal(read.fingerprint256.replaceAll(':', '').toLowerCase(), hash)
  assert.ok(new Date(read.validTo) > Date.now() + 3600 * 86_400_000)
})
