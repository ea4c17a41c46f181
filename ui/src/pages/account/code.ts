import type { Field } from '../../parts/form'

/** The code that confirms a change of the login. */
export const codeField: Field<{ twoFactorCode: string }> = {
  key: 'twoFactorCode',
  label: 'login.code',
  type: 'text',
  required: true,
  refusals: { invalid: 'twoFactor.wrong', used: 'twoFactor.used', blocked: 'twoFactor.blocked' },
}
