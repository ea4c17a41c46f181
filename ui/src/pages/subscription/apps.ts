// The apps that take a subscription from a link in the browser.
import type { SubscriptionData } from './data'

type System = 'android' | 'apple' | 'other'

const escaped = encodeURIComponent

/** Those that run on the visitor's device, each with the link that opens it. */
export function appsFor({ subUrl, subClashUrl, subTitle, sId }: SubscriptionData, userAgent: string) {
  const system: System = /Android/.test(userAgent) ? 'android' : /iPhone|iPad|Mac/.test(userAgent) ? 'apple' : 'other'
  const name = escaped(subTitle || sId)
  const apps: { name: string; link: string; only?: System[] }[] = [
    { name: 'Happ', link: `happ://add/${subUrl}` },
    { name: 'v2rayNG', link: `v2rayng://install-sub?url=${escaped(subUrl)}#${name}`, only: ['android'] },
    { name: 'Streisand', link: `streisand://import/${subUrl}#${name}`, only: ['apple'] },
    { name: 'V2Box', link: `v2box://install-sub?url=${escaped(subUrl)}&name=${name}`, only: ['android', 'apple'] },
    { name: 'Incy', link: `incy://add/${subUrl}`, only: ['android', 'apple'] },
    { name: 'Hiddify', link: `hiddify://import/${subUrl}#${name}` },
    { name: 'Clash', link: subClashUrl && `clash://install-config?url=${escaped(subClashUrl)}&name=${name}` },
  ]
  return apps.filter(({ link, only }) => link && (only?.includes(system) ?? true))
}
