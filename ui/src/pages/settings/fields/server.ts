// What the panel's own server and that of the subscriptions have in common.
import { address, pair, ports } from './checks'
import type { Key, Plain } from './setting'

export const port = (key: Key): Plain => ({
  key,
  type: 'number',
  min: 1,
  max: 65535,
  check: ports,
  refusals: { taken: 'port.taken', busy: 'port.busy' },
})

export const domain = (key: Key, example: string): Plain => ({
  key,
  type: 'code',
  example,
  refusals: { invalid: 'inbound.shareFault' },
})

/** `name` is that of the files in the examples. */
export const certificate = (file: Key, keyFile: Key, name: string): Plain[] => [
  {
    key: file,
    type: 'code',
    example: `/etc/ssl/${name}.crt`,
    check: pair(file, keyFile),
    under: keyFile,
    refusals: { unknown: 'fault.file' },
  },
  {
    key: keyFile,
    type: 'code',
    example: `/etc/ssl/${name}.key`,
    check: pair(keyFile, file),
    under: file,
    refusals: { unknown: 'fault.file' },
  },
]

export const listen = (key: Key): Plain => ({
  key,
  type: 'code',
  example: '127.0.0.1',
  check: address(key),
  restart: true,
  refusals: { foreign: 'fault.foreignAddress' },
})
