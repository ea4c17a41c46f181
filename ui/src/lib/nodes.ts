// What all pages know of the nodes, the other panels that this one manages. Nothing is shown of them until one exists.
import { api, causeIn } from './api'
import { count, fromNow, moment } from './format.svelte'
import { t } from './i18n.svelte'
import { live } from './live.svelte'
import { coreWordsOf, heldBackBy, takenPort } from './steps'
import type { Inbound, Node } from './types'

export const loadNodes = async () => (live.nodes = (await api.get<Node[] | null>('nodes/list')) ?? [])

/** The nodes as they were when last loaded, for those who only need the names. */
export const knowNodes = async () => (live.nodes.length ? live.nodes : loadNodes())

/** This panel's own nodes, without the nodes of these. */
export const ownNodes = () => live.nodes.filter(({ transitive }) => !transitive)
export const nodeOf = ({ nodeId }: Pick<Inbound, 'nodeId'>) => ownNodes().find(({ id }) => id === nodeId)

/** Whether changes wait for the node. Usually it has them within seconds, which is not worth a word. */
export const lags = (node?: Node) => !!node?.configDirty && live.now() - node.configDirtyAt > 15_000
/** Why its node refuses the inbound. */
export function refusalOf(inbound: Inbound) {
  const refusal = nodeOf(inbound)?.refusals?.find(({ inboundId }) => inboundId === inbound.id)
  const cause = causeIn(refusal?.reason ?? '')
  return takenPort(cause) ?? coreWordsOf(cause) ?? cause
}

interface NodeTrouble {
  text: string
  /** In the words of the node or of its core. */
  reason?: string
  /** Where to look into it. */
  page?: string
  /** Whether the node serves nobody, as far as this panel knows. */
  isDown?: boolean
}

function coreTroublesOf({ xrayState, xrayError: reason }: Node): NodeTrouble[] {
  if (xrayState !== 'running') return [{ text: t('node.coreDown'), reason, isDown: true }]
  if (!reason) return []
  const [, part] = /^left out: (inbound|outbound) /.exec(reason) ?? []
  const trouble = part === 'inbound' ? 'partial' : part ? 'detours' : heldBackBy(reason)
  return [{ text: t(`core.trouble.${trouble}`), reason: reason.replace(/^left out: /, '') }]
}

/** For one that just doesn't answer, "not reachable" says it all. */
const offlineReasonOf = ({ lastError }: Node) =>
  /HTTP 401/.test(lastError) ? t('node.tokenFault') : lastError.replace(/^context deadline exceeded$/, '')

/** All that is wrong with the node. It keeps the overview from calling the panel healthy. */
export function troublesOf(node?: Node): NodeTrouble[] {
  if (!node) return []
  const { id, status, clockAheadSecs, silentSince, silentReason, refusals } = node
  const isAsked = node.enable || node.transitive
  const troubles: NodeTrouble[] = []
  if (isAsked && status === 'offline')
    troubles.push({ text: t('node.offline'), reason: offlineReasonOf(node), isDown: true })
  if (isAsked && status === 'online') troubles.push(...coreTroublesOf(node))
  if (clockAheadSecs) troubles.push({ text: t('node.clock', { time: moment(Date.now() + clockAheadSecs * 1000) }) })
  if (silentSince) troubles.push({ text: t('node.silent', { when: fromNow(silentSince) }), reason: silentReason })
  if (refusals?.length)
    troubles.push({ text: t('node.refused', { count: count(refusals.length) }), page: `inbounds?node=${id}` })
  else if (lags(node)) troubles.push({ text: t('node.lags') })
  return troubles
}
