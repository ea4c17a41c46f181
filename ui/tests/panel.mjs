// The real program in a folder of its own, with the stand-in core. BUILD names the folder that holds both.
//
//   const panel = await startPanel()
//   await panel.post('clients/groups/create', { name: 'family' })
//   const page = await visit('panel/groups', { panel })
import { execFile, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { after } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'

export const build = resolve(process.env.BUILD ?? '../build/debug')
const coreName = `xray-linux-${process.arch === 'x64' ? 'amd64' : process.arch}`

export const username = 'admin'
export const password = 'admin'

// Each test file has a range of its own, so that files which run side by side never want the same port. All lie below
// the ports that the system hands to connections, and below those that forms offer.
const testFiles = readdirSync(new URL('.', import.meta.url)).filter((name) => name.endsWith('.test.mjs'))
const rangeLength = Math.floor(9900 / testFiles.length)
const firstPort = 10_100 + rangeLength * Math.max(testFiles.indexOf(basename(process.argv[1])), 0)
const givenPorts = new Set()

export async function freePort() {
  for (;;) {
    const port = firstPort + randomInt(rangeLength)
    if (givenPorts.has(port)) continue
    givenPorts.add(port)
    const server = createServer().listen(port)
    if (await once(server, 'listening').catch(() => false)) return once(server.close(), 'close').then(() => port)
  }
}

/** The first answer of `look` that is neither false nor a failure. */
export async function until(look) {
  for (const end = Date.now() + 30_000; ; await pause(20)) {
    try {
      const found = await look()
      if (found) return found
      throw new Error(`It never came true: ${look}`)
    } catch (error) {
      if (Date.now() > end) throw error
    }
  }
}

/** Panels that run side by side can't all have the ports that a new one proposes for its core. */
async function freePorts(panel) {
  const template = await panel.get('xray/getDefaultJsonConfig')
  template.inbounds.find(({ tag }) => tag === 'api').port = await freePort()
  template.metrics.listen = `127.0.0.1:${await freePort()}`
  await panel.post('xray/update', { xraySetting: template })
}

function standinCore(folder) {
  const log = join(folder, 'standin.log')
  /** What the core was asked, one line for each command and call. */
  const lines = () => readFileSync(log, 'utf8').split('\n')
  /** The process ids of all cores that were started. */
  const starts = () => lines().flatMap((line) => (line.startsWith('started ') ? [Number(line.slice(8))] : []))
  /** "TAG EMAIL" of whom the running core lets in: those of its file, and those that came and went since. */
  function users() {
    const { inbounds } = JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'))
    const usersOf = ({ tag, settings }) =>
      (settings?.clients ?? settings?.users ?? [])
        .filter(({ email }) => email !== 'no client') // the panel's placeholder
        .map(({ email }) => `${tag} ${email}`)
    const known = new Set(inbounds.flatMap(usersOf))
    const calls = lines()
    for (const line of calls.slice(calls.findLastIndex((line) => line.startsWith('started ')))) {
      const [call, tag, email] = line.split(' ')
      if (call === 'AddUser') known.add(`${tag} ${email}`)
      if (call === 'RemoveUser') known.delete(`${tag} ${email}`)
    }
    return [...known].sort()
  }
  async function install() {
    writeFileSync(log, '')
    copyFileSync(join(build, 'standin_core'), join(folder, 'copy'))
    renameSync(join(folder, 'copy'), join(folder, coreName)) // half a file is never started
    await until(() => starts().length)
  }
  /** Lets a client download through an inbound. Wait until the panel has read that before the next call. */
  function download(email, tag, bytes) {
    const names = [`user>>>${email}`, `inbound>>>${tag}`, 'outbound>>>direct']
    const flows = Object.fromEntries(names.map((name) => [`${name}>>>traffic>>>downlink`, bytes]))
    writeFileSync(join(folder, 'flows'), JSON.stringify({ flows }))
    renameSync(join(folder, 'flows'), join(folder, 'standin.json'))
  }
  return { folder, lines, starts, users, install, download }
}

/** It runs until `stop`. After `kill` its data stay, and `start` brings it back. After `freeze` it is silent for good. */
export async function launchPanel({ withCore = true, basePath = '/demo/', variables = {}, port } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'panel-'))
  port ??= await freePort()
  const program = join(build, 'tolvi')
  const options = {
    cwd: folder,
    env: {
      PATH: process.env.PATH,
      TOLVI_DB_FOLDER: '.',
      TOLVI_LOG_FOLDER: 'log',
      TOLVI_BIN_FOLDER: 'bin',
      TOLVI_IPV4_ECHO: '',
      TOLVI_IPV6_ECHO: '',
      TOLVI_TELEGRAM_API: 'http://127.0.0.1:9',
      ...variables,
    },
  }
  mkdirSync(join(folder, 'bin'))
  const flags = `-username ${username} -password ${password} -webPort ${port} -webBasePath ${basePath} -subPort ${await freePort()} -createToken tests`
  const { stdout } = await promisify(execFile)(program, ['setting', ...flags.split(' ')], options)
  const [token] = stdout.match(/^\S+$/m) // the one line that is no sentence

  const site = `http://127.0.0.1:${port}${basePath}`
  let child, ended
  async function start() {
    // It dies with this process, however that ends, and the core dies with it.
    child = spawn('setpriv', ['--pdeathsig', 'KILL', program], { ...options, stdio: 'ignore' })
    ended = once(child, 'exit')
    await until(() => fetch(site))
  }
  async function kill() {
    child.kill('SIGKILL')
    await ended
  }
  const freeze = () => child.kill('SIGSTOP')
  async function stop() {
    await kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }

  async function call(method, path, body) {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const response = await fetch(`${site}panel/api/${path}`, { method, headers, body: JSON.stringify(body) })
    const { success, msg, obj } = await response.json()
    if (!success) throw new Error(`${method} ${path}: ${msg}`)
    return obj
  }
  const panel = {
    site,
    token,
    folder,
    start,
    kill,
    freeze,
    stop,
    core: standinCore(join(folder, 'bin')),
    get: (path) => call('GET', path),
    post: (path, body = {}) => call('POST', path, body),
  }
  try {
    await start()
    await freePorts(panel)
    if (withCore) await panel.core.install()
  } catch (error) {
    await stop() // or the tests would never end
    throw error
  }
  return panel
}

/** What the panel takes of a record, as it describes its API: the members in the body of this route, by their names. */
export async function membersOf({ site, token }, path) {
  const headers = { Authorization: `Bearer ${token}` }
  const { paths, components } = await (await fetch(`${site}panel/api/openapi.json`, { headers })).json()
  const body = paths[`/panel/api/${path}`].post.requestBody.content['application/json']
  return components.schemas[body.schema.$ref.split('/').at(-1)].properties
}
export const takenBy = async (panel, path) => Object.keys(await membersOf(panel, path))

/** It ends with the test, or the file, that started it. */
export async function startPanel(options) {
  const panel = await launchPanel(options)
  after(panel.stop)
  return panel
}
