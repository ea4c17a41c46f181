import { calendarNames } from '../../../lib/format.svelte'
import { outboundTags } from '../../../lib/outbounds'
import { mayCutAll } from '../../../lib/outcome'
import { path, prefixes, url, zone } from './checks'
import { certificate, domain, listen, port } from './server'
import { atRestart, section, texts, under, words } from './setting'

const outbounds = async () => words(['', ...(await outboundTags().catch(() => []))])

export const panel = [
  section(
    'settings.address',
    atRestart([
      {
        ...port('webPort'),
        fixed: ({ hasFixedPort }) => (hasFixedPort ? 'set.webPort.fixed' : undefined),
      },
      { key: 'webBasePath', type: 'code', example: '/', check: path('webBasePath') },
      domain('webDomain', 'panel.example.com'),
      ...certificate('webCertFile', 'webKeyFile', 'panel'),
    ]),
    {
      rare: [
        listen('webListen'),
        { key: 'trustedProxyCIDRs', type: 'lines', check: prefixes('trustedProxyCIDRs') },
        { key: 'sessionMaxAge', type: 'number', min: 1, max: 525600, unit: 'unit.minutes', restart: true },
      ],
    },
  ),
  section('settings.display', [
    { key: 'timeLocation', type: 'zone', check: zone('timeLocation'), restart: true },
    {
      key: 'datepicker',
      type: 'choice',
      options: texts(calendarNames.map((name) => [name, `calendar.${name}`])),
    },
    { key: 'pageSize', type: 'number', min: 0, max: 1000 },
    { key: 'expireDiff', type: 'number', min: 0, unit: 'unit.days' },
    { key: 'trafficDiff', type: 'number', min: 0, max: 100, unit: 'unit.gb' },
  ]),
  section('settings.clients', [
    { key: 'ipLimitAllowlist', type: 'lines', check: prefixes('ipLimitAllowlist', true) },
    {
      key: 'restartXrayOnClientDisable',
      type: 'switch',
      warn: (values) => (values.restartXrayOnClientDisable && mayCutAll() ? 'core.obstacle' : undefined),
    },
    { key: 'externalTrafficInformEnable', type: 'switch' },
    ...under('externalTrafficInformEnable', [
      {
        key: 'externalTrafficInformURI',
        type: 'code',
        required: true,
        example: 'https://example.com/traffic',
        check: url('externalTrafficInformURI'),
        refusals: { private: 'fault.privateAddress' },
      },
    ]),
  ]),
  section('settings.outgoing', [{ key: 'panelOutbound', type: 'choice', options: outbounds }], {
    rare: [
      { key: 'warpUpdateInterval', type: 'number', min: 0, unit: 'unit.days' },
      { key: 'externalSubUserAgent', type: 'code', example: 'v2rayNG/1.8.5' },
      { key: 'realityScanCandidates', type: 'lines' },
    ],
  }),
]
