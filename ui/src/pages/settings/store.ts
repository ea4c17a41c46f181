import { api } from '../../lib/api'
import type { Settings } from './fields/setting'

export const readSettings = () => api.post<Settings>('setting/all')

/** A secret is kept while it comes empty; these members clear it. */
const clears: Record<string, string> = {
  tgBotToken: 'clearTgBotToken',
  ldapPassword: 'clearLdapPassword',
  smtpPassword: 'clearSmtpPassword',
  discordBotToken: 'clearDiscordBotToken',
}

/** Saves these members; the panel keeps all others as it has them now, whoever changed them meanwhile. */
export async function saveSettings(changes: Settings) {
  const body = Object.entries(changes).map(([key, value]) =>
    value === null && clears[key] ? [clears[key], true] : [key, value],
  )
  await api.post('setting/update', Object.fromEntries(body))
}
