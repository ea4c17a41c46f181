let latest = 0

/**
 * What a dialog is about while it is open. A record that has to be fetched first may come when the operator has long
 * gone on to another dialog: then it is dropped.
 *
 *   const edited = new Opened<Inbound>()
 *   <button onclick={() => edited.open(readInbound(id))}>
 *   {#if edited.subject}<InboundDialog start={edited.subject} close={edited.close} />{/if}
 */
export class Opened<Subject> {
  subject = $state.raw<Subject>()

  open = async (asked: Subject | Promise<Subject>) => {
    const turn = ++latest
    const subject = await asked
    if (turn === latest) this.subject = subject
  }
  close = () => (this.subject = undefined)
}
