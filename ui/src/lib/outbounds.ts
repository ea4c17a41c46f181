import { api } from './api'

/** How balancers choose, and whether they measure for that. Tests compare both with what the panel knows. */
const balancing = { random: false, roundRobin: false, leastPing: true, leastLoad: true }
export const strategies = Object.keys(balancing)
export const measuring = strategies.filter((name) => balancing[name as keyof typeof balancing])

interface Template {
  xraySetting: { outbounds?: { tag?: string }[]; routing?: { balancers?: { tag?: string }[] } }
  subscriptionOutboundTags?: string[]
}

/** Where the panel's own requests may leave: the outbounds and balancers of the core. */
export async function outboundTags() {
  const { xraySetting, subscriptionOutboundTags } = JSON.parse(await api.postForm<string>('xray/')) as Template
  const own = [...(xraySetting.outbounds ?? []), ...(xraySetting.routing?.balancers ?? [])].map((one) => one.tag)
  return [...new Set([...own, ...(subscriptionOutboundTags ?? [])])].filter((tag) => tag !== undefined)
}
