import type { TextKey } from '../../lib/i18n.svelte'
import { apps } from './fields/apps'
import { directory } from './fields/directory'
import { formats } from './fields/formats'
import { notifications } from './fields/notifications'
import { panel } from './fields/panel'
import type { Section, Setting } from './fields/setting'
import { subscription } from './fields/subscription'

export interface Tab {
  /** Below "panel/settings/". */
  path: string
  title: TextKey
  sections: Section[]
}

/** All settings but those of the two-factor login, which is set up with the account. */
export const tabs: Tab[] = [
  { path: '', title: 'settings.panel', sections: panel },
  { path: 'subscriptions', title: 'settings.subscriptions', sections: subscription },
  { path: 'formats', title: 'settings.formats', sections: formats },
  { path: 'apps', title: 'settings.apps', sections: apps },
  { path: 'notifications', title: 'settings.notifications', sections: notifications },
  { path: 'directory', title: 'settings.directory', sections: directory },
]

export const settingsOf = ({ settings, rare }: Section): Setting[] => [...settings, ...rare]
export const allSettings = tabs.flatMap((tab) => tab.sections.flatMap(settingsOf))
