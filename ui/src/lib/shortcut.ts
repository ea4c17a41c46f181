/** Ctrl or Cmd with a letter. Where the keyboard writes no Latin ones, the key in the letter's place counts. */
export function isShortcut({ key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent, letter: string) {
  const isMeant = /^\p{Script=Latin}$/u.test(key) ? key.toLowerCase() === letter : code === `Key${letter.toUpperCase()}`
  return isMeant && (ctrlKey || metaKey) && !shiftKey && !altKey
}
