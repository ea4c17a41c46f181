// What the clients' page uses, and browsers of 2019 lack. Import it first.

/** Only for texts, as Svelte uses it. */
function replaceAll(this: string, part: string, replacement: string) {
  return this.split(part).join(replacement)
}
if (!String.prototype.replaceAll) String.prototype.replaceAll = replaceAll as typeof String.prototype.replaceAll
