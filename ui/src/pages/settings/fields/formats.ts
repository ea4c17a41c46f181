import { json, path, url } from './checks'
import { atRestart, section, under } from './setting'

export const formats = [
  section(
    'settings.json',
    [
      { key: 'subJsonEnable', type: 'switch', restart: true },
      ...under('subJsonEnable', [
        { key: 'subJsonPath', type: 'code', check: path('subJsonPath'), restart: true },
        { key: 'subJsonURI', type: 'code', example: 'https://sub.example.com/json/', check: url('subJsonURI') },
        { key: 'subJsonAutoDetect', type: 'switch', restart: true },
        ...under('subJsonAutoDetect', [
          { key: 'subJsonUserAgentRegex', type: 'code', example: '(?i)v2rayng', restart: true },
        ]),
      ]),
    ],
    {
      rare: atRestart([
        // Happ and Incy get these rules in every format.
        { key: 'subJsonRoutingRules', type: 'code', rows: 3, example: 'https://example.com/routing.json' },
        ...under('subJsonEnable', [
          { key: 'subJsonAlwaysArray', type: 'switch' },
          {
            key: 'subJsonRules',
            type: 'json',
            example: '[{ "type": "field", "domain": ["geosite:private"], "outboundTag": "direct" }]',
            check: json('subJsonRules'),
          },
          { key: 'subJsonDns', type: 'json', example: '{ "servers": ["9.9.9.9"] }', check: json('subJsonDns') },
          {
            key: 'subJsonMux',
            type: 'json',
            example: '{ "enabled": true, "concurrency": 8 }',
            check: json('subJsonMux'),
          },
          { key: 'subJsonFinalMask', type: 'json', check: json('subJsonFinalMask') },
          {
            key: 'subJsonObservatory',
            type: 'json',
            example: '{ "interval": "1m", "timeout": "5s" }',
            check: json('subJsonObservatory'),
          },
        ]),
      ]),
    },
  ),
  section('settings.clash', [
    { key: 'subClashEnable', type: 'switch', restart: true },
    ...under('subClashEnable', [
      { key: 'subClashPath', type: 'code', check: path('subClashPath'), restart: true },
      { key: 'subClashURI', type: 'code', example: 'https://sub.example.com/clash/', check: url('subClashURI') },
      { key: 'subClashAutoDetect', type: 'switch', restart: true },
      ...under('subClashAutoDetect', [
        { key: 'subClashUserAgentRegex', type: 'code', example: '(?i)(clash|mihomo)', restart: true },
      ]),
      { key: 'subClashEnableRouting', type: 'switch', restart: true },
      ...under(
        'subClashEnableRouting',
        atRestart([
          { key: 'subClashRules', type: 'code', rows: 5, example: 'https://example.com/rules.yaml' },
          { key: 'subClashRemoteDNS', type: 'switch' },
        ]),
      ),
    ]),
  ]),
]
