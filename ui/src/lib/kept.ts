// Two people may edit one record at the same time. The panel shows it with a state, and a save names the state that it
// was made for: if somebody has changed the record since, the panel refuses, and the page looks again.
import { ApiError, type Stored } from './api'
import { t } from './i18n.svelte'
import { mergedDeep } from './merge'
import type { Clash } from './records'

/** Whether the panel refused a save because somebody was faster. */
export const isOvertaken = (error: unknown) => error instanceof ApiError && error.fault?.rule === 'changed'

/** A program may change the record all the time. */
const mostTries = 20

/**
 * Calls `attempt`, which looks at a record and saves what follows from that, until nobody comes in between:
 *
 *   await untilKept(async () => {
 *     const { record, state } = await api.getStored<Balancer>(path)
 *     await api.post(path, { ...record, enabled: true }, { state })
 *   })
 */
export async function untilKept<Saved>(attempt: () => Promise<Saved>): Promise<Saved> {
  for (let tries = 1; ; tries++) {
    try {
      return await attempt()
    } catch (error) {
      if (!isOvertaken(error) || tries === mostTries) throw error
    }
  }
}

/** Ends the save of a form that was left: by then the page may have another in its place. */
export function mustBeOpen(form: HTMLElement | undefined, name: string) {
  if (!form?.isConnected) throw new ApiError(t('form.notSaved', { name }))
}

interface Edit<Values, Saved> {
  /** What the operator made of `start`. */
  edited: Values
  start: Values
  /** Throws once nothing more may be asked or sent. */
  goesOn?: () => void
  look: () => Promise<Stored<Values>>
  /** Asked when both sides have changed the same. `sides` are the edit, what it began with, and what is there now. */
  mayOverwrite: (clashes: Clash[], sides: [Values, Values, Values]) => Promise<boolean>
  /** Undefined if the operator thought better of it. */
  save: (record: Values, stored: Values, state?: string) => Promise<Saved | undefined>
}

/** Saves an edit on top of what others have changed meanwhile. What was agreed to isn't asked again. */
export function saveEdit<Values, Saved>({ goesOn, look, mayOverwrite, save, ...edit }: Edit<Values, Saved>) {
  let { edited, start } = edit
  return untilKept(async () => {
    goesOn?.()
    const { record: now, state } = await look()
    goesOn?.()
    const { values, clashes } = mergedDeep(edited, start, now)
    if (clashes.length && !(await mayOverwrite(clashes, [edited, start, now]))) return undefined
    ;[edited, start] = [values, now]
    return save(values, now, state)
  })
}
