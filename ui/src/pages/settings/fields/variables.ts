import type { Variable } from '../../../parts/form'

/** Variables of link names, with values as a client's link would show them. */
export const variables: Variable[] = [
  { name: 'EMAIL', means: 'client', sample: 'anna' },
  { name: 'INBOUND', means: 'inbound', sample: 'Frankfurt' },
  { name: 'HOST', means: 'stream.host', sample: 'cdn' },
  { name: 'TRAFFIC_LEFT', means: 'variable.left', sample: '38.20GB' },
  { name: 'TRAFFIC_USED', means: 'variable.used', sample: '11.80GB' },
  { name: 'TRAFFIC_TOTAL', means: 'client.quota', sample: '50.00GB' },
  { name: 'USAGE_PERCENTAGE', means: 'variable.used', sample: '23.6％' },
  { name: 'DAYS_LEFT', means: 'variable.timeLeft', sample: '14' },
  { name: 'TIME_LEFT', means: 'variable.timeLeft', sample: '14d 6h 12m' },
  { name: 'EXPIRE_DATE', means: 'client.expiry', sample: '2027-03-20' },
  { name: 'JALALI_EXPIRE_DATE', means: 'client.expiry', sample: '1405/12/29' },
  { name: 'STATUS', means: 'client.state', sample: 'active' },
  { name: 'STATUS_EMOJI', means: 'client.state', sample: '✅' },
  { name: 'UP', means: 'net.up', sample: '1.10GB' },
  { name: 'DOWN', means: 'net.down', sample: '10.70GB' },
  { name: 'PROTOCOL', means: 'inbound.protocol', sample: 'VLESS' },
  { name: 'TRANSPORT', means: 'inbound.transport', sample: 'ws' },
  { name: 'SECURITY', means: 'inbound.security', sample: 'TLS' },
  { name: 'COMMENT', means: 'client.comment', sample: 'office' },
  { name: 'TELEGRAM_ID', means: 'client.telegram', sample: '123456789' },
  { name: 'SUB_ID', means: 'client.subId', sample: 'x7k2m9q4' },
  { name: 'ID', means: 'client.uuid', sample: '5c3a7f0e-…' },
  { name: 'SHORT_ID', means: 'client.uuid', sample: '5c3a7f0e' },
  { name: 'USERNAME', means: 'client', sample: 'anna' },
  { name: 'RESET_DAYS', means: 'variable.renewsAfter', sample: '30' },
  { name: 'RESET_DAY', means: 'variable.renewsOn', sample: '1' },
  { name: 'CREATED_UNIX', means: 'variable.created', sample: '1766700000' },
  { name: 'EXPIRE_UNIX', means: 'client.expiry', sample: '1805500800' },
  { name: 'TRAFFIC_LEFT_BYTES', means: 'variable.left', sample: '41016938496' },
  { name: 'TRAFFIC_USED_BYTES', means: 'variable.used', sample: '12670153523' },
  { name: 'TRAFFIC_TOTAL_BYTES', means: 'client.quota', sample: '53687091200' },
]

/** What the title, the announcement and the addresses may hold. */
export const identity = variables.filter(({ name }) =>
  ['EMAIL', 'SUB_ID', 'ID', 'SHORT_ID', 'TELEGRAM_ID'].includes(name),
)
