import { base } from './panel'

export interface Question extends RequestInit {
  /** Its answer is dear, such as a backup. */
  once?: boolean
}

/** Then a connection may be dead: some networks drop one without a word, and the browser waits on for minutes. */
const patience = 5000
/** So many a browser keeps to one server. */
const connections = 6

let closing: Promise<unknown> | undefined

/** A dead connection is closed together with the question on it, and a new one takes its place. */
function closeDeadConnections() {
  const probe = () => fetch(`${base}csrf-token`, { cache: 'no-store', signal: AbortSignal.timeout(2000) })
  closing ??= Promise.allSettled(Array.from({ length: connections }, probe)).finally(() => (closing = undefined))
  return closing
}

function put(address: string, question: Question) {
  const sent = new AbortController()
  return { answer: fetch(address, { ...question, signal: sent.signal }), withdraw: () => sent.abort() }
}

/** Like `fetch`. A question that finds no answer is put once more, over another connection; a change never is. */
export async function ask(address: string, question: Question): Promise<Response> {
  const first = put(address, question)
  const late = new Promise<true>((resolve) => setTimeout(() => resolve(true), patience))
  if ((await Promise.race([first.answer, late])) !== true) return first.answer
  await closeDeadConnections()
  if (question.method !== 'GET' || question.once) return first.answer
  const second = put(address, { ...question, cache: 'no-store' }) // or the cache has it wait for the first
  const winner = await Promise.any([first, second].map((one) => one.answer.then(() => one)))
  ;(winner === first ? second : first).withdraw()
  return winner.answer
}
