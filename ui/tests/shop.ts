// The steps of docs/api.md as a shop writes them in TypeScript. The types in "api" are made from the panel's openapi.json,
// and `ask` sends a request, with a key if it must not count twice.
import type { Ask, ClientRecord, SentClient } from './api'

const GB = 2 ** 30
const DAY = 86_400_000

/** What came back, or an exception with the rule by which the panel has refused. */
function resultOf<Result>(answer: {
  success: boolean
  msg: string
  obj?: Result | null
  missing?: boolean
  fault?: { field: string; rule: string }
}): Result {
  if (!answer.success) throw new Error(answer.missing ? 'missing' : (answer.fault?.rule ?? answer.msg))
  return answer.obj as Result
}

export async function sell(ask: Ask, email: string, subId: string, expiryTime: number, inboundIds: number[]) {
  const client: SentClient = { email, subId, totalGB: 50 * GB, expiryTime }
  return resultOf(await ask('POST /clients/add', { body: { client, inboundIds } })).outcome
}

export async function linksOf(ask: Ask, subId: string) {
  return resultOf(await ask('GET /clients/subLinks/{subId}', { path: { subId } })).length
}

/** Bytes that are left of the quota. */
export async function leftFor(ask: Ask, email: string) {
  const { up, down, total } = resultOf(await ask('GET /clients/traffic/{email}', { path: { email } }))
  return total - up - down
}

/** Gives a client another end, and nothing else, however often it has to look again. */
export async function renew(ask: Ask, email: string, endAfter: (client: ClientRecord) => number) {
  for (;;) {
    const path = { email }
    const seen = await ask('GET /clients/get/{email}', { path })
    const { client } = resultOf(seen)
    const body = { ...client, expiryTime: endAfter(client) }
    const answer = await ask('POST /clients/update/{email}', { path, query: { state: seen.state }, body })
    if (answer.fault?.rule === 'changed') continue
    resultOf(answer)
    resultOf(await ask('POST /clients/resetTraffic/{email}', { path }))
    return answer.ignored
  }
}

export async function extend(ask: Ask, email: string, days: number, order: string) {
  return resultOf(await ask('POST /clients/bulkAdjust', { body: { emails: [email], addDays: days } }, order)).adjusted
}

export async function suspend(ask: Ask, email: string) {
  return resultOf(await ask('POST /clients/bulkDisable', { body: { emails: [email] } })).changed
}

export async function remove(ask: Ask, email: string) {
  resultOf(await ask('POST /clients/del/{email}', { path: { email } }))
}

export async function backUp(ask: Ask) {
  return (await ask('GET /server/getDb', {})).size
}

/** The types tell what is misspelt, and so does the panel. */
export async function misspell(ask: Ask, email: string, inboundIds: number[]) {
  // @ts-expect-error: it is called expiryTime
  const client: SentClient = { email, expiry: Date.now() + DAY }
  return (await ask('POST /clients/add', { body: { client, inboundIds } })).ignored
}
