import { atRestart, section, texts, under, words } from './setting'

const onOff = texts([
  ['', 'apps.unsaid'],
  ['1', 'apps.on'],
  ['0', 'apps.off'],
])
const happ = (values: Parameters<typeof under>[1]) => under('subHappAutoDetect', atRestart(values))
const incy = (values: Parameters<typeof under>[1]) => under('subIncyAppAutoDetect', atRestart(values))

export const apps = [
  section(
    'settings.happ',
    [
      ...atRestart([{ key: 'subEnableRouting', type: 'switch' }]),
      ...atRestart([{ key: 'subRoutingRules', type: 'code', rows: 3 }]), // sent also while the switch is off
      ...atRestart([{ key: 'subHappAutoDetect', type: 'switch' }]),
      ...happ([
        { key: 'subHappProviderId', type: 'code' },
        { key: 'subHappSubInfoText', type: 'text' },
        {
          key: 'subHappSubInfoColor',
          type: 'choice',
          options: texts([
            ['blue', 'color.blue'],
            ['green', 'color.green'],
            ['red', 'color.red'],
          ]),
        },
        { key: 'subHappSubInfoButtonText', type: 'text' },
        { key: 'subHappSubInfoButtonLink', type: 'code', example: 'https://example.com' },
        { key: 'subHappNotificationExpire', type: 'switch' },
        { key: 'subHappSubExpire', type: 'switch' },
        ...under('subHappSubExpire', [
          { key: 'subHappSubExpireButtonLink', type: 'code', example: 'https://example.com' },
        ]),
      ]),
    ],
    {
      rare: happ([
        { key: 'subHappNewUrl', type: 'code', example: 'https://example.com' },
        { key: 'subHappFallbackUrl', type: 'code', example: 'https://example.com' },
        { key: 'subHappAutoConnect', type: 'switch' },
        ...under('subHappAutoConnect', [
          {
            key: 'subHappAutoConnectType',
            type: 'choice',
            options: texts([
              ['lowestdelay', 'connect.lowestDelay'],
              ['lastused', 'connect.lastUsed'],
            ]),
          },
        ]),
        {
          key: 'subHappPerAppMode',
          type: 'choice',
          options: texts([
            ['off', 'perApp.off'],
            ['on', 'perApp.only'],
            ['bypass', 'perApp.except'],
          ]),
        },
        { key: 'subHappPerAppList', type: 'lines', when: (values) => values.subHappPerAppMode !== 'off' },
        { key: 'subHappNoLimit', type: 'switch' },
        { key: 'subHappAlwaysHwid', type: 'switch' },
        { key: 'subHappTunMode', type: 'code' },
        { key: 'subHappTunType', type: 'code' },
        { key: 'subHappExcludeRoutes', type: 'code', example: '10.0.0.0/8 192.168.0.0/16' },
        { key: 'subHappExcludeApns', type: 'switch' },
        { key: 'subHappPingType', type: 'code', example: 'proxy' },
        { key: 'subHappColorProfile', type: 'code', rows: 2 },
        { key: 'subHappLocalProxyAuth', type: 'code', example: 'auto' },
      ]),
    },
  ),
  section(
    'settings.incy',
    [
      ...atRestart([{ key: 'subIncyEnableRouting', type: 'switch' }]),
      ...under('subIncyEnableRouting', atRestart([{ key: 'subIncyRoutingRules', type: 'code', rows: 3 }])),
      ...atRestart([{ key: 'subIncyAppAutoDetect', type: 'switch' }]),
      ...incy([
        { key: 'subIncyProfileDescription', type: 'text' },
        { key: 'subIncySupportEmail', type: 'code', example: 'help@example.com' },
        { key: 'subIncyAnnounceUrl', type: 'code', example: 'https://example.com' },
        { key: 'subIncyPremiumUrl', type: 'code', example: 'https://example.com' },
        { key: 'subIncyBannerText', type: 'text' },
        { key: 'subIncyBannerBgColor', type: 'color' },
        { key: 'subIncyBannerButtonText', type: 'text' },
        { key: 'subIncyBannerButtonUrl', type: 'code', example: 'https://example.com' },
        { key: 'subIncyBannerButtonColor', type: 'color' },
      ]),
    ],
    {
      rare: incy([
        {
          key: 'subIncySortOrder',
          type: 'choice',
          options: texts([
            ['', 'apps.unsaid'],
            ['none', 'order.none'],
            ['ping', 'order.ping'],
            ['name', 'order.name'],
          ]),
        },
        { key: 'subIncyHideUrl', type: 'choice', options: onOff },
        { key: 'subIncyHideCheck', type: 'choice', options: onOff },
        { key: 'subIncyNoLimitEnabled', type: 'choice', options: onOff },
        { key: 'subIncyPerAppEnable', type: 'choice', options: onOff },
        {
          key: 'subIncyPerAppMode',
          type: 'choice',
          options: texts([
            ['', 'apps.unsaid'],
            ['proxy', 'perApp.only'],
            ['bypass', 'perApp.except'],
          ]),
        },
        { key: 'subIncyPerAppList', type: 'lines' },
        { key: 'subIncyFragmentationEnable', type: 'choice', options: onOff },
        { key: 'subIncyFragmentPackets', type: 'code', example: 'tlshello' },
        { key: 'subIncyFragmentLength', type: 'code', example: '50-100' },
        { key: 'subIncyFragmentInterval', type: 'code', example: '10-20' },
        { key: 'subIncyNoisesEnable', type: 'choice', options: onOff },
        { key: 'subIncyNoisesType', type: 'choice', options: words(['', 'rand', 'str', 'hex']) },
        { key: 'subIncyNoisesPacket', type: 'code', example: '10-20' },
        { key: 'subIncyNoisesDelay', type: 'code', example: '10-16' },
        { key: 'subIncyResolveEnable', type: 'choice', options: onOff },
        { key: 'subIncyResolveDnsDomain', type: 'code', example: 'dns.example.com' },
        { key: 'subIncyResolveDnsIp', type: 'code', example: '9.9.9.9' },
      ]),
    },
  ),
]
