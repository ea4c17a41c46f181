import { api } from '../../lib/api'
import { isFor, servedBy, type Certificate } from '../../lib/certificates.svelte'
import { t } from '../../lib/i18n.svelte'
import {
  fingerprints,
  fitsReality,
  hasFallbacks,
  isHttp,
  isUpgrade,
  tls13Fingerprints,
  type Transport,
} from '../../lib/inbounds'
import { letters } from '../../lib/random'
import { toast } from '../../lib/toast.svelte'
import type { Inbound } from '../../lib/types'
import { asLine, below, optionsOf, swap, type Field, type Section } from '../../parts/form'
import { ech, pinCertificate, signature } from './generated'
import { hex, newKeyPair } from './keys'
import { targetKeyOf } from './scan.svelte'
import TargetScan from './TargetScan.svelte'

const path: Field<any> = { key: 'path', label: 'stream.path', type: 'code', half: true }
const host: Field<any> = { key: 'host', label: 'stream.host', type: 'code', half: true, example: 'example.com' }
const proxyHeader: Field<any> = { key: 'acceptProxyProtocol', label: 'stream.proxyProtocol', type: 'switch' }
/** A CDN names its visitor in X-Forwarded-For; the core believes that if one of these headers is there. */
const visitorHeader: Field<any> = {
  key: 'trustedXForwardedFor',
  label: 'stream.visitor',
  hint: 'stream.visitorHint',
  type: 'list',
}
const newPath = () => ({ path: `/${letters(8)}`, host: '' })

