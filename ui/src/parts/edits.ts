import { faultOf, setValue, shown, valueOf, type Field, type Section } from './form'

interface Edit {
  field: Field<any>
  values: any
  /** What the field held before it was first changed. */
  original: unknown
  typed: unknown
}

/** What was typed into a form. Nobody can correct a faulty field that another choice has hidden, so it is taken back. */
export class Edits {
  #edits: Edit[] = []

  note = (field: Field<any>, values: any, before: unknown) => {
    const typed = valueOf(field, values)
    const known = this.#edits.find((edit) => edit.values === values && edit.field.key === field.key)
    if (known) Object.assign(known, { field, typed })
    else this.#edits.push({ field, values, original: before, typed })
  }

  /** `sections` are those that the form has now. */
  undoHiddenFaults(sections: Section[]) {
    for (const { field, values, original, typed } of this.#edits) {
      const inSight = sections.some(
        (section) => section.values === values && shown(section.fields, values).some(({ key }) => key === field.key),
      )
      const asTyped = Object.is(valueOf(field, values), typed)
      if (!inSight && asTyped && faultOf(field, values)) setValue(field, values, original)
    }
  }
}
