// Lists that both the panel and its pages have, compared in their sources.
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { load } from './load.mjs'

const read = (path) => readFileSync(new URL(`../../${path}`, import.meta.url), 'utf8')
const typeOf = (name) => new RegExp(`^export interface ${name} [^]*?\n}`, 'm').exec(read('ui/src/lib/types.ts'))[0]

/** What the pattern finds, each once. */
function namesIn(text, pattern) {
  const names = new Set(Array.from(text.matchAll(pattern), ([, name]) => name))
  assert.ok(names.size, `nothing is like ${pattern}`)
  return [...names].sort()
}

test('the pages show nothing of clients and inbounds that the panel leaves out of their lists', () => {
  const lists = { ClientRow: 'client_page_fields.cpp', InboundOption: 'inbound_options.cpp' }
  for (const [type, file] of Object.entries(lists)) {
    const told = namesIn(read(`src/store/views/${file}`), /&(?:ClientSlim|InboundOption)::\w+>\("(\w+)"\)/g)
    const [picked, ...members] = typeOf(type).split(' {\n')
    const shown = [...namesIn(picked, /'(\w+)'/g), ...namesIn(members.join('\n'), /^ {2}(\w+)\??:/gm)]
    assert.deepEqual(
      shown.filter((key) => !told.includes(key)),
      [],
    )
  }
})

test('the pages know each reason for which the panel switches a client off', () => {
  const [known] = /endedBy\?: .*/.exec(typeOf('ClientRow'))
  assert.deepEqual(namesIn(known, /'(\w+)'/g), namesIn(read('src/model/traffic/client.h'), /EndedBy\w+ = "(\w+)"/g))
})

test('the pages and the bots have words for each reason for which a client is not served', async () => {
  const reasons = namesIn(read('src/model/clients/service.h'), /std::string_view \w+ = "(\w+)"/g)
  assert.deepEqual(namesIn(typeOf('Hindrance'), /^ {4}\| '(\w+)'/gm), reasons)

  const { adviceFor } = await load('src/pages/subscription/data.ts')
  const bots = JSON.parse(read('translation/en-US.json'))
  const texts = JSON.parse(read('ui/src/texts/en-US.json'))
  for (const reason of reasons) {
    assert.ok(bots[`hindrance.${reason}`], reason)
    assert.ok(texts[`hindrance.${reason}`] || ['ended', 'usedUp', 'off'].includes(reason), reason)
    const advice = adviceFor({ hindrance: reason, hinderedServers: '' }) // the key, as no language is chosen
    assert.ok(texts[advice], reason)
  }
})

test('callers of the API are told by what the list of clients can be sorted', () => {
  const [, told] = /"sort"\)\.Means\(\s*"([^:]*)/.exec(read('src/store/views/client_page_fields.cpp'))
  const known = namesIn(read('src/store/views/client_lists.cpp'), /params\.Sort == "(\w+)"/g)
  assert.deepEqual(
    told
      .replace(/"\s*"/, '')
      .split(/, | or /)
      .sort(),
    known,
  )
})

