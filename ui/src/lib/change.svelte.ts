import { Unanswered } from './api'
import { t } from './i18n.svelte'
import { live } from './live.svelte'
import { foundMade, outdateLost } from './repeats'

let underWay = $state(0)
export const isChanging = () => underWay > 0

/** Lists show that they are busy meanwhile; by itself it is for the long search that precedes a change. */
export async function busyWith<T>(work: Promise<T>): Promise<T> {
  underWay++
  try {
    return await work
  } finally {
    underWay--
  }
}

let wasMade = false
/** Whether the last change had been made at an earlier try, which the operator has been told. */
export const wasMadeBefore = () => wasMade

function warnOfRepeating(error: unknown): never {
  throw error instanceof Unanswered ? new Unanswered(t('change.unsure')) : error
}

/**
 * `await change(api.post(...))` has the page show at once what came of it. It doesn't wait for the panel's word, which
 * some changes don't send and some proxies don't pass; and also a change that failed may be done in part. Lists that are
 * told to reload while `isChanging` know by that whom they keep waiting.
 */
export async function change<T>(request: Promise<T>) {
  const before = foundMade()
  outdateLost(request)
  const answer = await busyWith(request.finally(() => live.reloadAll())).catch(warnOfRepeating)
  wasMade = foundMade() > before
  return answer
}
