// Brings a module of the front end into a test, with the browser's own things that it touches when it is loaded.
import { createServer } from 'vite'
import { webcrypto } from 'node:crypto'
import { after } from 'node:test'

Object.assign(globalThis, {
  window: globalThis,
  document: { querySelector: () => null, cookie: '', documentElement: {} },
  location: new URL('http://localhost/panel/'),
  history: {},
  sessionStorage: { getItem: () => null },
  addEventListener() {},
})
globalThis.crypto ??= webcrypto // Node 18 lacks it
const vite = await createServer({
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
  appType: 'custom',
  logLevel: 'error',
})
after(() => vite.close())

export const load = (path) => vite.ssrLoadModule(`/${path}`)
