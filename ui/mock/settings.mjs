// The settings with their defaults, read from the panel's own table, and the routes around them.
import { createHmac, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'

const source = (name) => readFileSync(new URL(`../../src/model/${name}`, import.meta.url), 'utf8')

function defaults() {
  const members = source('all_setting.h').matchAll(/^ {2}(bool|std::int64_t|std::string) (\w+)(?: =([^;]+))?;/gm)
  const readers = {
    bool: (text) => text.trim() === 'true',
    'std::int64_t': Number,
    'std::string': (text) => [...text.matchAll(/"([^"]*)"/g)].map((part) => part[1]).join(''),
  }
  const values = Object.fromEntries([...members].map(([, type, name, text]) => [name, readers[type](text ?? '')]))
  const keys = source('all_setting.cpp').matchAll(/Key<&AllSetting::(\w+)>\("(\w+)"\)/g)
  return Object.fromEntries([...keys].map(([, name, key]) => [key, values[name]]))
}

export const settings = defaults()
export const user = { name: 'admin', password: 'admin', epoch: 1 }
const tokens = []
const secrets = ['tgBotToken', 'twoFactorToken', 'ldapPassword', 'smtpPassword', 'discordBotToken']
const titled = (key) => key[0].toUpperCase() + key.slice(1)

export function codeAt(secret, time) {
  const bits = [...secret]
    .map((c) => 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'.indexOf(c).toString(2).padStart(5, '0'))
    .join('')
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(Math.floor(time / 30_000)))
  const key = Buffer.from(bits.match(/.{8}/g).map((byte) => parseInt(byte, 2)))
  const hash = createHmac('sha1', key).update(counter).digest()
  return String((hash.readUInt32BE(hash[19] & 15) & 0x7fffffff) % 1e6).padStart(6, '0')
}
export const codeFits = (code) =>
  !settings.twoFactorEnable ||
  [-30e3, 0, 30e3].some((shift) => codeAt(settings.twoFactorToken, Date.now() + shift) === code)

const refuse = (text) => {
  throw new Error(text)
}

const view = () => ({
  ...settings,
  ...Object.fromEntries(secrets.map((key) => [key, ''])),
  ...Object.fromEntries(secrets.map((key) => [`has${titled(key)}`, settings[key] !== ''])),
  hasApiToken: tokens.length > 0,
  hasWarpSecret: false,
  hasNordSecret: false,
})

function update(body) {
  const missing = Object.keys(settings).filter((key) => !(key in body))
  if (missing.length) refuse(`missing members: ${missing}`)
  const turned = body.twoFactorEnable !== settings.twoFactorEnable
  if (settings.twoFactorEnable && turned && !codeFits(body.twoFactorCode)) refuse('invalid two factor code')
  if (body.webPort === body.subPort) refuse('Sub and Web could not use same ip:port')
  for (const key of Object.keys(settings)) {
    const kept = secrets.includes(key) && !body[key] && !body[`clear${titled(key)}`]
    if (!kept) settings[key] = body[key]
  }
  for (const key of ['webBasePath', 'subPath']) settings[key] = `/${settings[key]}/`.replace(/\/+/g, '/')
  if (turned && settings.twoFactorEnable) user.epoch++
}

function updateUser({ oldUsername, oldPassword, newUsername, newPassword, twoFactorCode }) {
  if (oldUsername !== user.name || oldPassword !== user.password) refuse('The current username or password is invalid')
  if (!codeFits(twoFactorCode)) refuse('invalid two factor code')
  Object.assign(user, { name: newUsername, password: newPassword, epoch: user.epoch + 1 })
  Object.assign(settings, { twoFactorEnable: false, twoFactorToken: '' })
}

function createToken({ name, scope, expiresAt }) {
  if (tokens.some((token) => token.name === name)) refuse('a token with that name already exists')
  const token = { id: tokens.length + 1, name, enabled: true, createdAt: Date.now() / 1000, scope, expiresAt }
  tokens.push(token)
  return { ...token, token: randomBytes(24).toString('hex') }
}
const tokenOf = (id, scope) =>
  tokens.find((token) => token.id === Number(id) && token.scope === scope) ??
  refuse('token not found with expected scope')

export const routes = {
  'POST setting/all': view,
  'POST setting/defaultSettings': () => settings,
  'POST setting/factoryDefaults': () =>
    Object.fromEntries(
      Object.entries(defaults())
        .filter(([key]) => !secrets.includes(key))
        .map(([key, value]) => [key, String(value)]),
    ),
  'POST setting/update': ({ body }) => update(body),
  'POST setting/updateUser': ({ body }) => updateUser(body),
  'POST setting/restartPanel': () => null,
  'POST setting/testTgBot': () => null,
  'POST setting/tgBotCapabilities': () => ({
    inlineEnabled: false,
    groupPrivacy: true,
    username: 'demo_bot',
    running: true,
  }),
  'POST setting/testDiscord': () => refuse('discord bot disabled'),
  'GET setting/apiTokens': () => tokens,
  'POST setting/apiTokens/create': ({ body }) => createToken(body),
  'POST setting/apiTokens/setEnabled/(\\d+)': ({ args, body }) =>
    void (tokenOf(args[0], body.expectedScope).enabled = body.enabled),
  'POST setting/apiTokens/delete/(\\d+)': ({ args, body }) =>
    void tokens.splice(tokens.indexOf(tokenOf(args[0], body.expectedScope)), 1),
}
