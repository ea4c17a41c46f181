// TypeScript for the description of the panel's API, in as few forms as it needs: a type for each record, and for each
// operation what it takes and answers. Generators for real programs make the same of it.

const nameOf = (reference) => reference.split('/').at(-1)
const quoted = (name) => JSON.stringify(name)

function membersOf({ properties = {}, required = [] }) {
  const members = Object.entries(properties).map(
    ([name, schema]) => `${quoted(name)}${required.includes(name) ? '' : '?'}: ${typeOf(schema)}`,
  )
  return `{ ${members.join('; ')} }`
}

function plainTypeOf(schema) {
  const { $ref, allOf, enum: choices, type, format, items, properties, additionalProperties } = schema
  if ($ref) return nameOf($ref)
  if (allOf) return allOf.map(typeOf).join(' & ')
  if (choices) return choices.map(quoted).join(' | ')
  if (format === 'binary') return 'Blob'
  if (type === 'array') return `(${typeOf(items)})[]`
  if (properties) return membersOf(schema)
  if (type === 'object') return `Record<string, ${typeOf(additionalProperties ?? {})}>`
  return { integer: 'number', number: 'number', string: 'string', boolean: 'boolean' }[type] ?? 'unknown'
}
const typeOf = (schema) => plainTypeOf(schema) + (schema.nullable ? ' | null' : '')

/** The schema of the first content, which is that of a success. */
const contentOf = ({ content = {} } = {}) => Object.values(content)[0]?.schema

function requestOf({ parameters = [], requestBody }) {
  const members = ['path', 'query'].flatMap((place) => {
    const there = parameters.filter((one) => one.in === place)
    if (!there.length) return []
    const properties = Object.fromEntries(there.map(({ name, schema }) => [name, schema]))
    const required = there.filter((one) => one.required).map(({ name }) => name)
    return [`${place}${required.length ? '' : '?'}: ${membersOf({ properties, required })}`]
  })
  const body = contentOf(requestBody)
  return `{ ${[...members, ...(body ? [`body: ${typeOf(body)}`] : [])].join('; ')} }`
}

/** An operation is called "POST /clients/add". */
export function typesOf({ paths, components }) {
  const records = Object.entries(components.schemas).map(([name, schema]) => `export type ${name} = ${typeOf(schema)}`)
  const operations = Object.entries(paths).flatMap(([path, methods]) =>
    Object.entries(methods).map(([method, operation]) => {
      const answer = contentOf(operation.responses['200'])
      const name = `${method.toUpperCase()} ${path.replace('/panel/api', '')}`
      return `  ${quoted(name)}: { request: ${requestOf(operation)}; answer: ${answer ? typeOf(answer) : 'undefined'} }`
    }),
  )
  return `${records.join('\n')}
export interface Operations {
${operations.join('\n')}
}
export type Ask = <Name extends keyof Operations>(
  name: Name,
  request: Operations[Name]['request'],
  key?: string,
) => Promise<Operations[Name]['answer']>
`
}
