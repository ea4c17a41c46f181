// For work on the pages: a real panel with sample data in a temporary folder, behind Vite, which shows each change of
// a source file at once. CLIENTS=10000 makes more clients.
import { createServer } from 'vite'
import { launchPanel, password, username } from './tests/panel.mjs'
import { addSamples } from './tests/samples.mjs'

const panel = await launchPanel({ basePath: '/' })
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => panel.stop().then(() => process.exit()))
await addSamples(panel, Number(process.env.CLIENTS ?? 120))

/** Like the panel, the root shows the login. */
function loginAtRoot(request, _, next) {
  if (request.url === '/') request.url = '/login.html'
  next()
}
const ofThePanel = '^/(panel/api/|(panel/)?csrf-token$|(login|logout|getTwoFactorEnable|ws)$|sponsors)'
const vite = await createServer({
  plugins: [{ name: 'login', configureServer: ({ middlewares }) => void middlewares.use(loginAtRoot) }],
  server: { proxy: { [ofThePanel]: { target: panel.site, ws: true } } },
})
await vite.listen()
console.log(`${vite.resolvedUrls.local[0]}  (${username}, ${password})`)
