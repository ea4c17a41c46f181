import assert from 'node:assert/strict'
import { test } from 'node:test'
import { load } from './load.mjs'

const { configurationOf } = await load('src/lib/tunnel.ts')

test('links of tunnels become files for their apps', () => {
  const link = (host) =>
    `wireguard://aGk%2Fa%2Bs%3D@${host}?address=10.0.0.2%2F32%2Cfd00%3A%3A2%2F128&publickey=cHVi%3D&mtu=1420#anna`
  const text = configurationOf(link('[2001:db8::7]:51820'))
  assert.match(text, /^PrivateKey = aGk\/a\+s=$/m)
  assert.match(text, /^Address = 10\.0\.0\.2\/32,fd00::2\/128$/m)
  assert.match(text, /^PublicKey = cHVi=$/m)
  assert.match(text, /^Endpoint = \[2001:db8::7\]:51820$/m)
  assert.doesNotMatch(text, /DNS|Preshared|Keepalive/)
  assert.match(configurationOf(link('example.com:443')), /^Endpoint = example\.com:443$/m)

  const packed = Buffer.from('[Interface]\n# زهرا').toString('base64url')
  assert.equal(configurationOf(`vpn://${packed}`), '[Interface]\n# زهرا')
  assert.equal(configurationOf('vless://id@example.com:443'), undefined)
})
