import { base } from './panel'

export interface Question extends RequestInit {
  /** Its answer is dear, such as a backup. */
  once?: boolean
}

/** Then a connection may be dead: some networks drop one without a word, and the browser waits on for minutes. */
const patience = 5000
/** So many a browser keeps to one server. */
const connections = 6
/** So many may wait for one answer. The panel needs no more, and the page has other questions. */
const mostPut = 3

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
type Sent = ReturnType<typeof put>

/** Put the late questions once more. */
const late = new Set<() => void>()
/** For an operator who would not wait on. */
export const insist = () => late.forEach((again) => again())

/** Some answer to `first`, or to one of its repeats: the first of these goes out at once. */
const answerToAny = (first: Sent, repeat: () => Sent) =>
  new Promise<Response>((resolve, reject) => {
    const open = new Set<Sent>()
    function end(settle: () => void) {
      late.delete(again)
      open.forEach(({ withdraw }) => withdraw())
      settle()
    }
    function follow(one: Sent) {
      open.add(one)
      const isLast = () => open.delete(one) && !open.size
      one.answer.then(
        (response) => (isLast() || response.status !== 503) && end(() => resolve(response)), // or it is still at work
        (error) => isLast() && end(() => reject(error)),
      )
    }
    const again = () => void (open.size < mostPut && follow(repeat()))
    late.add(again)
    follow(first)
    again()
  })

/**
 * Like `fetch`. A question that finds no answer is put once more, over another connection; the panel knows a change again
 * by its key.
 */
export async function ask(address: string, question: Question): Promise<Response> {
  const first = put(address, question)
  const isLate = new Promise<true>((resolve) => setTimeout(() => resolve(true), patience))
  if ((await Promise.race([first.answer, isLate])) !== true) return first.answer
  await closeDeadConnections()
  if (question.once) return first.answer
  return answerToAny(first, () => put(address, { ...question, cache: 'no-store' })) // or the cache has it wait for the first
}
