import { ApiError } from './api'

/** Work that takes long, such as a download. `<Progress {job} />` shows that it runs, and why it failed. */
export class Job {
  running = $state(false)
  failure = $state('')

  /** Whether the work was done. */
  async run(work: () => Promise<unknown>) {
    this.running = true
    this.failure = ''
    try {
      await work()
      return true
    } catch (error) {
      if (!(error instanceof ApiError)) throw error
      this.failure = error.reason
      return false
    } finally {
      this.running = false
    }
  }
}
