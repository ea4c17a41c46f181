// What is wrong with the core, in the operator's words.
import { api } from './api'
import { moment } from './format.svelte'
import { t } from './i18n.svelte'
import { nameOf } from './inbounds'
import { live } from './live.svelte'
import { Polled } from './polled.svelte'
import { installing } from './releases'
import { heldBackBy, stepsOf, takenPort } from './steps'
import type { InboundOption, Status } from './types'

/**
 * An "outdated" core runs on with the configuration that it had, and so may one that is "awaiting" a data file; a
 * "partial" one runs without some inbounds, and one with "detours" without some outbounds.
 */
type Trouble = 'missing' | 'error' | 'stop' | 'outdated' | 'awaiting' | 'partial' | 'detours'

export interface Complaint {
  /** The inbounds that the message is about; maybe none. */
  inbounds: InboundOption[]
  cause: string
}

/** The panel puts a tag in quotes, the core behind the word "tag". */
const byTag = (message: string) => (inbound: InboundOption) =>
  [`inbound "${inbound.tag}" `, `inbounds "${inbound.tag}" `, `and "${inbound.tag}" both`].some((words) =>
    message.includes(words),
  ) ||
  [`inbound config with tag ${inbound.tag} `, `inbound: existing tag found: ${inbound.tag} `].some((words) =>
    `${message} `.includes(words),
  )

/** When it can't bind a socket, the core names only the address. */
function bySocket(message: string, inbounds: InboundOption[]) {
  const [, transport = '', host, port] = /listen (tcp|udp)\d? \[?(\S*?)\]?:(\d+): /.exec(message) ?? []
  const there = inbounds.filter((one) => one.port === Number(port) && one.listensOn.includes(transport))
  return there.some(({ listen }) => listen === host) ? there.filter(({ listen }) => listen === host) : there
}

/** Where the inbound is known and named beside it, the steps that only lead to that are left out. */
function causeOf(message: string, traced: boolean) {
  const steps = stepsOf(traced ? message.replace(/^[^]*inbound config with tag .*? > /, '') : message)
  return takenPort(message) ?? steps.join(' > ')
}

/** A message of the core, or of the panel about it. */
export function complaintOf(message: string, all: InboundOption[]): Complaint {
  const served = all.filter(({ enable, nodeId }) => enable && !nodeId)
  const tagged = served.filter(byTag(message))
  const inbounds = tagged.length ? tagged : bySocket(message, served)
  const named = (text: string, one: InboundOption) => text.replaceAll(`"${one.tag}"`, () => `"${nameOf(one)}"`)
  return { inbounds, cause: tagged.reduce(named, causeOf(message, tagged.length > 0)) }
}

/** An inbound of the template is not among `all`, and is named by its tag. */
function complaintAbout(tag: string, reason: string, all: InboundOption[]): Complaint {
  const inbounds = all.filter((inbound) => inbound.tag === tag && !inbound.nodeId)
  const cause = causeOf(reason, true)
  return { inbounds, cause: inbounds.length ? cause : `${tag}: ${cause}` }
}

/** A line that the panel has written about something beside the core; it names inbounds first, if any. */
function complaintIn(line: string, all: InboundOption[]): Complaint {
  const inbounds = all.filter(({ tag }) => line.includes(`inbound "${tag}"`))
  const cause = takenPort(line) ?? (inbounds.length ? line.replace(/^(inbound ".*?"(, |: ))+/, '') : line)
  return { inbounds, cause: cause.replace(/\d{4}-\d\d-\d\dT[\d:]+Z/g, (time) => moment(Date.parse(time))) }
}

class Core {
  #inbounds = $state.raw<InboundOption[]>([])
  #xray = $derived(live.status?.xray)
  #leftOut = $derived(this.#xray?.state === 'running' ? (this.#xray.leftOut ?? []) : [])
  #detours = $derived(this.#xray?.state === 'running' ? (this.#xray.leftOutOutbounds ?? []) : [])
  /** Without what only repeats what is left out. */
  message = $derived((this.#xray?.errorMsg ?? '').replace(/^left out: [^]*/, ''))

  /** Where the program belongs, while it is not there. */
  missingFile = $derived(/executable is missing; it belongs at (.+)/.exec(this.message)?.[1])
  trouble = $derived.by((): Trouble | undefined => {
    if (this.missingFile) return 'missing'
    if (this.#xray?.state !== 'running') return this.#xray?.state
    if (this.message) return heldBackBy(this.message)
    if (this.#leftOut.length) return 'partial'
    return this.#detours.length ? 'detours' : undefined
  })
  /** Whether the core serves clients in spite of its trouble. */
  serves = $derived(this.#xray?.state === 'running')
  /** Whether its trouble keeps clients from connecting. */
  cutsOff = $derived(this.trouble !== undefined && (!this.serves || this.trouble === 'partial'))
  #complains = $derived(
    !this.missingFile && (this.message !== '' || this.#leftOut.length > 0 || this.#detours.length > 0),
  )
  complaints = $derived.by((): Complaint[] => {
    if (!this.#complains) return []
    const leftOut = [
      ...this.#leftOut.map(({ tag, reason }) => complaintAbout(tag, reason, this.#inbounds)),
      ...this.#detours.map(({ tag, reason }) => complaintAbout(tag, reason, [])),
    ]
    return this.message ? [complaintOf(this.message, this.#inbounds), ...leftOut] : leftOut
  })

  /** What nodes leave out. */
  #leftOutOnNodes = $derived(
    (live.status?.troubles ?? [])
      .filter(({ part }) => part === 'leftOut')
      .flatMap(({ reason }) => this.complaintsIn(reason)),
  )
  leftOutOn = (nodeId: number) =>
    this.#leftOutOnNodes.filter(({ inbounds }) => inbounds.some((one) => one.nodeId === nodeId))

  /** Why the core that should serve the inbound objects to it, if it does. */
  causeFor = (id: number) =>
    [...this.complaints, ...this.#leftOutOnNodes].find(({ inbounds }) => inbounds.some((one) => one.id === id))?.cause

  /** What is wrong with the panel, in the same form. */
  complaintsIn = (reason: string) => reason.split('\n').map((line) => complaintIn(line, this.#inbounds))

  /** What else is wrong with the inbound. */
  troublesOf = (id: number) =>
    (live.status?.troubles ?? [])
      .filter(({ part }) => part !== 'leftOut')
      .flatMap(({ part, reason }) =>
        this.complaintsIn(reason)
          .filter(({ inbounds }) => inbounds.some((one) => one.id === id))
          .map(({ cause }) => ({ part, cause })),
      )

  /** Why the core runs without an outbound, if it does. */
  causeForOutbound = (tag: string) => this.#detours.find((one) => one.tag === tag)?.reason

  /** Keeps all this up to date for as long as the calling component lives. */
  follow() {
    // Asked for once, and again and again where a proxy lets no live data through.
    const asked = new Polled(async () => live.takeStatus(await api.get<Status>('server/status')))
    $effect(() => void (asked.repeats = !live.connected))

    // A core that has come by another way makes up for a download that failed.
    $effect(() => {
      if (this.serves) installing.failure = ''
    })

    const loadInbounds = async () =>
      (this.#inbounds = (await api.get<InboundOption[] | null>('inbounds/options')) ?? [])
    const namesInbounds = $derived(live.status?.troubles?.some(({ reason }) => /^inbound "/m.test(reason)) ?? false)
    $effect(() => {
      if (!this.#complains && !namesInbounds) return
      void loadInbounds()
      return live.onChange('inbounds', loadInbounds)
    })
  }
}

export const core = new Core()
