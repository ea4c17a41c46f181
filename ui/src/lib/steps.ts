import { t } from './i18n.svelte'

/**
 * The core reports an error as a chain of steps, from the outermost to the cause: "a > b > c". These are the steps
 * without the opening that all refusals share, and without the names of the core's packages.
 */
export const stepsOf = (message: string) =>
  message
    .replace(/^[^]*config files: (\[.*?\] > )?|^config refused: |^Failed to start: /, '')
    .split(' > ')
    .map((step) => step.replace(/^\w+(\/\w+)+: /, ''))

/** The core's own words in the panel's refusal of an inbound; nothing for any other refusal. */
export function coreWordsOf(reason: string) {
  const words = /^xray core rejects the inbound: ([^]+)/.exec(reason)?.[1]
  return words && stepsOf(words).join(' > ')
}

/** A port that another program holds, in the operator's words; nothing for any other cause. */
export function takenPort(reason: string) {
  const port = /:(\d+)(?: \(\w+\)|: bind)?: address already in use/i.exec(reason)?.[1]
  return port && t('port.busy', { value: port })
}

/**
 * The trouble of a core that runs without the stored configuration, for this reason: it awaits a data file that the
 * panel fetches, or its configuration is outdated.
 */
export const heldBackBy = (reason: string) =>
  /failed to open geo(ip|site)(_IR|_RU)?\.dat\b/.test(reason) ? 'awaiting' : 'outdated'
