import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { after } from 'node:test'

/** The same numbers for the same seed. */
function numbersFrom(seed) {
  let state = seed
  return (below) => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

/**
 * A line to a panel on which every other change is cut off: before it arrives, halfway, before its answer or within.
 * `seed` decides when. `cuts` counts them.
 */
export async function badLine(panel, seed) {
  const random = numbersFrom(seed)
  const open = new Set()
  const line = { cuts: 0 }
  const partOf = (bytes) => bytes.subarray(0, random(bytes.length))

  const server = createServer((browser) => {
    const far = connect(new URL(panel.site).port, '127.0.0.1')
    open.add(browser)
    const cut = () => (browser.destroy(), far.destroy())
    const breakOff = () => (line.cuts++, cut())
    for (const end of [browser, far]) end.on('error', cut).on('close', cut)

    let toBrowser = (answer) => browser.write(answer)
    far.on('data', (answer) => toBrowser(answer))
    browser.on('data', (request) => {
      const isCut = /^POST \S+(api|login)\b/.test(request.toString('latin1', 0, 200)) && random(2)
      const where = isCut ? random(4) : 4
      if (where === 0) return breakOff()
      if (where === 1) return far.write(partOf(request), breakOff)
      if (where === 2) toBrowser = breakOff
      if (where === 3) toBrowser = (answer) => browser.write(partOf(answer), breakOff)
      far.write(request)
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  after(() => (server.close(), open.forEach((browser) => browser.destroy())))
  return Object.assign(line, { site: panel.site.replace(/:\d+/, `:${server.address().port}`) })
}
