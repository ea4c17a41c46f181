// The apps that take a subscription from a link in the browser.
import type { SubscriptionData } from './data'

export interface App {
  name: string
  /** Opens it, where it is installed. */
  link: string
  /** Where the device can get it. */
  home: string
}

const escaped = encodeURIComponent
const github = (project: string) => `https://github.com/${project}/releases`

/** Those that run on the visitor's device. */
export function appsFor({ subUrl, subClashUrl, subTitle, sId }: SubscriptionData, userAgent: string): App[] {
  const name = escaped(subTitle || sId)
  const usual = { name: 'Happ', link: `happ://add/${subUrl}`, home: 'https://www.happ.su/main/' }
  const hiddify = { name: 'Hiddify', link: `hiddify://import/${subUrl}#${name}`, home: github('hiddify/hiddify-app') }
  const clash = (home: string) =>
    subClashUrl
      ? [{ name: 'Clash', link: `clash://install-config?url=${escaped(subClashUrl)}&name=${name}`, home }]
      : []
  const v2box = { name: 'V2Box', link: `v2box://install-sub?url=${escaped(subUrl)}&name=${name}` }
  const incy = { name: 'Incy', link: `incy://add/${subUrl}` }

  if (/Android/.test(userAgent)) {
    const store = 'https://play.google.com/store'
    return [
      usual,
      { name: 'v2rayNG', link: `v2rayng://install-sub?url=${escaped(subUrl)}#${name}`, home: github('2dust/v2rayNG') },
      { ...v2box, home: `${store}/apps/details?id=dev.hexasoftware.v2box` },
      { ...incy, home: `${store}/search?c=apps&q=incy` },
      hiddify,
      ...clash(github('MetaCubeX/ClashMetaForAndroid')),
    ]
  }
  if (/iPhone|iPad|Mac/.test(userAgent)) {
    const store = 'https://apps.apple.com'
    return [
      usual,
      { name: 'Streisand', link: `streisand://import/${subUrl}#${name}`, home: `${store}/app/id6450534064` },
      { ...v2box, home: `${store}/app/id6446814690` },
      { ...incy, home: `${store}/us/search?term=incy` },
      hiddify,
      ...clash(github('KaringX/clashmi')),
    ]
  }
  return [usual, hiddify, ...clash(github('clash-verge-rev/clash-verge-rev'))]
}
