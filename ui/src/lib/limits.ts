// Clients and inbounds have the same two limits, at which the panel switches them off.
import { live } from './live.svelte'

export const isExpired = (expiryTime: number) => expiryTime > 0 && expiryTime <= live.now()

export const isUsedUp = ({ expiryTime, total, used }: Record<'expiryTime' | 'total' | 'used', number>) =>
  isExpired(expiryTime) || (total > 0 && used >= total)
