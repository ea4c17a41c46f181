import type table from '../../lib/protocols.json'
import type { Transport } from '../../lib/inbounds'
import { below, optionsOf, swap, type Field } from '../../parts/form'
import { newServer } from './amneziawg'
import { keySize, password, shadowsocksKey } from './keys'

interface Protocol {
  /** The settings of a new inbound, without its clients. */
  start: () => object
  fields?: Field<any>[]
  /** Those that are folded away. */
  rare?: Field<any>[]
  /** Which transports it can have; the first is the new inbound's. */
  networks?: Transport[]
  /** Which kinds of security it can have. */
  securities?: string[]
}

const usual: Transport[] = ['tcp', 'ws', 'grpc', 'httpupgrade', 'xhttp', 'kcp']
const account = () => ({ user: 'user', pass: password() })
export const methods = [
  '2022-blake3-aes-128-gcm',
  '2022-blake3-aes-256-gcm',
  'aes-128-gcm',
  'aes-256-gcm',
  'chacha20-ietf-poly1305',
  'xchacha20-ietf-poly1305',
]
const networks: Field<any> = {
  key: 'network',
  label: 'inbound.networks',
  type: 'choice',
  options: optionsOf(['tcp', 'udp', 'tcp,udp']),
}
const accounts: Field<any> = {
  key: 'accounts',
  label: 'inbound.accounts',
  hint: 'inbound.accountsHint',
  type: 'list',
  line: {
    read: (line) => ({ user: line.split(':')[0], pass: /:(.*)/.exec(line)?.[1] }),
    write: ({ user, pass }) => (pass === undefined ? user : `${user}:${pass}`),
  },
  checkEntry: (line) => (line.includes(':') ? undefined : 'inbound.accountsHint'),
  warn: ({ accounts }) => (accounts?.length ? undefined : 'inbound.open'),
}

const seconds = { type: 'number', unit: 'unit.seconds', optional: true, half: true } as const
/** Left empty there is no limit. */
const upTo = { type: 'number', optional: true, half: true } as const
const unusedAddress = {
  type: 'code',
  hint: 'mtproto.noEffect',
  half: true,
  refusals: { format: 'fault.address' },
} as const
/** A switch that is on where the record lacks it. */
const onUnlessOff = (key: string): Field<any>['via'] => ({
  get: (values) => values[key] ?? true,
  set: (values, on) => (values[key] = on),
})

