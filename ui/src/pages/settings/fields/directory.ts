import { ipLimitWarning } from '../../../lib/fail2ban.svelte'
import { inboundsByTag } from '../../../lib/inbounds'
import { schedule } from './checks'
import { section, under } from './setting'

export const directory = [
  section(
    'settings.ldap',
    [
      { key: 'ldapEnable', type: 'switch' },
      ...under('ldapEnable', [
        {
          key: 'ldapHost',
          type: 'code',
          required: true,
          example: 'ldap.example.com',
          refusals: { format: 'inbound.shareFault' },
        },
        { key: 'ldapPort', type: 'number', min: 0, max: 65535 },
        { key: 'ldapUseTLS', type: 'switch', warn: ({ ldapUseTLS }) => (ldapUseTLS ? undefined : 'fault.plainLdap') },
        ...under('ldapUseTLS', [{ key: 'ldapInsecureSkipVerify', type: 'switch' }]),
        { key: 'ldapBindDN', type: 'code', example: 'cn=panel,dc=example,dc=com' },
        { key: 'ldapPassword', type: 'secret', verbatim: true },
        { key: 'ldapBaseDN', type: 'code', example: 'ou=people,dc=example,dc=com' },
        { key: 'ldapUserFilter', type: 'code' },
        { key: 'ldapUserAttr', type: 'code' },
      ]),
    ],
    { test: 'ldap' },
  ),
  section(
    'settings.ldapSync',
    under('ldapEnable', [
      {
        key: 'ldapSyncCron',
        type: 'schedule',
        check: schedule('ldapSyncCron'),
        refusals: { format: 'fault.schedule' },
      },
      {
        key: 'ldapInboundTags',
        type: 'choices',
        options: inboundsByTag,
        joined: true,
        refusals: { unknown: 'fault.lostInbound' },
      },
      { key: 'ldapAutoCreate', type: 'switch' },
      ...under('ldapAutoCreate', [
        { key: 'ldapDefaultTotalGB', type: 'number', min: 0, unit: 'unit.gb' },
        { key: 'ldapDefaultExpiryDays', type: 'number', min: 0, unit: 'unit.days' },
        {
          key: 'ldapDefaultLimitIP',
          type: 'number',
          min: 0,
          warn: (values) => ipLimitWarning(values.ldapDefaultLimitIP),
        },
      ]),
      { key: 'ldapAutoDelete', type: 'switch' },
    ]),
    {
      rare: under('ldapEnable', [
        { key: 'ldapFlagField', type: 'code' },
        { key: 'ldapVlessField', type: 'code' },
        { key: 'ldapTruthyValues', type: 'code', rows: 3 },
        { key: 'ldapInvertFlag', type: 'switch' },
      ]),
    },
  ),
]
