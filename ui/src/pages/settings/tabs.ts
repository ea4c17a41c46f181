import type { Component } from 'svelte'
import type { TextKey } from '../../lib/i18n.svelte'
import Backup from '../backup/Backup.svelte'
import Balancers from '../balancers/Balancers.svelte'
import Hosts from '../hosts/Hosts.svelte'
import { apps } from './fields/apps'
import { directory } from './fields/directory'
import { formats } from './fields/formats'
import { notifications } from './fields/notifications'
import { panel } from './fields/panel'
import type { Section, Setting } from './fields/setting'
import { subscription } from './fields/subscription'

export interface Tab {
  page: 'settings' | 'subscriptions'
  /** Below the page's own. */
  path: string
  title: TextKey
  sections: Section[]
  /** Shown in place of settings. It has a search of its own, and saves each change at once. */
  List?: Component
}

/** All settings but those of the two-factor login, which is set up with the account. */
export const tabs: Tab[] = [
  { page: 'settings', path: '', title: 'settings.panel', sections: panel },
  { page: 'settings', path: 'notifications', title: 'settings.notifications', sections: notifications },
  { page: 'settings', path: 'directory', title: 'settings.directory', sections: directory },
  { page: 'settings', path: 'backup', title: 'settings.backup', sections: [], List: Backup },
  { page: 'subscriptions', path: '', title: 'settings.general', sections: subscription },
  { page: 'subscriptions', path: 'hosts', title: 'hosts', sections: [], List: Hosts },
  { page: 'subscriptions', path: 'balancers', title: 'balancers', sections: [], List: Balancers },
  { page: 'subscriptions', path: 'formats', title: 'settings.formats', sections: formats },
  { page: 'subscriptions', path: 'apps', title: 'settings.apps', sections: apps },
]

export const addressOf = ({ page, path }: Tab) => (path ? `${page}/${path}` : page)
export const settingsOf = ({ settings, rare }: Section): Setting[] => [...settings, ...rare]
export const allSettings = tabs.flatMap((tab) => tab.sections.flatMap(settingsOf))
export const tabOf = (setting: Setting) => tabs.find((tab) => tab.sections.flatMap(settingsOf).includes(setting))!