test('callers of the API are told of each rule that a refusal names', () => {
  const [, list] = /faultRules\[\] = {\n([^]*?)\n};/.exec(read('src/api/frame/openapi.cpp'))
  const told = namesIn(list, /^ {4}{"(\w+)"/gm)
  const files = readdirSync(new URL('../../src', import.meta.url), { recursive: true })
  const sources = files.filter((path) => path.endsWith('.cpp')).map((path) => read(`src/${path}`))
  const named = namesIn(sources.join('\n'), /(?:FailAt|Blame|Fault)\(?{(?:"\w+"|[\w:.]+(?:\([^()]*\))?), "(\w+)"/g)
  assert.deepEqual(
    named.filter((rule) => !told.includes(rule)),
    [],
  )
})

test('the test of a route asks for all that rules go by and the panel takes', async () => {
  const [form] = /struct RouteTestForm [^]*?\n};/.exec(read('src/api/routes/core_settings.cpp'))
  const asked = namesIn(read('ui/src/pages/core/routing/RouteTest.svelte'), / key: '(\w+)'/g)
  const sent = asked.flatMap((key) => (key === 'address' ? ['domain', 'ip'] : key))
  assert.deepEqual(sent.sort(), namesIn(form, />\("(\w+)"\)/g))

  const { rules } = await load('src/pages/core/routing/rule.ts')
  const keys = rules.sections({}).flatMap(({ fields }) => fields.map(({ key }) => (key === 'user' ? 'email' : key)))
  const others = ['target', 'comment', 'sourceIP', 'sourcePort'] // "route.note" tells of the last two
  assert.deepEqual(keys.filter((key) => !others.includes(key)).sort(), sent)
})

test('the pages are told of all that their lists watch', () => {
  const pages = read('ui/src/lib/live.svelte.ts')
  const panel = read('src/app/jobs.cpp') + read('src/api/live.cpp')
  const told = [...namesIn(pages, /#invalidate\('(\w+)'/g), ...namesIn(panel, /BroadcastInvalidate\("(\w+)"/g)]
  assert.deepEqual(namesIn(/type Subject = .*/.exec(pages)[0], /'(\w+)'/g), told.sort())
})

test('no page of a list is longer than what the panel sends at a time', async () => {
  const { longestPage } = await load('src/parts/table.ts')
  for (const path of ['src/store/views/client_lists.cpp', 'src/core/geodata/store.cpp']) {
    const [, most] = /(?:largestPageSize|longestPage) = (\d+)/.exec(read(path))
    assert.ok(longestPage <= most, `${path} sends ${most}`)
  }
})

test('the panel has figures for each span of the charts, and tells callers of the API for which', async () => {
  const { buckets } = await load('src/lib/history.svelte.ts')
  const [, allowed] = /allowedBuckets\[\] = {(.*)}/.exec(read('src/base/time/metric_history.cpp'))
  for (const bucket of Object.values(buckets).flat()) assert.ok(allowed.split(', ').includes(`${bucket}`), `${bucket}`)
  assert.ok(read('src/api/routes/server_status.cpp').includes(`steps of ${allowed.replace(/, (\d+)$/, ' or $1')} s`))
})

test('each event of which the panel can tell is offered, or always told', () => {
  const offered = /^ {2}\['([\w.]+)', 'event\.\w+'\],$/gm
  assert.deepEqual(
    [
      ...namesIn(read('ui/src/pages/settings/fields/notifications.ts'), offered),
      ...namesIn(read('src/notify/event_filter.cpp'), /type == "([\w.]+)"/g),
    ].sort(),
    namesIn(read('src/notify/alert.cpp'), /event\.Type == "([\w.]+)"/g),
  )
})

test('the pages know each part of the panel that can fail', () => {
  assert.deepEqual(
    namesIn(typeOf('Trouble'), /'(\w+)'/g),
    namesIn(read('src/host/monitor.cpp'), /case Part::\w+: return "(\w+)";/g),
  )
})

test('the pages know each format of subscriptions, and how its settings begin', () => {
  const pages = read('ui/src/lib/formats.ts')
  const panel = read('src/model/panel/subscription_formats.cpp')
  assert.deepEqual(namesIn(pages, /name: '(\w+)'/g), namesIn(panel, /{F::\w+, "(\w+)"/g))
  assert.deepEqual(namesIn(pages, /key: '(\w+)'/g), namesIn(panel, /{F::\w+, "\w+", "(\w+)Url"/g))
})

test('the page of the log and the docs know each level', () => {
  const levels = namesIn(read('src/base/logging/logger.cpp'), /"([A-Z]+)"/g).map((name) => name.toLowerCase())
  const [, page] = /const levels = \[(.*)\]/.exec(read('ui/src/parts/PanelLog.svelte'))
  const [, docs] = /`TOLVI_LOG_LEVEL` \|.*?: (.*?);/.exec(read('docs/operating.md'))
  const left = ['critical', 'notice'] // of little use as a limit
  for (const told of [page, docs])
    assert.deepEqual([...new Set([...namesIn(told, /(\w{3,})/g), ...left])].sort(), levels)
})

test('each text for which the panel asks is in its catalogues', () => {
  const texts = JSON.parse(read('translation/en-US.json'))
  const files = readdirSync(new URL('../../src', import.meta.url), { recursive: true })
  const sources = files.filter((path) => /\.(cpp|h)$/.test(path)).map((path) => read(`src/${path}`))
  const ids = namesIn(sources.join('\n'), /"((?:discord|email|pages|tgbot)(?:\.\w+)+)"/g)
  assert.deepEqual(
    ids.filter((id) => !(id in texts)),
    [],
  )
})

test("Discord's help and the docs name each command of its bot", () => {
  const bot = read('src/notify/discord/commands.cpp')
  const commands = namesIn(bot, /{"(\w+)", +&Command::/g).filter((name) => name !== 'start') // another name of "help"
  assert.deepEqual(namesIn(bot, /{"!(\w+)/g), commands)
  assert.deepEqual(namesIn(read('docs/bots.md'), /`!(\w+)/g), commands)
})

test('the docs name each command of the Telegram bot', () => {
  const named = namesIn(read('docs/bots.md'), /`\/(\w+)/g) // also those of @BotFather
  const commands = namesIn(read('src/notify/telegram/commands.cpp'), /\.Name = "(\w+)"/g)
  assert.deepEqual(
    commands.filter((name) => !named.includes(name)),
    [],
  )
})

test('the form knows how long a password the panel can keep', () => {
  const [, longest] = /longestPassword = (\d+)/.exec(read('src/base/encoding/hash.cpp'))
  assert.match(read('ui/src/pages/account/Credentials.svelte'), new RegExp(`LONGEST = ${longest} `))
})

test('the file for WireGuard apps holds all that a link tells them', () => {
  const [links] = /LinkParams wireguardParams[^]*?\n}/.exec(read('src/subscription/links/tunnel_links.cpp'))
  const told = namesIn(links, /params(?:, |\[)"(\w+)"/g)
  assert.deepEqual(namesIn(read('ui/src/lib/tunnel.ts'), /given\('\w+', '(\w+)'\)/g), told)
})
