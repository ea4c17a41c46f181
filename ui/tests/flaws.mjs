// What is wrong with a page at its present width: text that is cut off, words that are split, buttons out of sight.

/** Runs in the page, and looks at what lies on top. Answers a line for each flaw: whose it is, and where it stands. */
export async function flaws() {
  /** Code scrolls, as do tabs and filters, which bring the chosen one into sight. */
  const mayScroll = 'pre, .cm-editor, nav, [role=radiogroup]'
  /** The line of a folded section tells of what it holds only as much as fits. */
  const mayEnd = 'summary.cut, .unseen, option, script, style, svg'
  /** They may be longer than a phone is wide, and then end in "…". */
  const names = 'bdi, body [dir=ltr]'
  const longWord = 16 // letters; a longer one may be split
  const word = /(?:[^\s\p{Pd}/]|\/(?=\d))+/gu // a line may end behind a hyphen or slash, but not within 10.0.0.0/8
  const slack = 1.5 // pixels, as boxes end between them

  // What follows the width, also by scripts, has done so after the second frame.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  const top = [...document.querySelectorAll('dialog[open], [popover]:popover-open')].at(-1) ?? document.body

  const found = new Set()
  function tell(element, words, flaw) {
    const place = element.closest('td, th, label, button, li, form, section, dialog, main') ?? element
    const classes = [...place.classList].filter((name) => !name.startsWith('svelte-'))
    found.add(
      `"${words.trim().replace(/\s+/g, ' ').slice(0, 60)}" ${flaw} (${[place.localName, ...classes].join('.')})`,
    )
  }
  const isSeen = (element) => element.checkVisibility({ visibilityProperty: true, opacityProperty: true })
  const isInline = (element) => /^(inline|contents)$/.test(getComputedStyle(element).display)
  const cutsOff = (element) => !isInline(element) && getComputedStyle(element).overflowX !== 'visible'
  const isBeyond = (box, { left, right }) => box.left < left - slack || box.right > right + slack

  /** Between which sides something in this element is seen: those of the window and of all that cuts off or scrolls. */
  const known = new Map([[null, { left: 0, right: document.documentElement.clientWidth }]])
  function sidesOf(element) {
    if (!known.has(element)) {
      const outer = sidesOf(getComputedStyle(element).position === 'fixed' ? null : element.parentElement)
      const { left, right } = element.getBoundingClientRect()
      const isSide = cutsOff(element) || element.matches('.card')
      known.set(element, isSide ? { left: Math.max(outer.left, left), right: Math.min(outer.right, right) } : outer)
    }
    return known.get(element)
  }
  const isOut = (element) => isBeyond(element.getBoundingClientRect(), sidesOf(element.parentElement))

  for (const control of top.querySelectorAll('a, button, input, select, textarea, summary')) {
    if (control.closest(mayScroll) || !isSeen(control) || !isOut(control)) continue
    tell(control, control.ariaLabel || control.innerText || control.name || control.id, 'is out of sight')
  }

  const range = document.createRange()
  const texts = document.createTreeWalker(top, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode
    let block = text.parentElement
    if (!text.data.trim() || block.closest(`${mayScroll}, ${mayEnd}`) || !isSeen(block)) continue
    const isName = block.closest(names)
    while (isInline(block)) block = block.parentElement

    range.selectNodeContents(text)
    const lines = [...range.getClientRects()]
    const box = block.getBoundingClientRect()
    if (isOut(block)) tell(block, text.data, 'is out of sight')
    const mayBeLonger = isName && cutsOff(block)
    const mayBeSplit = block.closest('code, .code')
    if (lines.length < 2 && !lines.some((line) => isBeyond(line, box))) continue
    for (const { 0: letters, index } of text.data.matchAll(word)) {
      range.setStart(text, index)
      range.setEnd(text, index + letters.length)
      const parts = [...range.getClientRects()]
      if (!mayBeLonger && parts.some((part) => isBeyond(part, box))) tell(block, letters, 'is cut off')
      const isSplit = new Set(parts.map(({ top }) => Math.round(top))).size > 1
      if (isSplit && !mayBeSplit && letters.length <= longWord) tell(block, letters, 'is split')
    }
  }

  for (const box of [document.documentElement, ...document.querySelectorAll('dialog')])
    if (box.scrollWidth > box.clientWidth) found.add(`The ${box.localName} scrolls sideways`)

  /** Where a row has more or fewer cells in sight than the headings, some stand under a wrong one. */
  const width = ({ cells }) => [...cells].filter(isSeen).reduce((sum, { colSpan }) => sum + colSpan, 0)
  for (const { rows } of document.querySelectorAll('table'))
    if (new Set([...rows].map(width)).size > 1) found.add(`Cells of "${rows[0].innerText}" stand under a wrong heading`)
  return [...found]
}
