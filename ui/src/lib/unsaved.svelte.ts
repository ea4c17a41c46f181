type Draft = () => string[]

let drafts = $state.raw<Draft[]>([])

/** For a draft that outlives its pages; `changedOn` gives the paths of those on which it has unsaved changes. */
export const watchDraft = (changedOn: Draft) => void (drafts = [...drafts, changedOn])

/** The menu marks them. */
export const unsavedPages = () => drafts.flatMap((changedOn) => changedOn())

addEventListener('beforeunload', (event) => {
  if (unsavedPages().length) event.preventDefault()
})
