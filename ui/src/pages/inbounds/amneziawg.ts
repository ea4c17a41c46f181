// AmneziaWG is WireGuard whose packets look like something else. Both ends of a tunnel must know how.
import type { TextKey } from '../../lib/i18n.svelte'
import { randomBetween, randomBytes } from '../../lib/random'
import type { Field, Section } from '../../parts/form'
import KernelReadiness from './KernelReadiness.svelte'
import { base64 } from './keys'

/** A random range, whose lower end and width are each drawn between two limits. */
function range(least: number, most: number, narrowest: number, widest: number) {
  const low = randomBetween(least, most)
  const high = low + randomBetween(narrowest, widest)
  return { high, text: `${low}-${high}` }
}

/** The first handshake message is so much longer than the second. With prefixes that level this out, they look alike. */
const surplus = 56
function prefixes(): { s1: number; s2: number } {
  const [s1, s2] = [randomBetween(15, 150), randomBetween(15, 150)]
  return s2 === s1 + surplus ? prefixes() : { s1, s2 }
}

/** Message types must differ, so each is drawn from a quarter of its own. */
const quarter = 536_870_910
const header = (index: number) => String(randomBetween(5 + index * quarter, 4 + (index + 1) * quarter))

function newDisguise() {
  const jmin = randomBetween(40, 89)
  const rekey = range(100, 120, 10, 40)
  return {
    jc: randomBetween(3, 6),
    jmin,
    jmax: jmin + randomBetween(50, 250),
    ...prefixes(),
    s3: randomBetween(12, 55),
    s4: randomBetween(12, 27),
    h1: header(0),
    h2: header(1),
    h3: header(2),
    h4: header(3),
    i1: `<r ${randomBetween(32, 256)}>`,
    headerProtectionKey: base64(randomBytes(32)),
    contentPaddingAddition: range(8, 24, 8, 40).text,
    rekeyAfterTime: rekey.text,
    rekeyTimeout: range(3, 6, 1, 4).text,
    rejectAfterTime: range(rekey.high + 30, rekey.high + 60, 30, 90).text,
    keepaliveTimeout: range(8, 12, 2, 8).text,
    maxHandshakeAttempts: range(15, 25, 5, 25).text,
    randomTrailers: true,
    disableCookies: true,
  }
}

/** Two inbounds in the server's kernel can't share one. */
export const newSubnet = () => `10.8.${randomBetween(1, 254)}.0`

export const newServer = () => ({
  publicKey: '', // the panel derives it
  subnetIp: newSubnet(),
  subnetCidr: 24,
  primaryDns: '8.8.8.8',
  secondaryDns: '8.8.4.4',
  ...newDisguise(),
})

const isRange = (text: string) => /^\s*\d+\s*(-\s*\d+\s*)?$/.test(text)

/** The members as apps and configuration files call them, with what they mean. */
const numbers = (label: TextKey, max: number, ...names: string[]): Field<any>[] =>
  names.map((name) => ({
    key: name.toLowerCase(),
    label,
    detail: name,
    type: 'number',
    max,
    optional: true,
    half: true,
  }))
const texts = (label: TextKey, ...names: string[]): Field<any>[] =>
  names.map((name) => ({ key: name.toLowerCase(), label, detail: name, type: 'code', half: true }))
const ranges = (...named: [string, TextKey][]): Field<any>[] =>
  named.map(([key, label]) => ({
    key,
    label,
    type: 'code',
    example: '10-20',
    half: true,
    check: (values) => (!values[key] || isRange(values[key]) ? undefined : 'fault.range'),
  }))

/** The fields of the disguise, which are the same for a server and for an outbound. */
export const disguise: Field<any>[] = [
  { ...numbers('awg.junk', 65535, 'Jc')[0]!, half: false },
  ...numbers('awg.junkSize', 65535, 'Jmin', 'Jmax'),
  ...numbers('awg.prefix', 65535, 'S1', 'S2', 'S3'),
  ...numbers('awg.prefix', 32, 'S4'),
  ...texts('awg.header', 'H1', 'H2', 'H3', 'H4'),
  ...texts('awg.decoy', 'I1', 'I2', 'I3', 'I4', 'I5'),
  { key: 'headerProtectionKey', label: 'awg.headerKey', type: 'code' },
  ...ranges(
    ['contentPaddingAddition', 'awg.padding'],
    ['rekeyAfterTime', 'awg.rekey'],
    ['rekeyTimeout', 'awg.retry'],
    ['rejectAfterTime', 'awg.reject'],
    ['keepaliveTimeout', 'awg.keepAlive'],
    ['maxHandshakeAttempts', 'awg.attempts'],
  ),
  { key: 'randomTrailers', label: 'awg.trailers', type: 'switch' },
  { key: 'disableCookies', label: 'awg.noCookies', type: 'switch' },
]

export const serverSections = (server: any): Section[] => [
  {
    title: 'inbound.tunnel',
    values: server,
    summary: ['subnetIp', 'kernelMode'],
    Tool: KernelReadiness,
    fields: [
      {
        key: 'subnetIp',
        label: 'inbound.subnet',
        type: 'code',
        required: true,
        half: true,
        refusals: { format: 'fault.address' },
      },
      { key: 'subnetCidr', label: 'inbound.prefix', type: 'number', min: 8, max: 30, half: true },
      {
        key: 'primaryDns',
        label: 'inbound.dns',
        type: 'code',
        half: true,
        refusals: { format: 'fault.address' },
      },
      {
        key: 'secondaryDns',
        label: 'inbound.dns2',
        type: 'code',
        half: true,
        refusals: { format: 'fault.address' },
      },
      { key: 'mtu', label: 'inbound.mtu', type: 'number', min: 576, max: 65535, optional: true, half: true },
      { key: 'externalInterface', label: 'awg.interface', type: 'code', example: 'eth0', half: true },
      { key: 'kernelMode', label: 'inbound.kernel', type: 'switch' },
      {
        key: 'routeThroughXray',
        label: 'inbound.throughCore',
        hint: 'awg.throughCoreHint',
        type: 'switch',
        warn: ({ kernelMode, routeThroughXray }) => (kernelMode && routeThroughXray ? 'awg.kernelCant' : undefined),
      },
      {
        key: 'ipv6Enabled',
        label: 'awg.ipv6',
        type: 'switch',
        warn: ({ kernelMode, ipv6Enabled }) => (kernelMode && ipv6Enabled ? 'awg.kernelCant' : undefined),
      },
      {
        key: 'ipv6Subnet',
        label: 'awg.ipv6Subnet',
        type: 'code',
        example: 'fd00:8:1::/64',
        required: true,
        half: true,
        when: ({ ipv6Enabled }) => ipv6Enabled,
      },
      {
        key: 'ipv6ExternalInterface',
        label: 'awg.ipv6Interface',
        type: 'code',
        example: 'eth0',
        half: true,
        when: ({ ipv6Enabled }) => ipv6Enabled,
      },
      {
        key: 'privateKey',
        label: 'inbound.secretKey',
        type: 'code',
        changed: (server) => (server.publicKey = ''), // which the panel then derives
        refusals: { format: 'client.keyFault' },
      },
    ],
  },
  {
    title: 'awg.disguise',
    values: server,
    tools: [{ label: 'awg.newDisguise', run: () => void Object.assign(server, newDisguise()) }],
    fields: disguise,
  },
]
