import { MediaQuery } from 'svelte/reactivity'

/** For what CSS can't say: `phone.current` tells whether `narrow` shows and `wide` hides. */
export const phone = new MediaQuery('max-width: 700px')