/** The core compares it with the decoded path of a request, and takes only "ed" out of its query. */
const isReachable = (path = '') => !/[%#?]/.test(path.replace(/\?ed=\d+$/, '')) && !/ .*\?/.test(path)
const pathOf = (network: string): Field<any> => ({
  ...path,
  check: (stream) => (isReachable(stream[`${network}Settings`]?.path) ? undefined : 'stream.pathFault'),
})

/** The settings of each transport, which stand under its name with "Settings" behind. */
const transports: Record<Transport, { start: () => object; fields: Field<any>[] }> = {
  tcp: { start: () => ({ acceptProxyProtocol: false, header: { type: 'none' } }), fields: [proxyHeader] },
  ws: {
    start: newPath,
    fields: [pathOf('ws'), host, proxyHeader],
  },
  httpupgrade: { start: newPath, fields: [pathOf('httpupgrade'), host, proxyHeader] },
  grpc: {
    start: () => ({ serviceName: letters(8), authority: '', multiMode: false }),
    fields: [
      {
        key: 'serviceName',
        label: 'stream.service',
        type: 'code',
        half: true,
        check: ({ grpcSettings }) =>
          /[%#? ]/.test(grpcSettings?.serviceName ?? '') ? 'stream.serviceFault' : undefined,
      },
      { key: 'authority', label: 'stream.host', type: 'code', half: true },
      { key: 'multiMode', label: 'stream.multi', type: 'switch' },
    ],
  },
  xhttp: {
    start: () => ({ ...newPath(), mode: 'auto' }),
    fields: [
      path,
      host,
      {
        key: 'mode',
        label: 'stream.mode',
        type: 'choice',
        options: optionsOf(['auto', 'packet-up', 'stream-up', 'stream-one']),
      },
    ],
  },
  kcp: {
    start: () => ({ mtu: 1350, tti: 20, uplinkCapacity: 50, downlinkCapacity: 100 }),
    fields: [
      { key: 'mtu', label: 'inbound.mtu', type: 'number', min: 576, max: 1460, optional: true, half: true },
      { key: 'tti', label: 'stream.interval', type: 'number', min: 10, max: 100, optional: true, half: true },
    ],
  },
  hysteria: {
    start: () => ({ version: 2, udpIdleTimeout: 60 }),
    fields: [{ key: 'udpIdleTimeout', label: 'stream.idle', type: 'number', min: 2, max: 600, optional: true }],
  },
  masque: { start: () => ({}), fields: [{ ...path, half: false, example: '/' }] },
  xdrive: {
    start: () => ({ service: 'local', remoteFolder: '' }),
    fields: [
      {
        key: 'service',
        label: 'stream.storage',
        type: 'choice',
        options: optionsOf(['local', 'google-drive', 'template']),
      },
      { key: 'remoteFolder', label: 'stream.folder', type: 'code', required: true },
      { key: 'secrets', label: 'stream.secrets', type: 'list', when: ({ service }) => service === 'google-drive' },
    ],
  },
}

interface PanelFiles {
  webCertFile: string
  webKeyFile: string
}

/** The certificate files of the panel that serves the inbound, as they lie on its machine. */
async function panelCertificate(nodeId?: number): Promise<Certificate | undefined> {
  const { webCertFile, webKeyFile } = await (nodeId
    ? api.get<PanelFiles>(`nodes/webCert/${nodeId}`).catch(() => ({ webCertFile: '', webKeyFile: '' }))
    : api.post<PanelFiles>('setting/all'))
  if (webCertFile && webKeyFile) return { certificateFile: webCertFile, keyFile: webKeyFile }
}
/** A certificate that is signed by itself. Clients trust it only if they know its hash. */
const ownCertificate = () =>
  api.get<Record<'certificate' | 'key' | 'sha256', string>>('server/getNewTlsCert', { host: location.hostname })

/** The panel's own files, or texts that are signed by themselves where it has none. */
export async function certificateTexts(nodeId?: number) {
  const { certificateFile, keyFile } = (await panelCertificate(nodeId)) ?? {}
  if (certificateFile) return { certificate: certificateFile, private_key: keyFile }
  const { certificate, key } = await ownCertificate()
  return { certificate, private_key: key }
}

async function useOwn(tls: any) {
  const { certificate, key, sha256 } = await ownCertificate()
  tls.certificates = [{ certificate: certificate.split('\n'), key: key.split('\n') }]
  tls.settings = { ...tls.settings, pinnedPeerCertSha256: [sha256] }
}
async function usePanels(tls: any, nodeId?: number) {
  const certificate = await panelCertificate(nodeId)
  if (!certificate) return toast(t('tls.panelHasNone'), 'error')
  tls.certificates = [certificate]
  tls.settings = { ...tls.settings, pinnedPeerCertSha256: undefined }
}

/** Clients that pin a certificate refuse every other, so the pin goes and comes back with the one that it is for. */
function followCertificate({ settings }: any, before: unknown, now: unknown) {
  const [left, chosen] = [String(before ?? ''), String(now ?? '')]
  if (settings && !swap(settings, ['pinnedPeerCertSha256'], left, chosen)) delete settings.pinnedPeerCertSha256
}

function usualAlpn(network: string) {
  if (['hysteria', 'masque'].includes(network)) return ['h3']
  if (network === 'grpc') return ['h2']
  return isUpgrade(network) ? ['http/1.1'] : ['h2', 'http/1.1']
}

/** Whether the core and the apps would agree on what this transport doesn't speak, or on nothing. */
function isUnfitAlpn(network: string, alpn: string[] = []) {
  if (network === 'tcp') return String(alpn) === 'h3'
  return network === 'xhttp' && alpn.length > 1 && alpn.find((name) => name !== 'h3') !== 'h2'
}

/** Whether apps would refuse the certificate under this name. Nobody knows it of a node's files, which lie elsewhere. */
function isUnfitName(certificate: Certificate | undefined, name: string | undefined, nodeId?: number) {
  const served = certificate && !(nodeId && certificate.certificateFile) ? servedBy(certificate) : undefined
  return !!name && !!served?.trusted && !isFor(served, name)
}

async function newTls(stream: any, nodeId?: number) {
  const certificate = await panelCertificate(nodeId)
  const alpn = usualAlpn(stream.network)
  const tls = { serverName: '', alpn, certificates: [] as Certificate[], settings: { fingerprint: 'chrome' } }
  if (certificate) tls.certificates = [certificate]
  else await useOwn(tls)
  return tls
}
const newShortIds = () => [hex(8), hex(4)]
async function newRealityKeys(reality: any) {
  const before = reality.privateKey
  const { privateKey, publicKey } = await newKeyPair()
  if (reality.privateKey !== before) return // one was typed meanwhile
  const settings = { ...reality.settings, publicKey }
  Object.assign(reality, { privateKey, shortIds: newShortIds(), settings })
}
/** The site that a target names; none for an address, a bare port or a socket. */
const siteOf = (target: unknown) => /^([\w.-]*[a-z][\w.-]*)(:|$)/i.exec(String(target ?? '').trim())?.slice(1, 2) ?? []
const isTarget = (target: unknown) => /^(\d+|[@/].+|[^\s/]+:\d+)$/.test(String(target))

/** The names follow the target for as long as they are just its own. */
function followTarget(reality: any, before: unknown, now: unknown) {
  if (String(reality.serverNames ?? '') === String(siteOf(before))) reality.serverNames = siteOf(now)
}

/**
 * The lowest client version that admits all apps: those on sing-box call themselves 1.8.1, those on mihomo 1.8.2,
 * whatever they are. Without one the core asks for a current core.
 */
const versionOfAll = '1.8.0'

const newReality = () => ({
  target: 'www.cloudflare.com:443',
  serverNames: ['www.cloudflare.com'],
  shortIds: newShortIds(),
  minClientVer: versionOfAll,
  settings: { fingerprint: 'chrome', spiderX: '/' },
})

/** Gives the transport that was chosen its settings, unless it has some. */
export function startTransport(stream: any) {
  stream[`${stream.network}Settings`] ??= transports[stream.network as Transport]?.start() ?? {}
}
export async function startSecurity(stream: any, nodeId?: number) {
  if (stream.security === 'tls') stream.tlsSettings ??= await newTls(stream, nodeId)
  if (stream.security !== 'reality' || stream.realitySettings) return
  stream.realitySettings = newReality()
  await newRealityKeys(stream.realitySettings)
}

export const fits = (network: string, security: string) => security !== 'reality' || fitsReality(network)

/** Streams that have TLS since a transport was chosen that can't carry their REALITY, which returns with one that can. */
const displaced = new WeakSet<object>()
export const lostReality = (stream: object) => displaced.has(stream)

/** VLESS has an encryption of its own, which is off unless there are keys for it; others with fallbacks have none. */
export const isInClear = ({ protocol, settings, streamSettings }: Inbound) =>
  streamSettings.security === 'none' &&
  hasFallbacks(protocol) &&
  (protocol !== 'vless' || ['none', '', undefined].includes(settings?.decryption))

export async function changeTransport(stream: any, before: string, nodeId?: number) {
  const { network, security, tlsSettings } = stream
  const isReturn = swap(stream, [], before, network)
  if (!isReturn) startTransport(stream) // a stored transport that has no settings must not gain any
  if (String(tlsSettings?.alpn) === String(usualAlpn(before))) tlsSettings.alpn = usualAlpn(network)
  if (!fits(network, security)) {
    displaced.add(stream)
    stream.security = 'tls'
    await startSecurity(stream, nodeId)
  } else if (fits(network, 'reality') && displaced.delete(stream)) stream.security = 'reality'
}
export function changeSecurity(stream: any, nodeId?: number) {
  displaced.delete(stream)
  return startSecurity(stream, nodeId)
}

/**
 * Another panel has other files, so a certificate that is one gives way to what that panel has. An address that links
 * name in place of the server's own leads to the server that was left, and comes back with it.
 */
export async function followNode(inbound: Inbound, before: unknown) {
  const { protocol, settings, streamSettings, nodeId } = inbound
  const isReturn = swap(inbound, ['shareAddrStrategy', 'shareAddr'], String(before), String(nodeId ?? 0))
  if (!isReturn && inbound.shareAddrStrategy === 'custom')
    Object.assign(inbound, { shareAddrStrategy: 'node', shareAddr: '' })
  const tls = streamSettings?.tlsSettings
  if (tls?.certificates?.[0]?.certificateFile) {
    const certificate = await panelCertificate(nodeId)
    if (certificate) tls.certificates = [certificate]
    else await useOwn(tls)
  }
  if (protocol === 'tuic' && !settings.certificate?.includes('\n'))
    Object.assign(settings, await certificateTexts(nodeId))
}

/** Without the settings of transports and kinds of security that were only tried; what was stored stays. */
export function settled(stream: any, stored: any) {
  const tried = [...Object.keys(transports), 'tls', 'reality']
    .filter((name) => name !== stream.network && name !== stream.security)
    .map((name) => `${name}Settings`)
    .filter((key) => !stored?.[key])
  return Object.fromEntries(Object.entries(stream).filter(([key]) => !tried.includes(key)))
}

function tls(stream: any, nodeId?: number): Section[] {
  const tls = stream.tlsSettings
  const certificate = tls.certificates?.[0]
  return [
    {
      title: 'tls',
      values: certificate ?? {},
      summary: ['certificateFile', 'certificate'],
      tools: [
        { label: 'tls.panel', run: () => usePanels(tls, nodeId) },
        { label: 'tls.own', run: () => useOwn(tls) },
      ],
      fields: !certificate
        ? []
        : [
            {
              key: 'certificateFile',
              label: 'tls.certificate',
              type: 'code',
              check: (one) => (one.certificateFile || one.certificate?.length ? undefined : 'tls.missing'),
              changed: (one, before) => one.certificate?.length && followCertificate(tls, before, one.certificateFile),
              refusals: { unknown: 'fault.file' },
            },
            {
              key: 'keyFile',
              label: 'tls.key',
              type: 'code',
              check: (one) => (one.keyFile || one.key?.length ? undefined : 'tls.missing'),
              refusals: { unknown: 'fault.file' },
            },
            {
              key: 'certificate',
              label: 'tls.certificateText',
              type: 'list',
              line: asLine,
              when: (one) => !one.certificateFile,
              changed: (one, before) => followCertificate(tls, before, one.certificate),
            },
            { key: 'key', label: 'tls.keyText', type: 'list', line: asLine, when: (one) => !one.keyFile },
          ],
    },
    {
      title: 'tls.more',
      values: tls,
      summary: ['serverName', 'alpn'],
      tools: [{ label: 'tls.pin', run: () => pinCertificate(tls) }],
      fields: [
        {
          key: 'serverName',
          label: 'tls.name',
          type: 'code',
          example: 'example.com',
          warn: ({ serverName }) => (isUnfitName(certificate, serverName, nodeId) ? 'tls.nameUnfit' : undefined),
        },
        {
          key: 'alpn',
          label: 'tls.alpn',
          type: 'choices',
          options: optionsOf(['h3', 'h2', 'http/1.1']),
          warn: ({ alpn }) => (isUnfitAlpn(stream.network, alpn) ? 'tls.alpnUnfit' : undefined),
        },
        { key: 'minVersion', label: 'tls.version', type: 'choice', options: optionsOf(['', '1.2', '1.3']) },
        ...below('settings', [{ key: 'pinnedPeerCertSha256', label: 'hosts.pins', type: 'list' }]),
      ],
    },
    ech(tls),
  ]
}

function reality(stream: any): Section[] {
  const reality = stream.realitySettings
  const target = targetKeyOf(reality)
  return [
    {
      title: 'reality',
      values: reality,
      summary: [target],
      tools: [{ label: 'inbound.newKeys', run: () => newRealityKeys(reality) }],
      Tool: TargetScan,
      fields: [
        {
          key: target,
          label: 'reality.target',
          hint: 'reality.targetHint',
          type: 'code',
          required: true,
          check: () => (isTarget(reality[target]) ? undefined : 'fault.hostPort'),
          changed: (_, before) => followTarget(reality, before, reality[target]),
        },
        {
          key: 'serverNames',
          label: 'reality.names',
          type: 'list',
          check: ({ serverNames }) => (serverNames?.length ? undefined : 'form.required'),
          warn: ({ serverNames }) =>
            siteOf(reality[target]).every((site) => serverNames?.includes(site)) ? undefined : 'reality.namesDiffer',
        },
        {
          key: 'privateKey',
          label: 'inbound.secretKey',
          type: 'code',
          required: true,
          changed: ({ settings }) => delete settings?.publicKey, // which the panel then derives
        },
        {
          key: 'shortIds',
          label: 'reality.shortIds',
          type: 'list',
          checkEntry: (id) => (/^(""|([\da-f]{2}){1,8})$/i.test(id) ? undefined : 'reality.shortIdFault'),
        },
      ],
    },
    {
      title: 'reality.clients',
      values: reality,
      summary: ['fingerprint'],
      fields: [
        ...below('settings', [
          {
            key: 'publicKey',
            label: 'inbound.publicKey',
            type: 'code',
            readonly: true,
            when: ({ publicKey }) => publicKey,
          },
          {
            key: 'fingerprint',
            label: 'reality.fingerprint',
            type: 'choice',
            options: optionsOf(tls13Fingerprints),
            half: true,
          },
          { key: 'spiderX', label: 'reality.spider', type: 'code', half: true },
        ]),
      ],
    },
    signature(reality),
  ]
}

const refusesApps = (lowest: string) => !lowest || lowest.localeCompare('1.8.1', 'en', { numeric: true }) > 0
/** Stands open in the form, as it decides who can connect at all. */
export const admittedApps = ({ security, realitySettings }: any): Field<any>[] =>
  security !== 'reality' || !realitySettings
    ? []
    : below('realitySettings', [
        {
          key: 'minClientVer',
          label: 'reality.apps',
          hint: 'reality.appsHint',
          type: 'choice',
          options: [
            { value: versionOfAll, label: t('reality.appsAll') },
            { value: '', label: t('reality.appsCurrent') },
          ],
          warn: () => (refusesApps(realitySettings.minClientVer) ? 'reality.appsRefused' : undefined),
        },
      ])

export function streamSections(stream: any, nodeId?: number): Section[] {
  const fields = [
    ...below(`${stream.network}Settings`, transports[stream.network as Transport]?.fields ?? []),
    ...below('sockopt', isHttp(stream.network) ? [visitorHeader] : []),
  ]
  const summary = ['path', 'host', 'serviceName', 'remoteFolder', 'acceptProxyProtocol']
  return [
    ...(fields.length ? [{ title: 'stream.settings' as const, values: stream, fields, summary }] : []),
    ...(stream.security === 'tls' && stream.tlsSettings ? tls(stream, nodeId) : []),
    ...(stream.security === 'reality' && stream.realitySettings ? reality(stream) : []),
  ]
}
