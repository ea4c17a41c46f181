import { hasText, t } from '../../lib/i18n.svelte'
import type { Field } from '../../parts/form'

export interface Token {
  id: number
  name: string
  enabled: boolean
  scope: string
  /** Seconds. */
  createdAt: number
  /** Milliseconds, 0 for never. */
  expiresAt: number
  /** Only in the answer that made it. */
  token?: string
}

interface Values {
  name: string
  scope: string
  expiresAt: number
}
export const newToken = (): Values => ({ name: '', scope: 'monitor', expiresAt: 0 })

const scopes = ['admin', 'monitor', 'node-sync', 'node-admin']
const textOf = (key: string, otherwise: string) => (hasText(key) ? t(key) : otherwise)
export const scopeName = (scope: string) => textOf(`scope.${scope}`, scope)

export const tokenFields: Field<Values>[] = [
  {
    key: 'name',
    label: 'tokens.name',
    type: 'text',
    required: true,
    longest: 64,
    refusals: { taken: 'fault.nameTaken' },
  },
  {
    key: 'scope',
    label: 'tokens.scope',
    type: 'one',
    options: () => scopes.map((value) => ({ value, label: scopeName(value), note: textOf(`scope.${value}.hint`, '') })),
  },
  {
    key: 'expiresAt',
    label: 'tokens.expiry',
    type: 'moment',
    check: ({ expiresAt }) => (expiresAt && expiresAt <= Date.now() ? 'tokens.expiryFault' : undefined),
  },
]
