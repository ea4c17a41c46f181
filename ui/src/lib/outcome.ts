import { count } from './format.svelte'
import { t } from './i18n.svelte'
import { toast } from './toast.svelte'

interface Skipped {
  email?: string
  id?: number
  reason: string
}

/** Tells what became of an action on many: how many were done, and which were not and why. */
export function tell(done: number, skipped: Skipped[] | null = []) {
  if (!skipped?.length) return toast(t('bulk.done', { count: count(done) }))
  const reasons = skipped.slice(0, 5).map(({ email, id, reason }) => `${email ?? `#${id}`}: ${reason.trim()}`)
  if (skipped.length > reasons.length) reasons.push('…')
  toast(t('bulk.skipped', { count: count(done), skipped: count(skipped.length), reasons: reasons.join('; ') }), 'error')
}
