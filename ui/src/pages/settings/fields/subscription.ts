import { path, url } from './checks'
import { certificate, domain, listen, port } from './server'
import { atRestart, section, texts, under, type Settings } from './setting'
import { identity, variables } from './variables'

export const subscription = [
  section(
    'settings.subServer',
    atRestart([
      { key: 'subEnable', type: 'switch' },
      port('subPort'),
      { key: 'subPath', type: 'code', check: path('subPath') },
      domain('subDomain', 'sub.example.com'),
      ...certificate('subCertFile', 'subKeyFile', 'sub'),
    ]),
    {
      rare: [
        listen('subListen'),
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
