import { ids, schedule, secret, sender, url } from './checks'
import { allLanguages, section, texts, under, type Key, type Plain, type Settings } from './setting'

const events = texts([
  ['login.attempt', 'event.login'],
  ['cpu.high', 'event.cpu'],
  ['memory.high', 'event.memory'],
  ['xray.crash', 'event.crash'],
  ['client.disturbs', 'event.client'],
  ['outbound.down', 'event.outboundDown'],
  ['outbound.up', 'event.outboundUp'],
  ['node.down', 'event.nodeDown'],
  ['node.up', 'event.nodeUp'],
])
const refusals = { format: 'fault.ids' } as const
const tells = (list: string, event: string) => (values: Settings) => String(values[list]).includes(event)

/** What every channel is told about, and from which load on. */
const alarms = (list: Key, cpu: Key, memory: Key): Plain[] => [
  { key: list, type: 'choices', options: events, joined: true },
  { key: cpu, type: 'number', min: 0, max: 100, unit: 'unit.percent', when: tells(list, 'cpu.high') },
  { key: memory, type: 'number', min: 0, max: 100, unit: 'unit.percent', when: tells(list, 'memory.high') },
]

export const notifications = [
  section(
    'settings.telegram',
    [
      { key: 'tgBotEnable', type: 'switch' },
      ...under('tgBotEnable', [
        {
          key: 'tgBotToken',
          type: 'secret',
          check: secret('tgBotToken', 'tgBotEnable'),
          refusals: { format: 'fault.botToken' },
        },
        {
          key: 'tgBotChatId',
          type: 'lines',
          check: ids('tgBotChatId', /^[+-]?\d+(\s*:\s*\d+)?$/),
          refusals,
          warn: ({ tgBotChatId }) => (tgBotChatId.trim() ? undefined : 'fault.noChats'),
        },
        ...alarms('tgEnabledEvents', 'tgCpu', 'tgMemory'),
        { key: 'tgRunTime', type: 'schedule', check: schedule('tgRunTime'), refusals: { format: 'fault.schedule' } },
        { key: 'tgBotBackup', type: 'switch' },
      ]),
    ],
    {
      test: 'telegram',
      rare: under('tgBotEnable', [
        {
          key: 'tgBotProxy',
          type: 'code',
          example: 'socks5://127.0.0.1:1080',
          refusals: { format: 'fault.proxy' },
        },
        { key: 'tgBotAPIServer', type: 'code', example: 'https://example.com', check: url('tgBotAPIServer') },
      ]),
    },
  ),
  section(
    'settings.discord',
    [
      { key: 'discordBotEnable', type: 'switch' },
      ...under('discordBotEnable', [
        {
          key: 'discordBotToken',
          type: 'secret',
          check: secret('discordBotToken', 'discordBotEnable'),
        },
        {
          key: 'discordChannelId',
          type: 'code',
          required: true,
          check: ids('discordChannelId'),
          refusals,
        },
        { key: 'discordAdminIds', type: 'lines', check: ids('discordAdminIds'), refusals },
        ...alarms('discordEnabledEvents', 'discordCpu', 'discordMemory'),
        {
          key: 'discordRunTime',
          type: 'schedule',
          check: schedule('discordRunTime'),
          refusals: { format: 'fault.schedule' },
        },
        { key: 'discordBotBackup', type: 'switch' },
        { key: 'discordLang', type: 'choice', options: allLanguages },
      ]),
    ],
    { test: 'discord' },
  ),
  section(
    'settings.mail',
    [
      { key: 'smtpEnable', type: 'switch' },
      ...under('smtpEnable', [
        {
          key: 'smtpHost',
          type: 'code',
          required: true,
          example: 'mail.example.com',
          refusals: { format: 'inbound.shareFault' },
        },
        { key: 'smtpPort', type: 'number', min: 1, max: 65535 },
        {
          key: 'smtpEncryptionType',
          type: 'choice',
          options: texts([
            ['starttls', 'mail.starttls'],
            ['tls', 'mail.tls'],
            ['none', 'mail.none'],
          ]),
        },
        { key: 'smtpUsername', type: 'code' },
        { key: 'smtpPassword', type: 'secret', verbatim: true },
        {
          key: 'smtpFrom',
          type: 'code',
          example: 'panel@example.com',
          check: sender('smtpFrom', 'smtpUsername'),
          refusals: { format: 'fault.mail' },
        },
        { key: 'smtpFromName', type: 'text' },
        { key: 'smtpTo', type: 'lines', required: true, refusals: { format: 'fault.mail' } },
        ...alarms('smtpEnabledEvents', 'smtpCpu', 'smtpMemory'),
      ]),
    ],
    { test: 'mail' },
  ),
  section('settings.channels', [
    { key: 'tgLang', type: 'choice', options: allLanguages },
    { key: 'outboundDownThreshold', type: 'number', min: 1, max: 100 },
    { key: 'nodeDownThreshold', type: 'number', min: 1, max: 100 },
  ]),
]
