import { live } from './live.svelte'

let underWay = $state(0)
export const isChanging = () => underWay > 0

/**
 * `await change(api.post(...))` has the page show at once what came of it. It doesn't wait for the panel's word, which
 * some changes don't send and some proxies don't pass; and also a change that failed may be done in part.
 */
export async function change<T>(request: Promise<T>): Promise<T> {
  underWay++
  try {
    return await request
  } finally {
    underWay--
    live.reloadAll()
  }
}
