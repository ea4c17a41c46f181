/** The frame asks for the password again while `resume` is set, and calls it after the login. */
export const session = $state<{ resume?: () => void }>({})

let waiting: Promise<void> | undefined

/** For requests that met a lost session: ends when the operator has logged in again, so that no work is lost. */
export const loginAgain = () =>
  (waiting ??= new Promise((resolve) => {
    session.resume = () => {
      session.resume = waiting = undefined
      resolve()
    }
  }))
