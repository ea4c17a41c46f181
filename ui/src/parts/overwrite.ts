import { t } from '../lib/i18n.svelte'
import type { Clash } from '../lib/records'
import { confirmed } from './confirm.svelte'

const longest = 200
const shortened = (text = '–') => (text.length > longest ? `${text.slice(0, longest)}…` : text)

/** For what no field shows, such as a routing rule. */
export const inCode = (clashes: Clash[]) =>
  clashes.map(({ place, now }) => `${place}: ${shortened(JSON.stringify(now))}`)

/** Asks before a save takes the place of what others have saved meanwhile; `there` tells what that is. */
export const agreedToOverwrite = (there: string[], title?: string) =>
  confirmed({
    title,
    text: [t('form.overwriteAsk'), ...there].join('\n'),
    action: t('core.overwrite'),
  })
