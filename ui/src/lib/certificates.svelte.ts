// What the server knows of certificates that a form names, for the form's warnings.
import { api } from './api'

export interface Certificate {
  certificateFile?: string
  keyFile?: string
  /** Lines of PEM text, in place of files. */
  certificate?: string[]
  key?: string[]
}

interface Served {
  sha256: string
  /** The names and addresses that it is for. */
  names: string[]
  notAfter: number
  /** Whether an authority that apps know vouches for it. */
  trusted: boolean
}

const asked = new Set<string>()
const known = $state<Record<string, Served | null>>({})

async function ask(source: string, isFile: boolean) {
  asked.add(source)
  const body = isFile ? { certFile: source, certContent: '' } : { certFile: '', certContent: source }
  known[source] = await api.postForm<Served | null>('server/certificate', body).catch(() => null)
}

/** Nothing until the server has answered, or if it can't read the certificate. */
export function servedBy({ certificateFile, certificate = [] }: Certificate): Served | undefined {
  const source = certificateFile || certificate.join('\n')
  if (source && !asked.has(source)) void ask(source, !!certificateFile)
  return known[source] ?? undefined
}

/** "*.example.com" is valid for one label before the rest. */
export const isFor = ({ names }: Served, host: string) =>
  [host, host.replace(/^[^.]+/, '*')].some((name) => names.includes(name.toLowerCase()))
