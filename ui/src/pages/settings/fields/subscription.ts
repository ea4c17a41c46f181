import { address, pair, path, ports, url } from './checks'
import { atRestart, section, texts, under, type Settings } from './setting'
import { identity, variables } from './variables'

export const subscription = [
  section(
    'settings.subServer',
    atRestart([
      { key: 'subEnable', type: 'switch' },
      {
        key: 'subPort',
        type: 'number',
        min: 1,
        max: 65535,
        check: ports,
        refusals: { busy: 'port.busy' },
      },
      { key: 'subPath', type: 'code', check: path('subPath') },
      {
        key: 'subDomain',
        type: 'code',
        example: 'sub.example.com',
      },
      {
        key: 'subCertFile',
        type: 'code',
        example: '/etc/ssl/sub.crt',
        check: pair('subCertFile', 'subKeyFile'),
      },
      { key: 'subKeyFile', type: 'code', example: '/etc/ssl/sub.key', check: pair('subKeyFile', 'subCertFile') },
    ]),
    {
      rare: [
        {
          key: 'subListen',
          type: 'code',
          example: '127.0.0.1',
          check: address('subListen'),
          restart: true,
        },
        { key: 'subURI', type: 'code', example: 'https://sub.example.com/sub/', check: url('subURI') },
      ],
    },
  ),
  section(
    'settings.subProfile',
    atRestart([
      { key: 'subTitle', type: 'template', variables: identity },
      { key: 'subAnnounce', type: 'template', variables: identity },
      { key: 'subSupportUrl', type: 'template', variables: identity },
      {
        key: 'subProfileMode',
        type: 'choice',
        options: texts([
          ['none', 'profile.none'],
          ['builtin', 'profile.builtin'],
          ['custom', 'profile.custom'],
        ]),
      },
      {
        key: 'subProfileUrl',
        type: 'template',
        variables: identity,
        when: (values: Settings) => values.subProfileMode === 'custom',
      },
      { key: 'subUpdates', type: 'number', min: 0, max: 525600, unit: 'unit.hours' },
    ]),
    {
      rare: [
        { key: 'subEncrypt', type: 'switch', restart: true },
        { key: 'subHideSettings', type: 'switch', restart: true },
        { key: 'happLinkEnable', type: 'switch' },
        { key: 'subThemeDir', type: 'code', example: '/etc/panel/theme' },
      ],
    },
  ),
  section(
    'settings.names',
    [
      { key: 'remarkTemplate', type: 'template', variables },
      { key: 'subInfoNodeEnable', type: 'switch' },
      ...under('subInfoNodeEnable', [
        { key: 'subExpiredTemplate', type: 'template', variables },
        { key: 'subTrafficDepletedTemplate', type: 'template', variables },
      ]),
    ],
    {
      rare: [
        { key: 'subShowIdentityOnAllLinks', type: 'switch' },
        {
          key: 'subHostSortMode',
          type: 'choice',
          options: texts([
            ['inbound-first', 'sort.inboundFirst'],
            ['hosts-first', 'sort.hostsFirst'],
          ]),
        },
        { key: 'subCalendarExpireInclusive', type: 'switch' },
      ],
    },
  ),
]
