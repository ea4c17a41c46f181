// Keys that only the core can make, and the pins of certificates.
import { api } from '../../lib/api'
import { t } from '../../lib/i18n.svelte'
import { below, type Section } from '../../parts/form'
import { checkSite } from './scan.svelte'

/** The core hides its signature in the length of the site's certificates, and fails where there is no room. */
const roomForSignature = 3600

/** Without the signature, nobody who breaks X25519 one day can pose as this server. */
export const signature = (reality: any): Section => ({
  title: 'reality.signature',
  values: reality,
  tools: [
    {
      label: 'inbound.newKeys',
      run: async () => {
        const site = await checkSite(reality, true)
        if (!site.certChainBytes) return `${t('reality.unfitSite')} ${site.reason}`
        if (site.certChainBytes < roomForSignature) return t('reality.signatureUnfit')
        const { seed, verify } = await api.get<{ seed: string; verify: string }>('server/getNewmldsa65')
        reality.mldsa65Seed = seed
        reality.settings = { ...reality.settings, mldsa65Verify: verify }
      },
    },
  ],
  fields: [
    { key: 'mldsa65Seed', label: 'inbound.secretKey', type: 'code' },
    ...below('settings', [{ key: 'mldsa65Verify', label: 'inbound.publicKey', type: 'code' }]),
  ],
})

export const ech = (tls: any): Section => ({
  title: 'tls.ech',
  values: tls,
  tools: [
    {
      label: 'inbound.newKeys',
      run: async () => {
        const { echServerKeys, echConfigList } = await api.postForm<Record<string, string>>('server/getNewEchCert', {
          sni: tls.serverName ?? '',
        })
        tls.echServerKeys = echServerKeys
        tls.settings = { ...tls.settings, echConfigList }
      },
    },
  ],
  fields: [
    { key: 'echServerKeys', label: 'inbound.secretKey', type: 'code' },
    ...below('settings', [{ key: 'echConfigList', label: 'inbound.publicKey', type: 'code' }]),
  ],
})

/** Clients then trust this certificate, whoever has signed it, and no other. */
export async function pinCertificate(tls: any) {
  const { certificateFile = '', certificate = [] } = tls.certificates?.[0] ?? {}
  const [pin] = await api.postForm<string[]>('server/getCertHash', {
    certFile: certificateFile,
    certContent: certificateFile ? '' : certificate.join('\n'),
  })
  tls.settings = { ...tls.settings, pinnedPeerCertSha256: [pin] }
}
