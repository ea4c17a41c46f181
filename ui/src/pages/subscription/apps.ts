// The apps that take a subscription from a link in the browser.
import type { SubscriptionData } from './data'

export interface App {
  name: string
  /** Opens it, where it is installed. */
  link: string
  /** Where somebody without any knowledge can install it: a store, an installer, or a page that leads to them. */
  home: string
}

const escaped = encodeURIComponent
const playStore = (id: string) => `https://play.google.com/store/apps/details?id=${id}`
const appStore = (id: string) => `https://apps.apple.com/app/id${id}`

/** Who knows the links that most apps don't know, by scheme. */
const knownBy: Partial<Record<string, string[]>> = {
  vpn: ['AmneziaVPN', 'Clash'],
  tg: ['Telegram'],
  tuic: ['Hiddify', 'Clash'],
}

/** Apps that take a single link in place of a subscription. */
const appsForSingleLinks = [
  { scheme: 'vpn:', name: 'AmneziaVPN', home: 'https://amnezia.org/downloads' },
  { scheme: 'tg:', name: 'Telegram', home: 'https://telegram.org/apps' },
]

/** Those that run on the visitor's device and know one of his links, the one that suits most people first. */
export function appsFor(data: SubscriptionData, userAgent: string): App[] {
  const apps = appsForSubscriptions(data, userAgent)
  const knowing = data.links.map((link) => knownBy[link.split(':')[0]!])
  if (!knowing.length || knowing.includes(undefined)) return apps
  const single = appsForSingleLinks.flatMap(({ scheme, name, home }) => {
    const link = data.links.find((one) => one.startsWith(scheme))
    return link ? [{ name, link, home }] : []
  })
  return [...single, ...apps].filter(({ name }) => knowing.some((names) => names!.includes(name)))
}

function appsForSubscriptions({ subUrl, subClashUrl, subTitle, sId }: SubscriptionData, userAgent: string): App[] {
  const name = escaped(subTitle || sId)
  const usual = { name: 'Happ', link: `happ://add/${subUrl}`, home: 'https://www.happ.su/main/' }
  const hiddify = (home: string) => ({ name: 'Hiddify', link: `hiddify://import/${subUrl}#${name}`, home })
  const clash = (home: string) =>
    subClashUrl
      ? [{ name: 'Clash', link: `clash://install-config?url=${escaped(subClashUrl)}&name=${name}`, home }]
      : []
  const v2box = { name: 'V2Box', link: `v2box://install-sub?url=${escaped(subUrl)}&name=${name}` }
  const incy = { name: 'Incy', link: `incy://add/${subUrl}` }

  if (/Android/.test(userAgent)) {
    return [
      usual,
      {
        name: 'v2rayNG',
        link: `v2rayng://install-sub?url=${escaped(subUrl)}#${name}`,
        home: playStore('com.v2ray.ang'),
      },
      { ...v2box, home: playStore('dev.hexasoftware.v2box') },
      { ...incy, home: 'https://play.google.com/store/search?c=apps&q=incy' },
      hiddify(playStore('app.hiddify.com')),
      ...clash('https://f-droid.org/packages/com.github.metacubex.clash.meta/'),
    ]
  }
  if (/iPhone|iPad|Mac/.test(userAgent)) {
    return [
      usual,
      { name: 'Streisand', link: `streisand://import/${subUrl}#${name}`, home: appStore('6450534064') },
      { ...v2box, home: appStore('6446814690') },
      { ...incy, home: 'https://apps.apple.com/us/search?term=incy' },
      hiddify(appStore('6596777532')),
      ...clash('https://clashmi.app/'),
    ]
  }
  return [usual, hiddify('https://hiddify.com/'), ...clash('https://www.clashverge.dev/install.html')]
}
