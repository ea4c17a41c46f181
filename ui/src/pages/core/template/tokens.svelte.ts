// Names of categories in the data files, such as "geosite:google@ads", and what the panel says about them.
import { SvelteMap } from 'svelte/reactivity'
import { api } from '../../../lib/api'
import { t } from '../../../lib/i18n.svelte'
import type { Config, Path } from './config'
import { ipLists, siteLists } from './members'
import { allTexts, type Problem } from './problems'

interface Token {
  text: string
  kind: 'site' | 'ip'
  path: Path
}
interface Issue {
  token: string
  reason: 'syntax' | 'wrongKind' | 'categoryMissing' | 'fileMissing' | 'attributeMissing'
  file?: string
  code?: string
}

const mostInOneCall = 500

function kindAt(path: Path) {
  const last = path.findLast((step) => typeof step === 'string')
  const isIn = (lists: readonly string[]) => last !== undefined && lists.includes(last)
  return isIn(siteLists) ? 'site' : isIn(ipLists) ? 'ip' : undefined
}

export const tokensOf = (config: Config): Token[] =>
  allTexts(config).flatMap(({ text, path }) => {
    const kind = kindAt(path)
    return kind && /^!*(geosite|geoip|ext(-\w+)?):[^,]*$/.test(text) ? [{ text, kind, path }] : []
  })

const keyOf = ({ kind, text }: Token) => `${kind} ${text}`

export class TokenVerdicts {
  #issues = new SvelteMap<string, Issue | undefined>()

  async ask(tokens: Token[]) {
    for (const kind of ['site', 'ip']) {
      const waiting = tokens.filter((token) => token.kind === kind)
      while (waiting.length) {
        const asked = waiting.splice(0, mostInOneCall)
        const list = asked.map(({ text }) => text).join()
        const issues = await api.postForm<Issue[]>('xray/geodata/validate', { kind, tokens: list })
        const byToken = new Map(issues.map((issue) => [issue.token, issue]))
        for (const token of asked) this.#issues.set(keyOf(token), byToken.get(token.text))
      }
    }
  }

  problems(tokens: Token[]): Problem[] {
    return tokens.flatMap((token) => {
      const issue = this.#issues.get(keyOf(token))
      if (!issue) return []
      const message = t(`problem.${issue.reason}`, { ...issue })
      const missingFile = issue.reason === 'fileMissing' ? issue.file : undefined
      return [{ path: token.path, message, severity: 'warning', missingFile, refusal: /./ }]
    })
  }
}
