import { MediaQuery } from 'svelte/reactivity'

/** For what CSS can't say: `phone.current` tells whether `narrow` shows and `wide` hides. */
export const phone = new MediaQuery('max-width: 44em')

/** Brings an entry of a row that is wider than the screen into sight. `scrollIntoView` would move the page, too. */
export function showInRow(entry: HTMLElement) {
  const [row, own] = [entry.parentElement!, entry].map((element) => element.getBoundingClientRect())
  entry.parentElement!.scrollLeft += own!.left + own!.width / 2 - (row!.left + row!.width / 2)
}
