import { isLocal } from '../../lib/links'
import { outboundTags } from '../../lib/outbounds'
import { optionsOf, type Field, type Option, type Section } from '../../parts/form'
import { askNode, placeOf, readInbounds, readPin, requestOf, type NodeValues } from './node'

const main: Field<NodeValues>[] = [
  {
    key: 'url',
    label: 'node.address',
    hint: 'node.addressHint',
    type: 'code',
    required: true,
    example: 'https://203.0.113.7:2053/path/',
    check: ({ url }) => (placeOf(url) ? undefined : 'node.addressFault'),
    warn: ({ url }) => (placeOf(url)?.scheme === 'http' && !isLocal(url) ? 'node.plain' : undefined),
    names: ['scheme', 'address', 'port', 'basePath'],
    refusals: { invalid: 'node.pathFault', own: 'node.selfFault', taken: 'node.twiceFault', plain: 'node.httpFault' },
  },
  {
    key: 'apiToken',
    label: 'node.token',
    hint: 'node.tokenHint',
    type: 'secret',
    refusals: { unknown: 'node.tokenFault', scope: 'node.scopeFault', required: 'form.required' },
  },
  {
    key: 'name',
    label: 'client.name',
    type: 'text',
    required: true,
    half: true,
    refusals: { taken: 'fault.nameTaken' },
  },
  { key: 'remark', label: 'client.comment', type: 'text', half: true },
]

const outbounds = async () => optionsOf(['', ...(await outboundTags().catch(() => []))])

const connection = (values: NodeValues): Section<NodeValues> => ({
  title: 'node.connection',
  values,
  summary: ['tlsVerifyMode', 'outboundTag'],
  fields: [
    {
      key: 'tlsVerifyMode',
      label: 'node.trusted',
      type: 'one',
      options: () => optionsOf(['verify', 'pin', 'mtls', 'skip'], 'node.tls'),
    },
    {
      key: 'pinnedCertSha256',
      label: 'node.pin',
      type: 'code',
      required: true,
      when: ({ tlsVerifyMode }) => tlsVerifyMode === 'pin',
      refusals: { invalid: 'node.pinFault' },
    },
    {
      key: 'outboundTag',
      label: 'node.outbound',
      type: 'choice',
      options: outbounds,
      half: true,
      refusals: { unknown: 'node.outboundFault' },
    },
    { key: 'allowPrivateAddress', label: 'node.private', type: 'switch', half: true },
  ],
  tools:
    values.tlsVerifyMode === 'pin'
      ? [
          {
            label: 'node.readPin',
            run: async () => void (values.pinnedCertSha256 = await readPin(requestOf(values))),
          },
        ]
      : [],
})

/** `known` are the inbounds that the node has, as far as it was asked. */
export function nodeSections(
  values: NodeValues,
  known: Option[],
  learn: (inbounds: Option[]) => void,
): Section<NodeValues>[] {
  const read = async () => learn(await askNode(values, readInbounds))
  return [
    { values, fields: main },
    connection(values),
    {
      title: 'menu.inbounds',
      values,
      summary: ['inboundSyncMode'],
      fields: [
        {
          key: 'inboundSyncMode',
          label: 'node.managed',
          type: 'one',
          options: () => optionsOf(['all', 'selected'], 'node.sync'),
        },
        {
          key: 'inboundTags',
          label: 'menu.inbounds',
          type: 'choices',
          options: known,
          when: ({ inboundSyncMode }) => inboundSyncMode === 'selected',
        },
      ],
      tools: values.inboundSyncMode === 'selected' ? [{ label: 'node.readInbounds', run: read }] : [],
    },
  ]
}