export const protocols: Record<string, Protocol> = {
  vless: {
    networks: [...usual, 'xdrive'],
    securities: ['reality', 'tls', 'none'],
    start: () => ({ decryption: 'none', encryption: 'none' }),
  },
  vmess: { networks: usual, securities: ['none', 'tls'], start: () => ({}) },
  trojan: { networks: usual, securities: ['reality', 'tls', 'none'], start: () => ({}) },
  shadowsocks: {
    networks: usual,
    securities: ['none', 'tls'],
    start: () => ({ method: methods[0], password: shadowsocksKey(methods[0]!), network: 'tcp,udp' }),
    fields: [
      {
        key: 'method',
        label: 'inbound.method',
        type: 'choice',
        options: optionsOf(methods),
        changed(values, before) {
          const [left, chosen] = [keySize(before), keySize(values.method)]
          if (!swap(values, ['password'], `${left}`, `${chosen}`)) values.password = shadowsocksKey(values.method)
        },
      },
      {
        key: 'password',
        label: 'password',
        type: 'code',
        verbatim: true,
        refusals: { size: 'inbound.keySize' },
      },
      networks,
    ],
  },
  hysteria: {
    networks: ['hysteria'],
    securities: ['tls'],
    start: () => ({ version: 2 }),
  },
  wireguard: {
    start: () => ({ mtu: 1420, noKernelTun: false }),
    fields: [
      {
        key: 'secretKey',
        label: 'inbound.secretKey',
        type: 'code',
        required: true,
        refusals: { format: 'client.keyFault' },
      },
      { key: 'mtu', label: 'inbound.mtu', type: 'number', min: 576, max: 65535, optional: true, half: true },
      { key: 'dns', label: 'inbound.dns', type: 'code', half: true, example: '1.1.1.1' },
    ],
  },
  amneziawg: { start: () => ({ server: newServer() }) },
  tuic: {
    start: () => ({
      congestion_control: 'bbr',
      alpn: ['h3'],
      udp_relay_mode: 'native',
      zero_rtt_handshake: true,
      max_idle_time: 15,
      authentication_timeout: 3,
      max_udp_relay_packet_size: 1500,
      log_level: 'info',
    }),
    fields: [
      {
        key: 'certificate',
        label: 'tls.certificate',
        hint: 'tls.certificateHint',
        type: 'code',
        rows: 2,
        required: true,
        refusals: { unknown: 'fault.file' },
      },
      {
        key: 'private_key',
        label: 'tls.key',
        type: 'code',
        rows: 2,
        required: true,
        refusals: { unknown: 'fault.file' },
      },
      { key: 'sni', label: 'tls.name', type: 'code', example: 'example.com' },
      {
        key: 'congestion_control',
        label: 'inbound.congestion',
        type: 'choice',
        half: true,
        options: optionsOf(['bbr', 'cubic', 'new_reno']),
      },
      {
        key: 'udp_relay_mode',
        label: 'inbound.relay',
        type: 'choice',
        half: true,
        options: optionsOf(['native', 'quic']),
      },
    ],
    rare: [
      { key: 'alpn', label: 'tls.alpn', type: 'choices', options: optionsOf(['h3', 'spdy/3.1']) },
      { key: 'zero_rtt_handshake', label: 'tuic.zeroRtt', type: 'switch', via: onUnlessOff('zero_rtt_handshake') },
      { key: 'max_idle_time', label: 'tuic.idle', ...seconds },
      { key: 'authentication_timeout', label: 'tuic.loginTime', ...seconds },
      {
        key: 'max_udp_relay_packet_size',
        label: 'tuic.packetSize',
        type: 'number',
        max: 65507,
        optional: true,
        half: true,
      },
      {
        key: 'log_level',
        label: 'log.level',
        type: 'choice',
        options: optionsOf(['debug', 'info', 'warn', 'error']),
        half: true,
      },
    ],
  },
  masque: { networks: ['masque'], securities: ['tls'], start: () => ({}) },
  mtproto: {
    start: () => ({ fakeTlsDomain: 'www.cloudflare.com' }),
    fields: [
      {
        key: 'fakeTlsDomain',
        label: 'inbound.domain',
        type: 'code',
        example: 'www.wikipedia.org',
        check: ({ fakeTlsDomain = '' }) => (/[\s/:]/.test(fakeTlsDomain) ? 'inbound.shareFault' : undefined),
        refusals: { invalid: 'inbound.shareFault' },
      },
      { key: 'routeThroughXray', label: 'inbound.throughCore', type: 'switch' },
    ],
    rare: [
      { key: 'publicIpv4', label: 'mtproto.ipv4', ...unusedAddress },
      { key: 'publicIpv6', label: 'mtproto.ipv6', ...unusedAddress },
      {
        key: 'preferIp',
        label: 'mtproto.prefer',
        type: 'choice',
        options: optionsOf(['', 'prefer-ipv4', 'prefer-ipv6', 'only-ipv4', 'only-ipv6']),
      },
      ...below('domainFronting', [
        { key: 'ip', label: 'mtproto.frontAddress', hint: 'mtproto.frontHint', type: 'code', half: true },
        { key: 'port', label: 'inbound.port', type: 'number', max: 65535, optional: true, half: true },
        { key: 'proxyProtocol', label: 'mtproto.frontProxy', type: 'switch' },
      ]),
      { key: 'throttleMaxConnections', label: 'mtproto.connections', ...upTo },
      { key: 'pendingHandshakesMaxPerIp', label: 'mtproto.handshakes', ...upTo },
      { key: 'proxyProtocolListener', label: 'stream.proxyProtocol', type: 'switch' },
      { key: 'debug', label: 'mtproto.debug', type: 'switch' },
    ],
  },
  http: { start: () => ({ accounts: [account()] }), fields: [accounts] },
  mixed: {
    start: () => ({ auth: 'password', accounts: [account()], udp: true }),
    fields: [
      {
        key: 'auth',
        label: 'inbound.auth',
        type: 'choice',
        options: optionsOf(['password', 'noauth'], 'auth'),
        warn: ({ auth }) => (auth === 'password' ? undefined : 'inbound.open'),
      },
      {
        ...accounts,
        warn: undefined,
        check: ({ accounts }) => (accounts?.length ? undefined : 'form.required'),
        when: ({ auth }) => auth === 'password',
      },
      { key: 'udp', label: 'inbound.udp', type: 'switch' },
    ],
  },
  tunnel: {
    networks: ['tcp'],
    start: () => ({ address: '127.0.0.1', port: 80, network: 'tcp,udp', followRedirect: false }),
    fields: [
      { key: 'address', label: 'inbound.target', type: 'code', half: true },
      { key: 'port', label: 'inbound.targetPort', type: 'number', min: 0, max: 65535, optional: true, half: true },
      networks,
      { key: 'followRedirect', label: 'inbound.redirect', type: 'switch' },
    ],
  },
  tun: {
    start: () => ({ name: 'xray0', mtu: 1500 }),
    fields: [
      { key: 'name', label: 'inbound.interface', type: 'code', required: true, half: true },
      { key: 'mtu', label: 'inbound.mtu', type: 'number', min: 576, max: 65535, optional: true, half: true },
    ],
  },
} satisfies Record<keyof typeof table, Protocol>
