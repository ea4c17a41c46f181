import { address, pair, path, ports, url } from './checks'
import { atRestart, section, texts, under, type Settings } from './setting'

/** Variables of link names, with values as a client's link would show them. */
const samples = {
  EMAIL: 'anna',
  INBOUND: 'Frankfurt',
  HOST: 'cdn',
  TRAFFIC_LEFT: '38.20GB',
  TRAFFIC_USED: '11.80GB',
  TRAFFIC_TOTAL: '50.00GB',
  USAGE_PERCENTAGE: '23.6％',
  DAYS_LEFT: '14',
  TIME_LEFT: '14d 6h 12m',
  EXPIRE_DATE: '2027-03-20',
  JALALI_EXPIRE_DATE: '1405/12/29',
  STATUS: 'active',
  STATUS_EMOJI: '✅',
  UP: '1.10GB',
  DOWN: '10.70GB',
  PROTOCOL: 'VLESS',
  TRANSPORT: 'ws',
  SECURITY: 'TLS',
  COMMENT: 'office',
  TELEGRAM_ID: '123456789',
  SUB_ID: 'x7k2m9q4',
  ID: '5c3a7f0e-…',
  SHORT_ID: '5c3a7f0e',
  USERNAME: 'anna',
  RESET_DAYS: '30',
  RESET_DAY: '1',
  CREATED_UNIX: '1766700000',
  EXPIRE_UNIX: '1805500800',
  TRAFFIC_LEFT_BYTES: '41016938496',
  TRAFFIC_USED_BYTES: '12670153523',
  TRAFFIC_TOTAL_BYTES: '53687091200',
}
/** What the title, the announcement and the addresses may hold. */
const identity = {
  EMAIL: samples.EMAIL,
  SUB_ID: samples.SUB_ID,
  ID: samples.ID,
  SHORT_ID: samples.SHORT_ID,
  TELEGRAM_ID: samples.TELEGRAM_ID,
}

export const subscription = [
  section(
    'settings.subServer',
    atRestart([
      { key: 'subEnable', type: 'switch' },
      { key: 'subPort', type: 'number', min: 1, max: 65535, check: ports },
      { key: 'subPath', type: 'code', check: path('subPath') },
      { key: 'subDomain', type: 'code', example: 'sub.example.com' },
      { key: 'subCertFile', type: 'code', example: '/etc/ssl/sub.crt', check: pair('subCertFile', 'subKeyFile') },
      { key: 'subKeyFile', type: 'code', example: '/etc/ssl/sub.key', check: pair('subKeyFile', 'subCertFile') },
    ]),
    {
      rare: [
        { key: 'subListen', type: 'code', example: '127.0.0.1', check: address('subListen'), restart: true },
        { key: 'subURI', type: 'code', example: 'https://sub.example.com/sub/', check: url('subURI') },
      ],
    },
  ),
  section(
    'settings.subProfile',
    atRestart([
      { key: 'subTitle', type: 'template', samples: identity },
      { key: 'subAnnounce', type: 'template', samples: identity },
      { key: 'subSupportUrl', type: 'template', samples: identity },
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
        samples: identity,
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
      { key: 'remarkTemplate', type: 'template', samples, restart: true },
      { key: 'subInfoNodeEnable', type: 'switch' },
      ...under('subInfoNodeEnable', [
        { key: 'subExpiredTemplate', type: 'template', samples },
        { key: 'subTrafficDepletedTemplate', type: 'template', samples },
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
