import { ExternalLink } from 'lucide-react'
import { useState } from 'react'
import { ErrorLine, Field } from '../../../ui/Field'
import { Icon } from '../../../ui/Icon'
import { TextField } from '../../../ui/TextField'

/** Leads to the page where a provider hands out its keys. The desktop window opens it in the user's browser. */
export function KeyPageLink({ address, children }: { address: string; children: string }) {
  const [hasFailed, setFailed] = useState(false)
  return (
    <div className="key-page">
      <a
        className="btn is-word"
        href={address}
        target="_blank"
        rel="noreferrer"
        onClick={event => {
          if (!window.marvellumDesktop) return
          event.preventDefault()
          window.marvellumDesktop.openProviderKey(address).then(
            () => setFailed(false),
            () => setFailed(true),
          )
        }}
      >
        {children}
        <Icon of={ExternalLink} />
      </a>
      {hasFailed && (
        <>
          <ErrorLine>无法打开浏览器，请复制网址后手动访问</ErrorLine>
          <Field label="密钥页网址">
            {control => (
              <TextField
                {...control}
                readOnly
                value={address}
                onFocus={event => event.target.select()}
              />
            )}
          </Field>
        </>
      )}
    </div>
  )
}
