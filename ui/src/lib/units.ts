/** In milliseconds. */
export const DAY = 86_400_000
/** In bytes. */
export const GB = 2 ** 30
