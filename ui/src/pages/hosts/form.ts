import { isIPv6, isPrefix } from '../../lib/addresses'
import { api } from '../../lib/api'
import { subscriptionFormats } from '../../lib/formats'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { fingerprints } from '../../lib/inbounds'
import type { InboundOption } from '../../lib/types'
import { optionsOf, type Field, type Section } from '../../parts/form'
import { inboundsField } from '../clients/form'
import type { HostGroup } from './host'

const isName = (text: string) => /^[\p{L}\d_-]+(\.[\p{L}\d_-]+)*\.?$/u.test(text) && !/^[\d.]+$/.test(text)

/** A name, an address or a network, perhaps with a port; or no address, for the inbound's own. */
export function isHostEntry(text: string) {
  if (text === '""' || isPrefix(text)) return true
  const [, inBrackets, plain, port = '0'] = /^(?:\[(.+)\]|([^:[\]]*))(?::(\d+))?$/.exec(text) ?? []
  if (Number(port) > 65535) return false
  if (inBrackets) return isPrefix(inBrackets) && isIPv6(inBrackets.split('/')[0]!)
  return plain !== undefined && (plain === '' || isName(plain) || isPrefix(plain))
}

function objectField(key: string, label: TextKey, example?: string): Field<any> {
  function check(group: any) {
    try {
      if (!group[key]?.trim() || JSON.parse(group[key])?.constructor === Object) return undefined
      return 'problem.shape'
    } catch {
      return 'fault.json'
    }
  }
  return { key, label, type: 'json', example, check }
}

const main = (inbounds: InboundOption[]): Field<any>[] => [
  { key: 'remark', label: 'client.name', type: 'text', required: true, longest: 256 },
  inboundsField({ inbounds }),
  {
    key: 'hosts',
    label: 'hosts.addresses',
    hint: 'hosts.addressesHint',
    type: 'list',
    checkEntry: (text) => (isHostEntry(text) ? undefined : 'hosts.addressFault'),
  },
  {
    key: 'port',
    label: 'inbound.port',
    hint: 'hosts.portHint',
    type: 'number',
    min: 1,
    max: 65535,
    optional: true,
    half: true,
    via: { get: ({ port }) => (port === 0 ? undefined : port), set: (group, port) => (group.port = port ?? 0) },
  },
  {
    key: 'randomCount',
    label: 'hosts.random',
    type: 'number',
    min: 1,
    max: 100,
    when: ({ hosts }) => hosts?.some((entry: string) => entry.includes('/')),
  },
]

const namesOf = ({ sni, snis }: any): string[] => (snis?.length ? snis : sni ? [sni] : [])
const sendsName = ({ keepSniBlank }: any) => !keepSniBlank
const hasOwnNames = (group: any) => sendsName(group) && !group.overrideSniFromAddress

const secured: Field<any>[] = [
  {
    key: 'snis',
    label: 'tls.name',
    hint: 'hosts.sniHint',
    type: 'list',
    checkEntry: (text) => (isName(text) || isPrefix(text) ? undefined : 'hosts.addressFault'),
    via: { get: namesOf, set: (group, snis) => Object.assign(group, { snis, sni: snis[0] ?? '' }) },
    when: hasOwnNames,
  },
  {
    key: 'sniSharedRandom',
    label: 'hosts.sniShared',
    type: 'switch',
    when: (group) => hasOwnNames(group) && namesOf(group).length > 1,
  },
  { key: 'overrideSniFromAddress', label: 'hosts.sniAddress', type: 'switch', when: sendsName },
  { key: 'keepSniBlank', label: 'hosts.sniBlank', type: 'switch' },
  { key: 'alpn', label: 'tls.alpn', type: 'choices', options: optionsOf(['h3', 'h2', 'http/1.1']) },
  { key: 'fingerprint', label: 'reality.fingerprint', type: 'choice', options: optionsOf(['', ...fingerprints]) },
  { key: 'cipherSuites', label: 'hosts.ciphers', type: 'code' },
  { key: 'pinnedPeerCertSha256', label: 'hosts.pins', hint: 'hosts.pinsHint', type: 'list' },
  { key: 'verifyPeerCertByName', label: 'hosts.verifyName', type: 'code' },
  { key: 'echConfigList', label: 'hosts.ech', type: 'code' },
  { key: 'allowInsecure', label: 'hosts.insecure', type: 'switch' },
]

/** Pins the certificate of the server that answers to the group's name or first address now. */
async function pinServer(group: any) {
  const [, host = '', port] = /^(\[.+\]|[^:]*)(?::(\d+))?$/.exec(group.hosts?.[0] ?? '') ?? []
  const server = `${namesOf(group)[0] ?? host}:${port ?? (group.port || 443)}`
  group.pinnedPeerCertSha256 = await api.postForm<string[]>('server/getRemoteCertHash', { server })
}

const security = (): Field<any>[] => [
  {
    key: 'security',
    label: 'inbound.security',
    type: 'choice',
    options: [{ value: 'same', label: t('hosts.same') }, ...optionsOf(['tls', 'none'], 'security')],
  },
  ...secured.map((field) => ({
    ...field,
    when: (group: any) => group.security !== 'none' && (field.when?.(group) ?? true),
  })),
]

const transport: Field<any>[] = [
  { key: 'hostHeader', label: 'stream.host', type: 'code', half: true },
  { key: 'path', label: 'stream.path', type: 'code', half: true },
  {
    key: 'vlessRoute',
    label: 'hosts.route',
    type: 'number',
    max: 65535,
    optional: true,
    via: {
      get: ({ vlessRoute }) => (vlessRoute ? Number(vlessRoute) : undefined),
      set: (group, route) => (group.vlessRoute = String(route ?? '')),
    },
  },
  objectField('muxParams', 'set.subJsonMux', '{ "enabled": true, "concurrency": 8 }'),
  objectField('sockoptParams', 'hosts.sockopt', '{ "tcpFastOpen": true }'),
  { ...objectField('finalMask', 'set.subJsonFinalMask'), refusals: { format: 'hosts.salamanderFault' } },
]

const formats = (): Field<any>[] => [
  {
    key: 'excludeFromSubTypes',
    label: 'hosts.exclude',
    type: 'choices',
    options: subscriptionFormats.map(({ name, label }) => ({
      value: name,
      label: t(name === 'raw' ? 'sub.single' : label),
    })),
  },
  { key: 'serverDescription', label: 'hosts.description', type: 'text', longest: 64 },
  {
    key: 'mihomoIpVersion',
    label: 'hosts.ipVersion',
    detail: 'Clash',
    type: 'choice',
    options: optionsOf(['', 'dual', 'ipv4', 'ipv6', 'ipv4-prefer', 'ipv6-prefer']),
  },
  { key: 'mihomoX25519', label: 'hosts.x25519', type: 'switch' },
  { key: 'tags', label: 'hosts.tags', type: 'list' },
]

export const hostSections = (values: HostGroup, inbounds: InboundOption[]): Section[] => [
  { values, fields: main(inbounds) },
  {
    title: 'security.tls',
    values,
    tools: values.hosts?.some(Boolean) ? [{ label: 'tls.pin', run: () => pinServer(values) }] : [],
    fields: security(),
    summary: ['security', 'snis', 'overrideSniFromAddress', 'keepSniBlank', 'allowInsecure'],
  },
  { title: 'inbound.transport', values, fields: transport, summary: ['hostHeader', 'path', 'vlessRoute'] },
  { title: 'settings.formats', values, fields: formats(), summary: ['serverDescription', 'mihomoIpVersion', 'tags'] },
]
