// A client's host rules: where it names hosts of an inbound, it gets only those.
import { t } from '../../lib/i18n.svelte'
import { namesAmong } from '../../lib/inbounds'
import type { Host, InboundOption } from '../../lib/types'
import type { Option, Section } from '../../parts/form'
import type { ClientValues } from './client'

function optionOf({ id, remark, address, port, inboundId, isDisabled }: Host, inbounds: InboundOption[]): Option {
  const place = [address.includes(':') && port ? `[${address}]` : address, port].filter(Boolean).join(':')
  const note = [...namesAmong(inbounds, [inboundId]), place, isDisabled && t('state.deactive')]
  return { value: id, label: remark || place, note: note.filter(Boolean).join(' · ') }
}

/** No section while there is nothing to choose from and nothing is chosen. */
export function hostRules(client: ClientValues, known: { hosts: Host[]; inbounds: InboundOption[] }): Section[] {
  const chosen = client.clientHostRuleIds ?? []
  const offered = known.hosts.filter(
    ({ id, inboundId }) => client.inboundIds?.includes(inboundId) || chosen.includes(id),
  )
  const deleted = chosen.filter((id) => !offered.some((host) => host.id === id))
  if (!offered.length && !client.clientHostRuleIds) return []

  const options = [
    ...offered.map((host) => optionOf(host, known.inbounds)),
    ...deleted.map((id) => ({ value: id, label: t('client.hostGone') })),
  ]
  const unfit = deleted.length || offered.some(({ id, isDisabled }) => isDisabled && chosen.includes(id))
  return [
    {
      title: 'hosts',
      values: client,
      summary: ['clientHostRuleIds'],
      fields: [
        {
          key: 'clientHostRuleIds',
          label: 'client.hosts',
          hint: 'client.hostsHint',
          type: 'choices',
          options,
          warn: () => (unfit ? 'client.hostsUnfit' : undefined),
        },
      ],
    },
  ]
}
