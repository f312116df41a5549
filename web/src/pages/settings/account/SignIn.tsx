import { type ReactNode, useState } from 'react'
import { Button } from '../../../ui/Button'
import { Field } from '../../../ui/Field'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'

interface Props {
  actions: Actions
  onSignIn: (form: { account: string; password: string }) => void
  /** Beside the button. */
  children?: ReactNode
}

export function SignIn({ actions, onSignIn, children }: Props) {
  const [account, setAccount] = useState('')
  const [password, setPassword] = useState('')
  return (
    <form
      className="sign-in"
      onSubmit={event => {
        event.preventDefault()
        onSignIn({ account, password })
      }}
    >
      <Field label="托管账户">
        {control => (
          <TextField
            {...control}
            required
            autoComplete="username"
            value={account}
            onChange={event => setAccount(event.target.value)}
          />
        )}
      </Field>
      <Field label="密码">
        {control => (
          <TextField
            {...control}
            required
            type="password"
            autoComplete="current-password"
            value={password}
            onChange={event => setPassword(event.target.value)}
          />
        )}
      </Field>
      <footer>
        <Button type="submit" kind="seal" busy={actions.busy.has('login')}>
          登录
        </Button>
        {children}
      </footer>
    </form>
  )
}
