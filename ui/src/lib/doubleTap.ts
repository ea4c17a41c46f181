const soon = 500 // ms
const near = 30 // px

/** The button, link or field that a tap works on; none for one that only hits text. */
function controlAt(target: EventTarget | null) {
  if (!(target instanceof Element)) return null
  return target.closest('label')?.control ?? target.closest('a, button, input, select, textarea, summary')
}

const opensMenu = (control: Element) => control.hasAttribute('popovertarget')

/** Whether a tap there closes an open menu. */
function isBesideMenu(target: EventTarget | null) {
  const menu = document.querySelector('[popover=""]:popover-open')
  const place = target instanceof Element ? target : undefined
  return Boolean(menu && !menu.contains(place!) && !place?.closest(`[popovertarget="${menu.id}"]`))
}

/**
 * The second tap of a double tap is meant for what the first has hit. If something else has come into its place
 * meanwhile, as the list does where a question was answered, that doesn't get the tap. Nor does it close the menu that
 * the first has opened. And a tap that closes a menu presses nothing.
 */
export function keepDoubleTapsTogether() {
  let touches = false
  let closesMenu = false
  let last = { time: -soon, x: 0, y: 0, control: null as Element | null }

  function isStray({ timeStamp, detail, clientX, clientY, target }: MouseEvent) {
    const isSecond = touches
      ? timeStamp - last.time < soon && Math.hypot(clientX - last.x, clientY - last.y) < near
      : detail > 1
    return isSecond && last.control && (controlAt(target) !== last.control || opensMenu(last.control))
  }
  function drop(event: MouseEvent) {
    if (!event.isTrusted) return
    if (closesMenu || isStray(event)) {
      event.preventDefault()
      event.stopImmediatePropagation()
      if (closesMenu) last.control = null // whoever opens it again at once makes no double tap
    } else if (event.type === 'click') {
      last = { time: event.timeStamp, x: event.clientX, y: event.clientY, control: controlAt(event.target) }
    }
  }
  function look({ pointerType, target }: PointerEvent) {
    touches = pointerType === 'touch'
    closesMenu = touches && isBesideMenu(target)
  }
  addEventListener('pointerdown', look, true)
  addEventListener('mousedown', drop, true) // or the tap would open the keyboard
  addEventListener('click', drop, true)
}
