/** The formats of subscriptions. `key` begins the names of what the panel tells of each. */
export const subscriptionFormats = [
  { name: 'raw', key: 'sub', label: 'sub.address' },
  { name: 'json', key: 'subJson', label: 'settings.json' },
  { name: 'clash', key: 'subClash', label: 'settings.clash' },
] as const
