// Questions before a save after which nobody might reach the panel or the subscriptions any more.
import { t, type TextKey } from '../../lib/i18n.svelte'
import { isLocal } from '../../lib/links'
import { isInAddress, leadsHere } from '../../lib/restart.svelte'
import { confirmed } from '../../parts/confirm.svelte'
import type { Settings } from './fields/setting'

const ask = (text: TextKey, key: TextKey, value: string) =>
  confirmed({ title: `${t(key)}: ${value}`, text: t(text, { name: value }), action: t('settings.saveAnyway') })

/** Whether the operator means these changes. What is no name at all is refused by the panel. */
export async function agreedTo({ webDomain, subDomain, webListen }: Settings): Promise<boolean> {
  const isName = (text?: string) => /^[\p{L}\p{M}\w.-]+$/u.test(text?.trim() ?? '')
  const isUnknown = async (name: string) => isName(name) && !(await leadsHere(name.trim()))
  const isInUse = isInAddress(webDomain?.trim() ?? '')
  if (!isInUse && (await isUnknown(webDomain)) && !(await ask('settings.domainAsk', 'set.webDomain', webDomain)))
    return false
  if (isName(subDomain)) {
    const question = (await isUnknown(subDomain)) ? 'settings.subDomainAsk' : 'settings.subDomainNew'
    if (!(await ask(question, 'set.subDomain', subDomain))) return false
  }
  const hides = webListen && isLocal(`http://${webListen}`) && !isLocal(location.origin)
  return !hides || ask('settings.listenAsk', 'set.webListen', webListen)
}
