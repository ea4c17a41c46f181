// What all pages know of the nodes, the other panels that this one manages. Nothing is shown of them until one exists.
import { api, causeIn } from './api'
import { live } from './live.svelte'
import { coreWordsOf, takenPort } from './steps'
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
export const isUnreachable = (node?: Node) => !!node?.enable && node.status === 'offline'
export const lacksCore = (node?: Node) => !!node?.enable && node.status === 'online' && node.xrayState !== 'running'
