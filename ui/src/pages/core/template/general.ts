import { optionsOf } from '../../../parts/form'
import { logsConnections, setAt } from './config'
import type { Member } from './members'

export const log: Member[] = [
  {
    key: 'log.loglevel',
    label: 'log.level',
    type: 'choice',
    options: optionsOf(['debug', 'info', 'warning', 'error', 'none']),
    whenMissing: 'warning',
    half: true,
  },
  {
    key: 'log.maskAddress',
    label: 'log.mask',
    type: 'choice',
    options: optionsOf(['', 'quarter', 'half', 'full']),
    half: true,
  },
  {
    key: 'log.access',
    label: 'log.access',
    hint: 'log.accessHint',
    type: 'switch',
    via: {
      get: logsConnections,
      set: (config, on) => setAt(config, ['log', 'access'], on ? 'access.log' : 'none'),
    },
  },
  { key: 'log.dnsLog', label: 'log.dns', type: 'switch' },
]

/** One switch for both directions. */
function counting(name: string, label: Member['label']): Member {
  const keys = [`stats${name}Uplink`, `stats${name}Downlink`]
  return {
    key: name,
    names: keys.map((key) => `policy.system.${key}`),
    label,
    type: 'switch',
    via: {
      get: (config) => keys.every((key) => config.policy?.system?.[key]),
      set: (config, on) => keys.forEach((key) => setAt(config, ['policy', 'system', key], on)),
    },
  }
}
export const statistics: Member[] = [
  counting('Inbound', 'stats.inbounds'),
  counting('Outbound', 'stats.outbounds'),
  {
    key: 'metrics.listen',
    label: 'stats.listen',
    hint: 'stats.listenHint',
    type: 'code',
    example: '127.0.0.1:11111',
  },
]
