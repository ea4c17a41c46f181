import { api } from '../../lib/api'
import { selfSigned } from '../../lib/certificate'
import { t } from '../../lib/i18n.svelte'
import { letters } from '../../lib/random'
import { toast } from '../../lib/toast.svelte'
import { below, optionsOf, type Field, type Section } from '../../parts/form'
import { hex, newRealityKey, publicRealityKey } from './keys'

const path: Field<any> = { key: 'path', label: 'stream.path', type: 'code', half: true }
const host: Field<any> = { key: 'host', label: 'stream.host', type: 'code', half: true, example: 'example.com' }
const proxyHeader: Field<any> = { key: 'acceptProxyProtocol', label: 'stream.proxyProtocol', type: 'switch' }
const newPath = () => ({ path: `/${letters(8)}`, host: '' })

interface Transport {
  start: () => object
  fields: Field<any>[]
}
/** By the core's name of the transport; its settings stand under this name with "Settings" behind. */
const transports: Record<string, Transport> = {
  tcp: { start: () => ({ acceptProxyProtocol: false, header: { type: 'none' } }), fields: [proxyHeader] },
  ws: { start: newPath, fields: [path, host, proxyHeader] },
  httpupgrade: { start: newPath, fields: [path, host, proxyHeader] },
  grpc: {
    start: () => ({ serviceName: letters(8), authority: '', multiMode: false }),
    fields: [
      { key: 'serviceName', label: 'stream.service', type: 'code', half: true },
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

interface Certificate {
  certificateFile?: string
  keyFile?: string
  /** Lines of PEM text, in place of files. */
  certificate?: string[]
  key?: string[]
}

async function panelCertificate(): Promise<Certificate | undefined> {
  const { webCertFile, webKeyFile } = await api.post<{ webCertFile: string; webKeyFile: string }>('setting/all')
  if (webCertFile && webKeyFile) return { certificateFile: webCertFile, keyFile: webKeyFile }
}
/** Clients trust no such certificate unless they know its hash. */
function ownCertificate() {
  const { certificate, key, hash } = selfSigned(/[a-z]/i.test(location.hostname) ? location.hostname : 'localhost')
  return { certificate: { certificate, key }, hash }
}

/** The panel's own files, or texts that are signed by themselves where it has none. */
export async function certificateTexts() {
  const { certificateFile, keyFile } = (await panelCertificate()) ?? {}
  if (certificateFile) return { certificate: certificateFile, private_key: keyFile }
  const { certificate, key } = ownCertificate().certificate
  return { certificate: certificate.join('\n'), private_key: key.join('\n') }
}

function useOwn(tls: any) {
  const { certificate, hash } = ownCertificate()
  tls.certificates = [certificate]
  tls.settings = { ...tls.settings, pinnedPeerCertSha256: [hash] }
}
async function usePanels(tls: any) {
  const certificate = await panelCertificate()
  if (!certificate) return toast(t('tls.panelHasNone'), 'error')
  tls.certificates = [certificate]
  tls.settings = { ...tls.settings, pinnedPeerCertSha256: undefined }
}

async function newTls(network: string) {
  const alpn = ['hysteria', 'masque'].includes(network) ? ['h3'] : ['h2', 'http/1.1']
  const tls = { serverName: '', alpn, certificates: [] as Certificate[], settings: { fingerprint: 'chrome' } }
  const certificate = await panelCertificate()
  if (certificate) tls.certificates = [certificate]
  else useOwn(tls)
  return tls
}
function newRealityKeys(reality: any) {
  reality.privateKey = newRealityKey()
  reality.shortIds = [hex(8), hex(4)]
  followPrivateKey(reality)
}
function followPrivateKey(reality: any) {
  reality.settings = { ...reality.settings, publicKey: publicRealityKey(reality.privateKey.trim()) }
}
function newReality() {
  const site = 'www.cloudflare.com'
  const reality = { target: `${site}:443`, serverNames: [site], settings: { fingerprint: 'chrome', spiderX: '/' } }
  newRealityKeys(reality)
  return reality
}

/** Gives the transport that was chosen its settings, unless it has some. */
export function startTransport(stream: any) {
  stream[`${stream.network}Settings`] ??= transports[stream.network]?.start() ?? {}
}
export async function startSecurity(stream: any) {
  if (stream.security === 'tls') stream.tlsSettings ??= await newTls(stream.network)
  if (stream.security === 'reality') stream.realitySettings ??= newReality()
}

/** Without the settings of transports and kinds of security that were only tried; what was stored stays. */
export function settled(stream: any, stored: any) {
  const tried = [...Object.keys(transports), 'tls', 'reality']
    .filter((name) => name !== stream.network && name !== stream.security)
    .map((name) => `${name}Settings`)
    .filter((key) => !stored?.[key])
  return Object.fromEntries(Object.entries(stream).filter(([key]) => !tried.includes(key)))
}

const fingerprints = optionsOf(['chrome', 'firefox', 'safari', 'ios', 'android', 'edge', 'random', 'randomized'])

function tls(stream: any): Section[] {
  const tls = stream.tlsSettings
  const certificate = tls.certificates?.[0]
  return [
    {
      title: 'tls',
      values: certificate ?? {},
      tools: [
        { label: 'tls.panel', run: () => usePanels(tls) },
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
            },
            {
              key: 'keyFile',
              label: 'tls.key',
              type: 'code',
              check: (one) => (one.keyFile || one.key?.length ? undefined : 'tls.missing'),
            },
            { key: 'certificate', label: 'tls.certificateText', type: 'list', when: (one) => !one.certificateFile },
            { key: 'key', label: 'tls.keyText', type: 'list', when: (one) => !one.keyFile },
          ],
    },
    {
      title: 'tls.more',
      values: tls,
      fields: [
        { key: 'serverName', label: 'tls.name', type: 'code', example: 'example.com' },
        { key: 'alpn', label: 'tls.alpn', type: 'choices', options: optionsOf(['h3', 'h2', 'http/1.1']) },
        { key: 'minVersion', label: 'tls.version', type: 'choice', options: optionsOf(['', '1.2', '1.3']) },
      ],
    },
  ]
}

function reality(stream: any): Section[] {
  const reality = stream.realitySettings
  return [
    {
      title: 'reality',
      values: reality,
      tools: [{ label: 'inbound.newKeys', run: () => newRealityKeys(reality) }],
      fields: [
        {
          // "dest" is its older name
          key: 'dest' in reality && !('target' in reality) ? 'dest' : 'target',
          label: 'reality.target',
          hint: 'reality.targetHint',
          type: 'code',
          required: true,
        },
        {
          key: 'serverNames',
          label: 'reality.names',
          type: 'list',
          check: ({ serverNames }) => (serverNames?.length ? undefined : 'form.required'),
        },
        { key: 'privateKey', label: 'inbound.secretKey', type: 'code', required: true, changed: followPrivateKey },
        { key: 'shortIds', label: 'reality.shortIds', type: 'list' },
      ],
    },
    {
      title: 'reality.clients',
      values: reality,
      fields: below('settings', [
        { key: 'publicKey', label: 'inbound.publicKey', type: 'code' },
        { key: 'fingerprint', label: 'reality.fingerprint', type: 'choice', options: fingerprints, half: true },
        { key: 'spiderX', label: 'reality.spider', type: 'code', half: true },
      ]),
    },
  ]
}

export function streamSections(stream: any): Section[] {
  const fields = below(`${stream.network}Settings`, transports[stream.network]?.fields ?? [])
  return [
    ...(fields.length ? [{ title: 'stream.settings' as const, values: stream, fields }] : []),
    ...(stream.security === 'tls' && stream.tlsSettings ? tls(stream) : []),
    ...(stream.security === 'reality' && stream.realitySettings ? reality(stream) : []),
  ]
}
