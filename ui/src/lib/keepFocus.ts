/** No text fields: a phone would open its keyboard. */
const controls = 'a[href], button:enabled, summary, select:enabled, input:is([type=checkbox], [type=radio]):enabled'
const controlsIn = (place: Element) => [...place.querySelectorAll<HTMLElement>(controls)]
const isSeen = (control: Element) => control.getClientRects().length > 0
const isUsable = (control: Element) => control.isConnected && !control.matches(':disabled, [inert] *')

/** What is gone with the focus, and where it stood. */
interface Gap {
  gone: Element
  parent: Element
  before: Element | null
}

let focused: HTMLElement | undefined
let gap: Gap | undefined
function note(place?: HTMLElement) {
  focused = place
  gap = undefined
}

/** Of several that went one after the other, the outermost. */
function gapIn(changes: MutationRecord[]) {
  let found = gap
  for (const { target, removedNodes, previousSibling: node } of changes) {
    const gone = [...removedNodes].find((node) => node.contains(found?.parent ?? focused!))
    if (!(gone instanceof Element)) continue
    const sibling = node instanceof Element ? node : (node as Text | null)?.previousElementSibling
    found = { gone, parent: target as Element, before: sibling ?? null }
  }
  return found
}

/** The same control of the row that has moved up, or of the last one. */
function inNextRow({ gone, parent, before }: Gap) {
  const isRow = (other: Element) =>
    other.tagName === gone.tagName && (gone.matches('tr, li') || other.className === gone.className)
  const rows = [...parent.children].filter(isRow)
  const next = rows[rows.indexOf(before!) + 1] ?? rows.at(-1)
  const [left, right] = [gone, next].map((row) => (row ? controlsIn(row) : []))
  return right!.at(left!.indexOf(focused!) - left!.length) ?? right!.at(-1) // the first row may lack "Move up"
}
/** Enter or Space would press what nobody chose, and a form has much that they change unseen. */
const isInForm = (place: Element) => Boolean(place.closest('form'))

/** In what stood before it, or around it. In a form it is the gap itself, from where Tab goes on. */
function nearby({ parent, before }: Gap) {
  if (isInForm(parent)) return Object.assign(parent as HTMLElement, { tabIndex: -1 })
  const places: Element[] = []
  for (let place = before; place; place = place.previousElementSibling) places.push(place)
  for (let place: Element | null = parent; place; place = place.parentElement) {
    places.push(place)
    if (place.matches('main, dialog')) break
  }
  return places.flatMap(controlsIn).find(isSeen) ?? (places.at(-1) as HTMLElement)
}

function moveOn(changes: MutationRecord[]) {
  if (!focused || document.activeElement !== document.body) return
  if (focused.isConnected) return isUsable(focused) && focused.focus({ preventScroll: true })
  gap = gapIn(changes)
  if (!gap || gap.gone.matches('dialog')) return // a dialog gives the focus back by itself
  const next = isInForm(gap.parent) ? undefined : inNextRow(gap)
  if (!next && gap.parent.closest('[aria-busy=true]')) return // other rows are on their way
  ;(next ?? nearby(gap)).focus({ preventScroll: true })
}

/** The focus has left something that is still there. */
function look() {
  if (!focused?.isConnected || document.activeElement !== document.body) return
  // Who taps beside it, or closes the keyboard of a phone, has left it on purpose.
  if (isUsable(focused)) note()
  else setTimeout(stepAside, 1000, focused)
}
/**
 * From "Next page" on the last one to "Previous page". What waits for an answer is disabled with its neighbours. In a
 * form, Tab goes on from where it was.
 */
function stepAside(from: HTMLElement) {
  if (focused !== from || !from.isConnected || isUsable(from) || document.activeElement !== document.body) return
  if (isInForm(from)) return
  controlsIn(from.parentElement!).find(isSeen)?.focus({ preventScroll: true })
}

/** To what had the focus before a dialog, say. While that is busy, it has to wait. */
export function giveFocus(place: HTMLElement) {
  if (document.activeElement !== document.body) return
  note(place)
  moveOn([])
}

/**
 * Whatever has the focus may go: a row is deleted, a button has done its work, a bar is busy. Who works by keyboard or
 * listens would begin anew at the top of the page. From now on the focus moves on to what is nearest: the next row, the
 * one before, or the button that adds one. In a form it never comes to a control by itself.
 */
export function keepFocus() {
  addEventListener('focusin', ({ target }) => note(target as HTMLElement))
  addEventListener('focusout', () => setTimeout(look))
  const seen = { childList: true, subtree: true, attributeFilter: ['disabled', 'inert', 'aria-busy'] }
  new MutationObserver(moveOn).observe(document.body, seen)
}
